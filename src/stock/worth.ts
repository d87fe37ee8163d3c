import { round } from '../../core/numbers.ts'

/** What a change of stock is worth at the cost of its move, or how much of it has no cost of its own. */
export interface Worth {
  worth: number
  uncosted: number
}

/** What leaves is rounded like what arrives, so that the moves make up the difference between the balances. */
export const valueAt = (quantity: number, unitCost: number, decimals: number): number =>
  Math.sign(quantity) * round(Math.abs(quantity) * unitCost, decimals)

export const worthOf = (change: number, unitCost: number | null, decimals: number): Worth =>
  unitCost ? { worth: valueAt(change, unitCost, decimals), uncosted: 0 } : { worth: 0, uncosted: change }
