import { parseToUtcDate } from '../../core/dates.ts'

const MOST_FAILURES = 5
const LOCK_MINUTES = 15

export interface FailureCount {
  count: number
  /** The instant until which further attempts are refused, once there have been too many. */
  lockedUntil?: string
}

/** One more wrong password. A lock that has run out leaves the count, so the next failure locks again at once. */
export function afterFailure(count: number | null, now: number): FailureCount {
  const failures = (count ?? 0) + 1
  if (failures < MOST_FAILURES) return { count: failures }
  return { count: failures, lockedUntil: new Date(now + LOCK_MINUTES * 60_000).toISOString() }
}

/**
 * How many seconds a lock still holds, rounded up; 0 when there is none. One that is said to hold for longer than locks do
 * was set by a clock that was wrong.
 */
export function secondsLeft(until: string | null | undefined, now: number): number {
  const left = Math.ceil(((parseToUtcDate(until)?.getTime() ?? 0) - now) / 1000)
  return left > 0 && left <= LOCK_MINUTES * 60 ? left : 0
}

/** The same in minutes, as people are told. */
export function minutesLeft(until: string | null | undefined, now: number): number {
  return Math.ceil(secondsLeft(until, now) / 60)
}

/** Whether something happened within the last while. What lies in the future was noted by a clock that was wrong. */
export function isRecent(instant: number, withinMs: number, now = Date.now()): boolean {
  return instant <= now && instant > now - withinMs
}
