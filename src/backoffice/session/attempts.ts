import { randomUUID } from 'node:crypto'
import { centralDb } from '../../db/connections.ts'
import { insertRow } from '../../db/rows.ts'
import { inList } from '../../db/sql.ts'

/** Failed sign-ins from one address until it is blocked. */
export const MAX_FAILURES_OF_ADDRESS = 5
const FAILURE_WINDOW = '-15 minutes'
const KNOWN_ADDRESS_PERIOD = '-30 days'

export interface Attempt {
  address: string
  name: string
}

export function recentFailures(address: string): number {
  const found = centralDb.get<{ count: number }>(
    `SELECT COUNT(*) AS count FROM admin_login_attempts
     WHERE ip_address = ? AND success = 0 AND attempt_time BETWEEN datetime('now', ?) AND datetime('now')`,
    address,
    FAILURE_WINDOW,
  )
  return found?.count ?? 0
}

/** Whether one of these names has signed in from the address within the last 30 days. */
export function hasSignedInFrom(address: string, names: readonly string[]): boolean {
  const { sql, params } = inList('username', names)
  const success = `SELECT 1 FROM admin_login_attempts
    WHERE ip_address = ? AND success = 1 AND attempt_time BETWEEN datetime('now', ?) AND datetime('now') AND ${sql}`
  return centralDb.get(success, address, KNOWN_ADDRESS_PERIOD, ...params) !== undefined
}

export function recordFailure(attempt: Attempt): void {
  recordAttempt(attempt, 0)
}

/** Also deletes the failures recorded for this address and this name. */
export function recordSuccess(attempt: Attempt): void {
  recordAttempt(attempt, 1)
  centralDb.run(
    'DELETE FROM admin_login_attempts WHERE success = 0 AND (ip_address = ? OR username = ?)',
    attempt.address,
    attempt.name,
  )
}

function recordAttempt({ address, name }: Attempt, success: 0 | 1): void {
  const id = `att_${Date.now()}_${randomUUID().slice(0, 5)}`
  insertRow('admin_login_attempts', { id, ip_address: address, username: name, success }, centralDb)
}
