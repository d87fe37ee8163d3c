import { db } from '../../db/connections.ts'
import { isReferenced } from '../../db/schema.ts'
import { type Account, getAccountByCode, KNOWN_CODE, knownCode } from './accounts.ts'
import { correctAccount } from './guaranteed.ts'
import { POSTING } from './guaranteedChart.ts'

/** Charts from before there were warehouses keep all stock in this one account. */
export const OLD_INVENTORY = '1200'
export const FIRST_WAREHOUSE = '123000'

/**
 * Whether an `account` below its `parent` keeps the goods of warehouses, so that their documents book to it. Older charts keep
 * what is being made there too.
 */
export const KEEPS_GOODS = `(${KNOWN_CODE('account')} IS NOT '1250' AND ('123' IN (${KNOWN_CODE('account')}, ${KNOWN_CODE('parent')})
  OR EXISTS (SELECT 1 FROM warehouses WHERE account_id = account.id)))`

const MAIN_WAREHOUSE = 'المستودع الرئيسي'
/** What the old account was called, and with it the warehouse that was made from it. */
const OLD_NAMES = /^مخزون البضائع والمواد الخام$|Merchandise/

interface Warehouse {
  name?: string | null
  name_en?: string | null
  is_default?: number | null
}

/**
 * Turns the old inventory account into that of the first warehouse: its id, balance and entries stay. So does its
 * code where another account is at work under the new one. Any other account is given back as it is.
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

/** Deletes an account that no record needs, the settings of reports aside. Tells whether it did. */
export function deleteUnused({ id }: Account): boolean {
  if (isReferenced(db, 'accounts', id, ['account_financial_mappings'])) return false
  db.run('DELETE FROM accounts WHERE id = ?', id)
  return true
}
