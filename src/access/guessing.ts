import { countedAfter } from '../../core/counting.ts'
import { Refusal } from '../http/refusal.ts'
import { isRecent } from './lockout.ts'

/*
 * Counts wrong passwords by caller: the address of a client, or the user who asks for an approval. A correct
 * password does not reset the count, because an attacker may have an account of his own.
 */

const WINDOW_MS = 15 * 60_000
const MAX_FAILURES_OF_CALLER = 30
const MAX_CALLERS = 10_000

/** The time of each caller's first failure, and the number of failures since then. */
const callers = new Map<string, { since: number; failures: number }>()

/** Refuses a caller with too many wrong passwords within 15 minutes. */
export function assertNotGuessing(caller: string | null | undefined): void {
  const record = caller && callers.get(caller)
  if (!record || record.failures < MAX_FAILURES_OF_CALLER) return
  if (!isRecent(record.since, WINDOW_MS)) {
    callers.delete(caller)
    return
  }
  const minutes = Math.ceil((record.since + WINDOW_MS - Date.now()) / 60_000)
  throw new Refusal(
    `محاولات خاطئة كثيرة من هذا الجهاز. يرجى المحاولة ${countedAfter('بعد', minutes, 'دقيقة')}.`,
    { code: 'TOO_MANY_ATTEMPTS' },
  )
}

export function recordWrongPassword(caller: string | null | undefined): void {
  if (!caller) return
  const record = callers.get(caller)
  if (record && isRecent(record.since, WINDOW_MS)) {
    record.failures++
    return
  }
  callers.delete(caller)
  callers.set(caller, { since: Date.now(), failures: 1 })
  // A Map keeps the order of insertion, so the oldest entries come first.
  for (const [oldest] of callers) {
    if (callers.size <= MAX_CALLERS) break
    callers.delete(oldest)
  }
}
