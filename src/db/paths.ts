import { homedir } from 'node:os'
import { join, resolve } from 'node:path'

export interface AppPaths {
  /** The folder of the code. An update replaces it. `QORVELIUM_HOME` does not move it. */
  program: string
  /** `QORVELIUM_HOME`, or else the program folder. */
  home: string
  /** The program's own data folder, which holds the platform database. */
  dataDir: string
  platformDb: string
  /** Records in which folder the company's data lies. */
  configFile: string
  /** The same file, unless Windows users have files of their own. Then it is a copy of the one saved last. */
  sharedConfigFile: string
  /** Pages, styles and images. They belong to the code, so `QORVELIUM_HOME` does not move them. */
  publicDir: string
  /** Installers offered on the public site. They are uploaded, so this folder must be writable. */
  downloadsDir: string
  /** The folder for company data where no better one is found. On Windows, all users of the computer can reach it. */
  fallbackDataDir: string
}

const PROGRAM = resolve(import.meta.dirname, '..', '..')

/**
 * All paths that derive from the program folder. Servers with different
 * `QORVELIUM_HOME` can run side by side.
 */
export function appPaths(): AppPaths {
  const moved = process.env.QORVELIUM_HOME
  const home = moved ? resolve(moved) : PROGRAM
  const dataDir = join(home, 'data')
  const publicDir = join(PROGRAM, 'public')
  const perUser = moved ? undefined : process.env.APPDATA
  const sharedConfigFile = join(dataDir, 'config.json')
  return {
    program: PROGRAM,
    home,
    dataDir,
    platformDb: join(dataDir, 'qorvelium.db'),
    configFile: perUser ? join(perUser, 'QorveliumERP', 'config.json') : sharedConfigFile,
    sharedConfigFile,
    publicDir,
    downloadsDir: join(moved ? home : publicDir, 'downloads'),
    fallbackDataDir:
      process.platform === 'win32' && !moved
        ? 'C:\\QORVELIUM Data'
        : join(moved ? home : homedir(), 'QorveliumERP_Data'),
  }
}
