/**
 * Gives access to the company database (`db`) and the platform database (`centralDb`), and finds the
 * company's file. Until a folder for the company's data is chosen, both are the same file and share one
 * transaction. No transaction covers two files: use `onBothFiles` for rows that both need.
 */
import { chmodSync, existsSync, mkdirSync } from 'node:fs'
import { basename, dirname, join, resolve } from 'node:path'
import { startCheckpoint } from './backgroundCheckpoints.ts'
import { type AnyRow, Connection, type RunResult, type SqlValue, type Statement } from './connection.ts'
import { DATA_FOLDERS } from './dataFolder.ts'
import { companyDbPath, dataConfigService } from './dataLocation.ts'
import { createFolder, nativePathOf, retryWhileLocked, statOf } from './files.ts'
import { appPaths } from './paths.ts'
import { readPlatformFile } from './platformFile.ts'

/** The platform database. It also holds the company's data until a folder for that is chosen. */
export const DEFAULT_DB_PATH = appPaths().platformDb
export const DEFAULT_DB_DIR = dirname(DEFAULT_DB_PATH)

const PRAGMAS = [
  'journal_mode = WAL',
  'busy_timeout = 10000',
  'foreign_keys = ON',
  // A power cut must not undo what users have been told is saved.
  'synchronous = FULL',
  // In KiB. A year of business data does not fit into SQLite's default of 2 MB, and reading it repeatedly is
  // what takes most of the time.
  'cache_size = -65536',
  // In pages. `db/backgroundCheckpoints.ts` checkpoints the log in a thread long before it has grown to this size.
  'wal_autocheckpoint = 16000',
]

/** Other programs may take this long to copy a large database, and it is locked meanwhile. */
const OPENING_TIMEOUT_MS = 30_000

let activePath: string | undefined
let companyConnection: Connection | undefined
let platformConnection: Connection | undefined

try {
  mkdirSync(DEFAULT_DB_DIR, { recursive: true, mode: 0o700 })
} catch (error) {
  const { code = '' } = error as NodeJS.ErrnoException
  if (!['EACCES', 'EPERM', 'EROFS'].includes(code)) throw error
  console.error(
    `You may not write in the folder of the program's data. Move the program to a folder of your own, or name another one in QORVELIUM_HOME. Now it is: ${DEFAULT_DB_DIR}`,
  )
  process.exit(1)
}

/** The file that holds the company's data. It is determined once and kept until `switchDatabase`. */
export function getActiveDbPath(): string {
  activePath ??= findActiveDbPath()
  return activePath
}

/** Whether the platform database is a separate file from the company's. */
export function hasOwnPlatformFile(): boolean {
  return getActiveDbPath() !== DEFAULT_DB_PATH
}

export function getDatabase(): Connection {
  const path = getActiveDbPath()
  if (path === DEFAULT_DB_PATH) return getCentralDatabase()
  companyConnection ??= open(path, [...PRAGMAS, 'temp_store = MEMORY'])
  return companyConnection
}

export function getCentralDatabase(): Connection {
  platformConnection ??= open(DEFAULT_DB_PATH, PRAGMAS)
  return platformConnection
}

export function switchDatabase(newPath: string): Connection {
  closeDatabase()
  activePath = normalizedDbPath(newPath)
  return getDatabase()
}

/**
 * Opens the company's file for a process other than the server. The path is looked up each time, because the
 * server may have moved the file, and the file is closed afterwards, because the server may replace it.
 */
export function withCompanyFile<T>(work: (file: Connection) => T): T {
  const path = locateCompanyFile()
  if (!existsSync(path)) throw new Error('There is no company database here.')
  const file = openToWrite(path, PRAGMAS)
  try {
    return work(file)
  } finally {
    file.close()
  }
}

/** The current path of the company's file, for processes other than the server. */
export function locateCompanyFile(): string {
  dataConfigService.config = dataConfigService.loadConfig()
  return findActiveDbPath()
}

/** Closes both files. The next query opens them again. */
export function closeDatabase(): void {
  const closing = { Database: companyConnection, CentralDatabase: platformConnection }
  companyConnection = undefined
  platformConnection = undefined
  for (const [name, connection] of Object.entries(closing)) {
    try {
      connection?.closing.abort()
      try {
        connection?.checkpoint()
      } finally {
        connection?.close()
      }
    } catch (error) {
      console.warn(`[${name}] Close warning:`, (error as Error).message)
    }
  }
}

