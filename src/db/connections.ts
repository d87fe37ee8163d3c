import { chmodSync, existsSync, mkdirSync, statSync } from 'node:fs'
import { basename, dirname, join, resolve } from 'node:path'
import { type AnyRow, Connection, type RunResult, type Statement, type Value } from './connection.ts'
import { DATA_FOLDERS } from './dataFolder.ts'
import { companyDbFile, companyDbPath, dataConfigService, moveOutOf, namedDataDir } from './dataLocation.ts'
import { patiently, truePathOf } from './files.ts'
import { mergeAside } from './merging.ts'
import { appPaths } from './paths.ts'

/** The platform database: the maker's administrators, and the company's data until a place for it is chosen. */
export const DEFAULT_DB_PATH = appPaths().platformDb
export const DEFAULT_DB_DIR = dirname(DEFAULT_DB_PATH)

const PRAGMAS = [
  'journal_mode = WAL',
  'busy_timeout = 10000',
  'foreign_keys = ON',
  'synchronous = NORMAL',
  // In KiB. A year of business does not fit into the usual 2 MB, and reading it again and again takes most of the time.
  'cache_size = -65536',
  // The server merges its log aside, long before it has so many pages: see `merging.ts`.
  'wal_autocheckpoint = 16000',
]

/** Copying a large company takes other programs longer than looking at a new file. */
const OPENING_PATIENCE_MS = 30_000

let activePath: string | undefined
let companyConnection: Connection | undefined
let platformConnection: Connection | undefined

mkdirSync(DEFAULT_DB_DIR, { recursive: true, mode: 0o700 })

/** The file that holds the company's data; found once, then kept until `switchDatabase`. */
export function getActiveDbPath(): string {
  activePath ??= findActiveDbPath()
  return activePath
}

/** Whether company and platform live in two files. */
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
  activePath = onePathOf(newPath)
  return getDatabase()
}

/**
 * Lets another process than the server work on the company's file. It is looked for anew, since the server may have
 * moved it, and not kept open, since the server may exchange it.
 */
export function visitCompanyFile<T>(work: (file: Connection) => T): T {
  const path = locateCompanyFile()
  if (!existsSync(path)) throw new Error('There is no company database here.')
  const file = openToWrite(path, PRAGMAS)
  try {
    return work(file)
  } finally {
    file.close()
  }
}

/** Where the company's file lies at this moment, for whoever is not the server. */
export function locateCompanyFile(): string {
  dataConfigService.config = dataConfigService.loadConfig()
  return findActiveDbPath()
}

/** Closes both files; the next call on a handle opens them again. */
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

/** Tells whether the active file now holds every change, so that a copy of it would. */
export function checkpointWal(): boolean {
  return checkpoint(hasOwnPlatformFile() ? companyConnection : platformConnection, 'Database')
}

/**
 * Moves what the logs hold into the files, while others go on. A copy of the file alone then has all but the latest moments,
 * whoever makes it.
 */
export const mergeLogs = (): void =>
  mergeAside([companyConnection, platformConnection].flatMap((one) => one?.path ?? []))

/** How much had been written through a connection when it was last looked at. */
const changesSeen = new WeakMap<Connection, number>()

function isIdle(connection: Connection): boolean {
  const { changes } = connection.get<{ changes: number }>('SELECT total_changes() AS changes') ?? {
    changes: 0,
  }
  const isSame = changesSeen.get(connection) === changes
  changesSeen.set(connection, changes)
  return isSame
}

/**
 * Has both files learn from tables that have grown much. The first time that takes a moment: while people work, it waits
 * until nothing has been written since the last call.
 */
