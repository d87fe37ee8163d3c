import { addDays } from '../../../core/dates.ts'
import { addMonths } from '../../../core/months.ts'
import { readNumber } from '../../../core/numbers.ts'
import { newRowId, nextFreeCode } from '../../db/codes.ts'
import { db } from '../../db/connections.ts'
import { requireOwned } from '../../db/owned.ts'
import { insertRow } from '../../db/rows.ts'
import { DEPARTMENTS } from '../../hr/organisation/lists.ts'
import type { Ctx } from '../../http/context.ts'
import { Refusal } from '../../http/refusal.ts'
import { type RequestData, readTextField } from '../../http/requestFields.ts'
import { _logCompensationAudit } from '../auditLog.ts'
import { ensureDefaultSalaryComponents } from '../components/components.ts'
import { readDate } from '../fields.ts'
import { hrOperation } from '../operation.ts'
import { calculatePayrollRun } from './calculation.ts'
import { assertDayOpen, postingDay } from './postingDay.ts'
import { type PayrollRun, type PayrollRunDetail, readRun } from './runs.ts'

/** Creates the payroll run of a month and, unless `auto_calculate` is false, calculates it. */
export function createPayrollRun(ctx: Ctx, data: RequestData): PayrollRunDetail {
  // A transaction of its own, so that the run stays even if its calculation is refused.
  const id = hrOperation(ctx, { operation: 'createPayrollRun' }, () => insertRun(ctx, data))
  return data.auto_calculate === false ? readRun(id) : calculatePayrollRun(ctx, id, data)
}

function insertRun(ctx: Ctx, data: RequestData): string {
  const { companyId } = ctx
  ensureDefaultSalaryComponents(companyId)
  const month = monthOf(ctx, data)
  const period = periodOf(data, month)
  const payment_date = readDate(data, 'payment_date') ?? period.pay_period_end
  const department_id = readTextField(data, 'department_id') || null
  const scope = { company_id: companyId, ...month, department_id }
  // If the run repeats a reversed one, its posting can still be dated later than the reversal.
  const day = postingDay(scope, payment_date, payment_date)
  assertDayOpen(ctx, ['PAYROLL_RUN'], { ...day, fields: 'payment_date، ثم date عند الترحيل' })
  if (department_id) requireOwned('departments', companyId, department_id, DEPARTMENTS.messages.missing)
  assertNoOtherRun(companyId, month, department_id)

  const id = newRowId('prun_', 'payroll_runs', 8)
  const { payroll_month, payroll_year } = month
  const ofDepartment = department_id ? ' (قسم محدد)' : ''
  const code = generateNextPayrollRunCode(companyId, payroll_year, payroll_month)
  const title =
    readTextField(data, 'title') || `مسير رواتب شهر ${payroll_month}/${payroll_year}${ofDepartment}`
  const notes = readTextField(data, 'notes') || null
  insertRow('payroll_runs', {
    id,
    ...scope,
    code,
    title,
    ...period,
    payment_date,
    include_attendance_deductions: data.include_attendance_deductions === true ? 1 : 0,
    notes,
    pay_frequency: readTextField(data, 'pay_frequency') || undefined,
    created_by: ctx.user.id,
  })
  _logCompensationAudit(ctx, {
    entityType: 'PayrollRun',
    entityId: id,
    action: 'CREATE_DRAFT',
    newValues: {
      code,
      title,
      month: payroll_month,
      year: payroll_year,
      periodStart: period.pay_period_start,
      periodEnd: period.pay_period_end,
      departmentId: department_id,
    },
    reason: notes ?? 'إنشاء مسودة مسير رواتب',
  })
  return id
}

type Month = Pick<PayrollRun, 'payroll_month' | 'payroll_year'>

/** The month named in a form or query, otherwise the current one in the company's time zone. */
export function monthOf({ clientLocalDate: today }: Pick<Ctx, 'clientLocalDate'>, data: RequestData): Month {
  const [thisYear, thisMonth] = today.split('-').map(Number)
  const payroll_month = readNumber(readTextField(data, 'payroll_month', 'month') || thisMonth)
  if (!isWithin(payroll_month, 1, 12)) throw new Refusal('شهر المسير غير صالح (يجب أن يكون بين 1 و 12).')
  const payroll_year = readNumber(readTextField(data, 'payroll_year', 'year') || thisYear)
  if (!isWithin(payroll_year, 2000, 2100)) throw new Refusal('سنة المسير غير صالحة.')
  return { payroll_month, payroll_year }
}

const isWithin = (number: number, min: number, max: number): boolean =>
  Number.isInteger(number) && number >= min && number <= max

/** The first and the last day of a month. */
export function daysOf({ payroll_month, payroll_year }: Month): { start: string; end: string } {
  const month = `${payroll_year}-${String(payroll_month).padStart(2, '0')}`
  return { start: `${month}-01`, end: addDays(`${addMonths(month, 1)}-01`, -1) }
}

function periodOf(data: RequestData, month: Month): Pick<PayrollRun, 'pay_period_start' | 'pay_period_end'> {
  const { start, end } = daysOf(month)
  const pay_period_start = readDate(data, 'pay_period_start') ?? start
  const pay_period_end = readDate(data, 'pay_period_end') ?? end
  if (pay_period_start > pay_period_end)
    throw new Refusal('تاريخ بداية الفترة يجب أن يكون قبل أو يساوي تاريخ النهاية.')
  return { pay_period_start, pay_period_end }
}

/** Allows one run a month for each department, and one for the whole company. */
function assertNoOtherRun(
  companyId: string,
  { payroll_month, payroll_year }: Month,
  department: string | null,
) {
  const first = db.get<PayrollRun>(
    `SELECT * FROM payroll_runs WHERE company_id = ? AND payroll_year = ? AND payroll_month = ?
       AND status <> 'REVERSED' AND department_id IS ?`,
    companyId,
    payroll_year,
    payroll_month,
    department,
  )
  if (!first) return
  throw new Refusal(
    `مسير رواتب لهذا الشهر (${payroll_month}/${payroll_year}) مسجل مسبقاً برقم (${first.code}) وحالته (${first.status}).`,
  )
}

export function generateNextPayrollRunCode(companyId: string, year: number, month: number): string {
  const prefix = `PRUN-${year}-${String(month).padStart(2, '0')}-`
  return nextFreeCode({ table: 'payroll_runs', companyId, prefix, digits: 3 })
}
