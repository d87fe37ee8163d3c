import { randomBytes } from 'node:crypto'
import { mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { retryWhileLocked } from './files.ts'
import { appPaths } from './paths.ts'

/**
 * Returns a secret key of this installation and creates it on first use. The key file is readable for its
 * owner only. It lies in the program's data folder and never in a database, because databases are copied
 * and restored elsewhere.
 */
export function installationKey(name: string): string {
  const folder = join(appPaths().dataDir, 'keys')
  const file = join(folder, `${name}.key`)
  const known = readIfExists(file)
  if (known) return known
  // After a power cut, the file can be there without its content.
  if (known === '') rmSync(file)
  mkdirSync(folder, { recursive: true, mode: 0o700 })
  try {
    // If another process has created the key in the meantime, that key is used.
    writeFileSync(file, randomBytes(32).toString('hex'), { mode: 0o600, flag: 'wx', flush: true })
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'EEXIST') {
      // A full disk leaves an empty file, which would pass for the key from then on.
      rmSync(file, { force: true })
      throw error
    }
  }
  return textIn(file)
}

function readIfExists(file: string): string | undefined {
  try {
    return textIn(file)
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return undefined
    throw error
  }
}

const textIn = (file: string): string => retryWhileLocked(() => readFileSync(file, 'utf8')).trim()
