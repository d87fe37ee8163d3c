import { settings } from '../company/settings.ts'
import { afterFailure, MAX_FAILURES, secondsLeft } from './lockout.ts'
import { hashPassword, verifyPassword } from './passwords.ts'

const ENABLED = 'tx_protection_enabled'
const PASSWORD_HASH = 'tx_protection_password_hash'
const FAILED_ATTEMPTS = 'tx_protection_failed_attempts'
const LOCKED_UNTIL = 'tx_protection_locked_until'

/** The protection of a company's sensitive operations, which need a manager's approval. */
export interface ProtectionConfig {
  enabled: boolean
  hasPassword: boolean
  failedAttempts: number
  isLocked: boolean
  remainingLockSeconds: number
}

export function getProtectionConfig(companyId: string | null): ProtectionConfig {
  const stored = settings.read(companyId ?? '', [ENABLED, PASSWORD_HASH, FAILED_ATTEMPTS, LOCKED_UNTIL])
  const remainingLockSeconds = secondsLeft(stored[LOCKED_UNTIL], Date.now())
  return {
    enabled: ['true', '1'].includes(stored[ENABLED] ?? ''),
    hasPassword: Boolean(stored[PASSWORD_HASH]),
    failedAttempts: Number.parseInt(stored[FAILED_ATTEMPTS] ?? '', 10) || 0,
    isLocked: remainingLockSeconds > 0,
    remainingLockSeconds,
  }
}

export function isProtectionPassword(companyId: string, password: string): boolean {
  return verifyPassword(password, protectionHash(companyId))
}

export const protectionHash = (companyId: string): string | null => settings.read(companyId, PASSWORD_HASH)

export function switchProtection(companyId: string, enabled: boolean): void {
  settings.write(companyId, ENABLED, String(enabled), 'security')
}

/** Also resets the failed attempts and a lock, which belong to the old password. */
export function setProtectionPassword(companyId: string, password: string): void {
  settings.write(companyId, PASSWORD_HASH, hashPassword(password), 'security')
  forgetWrongPasswords(companyId)
}

/** Counts a wrong password for the whole company. Returns the number of wrong passwords in a row. */
export function countWrongPassword(companyId: string): number {
  const { count, lockedUntil } = afterFailure(getProtectionConfig(companyId).failedAttempts, Date.now())
  settings.write(companyId, FAILED_ATTEMPTS, String(Math.min(count, MAX_FAILURES)), 'security')
  if (lockedUntil) settings.write(companyId, LOCKED_UNTIL, lockedUntil, 'security')
  return count
}

export function forgetWrongPasswords(companyId: string): void {
  settings.write(companyId, FAILED_ATTEMPTS, '0', 'security')
  settings.remove(companyId, LOCKED_UNTIL)
}
