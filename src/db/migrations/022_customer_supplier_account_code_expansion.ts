/*
 * Restores the customer groups, turns two supplier accounts into groups and splits customer
 * accounts that several customers share. The groups have to be in place first, since new accounts
 * are opened below them. In each shared account the oldest customer stays, and the others move to
 * accounts coded in the series of their group.
 */
import { numberOrZero } from '../../../core/numbers.ts'
import type { Connection } from '../connection.ts'
import {
  accountByCode,
  accountsWithCode,
  addBelow,
  CURRENT_ASSET,
  codeSeries,
  companyIds,
  GROUP,
  setKind,
} from './chart.ts'
import { EXTERNAL_CUSTOMERS, LOCAL_CUSTOMERS, restoreGroups } from './partners.ts'
import type { Migration } from './registry.ts'

interface Customer {
  id: string
  name: string | null
  sector: string | null
  balance: unknown
}

export const v22: Migration = {
  version: 22,
  name: '022_customer_supplier_account_code_expansion',
  description: 'Groups of customers and suppliers; no two customers share an account',
  up(connection) {
    restoreGroups(connection, LOCAL_CUSTOMERS, EXTERNAL_CUSTOMERS)
    // Both codes are changed in all companies that have them.
    for (const { id } of accountsWithCode(connection, '231000', '231001')) setKind(connection, id, GROUP)
    for (const companyId of companyIds(connection)) separateCustomers(connection, companyId)
  },
}

/**
 * Gives each customer an account of their own. The oldest customer of a shared account
 * keeps it with its balance.
 */
function separateCustomers(connection: Connection, companyId: string): void {
  // Customers are numbered within each account, and those after the first are returned: of three
  // sharing one account, the second and third move. Customers with an empty or NULL link are left
  // out, as they share nothing.
  const customers = connection.all<Customer>(
    `SELECT id, name, sector, balance FROM (
       SELECT *, ROW_NUMBER() OVER (PARTITION BY account_id ORDER BY created_at, id) AS place
       FROM customers WHERE company_id = ? AND account_id <> '')
     WHERE place > 1 ORDER BY created_at, id`,
    companyId,
  )
  // One opener per group serves the whole loop, so that the codes of a group continue in one
  // series.
  const [local, external] = [LOCAL_CUSTOMERS, EXTERNAL_CUSTOMERS].map(({ code }) =>
    accountOpener(connection, companyId, code),
  )
  for (const customer of customers) {
    const account = (isExternal(customer.sector) ? external : local)?.(customer)
    // If the company lacks the group there is no opener, and the customer keeps the shared
    // account.
    if (account) connection.run('UPDATE customers SET account_id = ? WHERE id = ?', account, customer.id)
  }
}

function isExternal(sector: string | null): boolean {
  // The English words must match the whole trimmed text in any case, while the Arabic stems for
  // foreign and governmental may occur anywhere in it. " foreign " is external; a missing sector
  // is local.
  const text = sector?.trim().toUpperCase() ?? ''
  return ['EXTERNAL', 'FOREIGN', 'GOVERNMENT'].includes(text) || /خارج|حكوم/.test(text)
}

/**
 * Returns a function that creates customer accounts in a group, or undefined if the company lacks the group.
 */
function accountOpener(
  connection: Connection,
  companyId: string,
  code: string,
): ((customer: Customer) => string) | undefined {
  const group = accountByCode(connection, companyId, code)
  if (!group) return undefined
  // Only codes with at least three digits after the group code count. For a group 122000, the code
  // 122000015 gives 015, while 1220000 is ignored.
  const nextCode = codeSeries(connection, companyId, {
    prefix: code,
    group: group.id,
    digits: 3,
    pattern: new RegExp(`^${code}(\\d{3,})$`),
  })
  // The new account takes the balance stored with the customer; the shared account is not changed
  // here.
  return ({ name, balance }) =>
    addBelow(connection, group, {
      code: nextCode(),
      name_ar: name || 'عميل',
      name_en: name || 'Customer',
      ...CURRENT_ASSET,
      balance: numberOrZero(balance),
    }).id
}
