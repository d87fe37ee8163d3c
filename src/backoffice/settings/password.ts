import { textOf } from '../../../core/text.ts'
import { passwordColumns, verifyPassword, withKeys, withNewHash } from '../../access/passwords.ts'
import { updateRow } from '../../db/rows.ts'
import { insertIfMissing } from '../../db/schema.ts'
import type { Row } from '../../db/sql.ts'
import type { Ctx } from '../../http/context.ts'
import { closeInvalidStreams } from '../../http/events.ts'
import { Refusal } from '../../http/refusal.ts'
import { auditAdministratorAction } from '../frame.ts'
import { changeAccount, MIN_PASSWORD_LENGTH } from '../people/accounts.ts'
import { readBothFiles } from './bothFiles.ts'
import { sessionsOf } from './sessions.ts'

export interface PasswordChange {
  success: true
  message: string
  allSessionsRevoked: true
  sessionsRevoked: number
  revokedCount: number
}

/** The accepted field names for each password. The first one with a value counts. */
const FIELDS = {
  current: ['currentPassword', 'current_password', 'oldPassword', 'old_password', 'current_pass'],
  next: ['newPassword', 'new_password', 'new_pass'],
  confirmation: ['confirmPassword', 'confirm_password', 'confirm_pass', 'password_confirmation'],
}

const logChange = (text: string): void => console.log(`[BackOffice] Password change: ${text}`)

/**
 * Changes the administrator's own password and ends all of his sessions, including the current one. Other
 * requests run while the password hashes are computed, so `replacePassword` reads the account again.
 */
export async function changePassword(ctx: Ctx): Promise<PasswordChange> {
  const { id } = ctx.user
  logChange(`asked for by ${id}`)
  try {
    const { current, next } = passwordsIn(ctx.body)
    const hashes = accountRowsOf(id).map(({ password_hash }) => password_hash)
    const change = () => withNewHash(next, () => replacePassword(ctx, current, next))
    const trimmed = current.trim()
    return await withKeys(current, hashes, () =>
      trimmed === current ? change() : withKeys(trimmed, hashes, change),
    )
  } catch (error) {
    logChange(`refused, ${(error as Error).message}`)
    throw error
  }
}

/** Keeps the current password as typed and trims the new one. */
function passwordsIn(body: Ctx['body']): { current: string; next: string } {
  const sent = (names: readonly string[]): string => {
    const value = names.map((name) => body[name]).find((found) => found !== undefined && found !== null)
    return typeof value === 'string' ? value : textOf(value || '')
  }
  const current = sent(FIELDS.current)
  const typed = sent(FIELDS.next)
  const confirmation = sent(FIELDS.confirmation)
  const next = typed.trim()
  if (!current || !typed || !confirmation)
    throw new Refusal('يرجى ملء جميع حقول كلمة المرور (الحالية، الجديدة، وتأكيد الجديدة).')
  if (next !== confirmation.trim()) throw new Refusal('كلمة المرور الجديدة وتأكيدها غير متطابقين.')
  if (next.length < MIN_PASSWORD_LENGTH)
    throw new Refusal('كلمة المرور الجديدة يجب أن تتكون من 8 خانات على الأقل.')
  if (current.trim() === next)
    throw new Refusal('كلمة المرور الجديدة يجب أن تكون مختلفة عن كلمة المرور الحالية.')
  return { current, next }
}

type AccountRow = Row & { id: string; password_hash: string | null }

/** The account in the platform file, then its copy in the company file. Missing rows are left out. */
const accountRowsOf = (id: string): AccountRow[] =>
  readBothFiles((file) =>
    file.get<AccountRow>(
      `SELECT id, company_id, name, username, email, phone, password_hash, status, is_super_admin,
         is_primary_super_admin, company_access_scope
       FROM users WHERE id = ?`,
      id,
    ),
  ).filter((row) => row !== undefined)

function replacePassword(ctx: Ctx, current: string, next: string): PasswordChange {
  const copies = accountRowsOf(ctx.user.id)
  const [account] = copies
  if (!account) throw new Refusal('حساب المسؤول العام غير موجود.', { status: 404 })
  const isCurrentPasswordOf = ({ password_hash }: AccountRow) =>
    verifyPassword(current, password_hash) || verifyPassword(current.trim(), password_hash)
  if (!copies.some(isCurrentPasswordOf)) throw new Refusal('كلمة المرور الحالية غير صحيحة.')

  const sessionsRevoked = sessionsOf(account.id).length
  storePassword(account, passwordColumns(next))
  logChange(`done for ${account.id}, ${sessionsRevoked} sessions ended`)
  auditAdministratorAction(ctx, {
    action: 'SUPER_ADMIN_PASSWORD_CHANGE',
    module: 'SECURITY',
    entityType: 'SuperAdminUser',
    entityId: account.id,
    newValues: {
      message: 'تم تغيير كلمة المرور للمسؤول العام بنجاح وإنهاء كافة الجلسات النشطة.',
      sessions_revoked: sessionsRevoked,
    },
  })
  return {
    success: true,
    message:
      'تم تغيير كلمة المرور بنجاح. تم إنهاء كافة الجلسات النشطة، يرجى إعادة تسجيل الدخول بكلمة المرور الجديدة.',
    allSessionsRevoked: true,
    sessionsRevoked,
    revokedCount: sessionsRevoked,
  }
}

/** Writes the password to both files, adds the account where it is missing, and deletes its sessions. */
function storePassword(account: AccountRow, changes: ReturnType<typeof passwordColumns>): void {
  const { id } = account
  changeAccount((file) => {
    insertIfMissing(file, 'users', { ...account, status: account.status || 'ACTIVE' })
    updateRow('users', id, changes, file)
    file.run('DELETE FROM sessions WHERE user_id = ?', id)
  })
  closeInvalidStreams()

  const [stored, ...copies] = readBothFiles(
    (file) => file.get('SELECT password_hash FROM users WHERE id = ?', id)?.password_hash,
  )
  const hash = changes.password_hash
  if (stored !== hash)
    throw new Refusal('فشل تأكيد حفظ كلمة المرور الجديدة في قاعدة البيانات المركزية.', { status: 500 })
  if (copies.some((copy) => copy !== hash))
    console.warn('[BackOffice] The company file keeps the old password of', id)
}
