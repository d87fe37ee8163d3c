/** Hands commands out to workstations and records what they report. */
import { maskSecrets } from '../../../core/commands/commands.ts'
import { textOf } from '../../../core/text.ts'
import { logSuperAdminAudit } from '../../audit/backOffice.ts'
import { centralDb } from '../../db/connections.ts'
import { Refusal } from '../../http/refusal.ts'
import type { CommandStatus, RemoteCommand } from './commands.ts'
import { commandKeys } from './keys.ts'
import { isValidProof } from './signing.ts'
import { belongsToOtherCompany, updateLastContact } from './workstations.ts'

/** A command as a workstation receives it. */
export interface PendingCommand {
  id: string
  /** The same as `id`. */
  commandId: string
  commandType: string
  signedToken: string
  createdAt: string
  expiresAt: string
  status: CommandStatus
}

/**
 * The open commands for a company's workstations, oldest first. All workstations receive a command until one
 * of them has reported on it.
 */
export function getPendingCommandsForDevice(companyId: string): PendingCommand[] {
  const commands = centralDb.all<PendingCommand>(
    `SELECT id, id AS commandId, command_type AS commandType, signed_command_token AS signedToken,
       created_at AS createdAt, expires_at AS expiresAt, status
     FROM company_remote_commands
     WHERE company_id = ? AND status IN ('PENDING', 'DELIVERED') AND datetime(expires_at) > datetime('now')
     ORDER BY created_at, rowid`,
    companyId,
  )
  if (commands.some(({ status }) => status === 'PENDING')) warnOnFailure(() => markDelivered(companyId))
  return commands
}

function markDelivered(companyId: string): void {
  centralDb.run(
    `UPDATE company_remote_commands SET status = 'DELIVERED', updated_at = datetime('now'),
       delivered_at = COALESCE(delivered_at, datetime('now'))
     WHERE company_id = ? AND status = 'PENDING' AND datetime(expires_at) > datetime('now')`,
    companyId,
  )
}

/** A workstation's request for its commands. */
export interface Contact {
  companyId: string
  deviceFingerprint: string
  deviceName: string
  address: string
  /**
   * Proves that the workstation has the company's secret. Only then can it execute commands and count as a
   * workstation of the company.
   */
  proof: unknown
}

export function recordContact({ companyId, deviceFingerprint, deviceName, address, proof }: Contact): void {
  if (!deviceFingerprint || !proof) return
  warnOnFailure(() => {
    if (isValidProof(proof, commandKeys.companySecret(companyId), deviceFingerprint))
      updateLastContact(companyId, deviceFingerprint, address, deviceName || null)
  })
}

/** Only logs errors, so that a workstation gets its commands even if its contact cannot be recorded. */
function warnOnFailure(work: () => void): void {
  try {
    work()
  } catch (error) {
    console.warn('[RemoteCommands] Contact or delivery not recorded:', (error as Error).message)
  }
}

/** A workstation's report on a command. */
export interface Acknowledgement {
  commandId?: unknown
  companyId?: unknown
  deviceFingerprint?: unknown
  deviceName?: unknown
  status?: unknown
  errorMessage?: unknown
  /** An HMAC of command, status and fingerprint with the company's secret, which proves who reports. */
  proof?: unknown
}

export interface Acknowledged {
  success: boolean
  commandId: string
  status: CommandStatus
  message: string
  replayed?: true
}

/** Records the result that a workstation reports. A command that has been applied keeps this status. */
export function acknowledgeCommandExecution(report: Acknowledgement): Acknowledged {
  const commandId = textOf(report.commandId)
  const companyId = textOf(report.companyId)
  const fingerprint = textOf(report.deviceFingerprint)
  const reported = textOf(report.status) || 'APPLIED'
  if (!commandId || !companyId) throw new Refusal('Command ID and Company ID are required.')
  const command = centralDb.get<RemoteCommand>(
    'SELECT * FROM company_remote_commands WHERE id = ? AND company_id = ?',
    commandId,
    companyId,
  )
  if (!command) throw new Refusal('الأمر غير موجود أو غير مرتبط بهذه المنشأة.')
  const isOwn = isValidProof(
    report.proof,
    commandKeys.companySecret(companyId),
    commandId,
    reported,
    fingerprint,
  )
  if (!isOwn || (fingerprint && belongsToOtherCompany(companyId, fingerprint)))
    throw new Refusal('الجهاز غير مصرح له بتنفيذ أوامر هذه المنشأة.')
  if (command.status === 'APPLIED') {
    const message = 'الأمر تم تطبيقه وتأكيده مسبقاً.'
    return { success: true, commandId, status: 'APPLIED', replayed: true, message }
  }

  const success = reported === 'APPLIED' || reported === 'COMPLETED'
  const outcome = {
    status: success ? ('APPLIED' as const) : ('FAILED' as const),
    deviceFingerprint: fingerprint || null,
    deviceName: textOf(report.deviceName) || 'Workstation',
    fault: success ? null : maskSecrets(textOf(report.errorMessage), 500) || null,
  }
  record(command, outcome)
  const message = success
    ? 'تم تأكيد تطبيق أمر إعادة تعيين كلمة المرور بنجاح في المنشأة.'
    : 'تم تسجيل فشل تنفيذ الأمر في محطة العمل.'
  return { success, commandId, status: outcome.status, message }
}

interface Outcome {
  status: 'APPLIED' | 'FAILED'
  deviceFingerprint: string | null
  deviceName: string
  fault: string | null
}

function record(command: RemoteCommand, outcome: Outcome): void {
  const { status, deviceFingerprint, deviceName, fault } = outcome
  centralDb.run(
    `UPDATE company_remote_commands SET status = ?, executing_device_fingerprint = ?, executing_device_name = ?,
       error_message = ?, applied_at = CASE ? WHEN 'APPLIED' THEN datetime('now') ELSE applied_at END,
       acknowledged_at = datetime('now'), updated_at = datetime('now')
     WHERE id = ?`,
    status,
    deviceFingerprint,
    deviceName,
    fault,
    status,
    command.id,
  )
  logSuperAdminAudit({
    companyId: command.company_id,
    userName: `Device: ${deviceName}`,
    action: `REMOTE_COMPANY_USER_PASSWORD_RESET_${status}`,
    module: 'USERS',
    entityType: 'User',
    entityId: command.target_user_id,
    details:
      status === 'APPLIED'
        ? `Password reset successfully applied on workstation (${deviceName})`
        : `Password reset execution failed on workstation: ${fault ?? 'Execution failed'}`,
    newValues: {
      commandId: command.id,
      targetUserId: command.target_user_id,
      targetUsername: command.target_username,
      status,
      deviceFingerprint,
      deviceName,
    },
  })
}
