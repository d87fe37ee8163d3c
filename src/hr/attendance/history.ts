/** Writes attendance records together with their history, which shows who has changed what. */
import { storedNow } from '../../../core/dates.ts'
import { newRowId } from '../../db/codes.ts'
import { db } from '../../db/connections.ts'
import { insertRow, updateRow } from '../../db/rows.ts'
import type { Row } from '../../db/sql.ts'
import type { Ctx } from '../../http/context.ts'
import { checkHrPermission } from '../access.ts'
import { insertWithNewId } from '../codes.ts'
import type { AttendanceRecord } from './records.ts'

export type Source = 'MANUAL' | 'CHECK_IN_OUT' | 'IMPORT_CONNECTOR' | 'LEAVE_SYNC'

/** A stored change of an attendance record. It is never deleted. */
export interface AuditLog {
  id: string
  company_id: string
  attendance_id: string
  employee_id: string
  action: string
  source: Source
  old_values: string | null
  new_values: string | null
  reason: string | null
  changed_by: string | null
  changed_by_name: string | null
  created_at: string
  employee_name: string
  employee_code: string
  record_attendance_date: string
  old_values_parsed: unknown
  new_values_parsed: unknown
}

export interface Change {
  action: 'CREATE' | 'CHECK_IN' | 'CHECK_OUT' | 'MANUAL_ADJUSTMENT' | 'REVERSE'
  source: Source
  before?: object
  after: object
  reason: string
}

/** Inserts or changes a record together with its entry in the history. Returns the id of the record. */
export function writeAttendance(
  ctx: Ctx,
  values: Row,
  { action, source, before, after, reason }: Change,
  stored?: Pick<AttendanceRecord, 'id' | 'employee_id'>,
): string {
  const { companyId, user } = ctx
  return db.transaction(() => {
    const row = { ...values, updated_by: user.id }
    if (stored) updateRow('attendance_records', stored.id, row)
    const id =
      stored?.id ??
      insertWithNewId('attendance_records', { company_id: companyId, created_by: user.id, ...row })
    insertRow('attendance_audit_logs', {
      id: newRowId('aal_', 'attendance_audit_logs', 8),
      company_id: companyId,
      attendance_id: id,
      employee_id: stored?.employee_id ?? values.employee_id,
      action,
      source,
      old_values: before && JSON.stringify(before),
      new_values: JSON.stringify(after),
      reason,
      changed_by: user.id,
      changed_by_name: user.name || 'النظام',
    })
    return id
  })
}

/**
 * Reverses the attendance records that were created for a leave. Records that were corrected since, because
 * the employee came to work, stay. Writes no history, because the audit trail of the leave request covers it.
 */
export function reverseLeaveDays(
  { companyId, user }: Ctx,
  { employee_id, code }: { employee_id: string; code: string },
): void {
  db.run(
    `UPDATE attendance_records SET status = 'REVERSED', is_active = 0, reversed_at = ?, reversed_by = ?,
       reversal_reason = ?
     WHERE company_id = ? AND employee_id = ? AND is_active = 1 AND status = 'ON_LEAVE'
       AND source = 'LEAVE_SYNC' AND device_reference = ?`,
    storedNow(),
    user.id,
    `عكس تلقائي لإلغاء طلب الإجازة ${code}`,
    companyId,
    employee_id,
    code,
  )
}

export function getAttendanceAuditLogs(ctx: Ctx, id: string): AuditLog[] {
  checkHrPermission(ctx, 'getAttendanceRecords')
  return historyOf(ctx.companyId, id)
}

/** All changes of a record, the latest first. */
export function historyOf(companyId: string, id: string): AuditLog[] {
  const entries = db.all<AuditLog>(
    `SELECT entry.*, employee.name AS employee_name, employee.code AS employee_code,
       record.attendance_date AS record_attendance_date
     FROM attendance_audit_logs entry JOIN attendance_records record ON record.id = entry.attendance_id
     LEFT JOIN employees employee ON employee.id = entry.employee_id
     WHERE entry.attendance_id = ? AND entry.company_id = ? ORDER BY entry.created_at DESC, entry.rowid DESC`,
    id,
    companyId,
  )
  return entries.map((entry) => ({
    ...entry,
    old_values_parsed: parseJson(entry.old_values),
    new_values_parsed: parseJson(entry.new_values),
  }))
}

function parseJson(text: string | null): unknown {
  try {
    return JSON.parse(text || 'null')
  } catch {
    return null
  }
}
