/** Limits how many companies one client address can create. Failed attempts do not count. */
import { isRecent } from '../access/lockout.ts'
import { Refusal } from '../http/refusal.ts'
import { RATE_LIMIT_POLICY } from '../platform/inquiries/limits.ts'

/**
 * The times of recent sign-ups by address. The address without a sign-up for the longest time comes first.
 */
const signUps = new Map<string, number[]>()

const recentFrom = (address: string): number[] => {
  const windowMs = RATE_LIMIT_POLICY.getWindowMinutes() * 60_000
  return (signUps.get(address) ?? []).filter((instant) => isRecent(instant, windowMs))
}

export function assertMaySignUp(address: string): void {
  if (recentFrom(address).length < RATE_LIMIT_POLICY.getEffectiveLimit(address)) return
  throw new Refusal(
    'سُجّلت منشآت كثيرة من هذا الجهاز خلال وقت قصير. يرجى الانتظار قليلاً قبل المحاولة مرة أخرى.',
    { status: 429, code: 'RATE_LIMIT_EXCEEDED' },
  )
}

export function recordSignUp(address: string): void {
  const instants = [...recentFrom(address), Date.now()]
  signUps.delete(address)
  signUps.set(address, instants)
  for (const [silent] of signUps) {
    if (recentFrom(silent).length > 0) break
    signUps.delete(silent)
  }
}
