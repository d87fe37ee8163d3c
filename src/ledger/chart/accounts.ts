/** Finds accounts, also those whose code has changed since the program created them. */
import { newRowId, nextFreeCode } from '../../db/codes.ts'
import { db } from '../../db/connections.ts'
import { findOwned } from '../../db/owned.ts'
import { insertRow } from '../../db/rows.ts'

export type AccountType = 'ASSET' | 'LIABILITY' | 'EQUITY' | 'REVENUE' | 'EXPENSE'

export interface Account {
  id: string
  company_id: string
  code: string
  /**
   * The code under which the program created the account, if `code` has changed since. Empty for accounts
   * that a user has added, because their codes say nothing about their purpose. One that replaces a deleted
   * account counts as created by the program.
   */
  known_as: string | null
  name_ar: string
  name_en: string | null
  type: AccountType
  category: string | null
  parent_id: string | null
  is_parent: number
  is_posting: number
  is_system: number
  is_active: number
  /**
   * On the normal side of the account's type. May be out of date: call `reconcileAccountBalances` before
   * showing it.
   */
  balance: number
  created_at: string
}

/** A new account takes entries unless it is a group. */
export interface NewAccount {
  /** Only if other code has to know the id in advance. */
  id?: string
  code: string
  known_as?: string
  name_ar: string
  /** Defaults to the Arabic name. */
  name_en?: string | null
  type: AccountType
  category: string | null
  parent_id?: string | null
  is_parent?: 0 | 1
  is_posting?: 0 | 1
  is_system?: 0 | 1
  balance?: number
}

/** Assets, liabilities and equity, expenses, revenue. All other accounts are descendants of these. */
export const ROOT_CODES: readonly string[] = ['1', '2', '3', '4']

export const isRoot = ({ code }: Pick<Account, 'code'>): boolean => ROOT_CODES.includes(code)

/**
 * Codes of an older numbering scheme, and the accounts that have replaced them. Old accounts keep their
 * codes.
 */
export const LEGACY_ACCOUNT_CODE_MAP: ReadonlyMap<string, string> = new Map([
  ['1010', '121000'],
  ['1020', '121004'],
  ['1100', '122000'],
  ['1200', '123000'],
  ['1250', '123'],
  ['2100', '231000'],
  ['2200', '233002'],
  ['3010', '211000'],
  ['3020', '211002'],
  ['4010', '411000'],
  ['4100', '411000'],
  ['5010', '327000'],
  ['5020', '311000'],
  ['5030', '311005'],
  ['5040', '324000'],
  ['5100', '311000'],
  ['5200', '321000'],
  ['5300', '327000'],
])

/** The group for an account with an old code: that of its replacement. */
export const LEGACY_PARENT_CODE_MAP: ReadonlyMap<string, string> = new Map(
  [...LEGACY_ACCOUNT_CODE_MAP].map(([code, successor]) => [code, successor.slice(0, 3)]),
)

export function getAccount(companyId: string, id: unknown): Account | undefined {
  return findOwned('accounts', companyId, id)
}

export function getAccountByCode(companyId: string, code: string): Account | undefined {
  return db.get<Account>('SELECT * FROM accounts WHERE company_id = ? AND code = ?', companyId, code)
}

/** The code that identifies an account's purpose. `KNOWN_CODE` is the same in SQL. */
export const knownCode = ({ code, known_as }: Pick<Account, 'code'> & { known_as?: string | null }): string =>
  known_as ?? code
export const KNOWN_CODE = (alias: string): string => `COALESCE(${alias}.known_as, ${alias}.code)`

/** Finds the account that the program created under a code, even if its code has changed since. */
export function getKnownAccount(companyId: string, code: string): Account | undefined {
  return db.get<Account>(
    `SELECT * FROM accounts WHERE company_id = ? AND ${KNOWN_CODE('accounts')} = ?`,
    companyId,
    code,
  )
}

/**
 * If a user's own account already has the code, the new account gets the next free one and keeps the wanted
 * code as `known_as`.
 */
export function insertAccount(companyId: string, account: NewAccount): Account {
  const { id = newRowId('acc_', 'accounts'), is_system = 1, name_ar, name_en, code: wanted } = account
  const isTaken = getAccountByCode(companyId, wanted) !== undefined
  const code = isTaken ? nextFreeCode({ table: 'accounts', companyId, prefix: wanted, digits: 1 }) : wanted
  insertRow('accounts', {
    ...account,
    id,
    code,
    known_as: isTaken ? wanted : account.known_as,
    company_id: companyId,
    name_en: name_en || name_ar,
    is_system,
  })
  return getAccount(companyId, id) as Account
}

/**
 * Finds the account with a known code, its replacement for an old four-digit code, or, for cash and bank, any
 * such account. Creates one only if all that fails.
 */
export function getOrCreateAccount(companyId: string, wanted: NewAccount): Account {
  const successor = LEGACY_ACCOUNT_CODE_MAP.get(wanted.code)
  return (
    getKnownAccount(companyId, wanted.code) ??
    (successor ? getKnownAccount(companyId, successor) : undefined) ??
    firstPaymentAccount(companyId, wanted.category) ??
    insertAccount(companyId, { ...wanted, parent_id: groupFor(companyId, wanted.code)?.id })
  )
}

/** The group of an old code, or the one with the longest matching code prefix. */
function groupFor(companyId: string, code: string): Account | undefined {
  const above = Array.from(code, (_, end) => code.slice(0, code.length - 1 - end))
  const codes = [LEGACY_PARENT_CODE_MAP.get(code) ?? '', ...above].filter(Boolean)
  return codes.map((group) => getKnownAccount(companyId, group)).find((group) => group?.is_parent)
}

function firstPaymentAccount(companyId: string, category: string | null): Account | undefined {
  if (category !== 'CASH' && category !== 'BANK') return undefined
  return db.get<Account>(
    `SELECT * FROM accounts
     WHERE company_id = ? AND category = ? AND is_active = 1 AND is_posting = 1 AND is_parent = 0
     ORDER BY code LIMIT 1`,
    companyId,
    category,
  )
}
