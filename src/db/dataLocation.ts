import { existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { appPaths } from './paths.ts'

/** The record in config.json of where the company's data lies. */
export interface DataConfig {
  dataPath: string
  isConfigured: boolean
  /** The company that the installation was set up for. */
  activeCompanyId?: string
  serverUrl: string
  appVersion: string
  lastMigration: unknown
  createdAt: string
}

const WINDOWS_DATA_DIR = 'D:\\QORVELIUM Data'
const WINDOWS_FALLBACK_DIR = 'C:\\QORVELIUM Data'

/** The folder in which company data is looked for, and put, as long as nobody has chosen another one. */
function getDefaultDataDir(): string {
  const { dataDir, fallbackDataDir } = appPaths()
  if (process.platform === 'win32' && !process.env.QORVELIUM_HOME) {
    if (existsSync('D:\\') && isWritable(WINDOWS_DATA_DIR)) return WINDOWS_DATA_DIR
    return existsSync(dataDir) ? dataDir : WINDOWS_FALLBACK_DIR
  }
  return existsSync(dataDir) ? dataDir : fallbackDataDir
}

function isWritable(folder: string): boolean {
  const probe = join(folder, `.write_probe_${Date.now()}`)
  try {
    mkdirSync(folder, { recursive: true })
    writeFileSync(probe, 'ok')
    rmSync(probe)
    return true
  } catch {
    return false
  }
}

function loadConfig(): DataConfig {
  const { configFile } = appPaths()
  try {
    if (existsSync(configFile)) {
      const stored: unknown = JSON.parse(readFileSync(configFile, 'utf8'))
      if (stored && typeof stored === 'object' && !Array.isArray(stored)) return stored as DataConfig
      throw new Error('it holds no JSON object')
    }
  } catch (error) {
    console.warn('[DataConfig] Could not parse config.json, using defaults:', (error as Error).message)
  }
  return {
    dataPath: getDefaultDataDir(),
    isConfigured: false,
    serverUrl: 'http://localhost:3000',
    appVersion: '1.0.0',
    lastMigration: null,
    createdAt: new Date().toISOString(),
  }
}

export const dataConfigService = { config: loadConfig(), loadConfig, getDefaultDataDir }

/** The notice that a move of the data leaves in the old folder. */
export const MOVED_NOTICE = 'SAFELY_MIGRATED_TO_NEW_LOCATION.txt'

/** The company database that a data folder holds, if there is one. */
export function companyDbFile(folder: string): string | undefined {
  return [join(folder, 'database', 'qorvelium.db'), join(folder, 'qorvelium.db')].find((file) =>
    existsSync(file),
  )
}
