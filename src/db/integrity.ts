import { execFile } from 'node:child_process'
import { join } from 'node:path'
import { promisify } from 'node:util'
import type { Connection } from './connection.ts'
import { getDatabase } from './connections.ts'

const REMEMBERED_MS = 10 * 60_000

const checks = new WeakMap<Connection, { until: number; outcome: Promise<string> }>()

/**
 * Checks the company's database and returns "ok" or a description of the fault. The check reads the whole
 * file, so it runs in a child process, and its result is reused for ten minutes.
 */
export function checkIntegrity(connection = getDatabase()): Promise<string> {
  const known = checks.get(connection)
  if (known && known.until > Date.now()) return known.outcome
  const outcome = runCheck(connection)
  checks.set(connection, { until: Date.now() + REMEMBERED_MS, outcome })
  return outcome
}

async function runCheck({ path, closing }: Connection): Promise<string> {
  try {
    const script = join(import.meta.dirname, 'integrityCheck.ts')
    const options = { signal: closing.signal, killSignal: 'SIGKILL' } as const
    const { stdout } = await promisify(execFile)(process.execPath, [script, path], options)
    return stdout.trim()
  } catch (error) {
    // The database was replaced during the check, so the result must be that of the new one.
    if (closing.signal.aborted) return checkIntegrity()
    return `error: ${(error as Error).message}`
  }
}
