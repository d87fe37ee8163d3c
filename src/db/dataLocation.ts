/**
 * Determines the folder of the company's data from the environment, `config.json` and the notices that
 * earlier moves have left.
 */
import { existsSync, mkdirSync, readFileSync } from 'node:fs'
import { hostname } from 'node:os'
import { basename, dirname, join, resolve, sep } from 'node:path'
import { nowUtc } from '../../core/dates.ts'
import {
  assertWritable,
  isOnNetwork,
  normalizeTypedPath,
  retryWhileLocked,
  writeFileAtomic,
} from './files.ts'
import { appPaths } from './paths.ts'
import { readPlatformFile } from './platformFile.ts'

/**
 * The content of `config.json`: where the company's data lies. Files of earlier versions lack some members.
 */
export interface DataConfig {
  dataPath?: string
  /** Whether the program has been set up. Until then `dataPath` is only a suggestion. */
  isConfigured?: boolean
  serverUrl?: string
  appVersion?: string
  lastMigration?: Relocation | null
  createdAt?: string
  updatedAt?: string
  configuredAt?: string
  /** The company for which the installation was set up. */
  activeCompanyId?: string | null
  activeCompanyName?: string | null
  activeCompanyEmail?: string | null
  /** The computer on which this was saved. The program's folder may have been copied to another one since. */
  computer?: string
  /** The home folder of the program that has saved this. A `dataPath` inside it has moved with the program since. */
  home?: string
}

export interface Relocation {
  migratedAt: string
  fromPath: string
  toPath: string
  /** The SHA-256 of the database, equal in both folders. Null if there was no database to move. */
  verifiedChecksum: string | null
}

/** The notice that a move leaves in the old folder, and the label in it that precedes the new path. */
export const MOVED_NOTICE = 'SAFELY_MIGRATED_TO_NEW_LOCATION.txt'
export const NEW_FOLDER_LABEL = 'الموقع الجديد النشط: '

const WINDOWS_DATA_DIR = 'D:\\QORVELIUM Data'

/**
 * On Windows, the usual folder for the data of a company, if there is a drive D:. Otherwise the program's own `data`, once it
 * exists.
 */
function getDefaultDataDir(): string {
  const { dataDir, fallbackDataDir } = appPaths()
  if (process.platform === 'win32' && !process.env.QORVELIUM_HOME) {
    const isOwnDrive = existsSync('D:\\') && (!isOnNetwork('D:\\') || companyDbFile(WINDOWS_DATA_DIR))
    if (isOwnDrive && isWritable(WINDOWS_DATA_DIR)) return WINDOWS_DATA_DIR
  }
  return existsSync(dataDir) ? dataDir : fallbackDataDir
}

/** The data folder set by the environment variable `QORVELIUM_DATA_DIR`. */
export function dataDirFromEnvironment(): string | undefined {
  const named = process.env.QORVELIUM_DATA_DIR
  return named ? resolve(normalizeTypedPath(named)) : undefined
}

/** The folder of the companies' data. `findActiveDbPath` describes the order. */
function getDataPath(): string {
  const { isConfigured, dataPath } = dataConfigService.config
  return followMoves(dataDirFromEnvironment() || (isConfigured && dataPath) || folderWithoutSetup())
}

/** The usual folder can have the data of an earlier program, or a notice that leads there. */
function folderWithoutSetup(): string {
  const folder = getDefaultDataDir()
  return companyDbFile(followMoves(folder)) ? folder : appPaths().dataDir
}

function isWritable(folder: string): boolean {
  try {
    assertWritable(folder, '.write_probe_', 'ok')
    return true
  } catch {
    return false
  }
}

/**
 * On Windows, the file in the program's folder applies to all users of the computer. The one of a user only serves to find
 * the data from a new folder of the program.
 */
function loadConfig(): DataConfig {
  const stored = readSharedConfig() ?? readConfig(appPaths().configFile)
  if (stored) return { ...stored, dataPath: currentPathOf(stored) }
  return {
    dataPath: followMoves(getDefaultDataDir()),
    isConfigured: false,
    serverUrl: 'http://localhost:3000',
    appVersion: '1.0.0',
    lastMigration: null,
    createdAt: nowUtc(),
  }
}

/** A folder inside that of the program has moved with it since it was recorded. */
function currentPathOf({ dataPath = '', home }: DataConfig): string {
  const oldHome = home ?? homeOfEarlierVersion(dataPath)
  return oldHome && dataPath.startsWith(oldHome + sep)
    ? appPaths().home + dataPath.slice(oldHome.length)
    : dataPath
}

