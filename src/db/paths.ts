import { homedir } from 'node:os'
import { join, resolve } from 'node:path'

export interface AppPaths {
  /** Where the code lies. An update replaces it, whatever `QORVELIUM_HOME` says. */
  program: string
  /** The program's own folder, or the one that `QORVELIUM_HOME` names. */
  home: string
  /** The program's own data folder, which holds the platform database. */
  dataDir: string
  platformDb: string
  /** The record of where the company's data lies. */
  configFile: string
  /** Pages, styles and images; they come with the program and do not move with its home. */
  publicDir: string
  /** The installers that the public site offers. They are uploaded, so they lie where the program writes. */
  downloadsDir: string
  /** Where company data goes on a machine that offers no better place. */
  fallbackDataDir: string
}

const PROGRAM = resolve(import.meta.dirname, '..', '..')

/** All places that derive from the program's folder. `QORVELIUM_HOME` moves them, so servers run side by side. */
export function appPaths(): AppPaths {
  const moved = process.env.QORVELIUM_HOME
  const home = moved ? resolve(moved) : PROGRAM
  const dataDir = join(home, 'data')
  const publicDir = join(PROGRAM, 'public')
  const perUser = moved ? undefined : process.env.APPDATA
  return {
    program: PROGRAM,
    home,
    dataDir,
    platformDb: join(dataDir, 'qorvelium.db'),
    configFile: join(perUser ? join(perUser, 'QorveliumERP') : dataDir, 'config.json'),
    publicDir,
    downloadsDir: join(moved ? home : publicDir, 'downloads'),
    fallbackDataDir: join(moved ? home : homedir(), 'QorveliumERP_Data'),
  }
}
