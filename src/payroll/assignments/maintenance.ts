import { addDays, nowUtc, storedNow } from '../../../core/dates.ts'
import { textOf } from '../../../core/text.ts'
import type { ProtectedAct } from '../../access/approval.ts'
import { auditBy } from '../../audit/recorder.ts'
import { newRowId } from '../../db/codes.ts'
import { db } from '../../db/connections.ts'
import { findOwned } from '../../db/owned.ts'
import { insertRow, updateRow } from '../../db/rows.ts'
import type { SqlClause } from '../../db/sql.ts'
import type { Ctx } from '../../http/context.ts'
import { Refusal } from '../../http/refusal.ts'
import { type RequestData, readTextField } from '../../http/requestFields.ts'
import { _logCompensationAudit } from '../auditLog.ts'
import {
  ensureDefaultSalaryComponents,
  readComponent,
  type SalaryComponent,
} from '../components/components.ts'
import { inEffect } from '../inputs.ts'
import { hrOperation } from '../operation.ts'
import { activePayee } from '../payee.ts'
import { type Assignment, type AssignmentRow, getEmployeeSalaryComponent } from './assignments.ts'
import { assertEligible } from './eligibility.ts'
import { amountOf, changedTerms, changesPay, termsOf } from './terms.ts'

/** Assigns a component to an employee. Terms missing from the form are those of the component. */
export function assignEmployeeSalaryComponent(ctx: Ctx, data: RequestData): Assignment {
  return hrOperation(ctx, { operation: 'assignEmployeeSalaryComponent' }, () => {
    const { companyId, user } = ctx
    ensureDefaultSalaryComponents(companyId)
    const employeeId = readTextField(data, 'employee_id')
    const componentId = readTextField(data, 'component_id')
    if (!employeeId || !componentId) throw new Refusal('يرجى تحديد الموظف ومكون الراتب.')
    const employee = activePayee(companyId, employeeId, {
      missing: 'الموظف غير موجود.',
      inactive: (name) => `لا يمكن تخصيص بنود راتب للموظف (${name}) لأن حالته غير نشطة.`,
    })
    const component = requireActiveComponent(companyId, componentId)
    if (!data.is_overridden) assertEligible(employee, component)
    const terms = termsOf(data, component, ctx.clientLocalDate)
    const row = { employee_id: employeeId, component_id: componentId, ...terms }
    const named = { employee: employee.name, component: component.name }
    assertNotAssigned(companyId, row, named)
    assertMonthNotPosted(companyId, row, named)
    const exception = exceptionOf(ctx, data)

    const id = newRowId('esc_', 'employee_salary_components', 8)
    const calculated_amount = amountOf(companyId, employee.basic_salary, terms)
    insertRow('employee_salary_components', {
      id,
      company_id: companyId,
      ...row,
      calculated_amount,
      ...exception,
      created_by: user.id,
    })
    _logCompensationAudit(ctx, {
      entityType: 'EmployeeSalaryComponent',
      entityId: id,
      employeeId,
      action: exception.is_overridden ? 'OVERRIDE' : 'CREATE',
      newValues: {
        component_code: component.code,
        component_name: component.name,
        calculationMethod: terms.calculation_method,
        value: terms.value,
        calculatedAmount: calculated_amount,
        frequency: terms.frequency,
        payrollMonth: terms.payroll_month,
        payrollYear: terms.payroll_year,
      },
      reason: exception.override_reason || terms.notes || 'تخصيص مكون راتب للموظف',
    })
    return getEmployeeSalaryComponent(companyId, id) as Assignment
  })
}

