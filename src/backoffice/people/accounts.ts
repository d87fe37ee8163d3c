import { isPrimary } from '../../../core/administrators.ts'
import { inEitherFile } from '../../access/accounts.ts'
import { centralDb, type Db, onBothFiles } from '../../db/connections.ts'
import type { Ctx } from '../../http/context.ts'
import { Refusal } from '../../http/refusal.ts'

/**
 * Changes an account where the platform keeps it, and then what the company file has of it: people sign in there. Each
 * file gets the whole change or nothing of it.
 */
export function changeAccount(work: (file: Db) => void): void {
  onBothFiles((file) => file.transaction(() => work(file)), centralDb)
}

/** Whether another account, of whatever company, has a user name or a mail address. */
export function isTaken(column: 'username' | 'email', value: string, exceptId = ''): boolean {
  const others = `SELECT 1 FROM users WHERE ${column} = ? COLLATE NOCASE AND id <> ?`
  return inEitherFile((file) => file.get(others, value, exceptId)) !== undefined
}

/** States that end the sessions of an account. */
export const endsSessions = (status: string): boolean => ['SUSPENDED', 'DISABLED'].includes(status)

/** Nobody shuts himself out, and nobody the one who alone could let the others in again. */
export function assertMayStop({ user }: Ctx, target: { id: string }, status: string): void {
  if (status === 'ACTIVE') return
  if (target.id === user.id) throw new Refusal('لا يمكن تعطيل حساب مسؤول النظام الحالي قيد الاستخدام.')
  if (isPrimary(target)) throw new Refusal(PRIMARY_STAYS)
}

export const PRIMARY_STAYS = 'لا يمكن إيقاف أو تعليق حساب المسؤول العام الرئيسي للمنصة.'

export const SHORTEST_PASSWORD = 8

/** A new password that is typed twice. Whoever sends it once has compared it himself. */
export function assertTypedAlike({ body }: Ctx, missing: string): void {
  if (!body.newPassword) throw new Refusal(missing)
  if ('confirmPassword' in body && body.confirmPassword !== body.newPassword)
    throw new Refusal('كلمتا المرور غير متطابقتين. يرجى التأكد وإعادة المحاولة.')
}
