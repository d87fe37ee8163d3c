import { randomBytes } from 'node:crypto'
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { patiently } from './files.ts'
import { appPaths } from './paths.ts'

/**
 * A secret of this installation, made when it is first asked for and kept in a file that only its owner can read. It
 * lies beside the program's own data and never in a database, which is copied and restored elsewhere.
 */
export function installationKey(name: string): string {
  const folder = join(appPaths().dataDir, 'keys')
  const file = join(folder, `${name}.key`)
  const known = read(file)
  if (known) return known
  mkdirSync(folder, { recursive: true, mode: 0o700 })
  try {
    // Another process may have made it in this very moment; then its key holds.
    writeFileSync(file, randomBytes(32).toString('hex'), { mode: 0o600, flag: 'wx' })
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error
  }
  return textIn(file)
}

function read(file: string): string {
  try {
    return textIn(file)
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return ''
    throw error
  }
}

const textIn = (file: string): string => patiently(() => readFileSync(file, 'utf8')).trim()