/** Changes an assignment as an exception, which is recorded with its reason. */
export function overrideEmployeeSalaryComponent(ctx: Ctx, id: string, data: RequestData): Assignment {
  const approval = approvalOf('OVERRIDE_EMPLOYEE_SALARY_COMPONENT', id)
  return hrOperation(ctx, { operation: 'overrideEmployeeSalaryComponent', approval }, () => {
    const { companyId, user } = ctx
    const stored = requireAssignment(companyId, id, 'سجل تخصيص مكون الراتب غير موجود.')
    if (!stored.is_active || stored.status === 'REVERSED')
      throw new Refusal('لا يمكن تعديل تخصيص ملغى / معكوس.')
    const override_reason = readTextField(data, 'override_reason', 'reason')
    if (!override_reason) throw new Refusal('يرجى إدخال سبب الاستثناء / التعديل لتوثيقه في سجل المراجعة.')

    const changes = changedTerms(stored, data)
    const { status = stored.status } = changes
    const isOther = changesPay(data) || status !== stored.status
    const terms = { ...changes, ...startAfterPosted(stored, data, { isOther, end: changes.effective_to }) }
    const { effective_from, effective_to } = terms
    if (status === 'ACTIVE') {
      const named = { employee: stored.employee_name, component: stored.component_name }
      // Another assignment may have replaced this one while it was suspended or after it had ended.
      assertNotAssigned(companyId, { ...stored, effective_from, effective_to }, named)
      if (isOther) assertMonthNotPosted(companyId, stored, named)
    }
    keepFormerTerms(stored, effective_from ?? '', isOther)

    updateRow('employee_salary_components', id, {
      ...terms,
      is_overridden: 1,
      override_reason,
      overridden_by: user.id,
      overridden_at: storedNow(),
    })
    const changed = getEmployeeSalaryComponent(companyId, id) as Assignment
    const oldValues = audited(stored)
    const newValues = { ...audited(changed), override_reason }
    const entity = { entityType: 'EmployeeSalaryComponent', entityId: id, oldValues, newValues } as const
    const { employee_id: employeeId } = stored
    _logCompensationAudit(ctx, { ...entity, action: 'OVERRIDE', employeeId, reason: override_reason })
    auditBy(ctx, { ...entity, action: approval.action, module: 'HR' })
    return changed
  })
}

/** Ends an assignment for good. It stays as history. */
export function deactivateEmployeeSalaryComponent(ctx: Ctx, id: string, data: RequestData): Assignment {
  const approval = approvalOf('DEACTIVATE_EMPLOYEE_SALARY_COMPONENT', id)
  return hrOperation(ctx, { operation: 'deactivateEmployeeSalaryComponent', approval }, () => {
    const { companyId } = ctx
    const missing = 'تخصيص مكون الراتب غير موجود.'
    const { status, is_active, calculated_amount, employee_id } = requireAssignment(companyId, id, missing)
    const reason =
      readTextField(data, 'reason', 'override_reason') || 'إلغاء / إيقاف تخصيص مكون راتب بموافقة المدير'
    const reversed = { status: 'REVERSED', is_active: 0 }
    updateRow('employee_salary_components', id, { ...reversed, override_reason: reason })
    _logCompensationAudit(ctx, {
      entityType: 'EmployeeSalaryComponent',
      entityId: id,
      action: 'REVERSE',
      employeeId: employee_id,
      oldValues: { status, is_active, calculated_amount },
      newValues: reversed,
      reason,
    })
    return requireAssignment(companyId, id, missing)
  })
}

/**
 * Unless the form names a start date, a change of what is paid monthly applies from the first month that is
 * not posted yet.
 */
function startAfterPosted(
  stored: Assignment,
  data: RequestData,
  { isOther, end }: { isOther: boolean; end: string | null },
): { effective_from?: string } {
  const { company_id, employee_id, frequency, effective_from, effective_to } = stored
  if (frequency !== 'MONTHLY_RECURRING' || data.effective_from !== undefined) return {}
  const paid = db.get<{ next: string | null }>(
    `SELECT DATE(MAX(PRINTF('%04d-%02d-01', year, month)), '+1 month') AS next FROM payroll_records
     WHERE company_id = ? AND employee_id = ? AND payroll_run_id IS NOT NULL AND status = 'POSTED'`,
    company_id,
    employee_id,
  )
  const next = paid?.next ?? ''
  const hadEnded = Boolean(effective_to && effective_to < next)
  const isLater = next > (effective_from ?? '') && next <= (end || '9999')
  return isLater && (isOther || hadEnded) ? { effective_from: next } : {}
}

/**
 * Keeps a copy of the former terms for the time before the change, because earlier months may be calculated
 * again.
 */
function keepFormerTerms(stored: Assignment, from: string, isOther: boolean): void {
  const { id, company_id, frequency, status, effective_from, effective_to } = stored
  if (frequency !== 'MONTHLY_RECURRING' || status !== 'ACTIVE' || from <= (effective_from ?? '')) return
  const hadEnded = Boolean(effective_to && effective_to < from)
  if (!hadEnded && !isOther) return
  insertRow('employee_salary_components', {
    ...findOwned<AssignmentRow>('employee_salary_components', company_id, id),
    id: newRowId('esc_', 'employee_salary_components', 8),
    effective_to: hadEnded ? effective_to : addDays(from, -1),
  })
}

