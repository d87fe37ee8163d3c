import { randomBytes, scryptSync } from 'node:crypto'
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { storedNow } from '../../../core/dates.ts'
import { type AnyRow, Connection, type RunResult, type SqlValue } from '../../../src/db/connection.ts'
import { appPaths } from '../../../src/db/paths.ts'
import { ensureTable, hasTable, insertIfMissing } from '../../../src/db/schema.ts'
import { identifier, insertion, type Row } from '../../../src/db/sql.ts'
import { type Sealed, seal, unseal } from '../../../src/platform/commands/sealing.ts'
import { cancelJournalEntry, deleteJournalEntry, postJournalEntry } from './ledger.ts'
import { SEED_ACCOUNTS, TABLES } from './schema.ts'

export interface Workstation {
  fingerprint: string
  hostname: string
  machineGuid: string
  volumeSerial: string
}

/** A company as of its last synchronization. */
export interface CompanyMeta {
  company_id: string
  name: string
  email: string | null
  phone: string | null
  company_type: string | null
  currency: string | null
  timezone: string | null
  address: string | null
  tax_number: string | null
  commercial_register: string | null
  status: string
  updated_at: string | null
  last_synced_at: string
}

export interface CachedUser {
  id: string
  company_id: string
  name: string
  username: string
  email: string | null
  phone: string | null
  status: string
  role_name: string | null
  role_code: string | null
  updated_at: string | null
  last_synced_at: string
}

/** An encrypted value, with each part in Base64. */
export type SealedText = Record<keyof Sealed, string>

const PRAGMAS = ['journal_mode = WAL', 'foreign_keys = ON', 'synchronous = NORMAL']

/**
 * A prefix for the input of the key derivation, so that no other use of the same facts gives the same key.
 */
const KEY_LABEL = 'WORKSTATION_CACHE_KEY:'

const COMPANY_FIELDS = 'name email phone company_type currency timezone address tax_number'
  .split(' ')
  .concat('commercial_register', 'status', 'updated_at')
const USER_FIELDS = 'id name username email phone status role_name role_code updated_at'.split(' ')

/** The tables to empty, each before the tables that it references. */
const WIPED_TABLES =
  `local_company_meta local_users_cache sales_return_lines sales_returns purchase_return_lines
  purchase_returns payroll_records bom_items production_orders boms stock_moves products warehouses journal_lines
  journal_entries accounts suppliers expenses projects customers employees local_audit_trail`.split(/\s+/)

/**
 * The workstation's small local database. Only the desktop program uses it, and it is opened on first use.
 */
export class LocalDatabaseManager {
  dbPath = ''
  saltPath = ''
  readonly #workstation: () => Workstation
  #file: Connection | undefined
  #key: Buffer | undefined

  constructor(workstation: () => Workstation) {
    this.#workstation = workstation
    this.#useFolder(resolveDataDirectory())
  }

  init(): Connection {
    if (this.#file) return this.#file
    const file = this.#open()
    try {
      for (const table of TABLES) ensureTable(file, table)
      if (!file.get('SELECT 1 FROM accounts'))
        for (const account of SEED_ACCOUNTS) insertIfMissing(file, 'accounts', account)
    } catch (error) {
      file.close()
      throw error
    }
    this.#file = file
    return file
  }

  get<T = AnyRow>(sql: string, ...params: SqlValue[]): T | undefined {
    return this.init().get<T>(sql, ...params)
  }

  all<T = AnyRow>(sql: string, ...params: SqlValue[]): T[] {
    return this.init().all<T>(sql, ...params)
  }

  run(sql: string, ...params: SqlValue[]): RunResult {
    return this.init().run(sql, ...params)
  }

  exec(sql: string): void {
    this.init().exec(sql)
  }

  getCompanyMeta(companyId: string | null | undefined): CompanyMeta | undefined {
    if (!companyId) return undefined
    return this.get<CompanyMeta>('SELECT * FROM local_company_meta WHERE company_id = ?', companyId)
  }

  saveCompanyMeta(company: Row | null | undefined): void {
    if (!company?.id) return
    this.#replace('local_company_meta', String(company.id), [pick(company, COMPANY_FIELDS)])
  }

  getUsersCache(companyId: string | null | undefined): CachedUser[] {
    if (!companyId) return []
    return this.all('SELECT * FROM local_users_cache WHERE company_id = ? ORDER BY name', companyId)
  }

  /** A user with several roles appears several times. The first role is kept. */
  saveUsersCache(companyId: string | null | undefined, users: readonly Row[] | null | undefined): void {
    if (!companyId || !Array.isArray(users)) return
    const people = new Map<SqlValue, Row>()
    for (const user of users as readonly Row[])
      if (!people.has(user.id)) people.set(user.id, pick(user, USER_FIELDS))
    this.#replace('local_users_cache', companyId, [...people.values()])
  }

  /** Replaces all rows of a company in one transaction. */
  #replace(table: string, companyId: string, rows: readonly Row[]): void {
    this.init().transaction((file) => {
      file.run(`DELETE FROM ${identifier(table)} WHERE company_id = ?`, companyId)
      for (const row of rows) {
        const { sql, params } = insertion(table, {
          ...row,
          company_id: companyId,
          last_synced_at: storedNow(),
        })
        file.run(sql, ...params)
      }
    })
  }