export function learnFromTables({ isAtRest = false } = {}): void {
  for (const connection of [companyConnection, platformConnection]) {
    try {
      if (connection && (isAtRest || isIdle(connection))) connection.learnFromTables()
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
  mkdirSync(dirname(path), { recursive: true, mode: 0o700 })
  const connection = openToWrite(path, pragmas)
  for (const part of ['', '-wal', '-shm']) keepToOwner(path + part, 0o600)
  for (const folder of ownFolders(dirname(path))) keepToOwner(folder, 0o700)
  return connection
}

/**
 * The engine opens a file that it may only read as if all were well, and every entry would fail. Where another program
 * holds the file, it is waited for.
 */
function openToWrite(path: string, pragmas: readonly string[]): Connection {
  return patiently(() => {
    const connection = new Connection(path, pragmas)
    try {
      connection.exec('BEGIN IMMEDIATE; PRAGMA user_version = 0; ROLLBACK')
    } catch (error) {
      if ((error as { code?: string }).code?.startsWith('SQLITE_READONLY')) {
        connection.close()
        throw error
      }
      // Who is writing there now does not matter, and what else is wrong shows when the file is read.
      if (connection.inTransaction) connection.exec('ROLLBACK')
    }
    return connection
  }, OPENING_PATIENCE_MS)
}

/** The folders around a database that this program makes itself. Any other may be shared with other work. */
function ownFolders(folder: string): string[] {
  if (folder === DEFAULT_DB_DIR) return [folder]
  return basename(folder) === 'database' ? DATA_FOLDERS.map((name) => join(dirname(folder), name)) : []
}

/** What earlier versions have written could be read by everybody on the machine. */
function keepToOwner(path: string, mode: number): void {
  try {
    if (existsSync(path)) chmodSync(path, mode)
  } catch (error) {
    // Shared drives may know no owners, and files of others cannot be changed. Neither keeps anybody from working.
    console.warn(`[Database] "${path}" stays readable for others:`, (error as Error).message)
  }
}

function findActiveDbPath(): string {
  const found = namedByEnvironment() ?? namedByConfig() ?? inDefaultFolder() ?? DEFAULT_DB_PATH
  return onePathOf(movedFrom(found) ?? found)
}

/** The platform file may be reached by other names. Opened twice, it would wait for itself. */
function onePathOf(file: string): string {
  return realPathOf(file) === realPathOf(DEFAULT_DB_PATH) ? DEFAULT_DB_PATH : resolve(file)
}

function realPathOf(file: string): string {
  const folder = dirname(resolve(file))
  return join(truePathOf(folder), basename(file))
}

function namedByEnvironment(): string | undefined {
  const named = namedDataDir()
  if (!named) return undefined
  // A company that was set up there is missed as one in any other folder.
  const isConfigured = resolve(dataConfigService.config.dataPath ?? '') === named
  return (isConfigured ? namedByConfig() : undefined) ?? companyDbPath(named)
}

function namedByConfig(): string | undefined {
  const { isConfigured, dataPath, activeCompanyId } = dataConfigService.config
  if (!isConfigured || !dataPath || isMereProposal(dataPath)) return undefined
  const file = companyDbFile(dataPath)
  const failure = file ? openingFailure(file) : 'no database there'
  if (!failure) return file
  // Work entered into another file, perhaps because a drive is not connected, would be lost to the company.
  if (activeCompanyId) {
    const advice = file
      ? 'End the program that has it open, or allow writing there, and start again.'
      : 'Connect that drive or folder and start again, or delete config.json to begin anew.'
    const told = `The company's data in "${dataPath}" cannot be opened (${failure}). ${advice}`
    throw Object.assign(new Error(told), { code: failure })
  }
  if (file) {
    console.warn(
      `[Database] Configured data path "${file}" cannot be opened (${failure}), falling back to default data directory.`,
    )
  }
  return undefined
}

/**
 * Earlier versions noted a folder that was only proposed as soon as a customer had signed up at the maker's. Nobody has
 * chosen it or moved data there, and the customer's books stand in the platform file.
 */
function isMereProposal(dataPath: string): boolean {
  const { activeCompanyId, configuredAt, lastMigration } = dataConfigService.config
  if (configuredAt || lastMigration || companyDbFile(dataPath) || !existsSync(DEFAULT_DB_PATH)) return false
  const platform = new Connection(DEFAULT_DB_PATH, [])
  try {
    return platform.get('SELECT 1 FROM branches WHERE company_id = ?', activeCompanyId) !== undefined
  } catch {
    return false
  } finally {
    platform.close()
  }
}

function inDefaultFolder(): string | undefined {
  const file = companyDbFile(dataConfigService.getDefaultDataDir())
  return file && !openingFailure(file) ? file : undefined
}

/**
 * A folder that the data was moved out of keeps a complete, old database. Work entered there would be lost to
 * the company, so its new place is opened instead, or nothing at all.
 */
function movedFrom(file: string): string | undefined {
  const move = moveOutOf(dirname(file))
  if (!move) return undefined
  const newFile = companyDbFile(move.to)
  const failure = newFile ? openingFailure(newFile) : 'no database there'
  if (!newFile || failure) {
    throw new Error(
      `The company's data was moved from "${move.from}" to "${move.to}", which cannot be opened (${failure}). ` +
        'Connect that drive or folder and start again.',
    )
  }
  return newFile
}

function openingFailure(file: string): string | undefined {
  try {
    // A crash may leave a file without its content. The engine would take that for a new one, and begin a new company.
    if (statSync(file).size === 0) return 'SQLITE_NOTADB'
    openToWrite(file, []).close()
    return undefined
  } catch (error) {
    const { code, message } = error as Error & { code?: string }
    return code ?? message
  }
}

/** What every service reads and writes through. The members find the file anew, so a handle follows a switch. */
export interface Db {
  get<Row = AnyRow>(sql: string, ...params: Value[]): Row | undefined
  all<Row = AnyRow>(sql: string, ...params: Value[]): Row[]
  run(sql: string, ...params: Value[]): RunResult
  exec(sql: string): void
  prepare(sql: string): Statement
  transaction<T>(work: (connection: Connection) => T): T
  together<T>(work: () => T): T
  savepoint<T>(work: (connection: Connection) => T): T
  throughout<T>(key: object, begin: () => T, end: (kept: T) => void): T
  steadily<T>(key: string, read: () => T): T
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
    together: (work) => connection().together(work),
    savepoint: (work) => connection().savepoint(work),
    throughout: (key, begin, end) => connection().throughout(key, begin, end),
    steadily: (key, read) => connection().steadily(key, read),
    afterRollback: (work) => connection().afterRollback(work),
    getDatabase: connection,
  }
}

/** The platform database, whichever file is active. */
export const centralDb = {
  ...makeDb(getCentralDatabase),
  getActivePath: () => DEFAULT_DB_PATH,
  checkpointWal: () => checkpoint(platformConnection, 'CentralDatabase'),
}

/** The company database. While it is the platform file, both handles share one connection and one transaction. */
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
 * Writes to the company file and, where it is another one, to the platform file as well. Only one of them decides:
 * the company file, unless the matter is one of the platform. Its answer and its errors are those of the whole; a
 * copy that cannot be written is reported and stops nobody's work.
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
