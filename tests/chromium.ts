import { existsSync } from 'node:fs'
import { delimiter, join } from 'node:path'

const NAMES = ['chromium', 'chromium-browser', 'google-chrome', 'google-chrome-stable']

/** The browser of this machine: the one that `QORVELIUM_CHROMIUM` names, one on the PATH, or an installed one. */
export function findChromium(): { executablePath: string } | { channel: string } {
  const named = process.env.QORVELIUM_CHROMIUM
  if (named) return { executablePath: named }
  const folders = (process.env.PATH ?? '').split(delimiter)
  const executablePath = folders.flatMap((folder) => NAMES.map((name) => join(folder, name))).find(existsSync)
  return executablePath ? { executablePath } : { channel: process.platform === 'win32' ? 'msedge' : 'chrome' }
}