/**
 * Checkpoints the active file. Returns whether the file now contains every change, so that it can be copied.
 */
export function checkpointWal(): boolean {
  return checkpoint(hasOwnPlatformFile() ? companyConnection : platformConnection, 'Database')
}

/**
 * Starts a checkpoint of both files in a worker thread. It keeps the database files nearly complete, so that
 * a copy of the file alone, made by any program, lacks only the latest changes.
 */
export const checkpointInBackground = (): void =>
  startCheckpoint([companyConnection, platformConnection].flatMap((one) => one?.path ?? []))

/** The `total_changes()` of each connection at the last call of `wasIdleSinceLastCall`. */
const changesSeen = new WeakMap<Connection, number>()

function wasIdleSinceLastCall(connection: Connection): boolean {
  const { changes } = connection.get<{ changes: number }>('SELECT total_changes() AS changes') ?? {
    changes: 0,
  }
  const isSame = changesSeen.get(connection) === changes
  changesSeen.set(connection, changes)
  return isSame
}

/**
 * Updates the planner statistics of both files for tables that have grown much. The first run takes a while,
 * so it is skipped if anything was written since the last call. `isAtRest` runs it regardless.
 */
export function analyzeTables({ isAtRest = false } = {}): void {
  for (const connection of [companyConnection, platformConnection]) {
    try {
      if (connection && (isAtRest || wasIdleSinceLastCall(connection))) connection.analyzeTables()
    } catch (error) {
      console.warn('[Database] Tables not analysed:', (error as Error).message)
    }
  }
}

function checkpoint(connection: Connection | undefined, name: string): boolean {
  try {
    connection?.checkpoint()
    return true
  } catch (error) {
    console.warn(`[${name}] WAL checkpoint warning:`, (error as Error).message)
    return false
  }
}

function open(path: string, pragmas: readonly string[]): Connection {
  createFolder(dirname(path), 0o700)
  const connection = openToWrite(path, pragmas)
  for (const part of ['', '-wal', '-shm']) restrictToOwner(path + part, 0o600)
  for (const folder of ownFolders(dirname(path))) restrictToOwner(folder, 0o700)
  return connection
}

/**
 * SQLite opens a file without write permission read-only, and every write would fail later, so writing is
 * tried here. If another program has locked the file, this waits.
 */
function openToWrite(path: string, pragmas: readonly string[]): Connection {
  return retryWhileLocked(() => {
    const connection = new Connection(path, pragmas)
    try {
      connection.exec('BEGIN IMMEDIATE; PRAGMA user_version = 0; ROLLBACK')
    } catch (error) {
      if ((error as { code?: string }).code?.startsWith('SQLITE_READONLY')) {
        connection.close()
        throw error
      }
      // A lock by another writer is no obstacle here, and any other fault shows when the file is read.
      if (connection.inTransaction) connection.exec('ROLLBACK')
    }
    return connection
  }, OPENING_TIMEOUT_MS)
}

/**
 * The folders around a database that this program has created. Other folders may be shared, so their
 * permissions are left alone.
 */
function ownFolders(folder: string): string[] {
  if (folder === DEFAULT_DB_DIR) return [folder]
  return basename(folder) === 'database' ? DATA_FOLDERS.map((name) => join(dirname(folder), name)) : []
}

/** Removes access for other users of the machine, which files of earlier versions allowed. */
function restrictToOwner(path: string, mode: number): void {
  try {
    if (existsSync(path)) chmodSync(path, mode)
  } catch (error) {
    // Network drives may not support owners, and files of other users cannot be changed. The database
    // is usable all the same.
    console.warn(`[Database] "${path}" stays readable for others:`, (error as Error).message)
  }
}

/**
 * The company's file is in the first of these folders that applies (`getDataPath`):
 *
 * 1. the one that `QORVELIUM_DATA_DIR` names
 * 2. the one that `config.json` names since the setup. Inside the program's folder, it moves with the program
 * 3. on Windows, the usual folder on drive D:, if it has a database
 * 4. the program's own `data`
 *
 * If the data was moved out of that folder, its notice leads to the new one. Once a company works here, a missing file is an
 * error: what users entered in another one would be missing in their books.
 */
