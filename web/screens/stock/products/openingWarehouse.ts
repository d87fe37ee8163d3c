/** Determines which warehouse receives the opening stock of a new product. */
import type { WarehouseAnswer } from '../../../../src/stock/warehouses/warehouses.ts'
import {
  type Failure,
  type Html,
  html,
  refusedField,
  selectField,
  selectOptions,
} from '../../../kit/index.ts'
import { usualWarehouse } from '../activeRecords.ts'

const ID = 'prod-opening-warehouse'

/** Empty unless there are several warehouses. */
export function openingWarehouseField(warehouses: readonly WarehouseAnswer[]): Html {
  if (warehouses.length < 2) return html``
  const options = selectOptions(warehouses, { stored: '', none: 'المستودع المحدد أعلاه' })
  return selectField({ id: ID, label: 'مستودع الرصيد الافتتاحي', options })
}

/**
 * The ticked warehouses. The server puts the opening stock into the first one, so that has to be the chosen warehouse, or the
 * main or only one of those ticked. Refuses if it could be any of several, or if only the form has ticked it, because it is the
 * first of the list.
 */
export function withOpeningWarehouseFirst(
  ticked: readonly string[],
  chosen: string | undefined,
  warehouses: readonly Pick<WarehouseAnswer, 'id' | 'is_default'>[],
): string[] | Failure {
  const possible = warehouses.filter(({ id }) => ticked.length === 0 || ticked.includes(id))
  const tickedByForm = usualWarehouse(warehouses) ? undefined : warehouses[0]
  const usual = usualWarehouse(possible)
  const first = chosen || (usual === tickedByForm ? undefined : usual?.id)
  if (first) return [first, ...ticked.filter((id) => id !== first)]
  if (possible.length === 0) return [...ticked]
  return refusedField(ID, 'اختر المستودع الذي يدخله الرصيد الافتتاحي.')
}
