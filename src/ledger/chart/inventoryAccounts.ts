/** Which accounts hold the stock of warehouses, and what becomes of the single one that old charts have. */
import { db } from '../../db/connections.ts'
import { isReferenced } from '../../db/schema.ts'
import { type Account, getAccountByCode, KNOWN_CODE, knownCode } from './accounts.ts'
import { correctAccount } from './guaranteed.ts'
import { POSTING } from './guaranteedChart.ts'

/** The single inventory account of charts from before warehouses existed. */
export const OLD_INVENTORY = '1200'
export const FIRST_WAREHOUSE = '123000'

/**
 * SQL condition: whether `account`, with its `parent`, holds the stock of warehouses. Excludes work in
 * progress (1250), which older charts keep in the same group.
 */
export const IS_INVENTORY_ACCOUNT = `(${KNOWN_CODE('account')} IS NOT '1250' AND ('123' IN (${KNOWN_CODE('account')}, ${KNOWN_CODE('parent')})
  OR EXISTS (SELECT 1 FROM warehouses WHERE account_id = account.id)))`

const MAIN_WAREHOUSE = 'المستودع الرئيسي'
/** Names of the old inventory account, which also became the name of its warehouse. */
const OLD_NAMES = /^مخزون البضائع والمواد الخام$|Merchandise/

interface Warehouse {
  name?: string | null
  name_en?: string | null
  is_default?: number | null
}

/**
 * Turns the old inventory account into the account of the first warehouse. Id, balance and entries stay. The
 * code stays as well if another account in use has the new one. Returns any other account unchanged.
 */
export function renumberOldInventory(account: Account, warehouse: Warehouse, parentId: string): Account {
  if (knownCode(account) !== OLD_INVENTORY) return account
  const inTheWay = getAccountByCode(account.company_id, FIRST_WAREHOUSE)
  if (inTheWay && (inTheWay.known_as === '' || !deleteUnused(inTheWay))) return account

  const name = warehouse.name?.trim()
  const name_ar = !name || (warehouse.is_default && OLD_NAMES.test(name)) ? MAIN_WAREHOUSE : name
  return correctAccount(account, {
    code: FIRST_WAREHOUSE,
    known_as: null,
    name_ar,
    name_en: warehouse.name_en || name_ar,
    parent_id: parentId,
    is_active: 1,
    ...POSTING,
  })
}

/**
 * Deletes an account unless something other than report settings refers to it. Returns whether it was
 * deleted.
 */
export function deleteUnused({ id }: Account): boolean {
  if (isReferenced(db, 'accounts', id, ['account_financial_mappings'])) return false
  db.run('DELETE FROM accounts WHERE id = ?', id)
  return true
}
