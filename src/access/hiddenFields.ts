/** Hides values of records from users who may choose these records in a form, but not see them as a whole. */
import { hasAnyKey, type Rights } from '../../core/permissions.ts'
import type { PermissionKey } from '../db/permissionCatalogue.ts'

/** Leaves out the fields with matching names unless the user has one of the keys. */
export function hideFields<Row extends object>(
  user: Rights,
  keys: readonly PermissionKey[],
  names: RegExp,
  rows: readonly Row[],
): readonly Partial<Row>[] {
  if (hasAnyKey(user, keys)) return rows
  return rows.map(
    (row) => Object.fromEntries(Object.entries(row).filter(([name]) => !names.test(name))) as Partial<Row>,
  )
}

/** Rights to screens that show what goods cost, and to forms that propose or add up costs. */
const COST_KEYS: readonly PermissionKey[] = [
  'inventory.product.view',
  'inventory.warehouse.view',
  'inventory.receipt.view',
  'inventory.receipt.create',
  'inventory.transfer.view',
  'purchasing.invoice.view',
  'purchasing.invoice.create',
  'purchasing.invoice.edit',
  'manufacturing.bom.view',
  'manufacturing.bom.create',
  'manufacturing.bom.edit',
]

/** Leaves out costs unless another screen shows them to the user anyway. */
export const hideCosts = <Row extends object>(user: Rights, goods: readonly Row[]): readonly Partial<Row>[] =>
  hideFields(user, COST_KEYS, /cost|total_value/, goods)
