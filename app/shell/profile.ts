import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import Database from 'better-sqlite3'

/** Turns off password storage, translation and form filling in the browser. */
const PREFERENCES = {
  credentials_enable_service: false,
  profile: { password_manager_enabled: false },
  // A browser in another language would offer to translate every page.
  translate: { enabled: false },
  autofill: { enabled: false, profile_enabled: false, credit_card_enabled: false },
}

/** The profile folder of the browser, reserved for this run of the program. */
export interface Profile {
  folder: string
  release(): void
}

/** If the program is already running, the second one gets a folder of its own. */
export function claimProfile(userData: string): Profile {
  for (let number = 1; ; number++) {
    const folder = join(userData, number === 1 ? 'window' : `window-${number}`)
    const release = lock(folder)
    if (release) return { folder, release }
  }
}

/**
 * Reserves a folder by a database lock, because the system releases that when the process ends, even after a
 * crash.
 */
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
  writePreferences(folder)
  return () => file.close()
}

/** Only the first run writes preferences. Later runs keep the file as the browser has changed it. */
function writePreferences(folder: string): void {
  try {
    writeFileSync(join(folder, 'Default', 'Preferences'), JSON.stringify(PREFERENCES), { flag: 'wx' })
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error
  }
}
