/** The names of product units on screen. */
import { textOf } from '../../../core/text.ts'
import { normalizeUnit, unitName } from '../../../core/units.ts'
import { addMembers } from '../../shell/modules.ts'

/** `normalizeUnit` takes this spelling for a pack, but products may have it as a unit of its own. */
const OWN_NAME = 'كرتونه'

/** The key of a unit, given any of its names. Unknown names are returned in lower case. */
export function unitKey(unit: unknown): string {
  if (!unit) return 'piece'
  const name = textOf(unit).toLowerCase()
  return name === '' || name === OWN_NAME ? name : normalizeUnit(name)
}

export function formatProductUnit(unit: unknown): string {
  const key = unitKey(unit)
  const name = unitName(key)
  return name === key ? textOf(unit) : name
}

export const members = addMembers({ formatProductUnit })
