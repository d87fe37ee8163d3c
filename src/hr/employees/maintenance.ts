import { flag, optionalText, textOf } from '../../../core/text.ts'
import { requireApproval } from '../../access/approval.ts'
import { auditChange } from '../../audit/changes.ts'
import { auditBy } from '../../audit/recorder.ts'
import { db } from '../../db/connections.ts'
import { requireOwned } from '../../db/owned.ts'
import { updateRow } from '../../db/rows.ts'
import type { Ctx } from '../../http/context.ts'
import { Refusal } from '../../http/refusal.ts'
import type { RequestData } from '../../http/requestFields.ts'
import { getAccount } from '../../ledger/chart/accounts.ts'
import { dropLinkedAccount, ensureEmployeeAccount } from '../../ledger/chart/linked.ts'
import { codeFor, insertWithNewId, isCodeTaken } from '../codes.ts'
import { companyNow } from '../requests.ts'
import { type Employee, type EmployeeRow, getEmployee, namesOf } from './employees.ts'
import { nameOf, valuesOf } from './form.ts'

const MISSING = 'سجل الموظف غير موجود.'

/** Creates an employee together with the ledger account, or neither of them. */
export function createEmployee(ctx: Ctx, data: RequestData): Employee {
  const { companyId } = ctx
  return db.transaction(() => {
    const name = nameOf(data)
    if (!name) throw new Refusal('يرجى إدخال اسم الموظف واسم العائلة.')
    const typed = textOf(data.code) || textOf(data.employee_code)
    const code = codeFor(
      companyId,
      'employees',
      typed,
      (taken) => `كود الموظف (${taken}) مسجل مسبقاً في الشركة.`,
    )
    const names = namesOf({ name, first_name: textOf(data.first_name), last_name: textOf(data.last_name) })
    const id = insertWithNewId('employees', {
      company_id: companyId,
      code,
      name,
      ...names,
      ...valuesOf(companyId, data),
      hire_date: textOf(data.hire_date) || companyNow(ctx).date,
    })
    if (!ensureEmployeeAccount(companyId, id))
      throw new Refusal('تعذر إنشاء وربط الحساب المحاسبي الفرعي للموظف تحت حساب الموظفين (235).')
    const employee = getEmployee(companyId, id) as Employee
    recordAudit(ctx, 'CREATE_EMPLOYEE', id, {
      newValues: {
        code,
        name,
        department: employee.department,
        position: employee.position,
        basicSalary: employee.basic_salary,
        accountId: employee.account_id,
        accountCode: employee.account_code,
      },
    })
    return employee
  })
}

/**
 * The end of a service, cleared when the employee comes back. Otherwise the old date would also end the next service.
 */
const NO_END = { termination_date: null, termination_reason: null }

/** Fields missing from the form stay. The ledger account takes over a changed name. */
export function updateEmployee(ctx: Ctx, id: string, data: RequestData): Employee {
  const { companyId } = ctx
  requireApproval(ctx, { action: 'UPDATE_EMPLOYEE', entityType: 'Employee', entityId: id })
  const stored = requireOwned<EmployeeRow>('employees', companyId, id, MISSING)
  const name = nameOf(data, stored)
  if (!name) throw new Refusal('اسم الموظف مطلوب ولا يمكن تركه فارغاً.')
  const code = editedCode(stored, data)
  const values = valuesOf(companyId, data, stored)
  const { status = stored.status } = values
  const comesBack = stored.status === 'TERMINATED' && status !== 'TERMINATED'
  const end = { ...(comesBack && NO_END), ...data }
  const change = { action: 'UPDATE_EMPLOYEE', module: 'HR', entityType: 'Employee', entityId: id }
  return auditChange(ctx, change, () => {
    updateRow('employees', id, {
      code,
      name,
      ...namesAfter(name, data, stored),
      ...values,
      hire_date: textOf(data.hire_date) || undefined,
      termination_date: optionalText(end.termination_date),
      termination_reason: optionalText(end.termination_reason),
    })
    ensureEmployeeAccount(companyId, id)
    return getEmployee(companyId, id) as Employee
  })
}

/** Given and family name stay if the form sends neither them nor another full name. */
function namesAfter(name: string, data: RequestData, stored: EmployeeRow) {
  const kept = name === stored.name ? stored : undefined
  const part = (key: 'first_name' | 'last_name') => textOf(data[key] === undefined ? kept?.[key] : data[key])
  return namesOf({ name, first_name: part('first_name'), last_name: part('last_name') })
}

function editedCode({ company_id, code }: EmployeeRow, data: RequestData): string {
  const sent = data.code ?? data.employee_code
  if (sent === undefined) return code
  const edited = textOf(sent)
  if (!edited) throw new Refusal('كود الموظف مطلوب ولا يمكن تركه فارغاً.')
  if (edited !== code && isCodeTaken(company_id, 'employees', edited))
    throw new Refusal(`كود الموظف (${edited}) مستخدم بالفعل لموظف آخر.`)
  return edited
}