  /** Empties all tables except the record of processed commands. True only if all of it is deleted. */
  wipeCompanyAccountingData(companyId: string): boolean {
    try {
      const file = this.init()
      file.transaction(() => {
        for (const table of WIPED_TABLES) if (hasTable(file, table)) file.run(`DELETE FROM ${table}`)
      })
      this.#emptyLog(file)
      return true
    } catch (error) {
      console.error(`[LocalDatabase] The data of ${companyId} could not be wiped:`, error)
      return false
    }
  }

  deleteJournalEntry = (id: string) => deleteJournalEntry(this.init(), id)
  postJournalEntry = (id: string, userId = 'local_user') => postJournalEntry(this.init(), id, userId)
  cancelJournalEntry = (id: string, userId = 'local_user') => cancelJournalEntry(this.init(), id, userId)

  /** The key is derived from the machine and a salt. It is never stored. */
  getOrCreateDerivedKey(): Buffer {
    if (!this.#key) {
      const { fingerprint, machineGuid, volumeSerial } = this.#workstation()
      const facts = `${KEY_LABEL}${fingerprint}:${machineGuid}:${volumeSerial}`
      this.#key = scryptSync(facts, readOrCreateSalt(this.saltPath), 32, { N: 16384, r: 8, p: 1 })
    }
    return this.#key
  }

  encryptData(content: string | Uint8Array): SealedText {
    const { iv, authTag, ciphertext } = seal(Buffer.from(content as string), this.getOrCreateDerivedKey())
    return {
      iv: iv.toString('base64'),
      authTag: authTag.toString('base64'),
      ciphertext: ciphertext.toString('base64'),
    }
  }

  decryptData({ iv, authTag, ciphertext }: SealedText): Buffer {
    const bytes = (part: string) => Buffer.from(part, 'base64')
    const sealed = { iv: bytes(iv), authTag: bytes(authTag), ciphertext: bytes(ciphertext) }
    return unseal(sealed, this.getOrCreateDerivedKey())
  }

  #useFolder(folder: string): void {
    this.dbPath = join(folder, 'qorvelium_local.db')
    this.saltPath = join(folder, '.device_salt')
  }

  #open(): Connection {
    this.getOrCreateDerivedKey()
    try {
      return new Connection(this.dbPath, PRAGMAS)
    } catch (error) {
      console.warn(`[LocalDatabase] "${this.dbPath}" cannot be opened:`, (error as Error).message)
    }
    this.#useFolder(ensureFolder(fallbackFolder()))
    this.#key = undefined
    this.getOrCreateDerivedKey()
    return new Connection(this.dbPath, PRAGMAS)
  }

  /** Deleted rows would remain in the write-ahead log. */
  #emptyLog(file: Connection): void {
    try {
      file.checkpoint()
    } catch (error) {
      console.warn('[LocalDatabase] Log not emptied:', (error as Error).message)
    }
  }
}

const fallbackFolder = (): string => join(appPaths().dataDir, 'local')

function resolveDataDirectory(): string {
  const { QORVELIUM_LOCAL_DB_DIR: named, QORVELIUM_HOME: moved, APPDATA: perUser } = process.env
  const folder = named || (perUser && !moved ? join(perUser, 'QorveliumERP', 'data') : fallbackFolder())
  try {
    return ensureFolder(folder)
  } catch (error) {
    console.warn(`[LocalDatabase] "${folder}" cannot be used:`, (error as Error).message)
    return ensureFolder(fallbackFolder())
  }
}

function ensureFolder(folder: string): string {
  mkdirSync(folder, { recursive: true, mode: 0o700 })
  return folder
}

function readOrCreateSalt(file: string): Buffer {
  if (!existsSync(file)) writeFileSync(file, randomBytes(32), { mode: 0o600, flush: true })
  return readFileSync(file)
}

/** Missing fields are stored as null, not as the default of their column. */
const pick = (record: Row, fields: readonly string[]): Row =>
  Object.fromEntries(fields.map((field) => [field, record[field] ?? null]))
