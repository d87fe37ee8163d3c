/**
 * Functions for the migrations that repair charts of accounts. They do not use the services of the ledger,
 * because a migration must keep its behaviour when those change.
 */
import { randomUUID } from 'node:crypto'
import type { Connection } from '../connection.ts'
import { isReferenced, NOW, type Table } from '../schema.ts'
import { givenValues, identifier, inList, insertion, type Row } from '../sql.ts'

/** An account as stored. In old files the columns may hold unexpected values. */
export interface ChartAccount {
  id: string
  company_id: string
  code: string
  name_ar: string | null
  name_en: string | null
  type: string | null
  category: string | null
  parent_id: string | null
  is_parent: number
  is_posting: number
  balance: number | null
  is_system: number
  is_active: number
}

/** An account is either a group with accounts below it, or can be posted to. */
export const GROUP = { is_parent: 1, is_posting: 0 } as const
export const POSTING = { is_parent: 0, is_posting: 1 } as const

export const CURRENT_ASSET = { type: 'ASSET', category: 'CURRENT_ASSET' } as const
export const CURRENT_LIABILITY = { type: 'LIABILITY', category: 'CURRENT_LIABILITY' } as const

export type NewAccount = Pick<ChartAccount, 'code' | 'name_ar' | 'name_en' | 'type' | 'category'> &
  (typeof GROUP | typeof POSTING) & {
    /** A random id by default. */
    id?: string
    /** The parent's code. Of several codes, the first that exists is used. */
    parent?: string | readonly string[]
    balance?: number
    is_system?: number
  }

export function companyIds(connection: Connection): string[] {
  return connection.all<{ id: string }>('SELECT id FROM companies').map(({ id }) => id)
}

/** Finds an account by its code. Of several codes, the first that exists is used. */
export function accountByCode(
  connection: Connection,
  companyId: string,
  ...codes: readonly string[]
): ChartAccount | undefined {
  for (const code of codes) {
    const sql = 'SELECT * FROM accounts WHERE company_id = ? AND code = ?'
    const account = connection.get<ChartAccount>(sql, companyId, code)
    if (account) return account
  }
  return undefined
}

/** Finds the accounts with these codes in all companies. */
export function accountsWithCode(connection: Connection, ...codes: readonly string[]): ChartAccount[] {
  const { sql, params } = inList('code', codes)
  return connection.all(`SELECT * FROM accounts WHERE ${sql}`, ...params)
}

/** The account of a party, warehouse or employee, if it belongs to the company. */
export function linkedAccount(
  connection: Connection,
  companyId: string,
  id: string | null,
): ChartAccount | undefined {
  return connection.get('SELECT * FROM accounts WHERE id = ? AND company_id = ?', id, companyId)
}

export function addAccount(connection: Connection, companyId: string, account: NewAccount): ChartAccount {
  const {
    id = newId(connection, 'acc_', 'accounts'),
    parent: _,
    balance = 0,
    is_system = 0,
    ...rest
  } = account
  const parent_id = parentOf(connection, companyId, account)?.id ?? null
  const row = { id, company_id: companyId, ...rest, parent_id, balance, is_system, is_active: 1 }
  insert(connection, 'accounts', row)
  return row
}

function parentOf(
  connection: Connection,
  companyId: string,
  { parent = [] }: NewAccount,
): ChartAccount | undefined {
  return accountByCode(connection, companyId, ...[parent].flat())
}

/** Creates a posting account below a group. */
export function addBelow(
  connection: Connection,
  { company_id, code: parent }: ChartAccount,
  account: Omit<NewAccount, 'id' | 'parent' | keyof typeof POSTING>,
): ChartAccount {
  return addAccount(connection, company_id, { ...account, ...POSTING, parent })
}

/** Returns the account with this code, unchanged, or creates it. */
export function ensureAccount(connection: Connection, companyId: string, account: NewAccount): ChartAccount {
  return accountByCode(connection, companyId, account.code) ?? addAccount(connection, companyId, account)
}

export function updateAccount(connection: Connection, id: string, changes: Partial<ChartAccount>): void {
  const given = givenValues(changes)
  const columns = given.map(([column]) => `${column} = ?`).join(', ')
  connection.run(`UPDATE accounts SET ${columns} WHERE id = ?`, ...given.map(([, value]) => value), id)
}

/** Returns the account with this code, or creates it, and makes it a group or posting account as given. */
export function ensureKind(connection: Connection, companyId: string, account: NewAccount): ChartAccount {
  const existing = ensureAccount(connection, companyId, account)
  setKind(connection, existing.id, account.is_parent ? GROUP : POSTING)
  return existing
}

/** Like `ensureKind`, and also moves the account below its parent. Its names and balance are kept. */
export function ensurePlaced(connection: Connection, companyId: string, account: NewAccount): ChartAccount {
  const existing = ensureKind(connection, companyId, account)
  moveBelow(connection, existing.id, parentOf(connection, companyId, account))
  return existing
}

/**
 * Makes an account a group or a posting account. A group with accounts below it stays one, because a posting
 * account only shows its own lines.
 */
export function setKind(connection: Connection, id: string, kind: typeof GROUP | typeof POSTING): void {
  if (kind.is_posting && connection.get('SELECT 1 FROM accounts WHERE parent_id = ?', id)) return
  updateAccount(connection, id, kind)
}