function findActiveDbPath(): string {
  const file = companyDbPath(dataConfigService.getDataPath())
  // A crash can leave an empty file, which SQLite would accept as a new database.
  const isThere = Boolean(statOf(file)?.size)
  if (isThere || !hasCompany()) return normalizedDbPath(file)
  const message = `There is no database at "${file}". Connect that drive, or move the data there, and start again.`
  throw Object.assign(new Error(message), { code: 'SQLITE_NOTADB' })
}

const hasCompany = (): boolean =>
  dataConfigService.config.isConfigured === true ||
  readPlatformFile("SELECT 1 FROM companies WHERE id <> 'system'").length > 0

/**
 * Returns `DEFAULT_DB_PATH` for every path that leads to the platform file. Otherwise the file could be
 * opened twice, and one connection would wait for the lock of the other.
 */
function normalizedDbPath(file: string): string {
  return realPathOf(file) === realPathOf(DEFAULT_DB_PATH) ? DEFAULT_DB_PATH : resolve(file)
}

function realPathOf(file: string): string {
  const folder = dirname(resolve(file))
  return join(nativePathOf(folder), basename(file))
}

/**
 * The interface through which services query a database. Each call looks up the current connection, so a
 * handle stays valid after `switchDatabase`.
 */
export interface Db {
  get<Row = AnyRow>(sql: string, ...params: SqlValue[]): Row | undefined
  all<Row = AnyRow>(sql: string, ...params: SqlValue[]): Row[]
  run(sql: string, ...params: SqlValue[]): RunResult
  exec(sql: string): void
  prepare(sql: string): Statement
  transaction<T>(work: (connection: Connection) => T): T
  commitTogether<T>(work: () => T): T
  savepoint<T>(work: (connection: Connection) => T): T
  perTransaction<T>(key: object, begin: () => T, end: (kept: T) => void): T
  cachedInTransaction<T>(key: string, read: () => T): T
  afterRollback(work: () => void): void
  getDatabase(): Connection
}

export function makeDb(connection: () => Connection): Db {
  return {
    get: (sql, ...params) => connection().get(sql, ...params),
    all: (sql, ...params) => connection().all(sql, ...params),
    run: (sql, ...params) => connection().run(sql, ...params),
    exec: (sql) => connection().exec(sql),
    prepare: (sql) => connection().prepare(sql),
    transaction: (work) => connection().transaction(work),
    commitTogether: (work) => connection().commitTogether(work),
    savepoint: (work) => connection().savepoint(work),
    perTransaction: (key, begin, end) => connection().perTransaction(key, begin, end),
    cachedInTransaction: (key, read) => connection().cachedInTransaction(key, read),
    afterRollback: (work) => connection().afterRollback(work),
    getDatabase: connection,
  }
}

/** The platform database. */
export const centralDb = {
  ...makeDb(getCentralDatabase),
  getActivePath: () => DEFAULT_DB_PATH,
  checkpointWal: () => checkpoint(platformConnection, 'CentralDatabase'),
}

/**
 * The company database. If it is also the platform database, both handles share one
 * connection and one transaction.
 */
export const db = {
  ...makeDb(getDatabase),
  switchPath: switchDatabase,
  getActivePath: getActiveDbPath,
  checkpointWal,
  getCentralDatabase,
  central: centralDb,
  DEFAULT_DB_PATH,
  close: closeDatabase,
}

/**
 * Runs `work` on the company file and, if the platform has its own file, on that one too. Only the result and
 * errors of the `deciding` file count. If writing to the other file fails, a warning is logged.
 */
export function onBothFiles<T>(work: (file: Db) => T, deciding: Db = db): T {
  const result = work(deciding)
  if (hasOwnPlatformFile()) {
    const isPlatform = deciding === centralDb
    try {
      work(isPlatform ? db : centralDb)
    } catch (error) {
      console.warn(
        `[Database] ${isPlatform ? 'Company' : 'Platform'} file not updated:`,
        (error as Error).message,
      )
    }
  }
  return result
}
