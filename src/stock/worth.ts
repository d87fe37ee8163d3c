import { round } from '../../core/numbers.ts'

/** The value of a stock change at the cost of its move. If the move has no cost, `uncosted` is its quantity instead. */
export interface Worth {
  worth: number
  uncosted: number
}

/** Rounds negative quantities like positive ones, so that goods leave at the value at which they came. */
export const valueAt = (quantity: number, unitCost: number, decimals: number): number =>
  Math.sign(quantity) * round(Math.abs(quantity) * unitCost, decimals)

export const worthOf = (change: number, unitCost: number | null, decimals: number): Worth =>
  unitCost ? { worth: valueAt(change, unitCost, decimals), uncosted: 0 } : { worth: 0, uncosted: change }
