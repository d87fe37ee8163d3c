/**
 * The dashboard's own rounding, whatever decimals the company counts with: to the nearest, halves up. `round` of the
 * ledger would lift amounts just below a half, and the two would differ by a cent.
 */
export function inCents(amount: number): number {
  return toDecimals(amount, 2)
}

export function toDecimals(amount: number, decimals: number): number {
  const scale = 10 ** decimals
  // Nothing is added but the sign of a negative zero taken away.
  return Math.round(amount * scale) / scale + 0
}
