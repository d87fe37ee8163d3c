/*
 * Finds a Chromium-based browser by testing whether files exist, without starting any of them. An
 * environment variable comes first, then the folders in PATH, then the usual installation folders
 * of the platform.
 */
import { existsSync } from 'node:fs'
import { platform } from 'node:os'
import { delimiter, join } from 'node:path'

const COMMANDS = ['chromium', 'chromium-browser', 'google-chrome', 'google-chrome-stable', 'microsoft-edge']

/** Installation folders that are not in PATH. */
const INSTALL_LOCATIONS: Partial<Record<NodeJS.Platform, string[]>> = {
  win32: [process.env.ProgramFiles, process.env['ProgramFiles(x86)'], process.env.LOCALAPPDATA].flatMap(
    (folder) =>
      folder
        ? ['Microsoft\\Edge\\Application\\msedge.exe', 'Google\\Chrome\\Application\\chrome.exe'].map(
            (file) => join(folder, file),
          )
        : [],
  ),
  darwin: [
    '/Applications/Google Chrome.app/Contents/MacOS/Google Chrome',
    '/Applications/Microsoft Edge.app/Contents/MacOS/Microsoft Edge',
    '/Applications/Chromium.app/Contents/MacOS/Chromium',
  ],
}

/** The browser that `QORVELIUM_CHROMIUM` names, or else an installed one. */
export function installedBrowser(): string | undefined {
  const named = process.env.QORVELIUM_CHROMIUM
  // A wrong path stops here, so that another browser does not silently take its place. An empty
  // variable counts as unset.
  if (named && !existsSync(named)) throw new Error(`There is no browser at QORVELIUM_CHROMIUM: ${named}`)
  if (named) return named
  const folders = (process.env.PATH ?? '').split(delimiter)
  // The order of PATH outranks the order of names: with `/a:/b`, `/a/microsoft-edge` is tested
  // before `/b/chromium`.
  const commands = folders.flatMap((folder) => COMMANDS.map((name) => join(folder, name)))
  // A platform without a list adds nothing, and the result is undefined if no file exists.
  return [...commands, ...(INSTALL_LOCATIONS[platform()] ?? [])].find((file) => existsSync(file))
}
