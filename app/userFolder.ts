import { homedir } from 'node:os'
import { join } from 'node:path'
import { appPaths } from '../src/db/paths.ts'

/**
 * The folder for this user's settings. `QORVELIUM_HOME` moves it too, so that several programs can run side
 * by side.
 */
export function userDataFolder(): string {
  if (process.env.QORVELIUM_HOME) return join(appPaths().home, 'desktop')
  const { APPDATA, XDG_CONFIG_HOME } = process.env
  const perUser =
    { win32: APPDATA, darwin: join(homedir(), 'Library', 'Application Support') }[
      process.platform as string
    ] ||
    XDG_CONFIG_HOME ||
    join(homedir(), '.config')
  return join(perUser, 'qorvelium')
}

/** The folder for settings that apply to all Windows users of this computer. Other systems have none. */
export function sharedFolder(): string | undefined {
  const { configFile, sharedConfigFile, dataDir } = appPaths()
  return configFile === sharedConfigFile ? undefined : dataDir
}
