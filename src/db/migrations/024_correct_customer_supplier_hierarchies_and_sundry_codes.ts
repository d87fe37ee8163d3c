/*
 * Moves the sundry accounts of external customers and foreign suppliers to the codes 1221000 and
 * 2311000 and then corrects the parents of the party accounts. The order matters: single parties
 * leave the two codes first, the old customer account is recoded next, and only then are missing
 * sundry accounts created. The closing updates set parents by code within each company.
 */
import type { Connection } from '../connection.ts'
import {
  accountByCode,
  accountsWithCode,
  CURRENT_ASSET,
  CURRENT_LIABILITY,
  companyIds,
  ensurePlaced,
  type NewAccount,
  nextCode,
  POSTING,
  releaseCodes,
  setKind,
  updateAccount,
} from './chart.ts'
import { EXTERNAL_CUSTOMERS, FOREIGN_SUPPLIERS, restoreGroups } from './partners.ts'
import type { Migration } from './registry.ts'

/**
 * ensurePlaced uses this as the template for a company's account; the parent is a code, not an id.
 */
const SUNDRY_CUSTOMERS: NewAccount & { parent: string } = {
  code: '1221000',
  name_ar: 'عملاء خارجيون (متنوعون)',
  name_en: 'External Customers (Sundry)',
  ...CURRENT_ASSET,
  ...POSTING,
  parent: EXTERNAL_CUSTOMERS.code,
}

const SUNDRY_SUPPLIERS: NewAccount & { parent: string } = {
  code: '2311000',
  name_ar: 'موردون خارجيون (متنوعون)',
  name_en: 'Foreign Suppliers (Sundry)',
  ...CURRENT_LIABILITY,
  ...POSTING,
  parent: FOREIGN_SUPPLIERS.code,
}

/** Codes of accounts, each with the code of its parent. */
const PARENTS = {
  '122000': '122',
  '122001': '122',
  '1220000': '122000',
  '1221000': '122001',
  '231000': '231',
  '231001': '231',
  '2310000': '231000',
  '2311000': '231001',
}

export const v24: Migration = {
  version: 24,
  name: '024_correct_customer_supplier_hierarchies_and_sundry_codes',
  description:
    'Sundry accounts 1221000 and 2311000 in the groups of external customers and foreign suppliers',
  up(connection) {
    // Has to precede the recoding, which skips a company where 1221000 is still taken, even if by
    // a single customer.
    for (const { code } of [SUNDRY_CUSTOMERS, SUNDRY_SUPPLIERS]) moveIndividuals(connection, code)
    recodeSundryCustomers(connection)
    // Comes before the loop below, which may open accounts with these two codes.
    releaseCodes(connection, SUNDRY_CUSTOMERS.code, SUNDRY_SUPPLIERS.code)
    restoreGroups(connection, FOREIGN_SUPPLIERS)

    for (const companyId of companyIds(connection)) {
      for (const sundry of [SUNDRY_CUSTOMERS, SUNDRY_SUPPLIERS]) {
        // Without the parent group, the company gets no sundry account.
        if (!accountByCode(connection, companyId, sundry.parent)) continue
        const { id } = ensurePlaced(connection, companyId, sundry)
        const { name_ar, name_en } = sundry
        // An account that already had the code may carry another name or be inactive, so both are
        // set again.
        updateAccount(connection, id, { name_ar, name_en, is_active: 1 })
      }
    }
    for (const [code, parent] of Object.entries(PARENTS)) {
      // One statement per code covers all companies, and the subquery finds the parent within the
      // same company. If the company lacks the parent code, parent_id becomes NULL.
      connection.run(
        `UPDATE accounts SET parent_id = (SELECT id FROM accounts parent
           WHERE parent.company_id = accounts.company_id AND parent.code = ?) WHERE code = ?`,
        parent,
        code,
      )
    }
  },
}

/**
 * If the collective account's code is used by the account of a single party, that account
 * gets the next free code.
 */
function moveIndividuals(connection: Connection, sundryCode: string): void {
  for (const { id, company_id, name_ar } of accountsWithCode(connection, sundryCode)) {
    // The Arabic stem for "sundry" marks a collective account, which keeps its code. An account
    // without a name is also left alone, because it cannot be told apart.
    if (name_ar?.includes('متنوع') ?? true) continue
    // The first four characters are the prefix: 1221000 gives 1221 plus three digits, such as
    // 1221001. Gaps in the numbering may be filled, but deleted codes are passed over.
    const series = { prefix: sundryCode.slice(0, 4), digits: 3, fillGaps: true, skipDeleted: true }
    updateAccount(connection, id, { code: nextCode(connection, company_id, series) })
  }
}

/**
 * The collective account of external customers had the code 1220010. It is left unchanged if the company
 * already has the new one.
 */
function recodeSundryCustomers(connection: Connection): void {
  const { code, name_ar, name_en } = SUNDRY_CUSTOMERS
  // Each company is handled separately, so one may be recoded while another keeps its old account.
  for (const { id, company_id } of accountsWithCode(connection, '1220010')) {
    if (accountByCode(connection, company_id, code)) continue
    updateAccount(connection, id, { code, name_ar, name_en })
    // The recoded account must accept entries directly, so it is set to the posting kind along
    // with its new code.
    setKind(connection, id, POSTING)
  }
}
