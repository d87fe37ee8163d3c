import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import Database from 'better-sqlite3'

/** What the page engine would otherwise offer to fill in and to keep. */
const PREFERENCES = {
  credentials_enable_service: false,
  profile: { password_manager_enabled: false },
  // Whose browser speaks another language would be offered a translation of every page.
  translate: { enabled: false },
  autofill: { enabled: false, profile_enabled: false, credit_card_enabled: false },
}

/** The folder in which the page engine keeps what pages remember, for as long as this run has it to itself. */
export interface Profile {
  folder: string
  release(): void
}

/** A second program that runs beside the first gets a folder of its own. */
export function claimProfile(userData: string): Profile {
  for (let number = 1; ; number++) {
    const folder = join(userData, number === 1 ? 'window' : `window-${number}`)
    const release = lock(folder)
    if (release) return { folder, release }
  }
}

/** A lock on a database ends with its process, however that ends. */
function lock(folder: string): (() => void) | undefined {
  mkdirSync(join(folder, 'Default'), { recursive: true, mode: 0o700 })
  const file = new Database(join(folder, 'claimed.db'), { timeout: 0 })
  try {
    file.exec('BEGIN EXCLUSIVE')
  } catch (error) {
    file.close()
    if ((error as { code?: string }).code === 'SQLITE_BUSY') return undefined
    throw error
  }
  prepare(folder)
  return () => file.close()
}

/** Only the first run finds none; later ones find what the page engine has made of it. */
function prepare(folder: string): void {
  try {
    writeFileSync(join(folder, 'Default', 'Preferences'), JSON.stringify(PREFERENCES), { flag: 'wx' })
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error
  }
}
