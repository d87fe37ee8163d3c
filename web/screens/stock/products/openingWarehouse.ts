/** Determines which warehouse receives the opening stock of a new product. */
import type { WarehouseAnswer } from '../../../../src/stock/warehouses/warehouses.ts'
import { type Html, html, refusedField, selectField, selectOptions } from '../../../kit/index.ts'

const ID = 'prod-opening-warehouse'

/** Empty unless there are several warehouses. */
export function openingWarehouseField(warehouses: readonly WarehouseAnswer[]): Html {
  if (warehouses.length < 2) return html``
  const options = selectOptions(warehouses, { stored: '', none: 'المستودع المحدد أعلاه' })
  return selectField({ id: ID, label: 'مستودع الرصيد الافتتاحي', options })
}

/**
 * The ticked warehouses, beginning with the one for the opening stock, as the server expects them. Refuses if that could be
 * any of several, because their order in the list means nothing.
 */
export function withOpeningWarehouseFirst(
  ticked: readonly string[],
  chosen: string | undefined,
  warehouses: readonly Pick<WarehouseAnswer, 'id' | 'is_default'>[],
): string[] | ReturnType<typeof refusedField> {
  const possible = ticked.length > 0 ? ticked : warehouses.map(({ id }) => id)
  const main = warehouses.find(({ id, is_default }) => is_default && possible.includes(id))
  const first = chosen || main?.id || (possible.length === 1 ? possible[0] : undefined)
  if (first) return [first, ...ticked.filter((id) => id !== first)]
  if (possible.length === 0) return []
  return refusedField(ID, 'اختر المستودع الذي يدخله الرصيد الافتتاحي.')
}
