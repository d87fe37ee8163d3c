/*
 * Renames the sundry customer accounts, restores the four groups of customers and suppliers and
 * retires code 2310010. Accounts are looked up by code across companies, so a company without one
 * of these codes is simply passed over.
 */
import { accountsWithCode, blockCodes, deleteUnused, updateAccount } from './chart.ts'
import {
  EXTERNAL_CUSTOMERS,
  FOREIGN_SUPPLIERS,
  LOCAL_CUSTOMERS,
  LOCAL_SUPPLIERS,
  restoreGroups,
} from './partners.ts'
import type { Migration } from './registry.ts'

/** The names of collective accounts, for customers without an account of their own. */
const SUNDRY_NAMES = {
  '1220000': { name_ar: 'عملاء محليون (متنوعون)', name_en: 'Local Customers (Sundry)' },
  '1220010': { name_ar: 'عملاء خارجيون (متنوعون)', name_en: 'External Customers (Sundry)' },
}

export const v23: Migration = {
  version: 23,
  name: '023_customer_supplier_account_code_restructure',
  description: 'Names of party groups and their sundry accounts; 2310010 is deleted or deactivated',
  up(connection) {
    // Names are overwritten even if a user has changed them.
    for (const [code, names] of Object.entries(SUNDRY_NAMES)) {
      for (const { id } of accountsWithCode(connection, code)) updateAccount(connection, id, names)
    }
    restoreGroups(connection, LOCAL_CUSTOMERS, EXTERNAL_CUSTOMERS, LOCAL_SUPPLIERS, FOREIGN_SUPPLIERS)

    for (const account of accountsWithCode(connection, '2310010')) {
      // The code is blocked only when its account is really gone. An account still in use keeps
      // its code and history but becomes inactive and closed to posting.
      if (deleteUnused(connection, account)) blockCodes(connection, account.company_id, account.code)
      else updateAccount(connection, account.id, { is_active: 0, is_posting: 0 })
    }
  },
}
