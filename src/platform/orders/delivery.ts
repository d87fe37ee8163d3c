import { maskSecrets } from '../../../core/orders/orders.ts'
import { textOf } from '../../../core/text.ts'
import { logSuperAdminAudit } from '../../audit/backOffice.ts'
import { centralDb } from '../../db/connections.ts'
import { Refusal } from '../../http/refusal.ts'
import type { CommandStatus, RemoteCommand } from './commands.ts'
import { commandKeys } from './keys.ts'
import { isProof } from './signing.ts'
import { isOfOthers, touch } from './workstations.ts'

/** An order as a workstation gets it. */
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
 * The orders that wait for a company's workstations, the oldest first. Each is handed out again, to all of them, until
 * one has reported on it.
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
  if (commands.some(({ status }) => status === 'PENDING')) orWarn(() => markDelivered(companyId))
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

/** A workstation that is asking for its orders. */
export interface Contact {
  companyId: string
  deviceFingerprint: string
  deviceName: string
  address: string
  /** Shows that it has the company's secret: only then can it carry out an order, and counts as one of the company. */
  proof: unknown
}

export function noteContact({ companyId, deviceFingerprint, deviceName, address, proof }: Contact): void {
  if (!deviceFingerprint || !proof) return
  orWarn(() => {
    if (isProof(proof, commandKeys.companySecret(companyId), deviceFingerprint))
      touch(companyId, deviceFingerprint, address, deviceName || null)
  })
}

/** Whatever is only noted must not keep a workstation from its orders. */
function orWarn(work: () => void): void {
  try {
    work()
  } catch (error) {
    console.warn('[RemoteCommands] Not noted:', (error as Error).message)
  }
}

/** What a workstation reports on an order. */
export interface Acknowledgement {
  commandId?: unknown
  companyId?: unknown
  deviceFingerprint?: unknown
  deviceName?: unknown
  status?: unknown
  errorMessage?: unknown
  /** Made with the company's secret of command, status and fingerprint: nobody else can report. */
  proof?: unknown
}

export interface Acknowledged {
  success: boolean
  commandId: string
  status: CommandStatus
  message: string
  replayed?: true
}

/** Notes how a workstation has fared with an order. What has been carried out once stays so. */
export function acknowledgeCommandExecution(report: Acknowledgement): Acknowledged {
  const [commandId, companyId] = [textOf(report.commandId), textOf(report.companyId)]
  const fingerprint = textOf(report.deviceFingerprint)
  const reported = textOf(report.status) || 'APPLIED'
  if (!commandId || !companyId) throw new Refusal('Command ID and Company ID are required.')
  const command = centralDb.get<RemoteCommand>(
    'SELECT * FROM company_remote_commands WHERE id = ? AND company_id = ?',
    commandId,
    companyId,
  )
  if (!command) throw new Refusal('الأمر غير موجود أو غير مرتبط بهذه المنشأة.')
  const isOwn = isProof(report.proof, commandKeys.companySecret(companyId), commandId, reported, fingerprint)
  if (!isOwn || (fingerprint && isOfOthers(companyId, fingerprint)))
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
