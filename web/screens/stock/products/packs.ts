/** Computes the prices of a pack from those of the single unit. */
import { roundDec } from '../../../frame/index.ts'

/** The values of the form. A number that cannot be read is NaN. */
export interface PackState {
  cost: number
  sale: number
  unit: string
  pieces: number
  /** Whether the user has typed a pack price. */
  typed: { cost: boolean; sale: boolean }
}

export type PackSource = 'cost' | 'sale' | 'unit' | 'pieces'

export function isWholePack({ unit, pieces }: Pick<PackState, 'unit' | 'pieces'>): boolean {
  return unit.trim() !== '' && pieces > 0
}

/** A stored pack price counts as typed if it differs from the price of its pieces. */
export const wasTyped = (
  packPrice: number | null,
  price: number,
  pieces: number,
  decimals: number,
): boolean => packPrice !== null && packPrice !== roundDec(price * pieces, decimals)

/**
 * The pack prices to write after `source` has changed, or null if there is no pack. A typed price is kept unless its
 * own unit price or the pack changes.
 */
export function packPrices(
  state: PackState,
  source: PackSource,
  decimals: number,
): Partial<Record<'cost' | 'sale', string>> | null {
  if (!isWholePack(state)) return null
  const written: Partial<Record<'cost' | 'sale', string>> = {}
  for (const price of ['cost', 'sale'] as const) {
    if (state.typed[price] && ![price, 'unit', 'pieces'].includes(source)) continue
    const base = state[price]
    written[price] = base > 0 ? roundDec(base * state.pieces, decimals).toFixed(decimals) : ''
  }
  return written
}
