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

/** How many seconds a lock still holds, rounded up; 0 when there is none. */
export function secondsLeft(until: string | null | undefined, now: number): number {
  const left = (parseToUtcDate(until)?.getTime() ?? 0) - now
  return Math.max(0, Math.ceil(left / 1000))
}

/** The same in minutes, as people are told. */
export function minutesLeft(until: string | null | undefined, now: number): number {
  return Math.ceil(secondsLeft(until, now) / 60)
}
