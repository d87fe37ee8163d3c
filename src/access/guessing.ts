import { countedAfter } from '../../core/counting.ts'
import { Refusal } from '../http/refusal.ts'
import { isRecent } from './lockout.ts'

/*
 * Wrong passwords by where they come from: the address of a caller, or the user who asks for an approval. A right one
 * in between changes nothing, since whoever guesses at others may have an account of his own.
 */

const WINDOW_MS = 15 * 60_000
const MOST_FAILURES = 30
const MOST_CALLERS = 10_000

/** When each of them began to fail, and how often he has since. */
const callers = new Map<string, { since: number; failures: number }>()

/** Refuses a caller who has tried too many wrong passwords within a quarter of an hour. */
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
  // The oldest come first.
  for (const [oldest] of callers) {
    if (callers.size <= MOST_CALLERS) break
    callers.delete(oldest)
  }
}
