/** Tells workstations that their company was deleted, and records which of them have wiped its data. */
import { nowUtc } from '../../../core/dates.ts'
import { textOf } from '../../../core/text.ts'
import { platformInquiriesDb } from '../../db/central.ts'
import { centralDb, type Db } from '../../db/connections.ts'
import { Refusal } from '../../http/refusal.ts'
import { verifyWipeCommand } from './wipes.ts'

/** The answer to workstations of a company that has been deleted for good. */
export interface DeletionNotice {
  code: 'COMPANY_DELETED'
  wipeLocalData: boolean
  /** The signed wipe command for this workstation, or else the one for the whole company. */
  wipeCommand: string | null
}

/**
 * Undefined as long as the company's row exists. Its deletion may have failed then, and its users can go on
 * working.
 */
export function deletionNoticeFor(companyId: string, fingerprint: string): DeletionNotice | undefined {
  const deletion = centralDb.get<{ wipeLocalData: number; wipeCommand: string | null }>(
    `SELECT company.wipe_local_data AS wipeLocalData,
       COALESCE(device.signed_wipe_command, company.signed_wipe_command) AS wipeCommand
     FROM company_deletion_tombstones company
     LEFT JOIN device_wipe_tombstones device ON device.tombstone_id = company.id AND device.device_fingerprint = ?
     WHERE company.company_id = ? AND NOT EXISTS (SELECT 1 FROM companies WHERE id = company.company_id)
     ORDER BY device.created_at DESC LIMIT 1`,
    fingerprint,
    companyId,
  )
  return deletion && { ...deletion, code: 'COMPANY_DELETED', wipeLocalData: Boolean(deletion.wipeLocalData) }
}

/** A workstation's report that it has wiped the data of a deleted company. */
export interface DeletionReport {
  companyId?: unknown
  deviceFingerprint?: unknown
  localWiped?: unknown
  /** The wipe command that it has executed. */
  wipeToken?: unknown
  clientIp?: string
}

export interface DeletionAnswer {
  success: true
  confirmed: boolean
  message: string
}

/**
 * Records that a workstation has wiped the data of a deleted company, unless it reports that the data is
 * still there.
 */
export function confirmLocalDeletion(report: DeletionReport): DeletionAnswer {
  const fingerprint = textOf(report.deviceFingerprint)
  if (!fingerprint) throw new Refusal('بصمة الجهاز مطلوبة.')
  const companyId = companyOf(report)
  const confirmed = report.localWiped !== false && confirm({ ...report, companyId, fingerprint })
  const message = confirmed
    ? 'تم استلام تأكيد الجهاز لحذف بياناته المحلية وتسجيله بنجاح.'
    : 'لم يُسجل تأكيد حذف البيانات المحلية لهذا الجهاز.'
  return { success: true, confirmed, message }
}

const unsigned = () => new Refusal('أمر مسح البيانات غير موقع أو تالف.')

/** The company that the wipe command names or, without a command, the one that the workstation names. */
function companyOf({ wipeToken, companyId }: DeletionReport): string {
  const named = textOf(companyId)
  if (!wipeToken) return named
  const command = verifyWipeCommand(wipeToken)
  if (!command) throw unsigned()
  if (named && named !== command.companyId)
    throw new Refusal('معرف المنشأة في أمر المسح لا يطابق المنشأة المستهدفة.')
  return command.companyId
}

interface Confirmation {
  companyId: string
  fingerprint: string
  wipeToken?: unknown
  clientIp?: string
}

function confirm(confirmation: Confirmation): boolean {
  let isKnown = false
  try {
    isKnown = recordConfirmation(centralDb, confirmation)
  } catch (error) {
    if (error instanceof Refusal) throw error
    console.error('[RemoteCommands] Confirmation of a wipe not recorded:', error)
  }
  try {
    recordConfirmation(platformInquiriesDb, confirmation)
  } catch (error) {
    console.warn('[RemoteCommands] Copy of the deletion not updated:', (error as Error).message)
  }
  return isKnown
}

interface WorkstationRecord {
  id: string
  company_id: string
  tombstone_id: string
  /** The wipe command that the workstation has received. */
  wipeCommand: string | null
}

function recordConfirmation(file: Db, confirmation: Confirmation): boolean {
  const { fingerprint, clientIp = '127.0.0.1', wipeToken } = confirmation
  const record = findRecord(file, confirmation)
  if (!record) return false
  // A report without the command proves nothing, because the fingerprint is not secret.
  if (record.wipeCommand && !wipeToken) throw unsigned()
  const now = nowUtc()
  file.transaction(() => {
    file.run(
      `UPDATE device_wipe_tombstones SET status = 'CONFIRMED_DELETED', confirmed_at = ?, confirmation_ip = ?
       WHERE id = ?`,
      now,
      clientIp,
      record.id,
    )
    file.run(
      `UPDATE pending_local_wipes SET status = 'CONFIRMED_DELETED', confirmed_at = ?, confirmed_ip = ?, updated_at = ?
       WHERE company_id = ? AND COALESCE(device_fingerprint, '') IN ('', ?)`,
      now,
      clientIp,
      now,
      record.company_id,
      fingerprint,
    )
    countConfirmations(file, record.tombstone_id, now)
  })
  return true
}

function findRecord(file: Db, { companyId, fingerprint }: Confirmation): WorkstationRecord | undefined {
  return file.get(
    `SELECT device.id, device.company_id, device.tombstone_id,
       COALESCE(device.signed_wipe_command, company.signed_wipe_command) AS wipeCommand
     FROM device_wipe_tombstones device
     LEFT JOIN company_deletion_tombstones company ON company.id = device.tombstone_id
     WHERE device.device_fingerprint = ? AND ? IN ('', device.company_id)
     ORDER BY device.created_at DESC LIMIT 1`,
    fingerprint,
    companyId,
  )
}

/** A deletion is complete when all workstations that were known at its time have confirmed it. */
function countConfirmations(file: Db, tombstoneId: string, now: string): void {
  file.run(
    `UPDATE company_deletion_tombstones SET confirmed_wiped_devices_count = confirmed.count, updated_at = ?,
       status = CASE WHEN confirmed.count >= affected_devices_count THEN 'COMPLETED'
         ELSE 'PENDING_DEVICE_CONFIRMATIONS' END
     FROM (SELECT COUNT(*) AS count FROM device_wipe_tombstones
           WHERE tombstone_id = ? AND status = 'CONFIRMED_DELETED') confirmed
     WHERE id = ?`,
    now,
    tombstoneId,
    tombstoneId,
  )
}
