import { type PasswordResetClaims, temporaryPasswordFault } from '../../../core/commands/commands.ts'
import { nowUtc } from '../../../core/dates.ts'
import { hashPassword } from '../../../src/access/passwords.ts'
import { PROCESSED_COMMANDS } from '../../../src/db/builtInTables.ts'
import type { Connection } from '../../../src/db/connection.ts'
import { withCompanyFile } from '../../../src/db/connections.ts'
import { ensureTable } from '../../../src/db/schema.ts'
import { openPassword } from '../../../src/platform/commands/sealing.ts'

const FAULTS = {
  SHORT: 'POLICY_VIOLATION: يجب ألا تقل كلمة المرور عن 8 أحرف.',
  ONE_KIND: 'POLICY_VIOLATION: يجب أن تحتوي كلمة المرور على أحرف وأرقام معاً.',
}

/**
 * Sets the new password of the user whom a command names, and returns the user's id. If it throws, nothing
 * has changed.
 */
export function resetPassword(command: PasswordResetClaims, secret: string | undefined): string {
  if (!secret) throw new Error('The installation has no reset secret.')
  const password = openPassword(command.encryptedPayload, secret, command)
  const fault = temporaryPasswordFault(password)
  if (fault) throw new Error(FAULTS[fault])
  return withCompanyFile((file) => {
    const userId = requireUser(file, command)
    assertNoNewerPassword(file, command, userId)
    const hash = hashPassword(password)
    file.transaction(() => {
      setPassword(file, userId, hash, command.issuedAt)
      recordProcessed(file, command, userId)
    })
    return userId
  })
}

/**
 * Finds the user by id, then by name, then by mail address. Platform administrators and users of other
 * companies are never found.
 */
function requireUser(file: Connection, command: PasswordResetClaims): string {
  const { companyId, targetUserId, targetUsername, targetUserEmail } = command
  const names = { id: targetUserId, username: targetUsername, email: targetUserEmail }
  for (const [column, value] of Object.entries(names)) {
    const user = value
      ? file.get<{ id: string }>(
          `SELECT id FROM users WHERE company_id = ? AND ${column} = ? AND COALESCE(is_super_admin, 0) = 0`,
          companyId,
          value,
        )
      : undefined
    if (user) return user.id
  }
  throw new Error(
    `USER_NOT_FOUND: المستخدم المستهدف غير موجود في قاعدة بيانات المنشأة المحلية (${targetUserId}).`,
  )
}

/** A command waits for up to a day until the program is opened, and the user may have got another password meanwhile. */
function assertNoNewerPassword(file: Connection, { issuedAt }: PasswordResetClaims, userId: string): void {
  const newer = file.get(
    'SELECT 1 FROM users WHERE id = ? AND password_changed_at > ? AND password_changed_at <= ?',
    userId,
    issuedAt,
    // A later time comes from a clock that was wrong, and would block all commands until then.
    nowUtc(),
  )
  if (newer) throw new Error('SUPERSEDED: حصل المستخدم على كلمة مرور أحدث بعد إرسال هذا الأمر، وهي لم تتغير.')
}

/** Also unlocks the account and ends the sessions of its user. */
function setPassword(file: Connection, userId: string, hash: string, issuedAt: string): void {
  const { changes } = file.run(
    `UPDATE users SET password_hash = ?, password_changed_at = ?, failed_login_attempts = 0, locked_until = NULL,
       updated_at = datetime('now')
     WHERE id = ?`,
    hash,
    issuedAt,
    userId,
  )
  if (!changes) throw new Error('DB_ERROR: فشل تحديث سجل المستخدم في قاعدة البيانات المحلية.')
  file.run('DELETE FROM sessions WHERE user_id = ?', userId)
}

export function recordProcessed(
  file: Connection,
  { commandId, companyId }: PasswordResetClaims,
  userId: string,
): void {
  ensureTable(file, PROCESSED_COMMANDS)
  file.run(
    `INSERT OR REPLACE INTO local_processed_commands (id, command_type, company_id, target_user_id, status)
     VALUES (?, 'RESET_USER_PASSWORD', ?, ?, 'APPLIED')`,
    commandId,
    companyId,
    userId,
  )
}

export function isProcessed(file: Connection, commandId: string): boolean {
  ensureTable(file, PROCESSED_COMMANDS)
  return file.get('SELECT 1 FROM local_processed_commands WHERE id = ?', commandId) !== undefined
}
