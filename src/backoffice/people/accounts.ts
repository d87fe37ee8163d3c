import { isPrimary } from '../../../core/administrators.ts'
import { inEitherFile } from '../../access/accounts.ts'
import { centralDb, type Db, onBothFiles } from '../../db/connections.ts'
import type { Ctx } from '../../http/context.ts'
import { Refusal } from '../../http/refusal.ts'

/**
 * Changes an account in the platform file, which is authoritative, and then in the company file, where users
 * sign in. Each file is changed in a transaction of its own.
 */
export function changeAccount(work: (file: Db) => void): void {
  onBothFiles((file) => file.transaction(() => work(file)), centralDb)
}

/** Whether another account has this user name or mail address. Accounts of all companies count. */
export function isTaken(column: 'username' | 'email', value: string, exceptId = ''): boolean {
  const others = `SELECT 1 FROM users WHERE ${column} = ? COLLATE NOCASE AND id <> ?`
  return inEitherFile((file) => file.get(others, value, exceptId)) !== undefined
}

export const isBlockedStatus = (status: string): boolean => ['SUSPENDED', 'DISABLED'].includes(status)

/**
 * Refuses to suspend the acting administrator himself, and the primary administrator, because only that one
 * could undo it.
 */
export function assertMaySuspend({ user }: Ctx, target: { id: string }, status: string): void {
  if (status === 'ACTIVE') return
  if (target.id === user.id) throw new Refusal('لا يمكن تعطيل حساب مسؤول النظام الحالي قيد الاستخدام.')
  if (isPrimary(target)) throw new Refusal(PRIMARY_CANNOT_BE_SUSPENDED)
}

export const PRIMARY_CANNOT_BE_SUSPENDED = 'لا يمكن إيقاف أو تعليق حساب المسؤول العام الرئيسي للمنصة.'

export const MIN_PASSWORD_LENGTH = 8

/** A caller that sends no `confirmPassword` has compared the two inputs itself. */
export function assertPasswordsMatch({ body }: Ctx, missing: string): void {
  if (!body.newPassword) throw new Refusal(missing)
  if ('confirmPassword' in body && body.confirmPassword !== body.newPassword)
    throw new Refusal('كلمتا المرور غير متطابقتين. يرجى التأكد وإعادة المحاولة.')
}