/** Activates or suspends an employee as the request says, otherwise reverses the current state. */
export function toggleEmployeeActive(ctx: Ctx, id: string): Employee {
  const { companyId, body, approval } = ctx
  requireApproval(ctx, { action: 'TOGGLE_EMPLOYEE', entityType: 'Employee', entityId: id })
  const stored = requireOwned<EmployeeRow>('employees', companyId, id, MISSING)
  const isWorking = stored.is_active === 1 && stored.status !== 'TERMINATED'
  const is_active = flag(body.is_active ?? approval.is_active ?? !isWorking)
  const inactive = stored.status === 'TERMINATED' ? 'TERMINATED' : 'SUSPENDED'
  const action = is_active ? 'ACTIVATE_EMPLOYEE' : 'DEACTIVATE_EMPLOYEE'
  return auditChange(ctx, { action, module: 'HR', entityType: 'Employee', entityId: id }, () => {
    updateRow('employees', id, {
      status: is_active ? 'ACTIVE' : inactive,
      is_active,
      ...(is_active && NO_END),
    })
    return getEmployee(companyId, id) as Employee
  })
}

type References = readonly (readonly [
  table: string,
  column: string,
  refusalText: (name: string, count: number) => string,
])[]

/** Records that prevent the deletion for good, in the order in which they are checked. */
const HISTORY: References = [
  [
    'payroll_records',
    'employee_id',
    (_, count) =>
      `لا يمكن حذف الموظف لوجود (${count}) مسير رواتب مسجل له. يرجى تغيير حالة الموظف إلى (منتهي الخدمة) بدلاً من الحذف.`,
  ],
  [
    'attendance_records',
    'employee_id',
    (name, count) =>
      `لا يمكن حذف الموظف (${name}) لوجود (${count}) سجل حضور وانصراف مرتبط به. يرجى تعطيل الموظف أو إنهاء خدمته للحفاظ على السجل التاريخي.`,
  ],
  [
    'leave_requests',
    'employee_id',
    (name, count) =>
      `لا يمكن حذف الموظف (${name}) لوجود (${count}) طلب إجازة مسجل له. يرجى تعطيل الموظف أو إنهاء خدمته للحفاظ على السجل التاريخي.`,
  ],
  [
    'employee_advances',
    'employee_id',
    (name, count) =>
      `لا يمكن حذف الموظف (${name}) لوجود (${count}) سلفة/قرض مسجل له. يرجى تعطيل الموظف أو إنهاء خدمته للحفاظ على السجل المالي.`,
  ],
  [
    'employee_salary_components',
    'employee_id',
    (name, count) =>
      `لا يمكن حذف الموظف (${name}) لوجود (${count}) بند راتب/بدل مخصص له. يرجى تعطيل الموظف أو إنهاء خدمته للحفاظ على السجل التاريخي.`,
  ],
]

/**
 * Departments and employees that the employee manages. They can get another manager, so they are checked
 * last.
 */
const MANAGED: References = [
  [
    'departments',
    'manager_id',
    (name, count) =>
      `لا يمكن حذف الموظف (${name}) لأنه مسجل كمدير لـ (${count}) قسم إداري. يرجى تعيين مدير آخر للقسم أولاً.`,
  ],
  [
    'employees',
    'manager_id',
    (name, count) =>
      `لا يمكن حذف الموظف (${name}) لأنه مسجل كمدير مباشر لـ (${count}) موظف آخر. يرجى نقل التبعية الإدارية أولاً أو تغيير حالة الموظف.`,
  ],
]

function assertNotReferenced(companyId: string, { id, name }: Employee, references: References): void {
  for (const [table, column, refusalText] of references) {
    const count = countRows(`${table} WHERE company_id = ? AND ${column} = ?`, companyId, id)
    if (count > 0) throw new Refusal(refusalText(name, count))
  }
}

/** Deletes an employee whom no record refers to, together with the ledger account. */
export function deleteEmployee(ctx: Ctx, id: string) {
  const { companyId } = ctx
  requireApproval(ctx, { action: 'DELETE_EMPLOYEE', entityType: 'Employee', entityId: id })
  const employee = getEmployee(companyId, id)
  if (!employee) throw new Refusal(MISSING)
  const { name, code, account_id, account_code } = employee
  assertNotReferenced(companyId, employee, HISTORY)
  const lines = countRows('journal_lines WHERE account_id = ?', account_id ?? '')
  if (lines > 0)
    throw new Refusal(
      `لا يمكن حذف الموظف لوجود (${lines}) حركة محاسبية مسجلة على حسابه المالي (${account_code}). يمكنك تعطيل الموظف أو إنهاء خدمته.`,
    )
  assertNotReferenced(companyId, employee, MANAGED)
  const balance = getAccount(companyId, account_id)?.balance ?? 0
  if (Math.abs(balance) > 0.001)
    throw new Refusal(`لا يمكن حذف الموظف لأن حسابه المالي يحمل رصيداً قائماً (${balance}).`)

  db.transaction(() => {
    recordAudit(ctx, 'DELETE_EMPLOYEE', id, { oldValues: { code, name, accountCode: account_code } })
    db.run('DELETE FROM employees WHERE id = ?', id)
    dropLinkedAccount(companyId, account_id)
  })
  return { success: true, message: 'تم حذف سجل الموظف بنجاح.' }
}

const countRows = (rows: string, ...params: string[]): number =>
  db.get<{ count: number }>(`SELECT COUNT(*) AS count FROM ${rows}`, ...params)?.count ?? 0

function recordAudit(ctx: Ctx, action: string, entityId: string, values: object): void {
  auditBy(ctx, { action, module: 'HR', entityType: 'Employee', entityId, ...values })
}
