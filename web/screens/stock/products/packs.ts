/** The prices of a pack, as they follow those of the single unit. */
import { roundDec } from '../../../frame/index.ts'

/** What has been entered. A number that nobody can read is NaN. */
export interface PackState {
  cost: number
  sale: number
  unit: string
  pieces: number
  /** Pack prices that somebody has typed himself. */
  typed: { cost: boolean; sale: boolean }
}

export type PackSource = 'cost' | 'sale' | 'unit' | 'pieces'

/** A pack counts once it has a name and holds something. */
export function isWholePack({ unit, pieces }: Pick<PackState, 'unit' | 'pieces'>): boolean {
  return unit.trim() !== '' && pieces > 0
}

/** A stored pack price that does not follow from that of the single unit was typed by somebody. */
export const wasTyped = (packPrice: number | null, price: number, pieces: number, places: number): boolean =>
  packPrice !== null && packPrice !== roundDec(price * pieces, places)

/**
 * The pack prices that have to be written after a change, or null where there is no pack to have any. A typed price
 * outlives a change of the other one.
 */
export function packPrices(
  state: PackState,
  source: PackSource,
  places: number,
): Partial<Record<'cost' | 'sale', string>> | null {
  if (!isWholePack(state)) return null
  const written: Partial<Record<'cost' | 'sale', string>> = {}
  for (const price of ['cost', 'sale'] as const) {
    if (state.typed[price] && ![price, 'unit', 'pieces'].includes(source)) continue
    const base = state[price]
    written[price] = base > 0 ? roundDec(base * state.pieces, places).toFixed(places) : ''
  }
  return written
}
