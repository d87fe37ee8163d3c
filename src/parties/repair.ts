import { newRowId } from '../db/codes.ts'
import { db } from '../db/connections.ts'
import { insertRow } from '../db/rows.ts'
import { and, inList } from '../db/sql.ts'
import type { Account } from '../ledger/chart/accounts.ts'
import { ensureSupplierParentAccount } from '../ledger/chart/guaranteed.ts'
import { KINDS } from '../ledger/chart/holders.ts'
import { ensureSupplierAccount } from '../ledger/chart/linked.ts'
import { nextPartyCode } from './codes.ts'
import { SUPPLIERS } from './kinds.ts'

/*
 * An administrator's repair for old books. The program does not call it: no route or script uses this file.
 */

/**
 * Gives each supplier without an account, or with one in the wrong group, its own account. Also creates suppliers for
 * accounts in the supplier groups that belong to none. Works on one company or on all.
 */
export function repairSupplierAccountingLinks(companyId?: string) {
  const companies = companyId ? [{ id: companyId }] : db.all<{ id: string }>('SELECT id FROM companies')
  const repaired = companies.map(({ id }) => db.transaction(() => repairCompany(id)))
  const total = (count: keyof ReturnType<typeof repairCompany>) =>
    repaired.reduce((sum, company) => sum + company[count], 0)
  return { repairedSuppliers: total('repairedSuppliers'), createdFromAccounts: total('createdFromAccounts') }
}

function repairCompany(companyId: string) {
  const parentOf = (type: string) => ensureSupplierParentAccount(companyId, type).id
  const parents: Record<string, string> = { LOCAL: parentOf('LOCAL'), FOREIGN: parentOf('FOREIGN') }
  const strays = db
    .all<{ id: string; supplier_type: string | null; parent_id: string | null }>(
      `SELECT supplier.id, supplier.supplier_type, account.parent_id FROM suppliers supplier
       LEFT JOIN accounts account ON account.id = supplier.account_id AND account.company_id = supplier.company_id
       WHERE supplier.company_id = ?`,
      companyId,
    )
    .filter(({ supplier_type, parent_id }) => parent_id !== parents[SUPPLIERS.groupOf(supplier_type)])
  for (const { id } of strays) ensureSupplierAccount(companyId, id)

  const orphans = accountsWithoutSupplier(companyId, Object.values(parents))
  for (const account of orphans) addSupplierOf(account)
  return { repairedSuppliers: strays.length, createdFromAccounts: orphans.length }
}

function accountsWithoutSupplier(companyId: string, parentIds: readonly string[]): Account[] {
  const { sql, params } = and({ sql: 'company_id = ?', params: [companyId] }, inList('parent_id', parentIds))
  return db
    .all<Account>(
      `SELECT * FROM accounts WHERE ${sql} AND NOT EXISTS (SELECT 1 FROM suppliers WHERE account_id = accounts.id)
       ORDER BY code`,
      ...params,
    )
    .filter(({ code }) => !KINDS.supplier.excluded.includes(code))
}

function addSupplierOf({ id, company_id, code, name_ar, balance }: Account): void {
  insertRow('suppliers', {
    id: newRowId(SUPPLIERS.idPrefix, 'suppliers'),
    company_id,
    code: nextPartyCode(company_id, SUPPLIERS),
    name: name_ar,
    supplier_type: /^231(001|1)/.test(code) ? 'FOREIGN' : 'LOCAL',
    phone: '',
    email: '',
    tax_number: '',
    address: '',
    balance,
    account_id: id,
  })
}