export function moveBelow(connection: Connection, id: string, group: ChartAccount | undefined): void {
  if (group && !isAtOrAbove(connection, id, group.id)) updateAccount(connection, id, { parent_id: group.id })
}

/** Deletes an account if nothing uses it. Returns whether it was deleted. */
export function deleteUnused(
  connection: Connection,
  account: ChartAccount,
  except: readonly string[] = [],
): boolean {
  if (isUsed(connection, account, except)) return false
  connection.run('DELETE FROM accounts WHERE id = ?', account.id)
  return true
}

/**
 * Whether an account is the group itself or one of its ancestors. Moving it below the
 * group would create a cycle.
 */
export function isAtOrAbove(connection: Connection, id: string, group: string): boolean {
  return Boolean(
    connection.get(
      `WITH RECURSIVE above (id) AS (
         SELECT ? UNION SELECT parent_id FROM accounts JOIN above USING (id))
       SELECT 1 FROM above WHERE id = ?`,
      group,
      id,
    ),
  )
}

/**
 * Whether an account has a balance or any row refers to it. References from the tables in `except` are
 * ignored, because the migration removes them.
 */
export function isUsed(
  connection: Connection,
  { id, balance }: Pick<ChartAccount, 'id' | 'balance'>,
  except: readonly string[] = [],
): boolean {
  return Math.abs(balance ?? 0) > 0.001 || isReferenced(connection, 'accounts', id, except)
}

/** How new account codes are formed. */
export interface Numbering {
  /** The beginning of every code, usually the code of the group. */
  prefix: string
  /** Numbers are padded with zeros to this length. */
  digits: number
  first?: number
  /** Takes the lowest free number instead of the one after the highest. */
  fillGaps?: boolean
  /** The id of a group. All codes in it count, even if they have another prefix. */
  group?: string
  /** Its first capture group is the number in an existing code. Codes that do not match are ignored. */
  pattern?: RegExp
  /** Skips codes of accounts that the company has deleted. */
  skipDeleted?: boolean
}

export function nextCode(connection: Connection, companyId: string, numbering: Numbering): string {
  return codeSeries(connection, companyId, numbering)()
}

/** Returns a function that gives another free code on each call. */
export function codeSeries(
  connection: Connection,
  companyId: string,
  { prefix, digits, first = 1, fillGaps, group, pattern, skipDeleted }: Numbering,
): () => string {
  const codes = codesOf(connection, companyId, prefix, group)
  const taken = new Set(skipDeleted ? [...codes, ...deletedCodes(connection, companyId)] : codes)
  const running = pattern ?? new RegExp(`^${prefix}(\\d+)`)
  const numbers = fillGaps
    ? []
    : codes.map((code) => Number(running.exec(code)?.[1])).filter(Number.isSafeInteger)

  let number = numbers.reduce((highest, found) => Math.max(highest, found + 1), first)
  return () => {
    const code = () => prefix + String(number).padStart(digits, '0')
    while (taken.has(code())) number++
    taken.add(code())
    return code()
  }
}

function codesOf(connection: Connection, companyId: string, prefix: string, group?: string): string[] {
  const rows = connection.all<{ code: string }>(
    'SELECT code FROM accounts WHERE company_id = ? AND (parent_id = ? OR SUBSTR(code, 1, ?) = ?)',
    companyId,
    group,
    prefix.length,
    prefix,
  )
  return rows.map(({ code }) => code)
}

/** Codes of deleted accounts that must not be created again. */
export const DELETED_CODES: Table = {
  name: 'deleted_account_codes',
  columns: `company_id TEXT NOT NULL,
    code TEXT NOT NULL,
    deleted_at ${NOW},
    PRIMARY KEY (company_id, code)`,
  indexes: ['idx_del_acc_company (company_id)'],
}

export function deletedCodes(connection: Connection, companyId: string): string[] {
  const sql = 'SELECT code FROM deleted_account_codes WHERE company_id = ?'
  return connection.all<{ code: string }>(sql, companyId).map(({ code }) => code)
}

/** Marks codes as deleted. The time of an earlier deletion is kept. */
export function blockCodes(connection: Connection, companyId: string, ...codes: readonly string[]): void {
  const sql = 'INSERT OR IGNORE INTO deleted_account_codes (company_id, code) VALUES (?, ?)'
  for (const code of codes) connection.run(sql, companyId, code)
}

/** Allows deleted codes to be used again, in all companies. */
export function releaseCodes(connection: Connection, ...codes: readonly string[]): void {
  const { sql, params } = inList('code', codes)
  connection.run(`DELETE FROM deleted_account_codes WHERE ${sql}`, ...params)
}

export function insert(connection: Connection, table: string, row: Row): void {
  const { sql, params } = insertion(table, row)
  connection.run(sql, ...params)
}

/** A short random id that is unused in the table, such as `acc_5f0c9a1b`. */
export function newId(connection: Connection, prefix: string, table: string): string {
  const taken = `SELECT 1 FROM ${identifier(table)} WHERE id = ?`
  let id: string
  do id = prefix + randomUUID().slice(0, 8)
  while (connection.get(taken, id))
  return id
}
