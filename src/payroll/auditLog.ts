/** The log of all changes of pay. It is separate from the company's audit log. */
import { fieldsOf, type Values } from '../../core/audit/values.ts'
import { newRowId } from '../db/codes.ts'
import { db } from '../db/connections.ts'
import { insertRow } from '../db/rows.ts'
import { and, equal } from '../db/sql.ts'
import { checkHrPermission } from '../hr/access.ts'
import type { Ctx } from '../http/context.ts'

export interface CompensationChange {
  entityType:
    | 'SalaryComponent'
    | 'EmployeeSalaryComponent'
    | 'EmployeeAdvance'
    | 'AdvanceInstallment'
    | 'PayrollRun'
    | 'PayrollRecord'
  entityId: string
  action: string
  /** The employee whose pay changes; missing if the change concerns no single employee. */
  employeeId?: string
  oldValues?: object
  newValues?: object
  reason?: string | null
}

/**
 * Records a change of pay and returns the id of the row. Call it inside the transaction of the change, so
 * that no change is stored without a record.
 */
export function _logCompensationAudit({ companyId, user }: Ctx, change: CompensationChange): string {
  const { entityType, entityId, action, employeeId, oldValues, newValues, reason } = change
  const id = newRowId('hcal_', 'hr_compensation_audit_logs', 8)
  insertRow('hr_compensation_audit_logs', {
    id,
    company_id: companyId,
    entity_type: entityType,
    entity_id: entityId,
    employee_id: employeeId,
    action,
    old_values: oldValues && JSON.stringify(oldValues),
    new_values: newValues && JSON.stringify(newValues),
    reason: reason || null,
    changed_by: user.id,
    changed_by_name: user.name || 'النظام',
  })
  return id
}

export interface CompensationAuditRow {
  id: string
  company_id: string
  entity_type: string
  entity_id: string
  employee_id: string | null
  action: string
  old_values: string | null
  new_values: string | null
  reason: string | null
  changed_by: string | null
  changed_by_name: string | null
  created_at: string
  employee_name: string | null
  employee_code: string | null
  old_values_parsed: Values | null
  new_values_parsed: Values | null
}

/** The latest changes, optionally of one record or employee. */
export function getCompensationAuditLogs(ctx: Ctx, filters: Ctx['query']): CompensationAuditRow[] {
  checkHrPermission(ctx, 'getCompensationAuditLogs')
  const { sql, params } = and(
    equal('log.company_id', ctx.companyId),
    equal('log.entity_type', filters.entity_type),
    equal('log.entity_id', filters.entity_id),
    equal('log.employee_id', filters.employee_id),
  )
  return db
    .all<CompensationAuditRow>(
      `SELECT log.*, employee.name AS employee_name, employee.code AS employee_code
       FROM hr_compensation_audit_logs log LEFT JOIN employees employee ON employee.id = log.employee_id
       WHERE ${sql} ORDER BY log.created_at DESC, log.rowid DESC LIMIT 200`,
      ...params,
    )
    .map((row) => ({
      ...row,
      old_values_parsed: fieldsOf(row.old_values) ?? null,
      new_values_parsed: fieldsOf(row.new_values) ?? null,
    }))
}
