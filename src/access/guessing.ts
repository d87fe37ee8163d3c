import { countedAfter } from '../../core/counting.ts'
import { Refusal } from '../http/refusal.ts'
import { isRecent } from './lockout.ts'

/*
 * Counts wrong passwords by caller: the address of a client, or the user who asks for an approval. A correct
 * password does not reset the count, because an attacker may have an account of his own.
 */

const WINDOW_MS = 15 * 60_000
const MOST_FAILURES = 30
const MOST_CALLERS = 10_000

/** The time of each caller's first failure, and the number of failures since then. */
const callers = new Map<string, { since: number; failures: number }>()

/** Refuses a caller with too many wrong passwords within 15 minutes. */
export function assertNotGuessing(caller: string | null | undefined): void {
  const known = caller && callers.get(caller)
  if (!known || known.failures < MOST_FAILURES) return
  if (!isRecent(known.since, WINDOW_MS)) {
    callers.delete(caller)
    return
  }
  const minutes = Math.ceil((known.since + WINDOW_MS - Date.now()) / 60_000)
  throw new Refusal(
    `محاولات خاطئة كثيرة من هذا الجهاز. يرجى المحاولة ${countedAfter('بعد', minutes, 'دقيقة')}.`,
    { code: 'TOO_MANY_ATTEMPTS' },
  )
}

export function noteWrongPassword(caller: string | null | undefined): void {
  if (!caller) return
  const known = callers.get(caller)
  if (known && isRecent(known.since, WINDOW_MS)) {
    known.failures++
    return
  }
  callers.delete(caller)
  callers.set(caller, { since: Date.now(), failures: 1 })
  // A Map keeps the order of insertion, so the oldest entries come first.
  for (const [oldest] of callers) {
    if (callers.size <= MOST_CALLERS) break
    callers.delete(oldest)
  }
}
