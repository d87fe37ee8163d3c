import { parseToUtcDate } from '../../core/dates.ts'

/**
 * Wrong passwords in a row until a lock. The messages of `signIn.ts`, `desktopSignIn.ts` and `approval.ts` state both
 * numbers.
 */
export const MAX_FAILURES = 5
const LOCK_MINUTES = 15

export interface FailureCount {
  count: number
  /** Further attempts are refused until then. Missing while there are fewer than five failures. */
  lockedUntil?: string
}

/**
 * Counts one more wrong password. An expired lock does not reset the count, so the next failure locks again
 * at once.
 */
export function afterFailure(count: number | null, now: number): FailureCount {
  const failures = (count ?? 0) + 1
  if (failures < MAX_FAILURES) return { count: failures }
  return { count: failures, lockedUntil: new Date(now + LOCK_MINUTES * 60_000).toISOString() }
}

/**
 * The seconds until a lock ends, rounded up; 0 if there is none. A lock that ends later than any lock can was
 * set by a wrong clock, and is ignored.
 */
export function secondsLeft(until: string | null | undefined, now: number): number {
  const left = Math.ceil(((parseToUtcDate(until)?.getTime() ?? 0) - now) / 1000)
  return left > 0 && left <= LOCK_MINUTES * 60 ? left : 0
}

/** The minutes until a lock ends, for messages. */
export function minutesLeft(until: string | null | undefined, now: number): number {
  return Math.ceil(secondsLeft(until, now) / 60)
}

/**
 * Whether an instant lies within the last `withinMs`. An instant in the future comes from a wrong clock and
 * does not count.
 */
export function isRecent(instant: number, withinMs: number, now = Date.now()): boolean {
  return instant <= now && instant > now - withinMs
}
