/**
 * What the migrations share that mend charts of accounts. They never call the services of the ledger: what a
 * migration does must not change when today's rules do.
 */
import { randomUUID } from 'node:crypto'
import type { Connection } from '../connection.ts'
import { isReferenced, NOW, type Table } from '../schema.ts'
import { givenValues, identifier, inList, insertion, type Row } from '../sql.ts'

/** An account as the migrations read it. Old files may hold anything in columns that later versions fill. */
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

/** The two kinds of account: one that others hang below, and one that lines are posted to. */
export const GROUP = { is_parent: 1, is_posting: 0 } as const
export const POSTING = { is_parent: 0, is_posting: 1 } as const

export const CURRENT_ASSET = { type: 'ASSET', category: 'CURRENT_ASSET' } as const
export const CURRENT_LIABILITY = { type: 'LIABILITY', category: 'CURRENT_LIABILITY' } as const

export type NewAccount = Pick<ChartAccount, 'code' | 'name_ar' | 'name_en' | 'type' | 'category'> &
  (typeof GROUP | typeof POSTING) & {
    /** A fixed id; otherwise a random one is drawn. */
    id?: string
    /** The code of the account above, or several: the first one that the company has is taken. */
    parent?: string | readonly string[]
    balance?: number
    is_system?: number
  }

export function companyIds(connection: Connection): string[] {
  return connection.all<{ id: string }>('SELECT id FROM companies').map(({ id }) => id)
}

/** The company's account with the code; of several codes, the first one that it has. */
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

/** The accounts with one of the codes, in all companies. */
export function accountsWithCode(connection: Connection, ...codes: readonly string[]): ChartAccount[] {
  const { sql, params } = inList('code', codes)
  return connection.all(`SELECT * FROM accounts WHERE ${sql}`, ...params)
}

/** The account that a party, a warehouse or an employee is linked to, if it belongs to the company. */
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

/** Opens a posting account below a group that the company has. */
export function addBelow(
  connection: Connection,
  { company_id, code: parent }: ChartAccount,
  account: Omit<NewAccount, 'id' | 'parent' | keyof typeof POSTING>,
): ChartAccount {
  return addAccount(connection, company_id, { ...account, ...POSTING, parent })
}

/** The company's account with the code, which stays as it is, or else a new one. */
export function ensureAccount(connection: Connection, companyId: string, account: NewAccount): ChartAccount {
  return accountByCode(connection, companyId, account.code) ?? addAccount(connection, companyId, account)
}

export function updateAccount(connection: Connection, id: string, changes: Partial<ChartAccount>): void {
  const given = givenValues(changes)
  const columns = given.map(([column]) => `${column} = ?`).join(', ')
  connection.run(`UPDATE accounts SET ${columns} WHERE id = ?`, ...given.map(([, value]) => value), id)
}

/** The company's account with the code, made the group or posting account that it is to be, or else a new one. */
export function ensureKind(connection: Connection, companyId: string, account: NewAccount): ChartAccount {
  const existing = ensureAccount(connection, companyId, account)
  setKind(connection, existing.id, account.is_parent ? GROUP : POSTING)
  return existing
}

/** The same, below the account that it belongs under. Names and balance stay. */
export function ensurePlaced(connection: Connection, companyId: string, account: NewAccount): ChartAccount {
  const existing = ensureKind(connection, companyId, account)
  moveBelow(connection, existing.id, parentOf(connection, companyId, account))
  return existing
}

/** An account that others hang below stays a group: as a posting account it would show its own lines alone. */
export function setKind(connection: Connection, id: string, kind: typeof GROUP | typeof POSTING): void {
  if (kind.is_posting && connection.get('SELECT 1 FROM accounts WHERE parent_id = ?', id)) return
  updateAccount(connection, id, kind)
}

export function moveBelow(connection: Connection, id: string, group: ChartAccount | undefined): void {
  if (group && !isAtOrAbove(connection, id, group.id)) updateAccount(connection, id, { parent_id: group.id })
}

/** Deletes an account unless it is used. Tells whether it did. */
export function deleteUnused(
  connection: Connection,
  account: ChartAccount,
  except: readonly string[] = [],
): boolean {
  if (isUsed(connection, account, except)) return false
  connection.run('DELETE FROM accounts WHERE id = ?', account.id)
  return true
}

/** Whether an account is `group` itself or stands above it: below `group`, it would make the tree a ring. */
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
 * Whether any row of any table refers to an account, or it holds a balance. A table is excepted where the
 * migration itself lets its rows go, such as the links of warehouses.
 */
export function isUsed(
  connection: Connection,
  { id, balance }: Pick<ChartAccount, 'id' | 'balance'>,
  except: readonly string[] = [],
): boolean {
  return Math.abs(balance ?? 0) > 0.001 || isReferenced(connection, 'accounts', id, except)
}

/** How codes below a group go on; the migrations differ in it. */
export interface Numbering {
  /** What every code begins with; mostly the code of the group. */
  prefix: string
  /** Shorter numbers are filled up with zeros. */
  digits: number
  first?: number
  /** Takes the lowest free number, not the one after the highest. */
  fillGaps?: boolean
  /** The id of a group whose accounts count whatever their codes begin with. */
  group?: string
  /** Finds the number of a code that counts, in its first pair of brackets. */
  pattern?: RegExp
  /** Passes over codes that the company has deleted. */
  skipDeleted?: boolean
}

/** The next code that no account of the company has. */
export function nextCode(connection: Connection, companyId: string, numbering: Numbering): string {
  return codeSeries(connection, companyId, numbering)()
}

/** Gives one free code after the other, for many accounts that are made in one go. */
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

/** Codes of accounts that a company has deleted and that are not to come back. */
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

/** Notes codes as deleted. One that stands there already keeps its time. */
export function blockCodes(connection: Connection, companyId: string, ...codes: readonly string[]): void {
  const sql = 'INSERT OR IGNORE INTO deleted_account_codes (company_id, code) VALUES (?, ?)'
  for (const code of codes) connection.run(sql, companyId, code)
}

/** Lets codes be given again, in every company. */
export function releaseCodes(connection: Connection, ...codes: readonly string[]): void {
  const { sql, params } = inList('code', codes)
  connection.run(`DELETE FROM deleted_account_codes WHERE ${sql}`, ...params)
}

export function insert(connection: Connection, table: string, row: Row): void {
  const { sql, params } = insertion(table, row)
  connection.run(sql, ...params)
}

/** A short random id, such as `acc_5f0c9a1b`, that no row of the table has. */
export function newId(connection: Connection, prefix: string, table: string): string {
  const taken = `SELECT 1 FROM ${identifier(table)} WHERE id = ?`
  let id: string
  do id = prefix + randomUUID().slice(0, 8)
  while (connection.get(taken, id))
  return id
}
