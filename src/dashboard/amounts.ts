export const total = (amounts: Iterable<number>): number => [...amounts].reduce((a, b) => a + b, 0)

/**
 * Rounds to the nearest, halves up. `round` of the ledger also lifts amounts just below a half, which would
 * make dashboard figures differ by a cent.
 */
export function toDecimals(amount: number, decimals: number): number {
  const scale = 10 ** decimals
  // Adding 0 turns -0 into 0.
  return Math.round(amount * scale) / scale + 0
}