/**
 * Earlier versions recorded no `home`. Their own folder was called `data`, with the database at its top. Copies of such a
 * version went on with the books of the original. They recorded their work there in `steps`.
 */
function homeOfEarlierVersion(dataPath: string): string | undefined {
  if (basename(dataPath) !== 'data' || existsSync(join(dataPath, 'database', 'qorvelium.db')))
    return undefined
  const hasWorkedThere = foldersWithBooks('steps > 0').includes(dataPath)
  return hasWorkedThere ? undefined : dirname(dataPath)
}

/** Ignores the configuration of another computer, from which the program's folder was copied without the data. */
function readSharedConfig(): DataConfig | undefined {
  const { configFile, sharedConfigFile } = appPaths()
  const shared = configFile === sharedConfigFile ? undefined : readConfig(sharedConfigFile)
  // A renamed computer still has the data.
  const isFromHere = shared?.computer === hostname() || companyDbFile(shared?.dataPath ?? '')
  return shared?.isConfigured && isFromHere ? shared : undefined
}

function readConfig(file: string): DataConfig | undefined {
  try {
    if (!existsSync(file)) return undefined
    const stored: unknown = JSON.parse(retryWhileLocked(() => readFileSync(file, 'utf8')))
    if (stored && typeof stored === 'object' && !Array.isArray(stored)) return stored as DataConfig
    throw new Error('it holds no JSON object')
  } catch (error) {
    console.warn('[DataConfig] Could not parse config.json, using defaults:', (error as Error).message)
    return undefined
  }
}

/**
 * Follows the notices that moves have left, from folder to folder. The last one may be missing, for example if it is on a
 * drive that is not connected.
 */
export function followMoves(folder: string, before: readonly string[] = []): string {
  const notice = join(folder, MOVED_NOTICE)
  if (!existsSync(notice)) return folder
  const [, rest = ''] = retryWhileLocked(() => readFileSync(notice, 'utf8')).split(NEW_FOLDER_LABEL)
  const [target = ''] = rest.split('\r\n')
  return target && !before.includes(target) ? followMoves(target, [...before, folder]) : folder
}

/**
 * Writes changes to `config.json`, or throws and changes nothing. Use it when the location of the data
 * changes, because the next start opens the database named there. A member that is undefined is removed.
 */
function saveConfigStrictly(updates: DataConfig): DataConfig {
  const { configFile, sharedConfigFile } = appPaths()
  const config = withUpdates(updates)
  for (const file of new Set([configFile, sharedConfigFile])) {
    mkdirSync(dirname(file), { recursive: true })
    writeFileAtomic(file, JSON.stringify(config, null, 2))
  }
  dataConfigService.config = config
  return config
}

/** Applies changes for as long as the server runs, and writes them to `config.json` if possible. */
function saveConfig(updates: DataConfig = {}): DataConfig {
  try {
    return saveConfigStrictly(updates)
  } catch (error) {
    console.error('[DataConfig] Failed to write config.json:', (error as Error).message)
    dataConfigService.config = withUpdates(updates)
    return dataConfigService.config
  }
}

const withUpdates = (updates: DataConfig): DataConfig => ({
  ...dataConfigService.config,
  ...updates,
  computer: hostname(),
  home: appPaths().home,
  updatedAt: nowUtc(),
})

export const dataConfigService = {
  /** The content of `config.json`, read once at the start. */
  config: loadConfig(),
  loadConfig,
  saveConfig,
  saveConfigStrictly,
  getDefaultDataDir,
  getDataPath,
}

/** The company database in a data folder, if it exists. */
export function companyDbFile(folder: string): string | undefined {
  return [join(folder, 'database', 'qorvelium.db'), join(folder, 'qorvelium.db')].find((file) =>
    existsSync(file),
  )
}

/** The path of the company database in a data folder, whether it exists or not. */
export function companyDbPath(folder: string): string {
  const { dataDir, platformDb } = appPaths()
  return companyDbFile(folder) ?? (folder === dataDir ? platformDb : join(folder, 'database', 'qorvelium.db'))
}

/** The data folder of a database file. */
export function folderOf(file: string): string {
  const folder = dirname(file)
  return basename(folder) === 'database' ? dirname(folder) : folder
}

/** The folders in which companies have their books, if those are not in the program's own file. */
export function foldersWithBooks(condition = 'true'): string[] {
  const files = readPlatformFile<{ path: string }>(
    `SELECT DISTINCT path FROM latest_books WHERE ${condition}`,
  )
  return files.map(({ path }) => folderOf(path))
}