const approvalOf = (action: string, entityId: string): ProtectedAct => ({
  action,
  entityType: 'EmployeeSalaryComponent',
  entityId,
})

function requireAssignment(companyId: string, id: string, missing: string): Assignment {
  const assignment = getEmployeeSalaryComponent(companyId, id)
  if (!assignment) throw new Refusal(missing)
  return assignment
}

function requireActiveComponent(companyId: string, id: string): SalaryComponent {
  const component = readComponent(companyId, id)
  if (!component) throw new Refusal('مكون الراتب المحدد غير موجود.')
  if (!component.is_active) throw new Refusal(`مكون الراتب (${component.name}) غير نشط حالياً.`)
  return component
}

type AssignmentKey = Pick<
  AssignmentRow,
  | 'employee_id'
  | 'component_id'
  | 'frequency'
  | 'payroll_month'
  | 'payroll_year'
  | 'effective_from'
  | 'effective_to'
  | 'notes'
> & { id?: string }

interface Names {
  employee: string
  component: string
}

/**
 * Refuses a component that is already assigned for the same time, and the same one-time payment in the same
 * month.
 */
function assertNotAssigned(companyId: string, row: AssignmentKey, { employee, component }: Names): void {
  const { payroll_month: month, payroll_year: year } = row
  const isRecurring = row.frequency === 'MONTHLY_RECURRING'
  const sameTime: SqlClause = isRecurring
    ? inEffect('other', { start: row.effective_from || '', end: row.effective_to || '9999' })
    : {
        sql: "payroll_month = ? AND payroll_year = ? AND COALESCE(notes, '') = ?",
        params: [month, year, row.notes ?? ''],
      }
  const other = db.get(
    `SELECT 1 FROM employee_salary_components other
     WHERE company_id = ? AND employee_id = ? AND component_id = ? AND (frequency = 'MONTHLY_RECURRING') = ?
       AND is_active = 1 AND status = 'ACTIVE' AND id IS NOT ? AND ${sameTime.sql}`,
    companyId,
    row.employee_id,
    row.component_id,
    isRecurring,
    row.id,
    ...sameTime.params,
  )
  if (!other) return
  throw new Refusal(
    isRecurring
      ? `هذا المكون المتكرر (${component}) مخصص بالفعل للموظف (${employee}). يمكنك تعديل أو عمل استثناء على التخصيص القائم بدلاً من تكراره.`
      : `تم تسجيل هذا البند (${component}) لنفس الموظف في شهر (${month}/${year}) مسبقاً.`,
  )
}

/** Refuses a one-time payment for a month that is already posted, because it would never be paid. */
function assertMonthNotPosted(companyId: string, row: AssignmentKey, { employee, component }: Names): void {
  const { frequency, employee_id, payroll_month: month, payroll_year: year } = row
  if (frequency === 'MONTHLY_RECURRING') return
  const paid = db.get(
    `SELECT 1 FROM payroll_records WHERE company_id = ? AND employee_id = ? AND year = ? AND month = ?
       AND payroll_run_id IS NOT NULL AND status = 'POSTED'`,
    companyId,
    employee_id,
    year,
    month,
  )
  if (paid)
    throw new Refusal(
      `تم ترحيل راتب الموظف (${employee}) عن شهر (${month}/${year})، فلن يدخل فيه البند (${component}). يرجى اختيار شهر لاحق أو عكس المسير أولاً.`,
    )
}

/** Whether the assignment is an exception to the rules of its component, with the reason. */
function exceptionOf({ user }: Ctx, data: RequestData) {
  const override_reason = textOf(data.override_reason) || null
  if (!data.is_overridden) return { is_overridden: 0, override_reason }
  if (!override_reason)
    throw new Refusal('يرجى إدخال سبب الاستثناء (Override Reason) لتوثيقه في سجل المراجعة.')
  return { is_overridden: 1, override_reason, overridden_by: user.id, overridden_at: nowUtc() }
}

const audited = (assignment: Assignment) => {
  const { calculation_method, value, calculated_amount, effective_from, effective_to, status } = assignment
  return { calculation_method, value, calculated_amount, effective_from, effective_to, status }
}
