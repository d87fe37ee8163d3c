/** The prices of a pack and of its pieces, which follow from each other. */
import { roundDec } from '../../../frame/index.ts'

export const isWholePack = ({ unit, pieces }: { unit: string; pieces: number }): boolean =>
  unit.trim() !== '' && pieces > 0

/** A stored pack price counts as typed if it differs from the price of its pieces. */
export const wasTyped = (
  packPrice: number | null,
  price: number,
  pieces: number,
  decimals: number,
): boolean => packPrice !== null && packPrice !== roundDec(price * pieces, decimals)
