import { existsSync, mkdirSync, readFileSync } from 'node:fs'
import { dirname, join, resolve } from 'node:path'
import { nowUtc } from '../../core/dates.ts'
import { isOnNetwork, meantPath, patiently, tryWriting, writeFileAtomic } from './files.ts'
import { appPaths } from './paths.ts'

/** The record in config.json of where the company's data lies. Files of earlier versions lack some of it. */
export interface DataConfig {
  /** The folder with the company's data. */
  dataPath?: string
  /** Whether somebody has set the program up; until then `dataPath` is only a proposal. */
  isConfigured?: boolean
  serverUrl?: string
  appVersion?: string
  lastMigration?: Relocation | null
  createdAt?: string
  updatedAt?: string
  configuredAt?: string
  /** The company that the installation was set up for. */
  activeCompanyId?: string | null
  activeCompanyName?: string | null
  activeCompanyEmail?: string | null
}

/** A move of the data to another folder. */
export interface Relocation {
  migratedAt: string
  fromPath: string
  toPath: string
  /** The SHA-256 that the database had in both places; null when there was none to move. */
  verifiedChecksum: string | null
}

/** The notice that a move of the data leaves in the old folder, and the words there before the new one. */
export const MOVED_NOTICE = 'SAFELY_MIGRATED_TO_NEW_LOCATION.txt'
export const NEW_PLACE = 'الموقع الجديد النشط: '

const WINDOWS_DATA_DIR = 'D:\\QORVELIUM Data'
const WINDOWS_FALLBACK_DIR = 'C:\\QORVELIUM Data'

/** The folder in which company data is looked for, and put, as long as nobody has chosen another one. */
function getDefaultDataDir(): string {
  const { dataDir, fallbackDataDir } = appPaths()
  if (process.platform === 'win32' && !process.env.QORVELIUM_HOME) {
    const isOwnDrive = existsSync('D:\\') && (!isOnNetwork('D:\\') || companyDbFile(WINDOWS_DATA_DIR))
    if (isOwnDrive && isWritable(WINDOWS_DATA_DIR)) return WINDOWS_DATA_DIR
    return existsSync(dataDir) ? dataDir : WINDOWS_FALLBACK_DIR
  }
  return existsSync(dataDir) ? dataDir : fallbackDataDir
}

/** The folder with the company's data that the server's environment names. */
export function namedDataDir(): string | undefined {
  const named = process.env.QORVELIUM_DATA_DIR
  return named ? resolve(meantPath(named)) : undefined
}

/** The folder with the company's data. */
function getDataPath(): string {
  const named = namedDataDir()
  if (named) return moveOutOf(named)?.to ?? named
  const { dataPath } = dataConfigService.config
  if (dataPath && existsSync(dataPath)) return dataPath
  const { dataDir } = appPaths()
  return existsSync(dataDir) ? dataDir : getDefaultDataDir()
}

function isWritable(folder: string): boolean {
  try {
    tryWriting(folder, '.write_probe_', 'ok')
    return true
  } catch {
    return false
  }
}

function loadConfig(): DataConfig {
  const { configFile } = appPaths()
  try {
    if (existsSync(configFile)) {
      const stored: unknown = JSON.parse(patiently(() => readFileSync(configFile, 'utf8')))
      if (stored && typeof stored === 'object' && !Array.isArray(stored)) return stored as DataConfig
      throw new Error('it holds no JSON object')
    }
  } catch (error) {
    console.warn('[DataConfig] Could not parse config.json, using defaults:', (error as Error).message)
  }
  return {
    dataPath: followMoves(getDefaultDataDir()),
    isConfigured: false,
    serverUrl: 'http://localhost:3000',
    appVersion: '1.0.0',
    lastMigration: null,
    createdAt: nowUtc(),
  }
}

/**
 * Where the data of a folder lies now, as far as the notices lead to a database. Without config.json, which each user
 * of a Windows machine has for himself, nothing else tells that the one in the folder is out of use.
 */
export function followMoves(folder: string, before: readonly string[] = []): string {
  const notice = join(folder, MOVED_NOTICE)
  if (!existsSync(notice)) return folder
  const [, rest = ''] = patiently(() => readFileSync(notice, 'utf8')).split(NEW_PLACE)
  const [place = ''] = rest.split('\r\n')
  const isKnown = place && !before.includes(place) && companyDbFile(place)
  return isKnown ? followMoves(place, [...before, folder]) : folder
}

/**
 * Changes config.json, or raises an error and leaves everything as it was. For whoever decides where the data
 * lies: the next start opens the database that the file names. A member given as undefined is removed.
 */
function saveConfigStrictly(updates: DataConfig): DataConfig {
  const { configFile } = appPaths()
  const config = withUpdates(updates)
  mkdirSync(dirname(configFile), { recursive: true })
  writeFileAtomic(configFile, JSON.stringify(config, null, 2))
  dataConfigService.config = config
  return config
}

/** Changes the configuration for as long as the server runs, and config.json if it can be written. */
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
  updatedAt: nowUtc(),
})

export const dataConfigService = {
  /** What config.json holds. The file is read once; whoever changes it by hand starts the server again. */
  config: loadConfig(),
  loadConfig,
  saveConfig,
  saveConfigStrictly,
  getDefaultDataDir,
  getDataPath,
}

/** From where to where the data went that once lay in a folder, or in the one around it, if it is gone from there. */
export function moveOutOf(folder: string): { from: string; to: string } | undefined {
  const from = [folder, dirname(folder)].find((place) => existsSync(join(place, MOVED_NOTICE)))
  const to = dataConfigService.config.dataPath
  return from && to && resolve(to) !== from ? { from, to } : undefined
}

/** The company database that a data folder holds, if there is one. */
export function companyDbFile(folder: string): string | undefined {
  return [join(folder, 'database', 'qorvelium.db'), join(folder, 'qorvelium.db')].find((file) =>
    existsSync(file),
  )
}

/** Where a data folder has its company database, or will have it. */
export function companyDbPath(folder: string): string {
  return companyDbFile(folder) ?? join(folder, 'database', 'qorvelium.db')
}
