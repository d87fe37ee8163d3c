export const total = (amounts: Iterable<number>): number => [...amounts].reduce((a, b) => a + b, 0)

/**
 * The dashboard's own rounding: to the nearest, halves up. `round` of the ledger would lift amounts just below a half,
 * and the two would differ by a cent.
 */
export function toDecimals(amount: number, decimals: number): number {
  const scale = 10 ** decimals
  // What is added takes away the sign of a negative zero.
  return Math.round(amount * scale) / scale + 0
}
