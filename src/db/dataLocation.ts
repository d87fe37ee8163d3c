/**
 * Determines the folder of the company's data from the environment, `config.json` and the notices that
 * earlier moves have left.
 */
import { existsSync, mkdirSync, readFileSync } from 'node:fs'
import { hostname } from 'node:os'
import { basename, dirname, join, resolve } from 'node:path'
import { nowUtc } from '../../core/dates.ts'
import {
  assertWritable,
  isOnNetwork,
  normalizeTypedPath,
  retryWhileLocked,
  writeFileAtomic,
} from './files.ts'
import { appPaths } from './paths.ts'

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
  /** In the file that Windows users share: where it was written, because the program's folder may be copied. */
  computer?: string
  /** The home folder of the program that has saved this. It differs if the program was copied or moved since. */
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

/** The folder for company data as long as none has been chosen. */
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

function getDataPath(): string {
  const named = dataDirFromEnvironment()
  if (named) return findMoveFrom(named)?.to ?? named
  const { dataPath } = dataConfigService.config
  if (dataPath && existsSync(dataPath)) return dataPath
  const { dataDir } = appPaths()
  return existsSync(dataDir) ? dataDir : getDefaultDataDir()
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
 * On Windows each user has a configuration. The one saved last is also kept for all users: it applies to those who have
 * none, or whose data has been moved by another user since.
 */
function loadConfig(): DataConfig {
  const own = readConfig(appPaths().configFile)
  const shared = readSharedConfig()
  if (own && !shared) shareConfig(own)
  const isOutdated = !own?.isConfigured || (!hasData(own) && isNewer(shared, own))
  return (
    (isOutdated ? shared : undefined) ??
    own ?? {
      dataPath: followMoves(getDefaultDataDir()),
      isConfigured: false,
      serverUrl: 'http://localhost:3000',
      appVersion: '1.0.0',
      lastMigration: null,
      createdAt: nowUtc(),
    }
  )
}

/** A folder from which the data was moved keeps an old copy. */
const hasData = ({ dataPath }: DataConfig): boolean =>
  Boolean(dataPath && companyDbFile(dataPath) && !existsSync(join(dataPath, MOVED_NOTICE)))

const isNewer = (one: DataConfig | undefined, other: DataConfig): boolean =>
  (one?.updatedAt ?? '') > (other.updatedAt ?? '')

/** Ignores the configuration of another computer, from which the program's folder was copied without the data. */
function readSharedConfig(): DataConfig | undefined {
  const { configFile, sharedConfigFile } = appPaths()
  const shared = configFile === sharedConfigFile ? undefined : readConfig(sharedConfigFile)
  // A renamed computer still has the data.
  return shared && (shared.computer === hostname() || hasData(shared)) ? shared : undefined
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
 * Lets other Windows users of this computer open the same data. Without a configuration, the program would open its own
 * database for them: the company's users can sign in there, but what they enter is missing in the company's books.
 */
function shareConfig(config: DataConfig): void {
  const { configFile, sharedConfigFile } = appPaths()
  if (configFile === sharedConfigFile || !config.isConfigured) return
  try {
    writeFileAtomic(sharedConfigFile, JSON.stringify({ ...config, computer: hostname() }, null, 2))
  } catch (error) {
    console.warn(
      '[DataConfig] Other users of this computer will not find the data:',
      (error as Error).message,
    )
  }
}

/**
 * Follows the notices that moves have left, from folder to folder, and returns the last one that holds a
 * database. On Windows each user has a `config.json` of their own, so for another user only these notices
 * tell that a folder is out of use.
 */
export function followMoves(folder: string, before: readonly string[] = []): string {
  const notice = join(folder, MOVED_NOTICE)
  if (!existsSync(notice)) return folder
  const [, rest = ''] = retryWhileLocked(() => readFileSync(notice, 'utf8')).split(NEW_FOLDER_LABEL)
  const [target = ''] = rest.split('\r\n')
  const isKnown = target && !before.includes(target) && companyDbFile(target)
  return isKnown ? followMoves(target, [...before, folder]) : folder
}

/**
 * Writes changes to `config.json`, or throws and changes nothing. Use it when the location of the data
 * changes, because the next start opens the database named there. A member that is undefined is removed.
 */
function saveConfigStrictly(updates: DataConfig): DataConfig {
  const { configFile } = appPaths()
  const config = withUpdates(updates)
  mkdirSync(dirname(configFile), { recursive: true })
  writeFileAtomic(configFile, JSON.stringify(config, null, 2))
  shareConfig(config)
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

/** The move of the data out of a folder, or out of its parent folder, if the data now lies elsewhere. */
export function findMoveFrom(folder: string): { from: string; to: string } | undefined {
  const from = [folder, dirname(folder)].find((one) => existsSync(join(one, MOVED_NOTICE)))
  const to = dataConfigService.config.dataPath
  return from && to && resolve(to) !== from ? { from, to } : undefined
}

/** The company database in a data folder, if it exists. */
export function companyDbFile(folder: string): string | undefined {
  return [join(folder, 'database', 'qorvelium.db'), join(folder, 'qorvelium.db')].find((file) =>
    existsSync(file),
  )
}

/** The path of the company database in a data folder, whether it exists or not. */
export function companyDbPath(folder: string): string {
  return companyDbFile(folder) ?? join(folder, 'database', 'qorvelium.db')
}

/** The data folder of a database file. */
export const folderOf = (file: string): string =>
  basename(dirname(file)) === 'database' ? dirname(dirname(file)) : dirname(file)
