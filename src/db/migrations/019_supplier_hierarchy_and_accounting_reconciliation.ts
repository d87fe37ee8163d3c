/*
 * Builds the supplier part of each company's chart and links its suppliers to accounts there.
 * Parent groups are ensured before the local and foreign groups that hang below them. Suppliers
 * with a usable account keep it, though it may move to the right group; the rest are matched by
 * name or get a new account.
 */
import { numberOrZero } from '../../../core/numbers.ts'
import type { Connection } from '../connection.ts'
import {
  addBelow,
  type ChartAccount,
  CURRENT_LIABILITY,
  codeSeries,
  companyIds,
  ensureAccount,
  ensureKind,
  ensurePlaced,
  isAtOrAbove,
  linkedAccount,
  moveBelow,
  type NewAccount,
} from './chart.ts'
import { CURRENT_LIABILITIES, FOREIGN_SUPPLIERS, LOCAL_SUPPLIERS } from './partners.ts'
import type { Migration } from './registry.ts'

/**
 * is_foreign doubles as an index into the pair of groups: 0 is local, 1 is foreign.
 */
interface Supplier {
  id: string
  name: string | null
  balance: unknown
  account_id: string | null
  is_foreign: 0 | 1
}

const TRADE_CREDITORS: NewAccount = {
  ...CURRENT_LIABILITIES,
  code: '231',
  name_ar: 'دائنون تجاريون',
  name_en: 'Trade Creditors & Payables',
  parent: '23',
}

export const v19: Migration = {
  version: 19,
  name: '019_supplier_hierarchy_and_accounting_reconciliation',
  description: 'Groups of local and foreign suppliers; every supplier has an account in its group',
  up(connection) {
    for (const companyId of companyIds(connection)) {
      ensureAccount(connection, companyId, CURRENT_LIABILITIES)
      ensureKind(connection, companyId, TRADE_CREDITORS)
      const local = ensurePlaced(connection, companyId, LOCAL_SUPPLIERS)
      const foreign = ensurePlaced(connection, companyId, FOREIGN_SUPPLIERS)
      // The order of this pair must match is_foreign; swapping it would put suppliers in the wrong
      // group.
      assignSupplierAccounts(connection, companyId, [local, foreign])
    }
  },
}

function assignSupplierAccounts(
  connection: Connection,
  companyId: string,
  groups: readonly [local: ChartAccount, foreign: ChartAccount],
): void {
  // COALESCE makes a supplier without a type local. The rowid order decides who opens accounts
  // first.
  const suppliers = connection.all<Supplier>(
    `SELECT id, name, balance, account_id, COALESCE(UPPER(supplier_type) = 'FOREIGN', 0) AS is_foreign
     FROM suppliers WHERE company_id = ? ORDER BY rowid`,
    companyId,
  )
  // This filter also moves accounts while it selects the suppliers that still need one.
  const withoutAccount = suppliers.filter(({ account_id, is_foreign }) => {
    const account = linkedAccount(connection, companyId, account_id)
    // A group cannot be posted to, and moving it below itself would create a cycle.
    if (!account || groups.some((group) => isAtOrAbove(connection, account.id, group.id))) return true
    // Only accounts in the supplier code ranges are moved: 2310005 goes to the supplier's group,
    // while 2401 stays where it was placed.
    if (/^(231|2100)/.test(account.code)) moveBelow(connection, account.id, groups[is_foreign])
    return false
  })

  // Read after the moves above, so accounts that have just arrived in a group can be found by name
  // too.
  const accountsOf = groups.map((group) => accountsByName(connection, group))
  for (const supplier of withoutAccount) {
    const account = accountsOf[supplier.is_foreign]?.(supplier)
    connection.run('UPDATE suppliers SET account_id = ? WHERE id = ?', account, supplier.id)
  }
}

/**
 * Returns a function that finds the account with a supplier's name in the group, or creates it. Suppliers
 * with the same name share one.
 */
function accountsByName(connection: Connection, group: ChartAccount): (supplier: Supplier) => string {
  const existing = connection.all<ChartAccount>(
    "SELECT * FROM accounts WHERE parent_id = ? AND name_ar <> '' ORDER BY rowid DESC",
    group.id,
  )
  // Later entries of a Map replace earlier ones, so with the descending rowid the oldest account
  // of a name wins.
  const ids = new Map(existing.map(({ name_ar, id }) => [name_ar, id]))
  // The pattern skips the first six characters, the length of a group code such as 231000:
  // 23100012 gives 12. The series is made once and serves all new accounts of the group.
  const nextCode = codeSeries(connection, group.company_id, {
    prefix: group.code,
    group: group.id,
    digits: 2,
    pattern: /^.{6}[_-]?(\d+)/,
  })

  return ({ name, balance }) => {
    const namesake = ids.get(name)
    if (namesake) return namesake
    // The new account starts with the balance of the supplier that opens it; a balance that is not
    // a usable number is passed through numberOrZero.
    const { id } = addBelow(connection, group, {
      code: nextCode(),
      name_ar: name,
      name_en: name,
      ...CURRENT_LIABILITY,
      balance: numberOrZero(balance),
    })
    // Later suppliers with this name find the account here. Unnamed suppliers are not remembered,
    // so each gets a separate account.
    if (name) ids.set(name, id)
    return id
  }
}
