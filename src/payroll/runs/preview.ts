import { round } from '../../../core/numbers.ts'
import { textOf } from '../../../core/text.ts'
import { bookDecimals } from '../../company/localization.ts'
import { checkHrPermission } from '../../hr/access.ts'
import type { Ctx } from '../../http/context.ts'
import { ensureDefaultSalaryComponents } from '../components/components.ts'
import { computePay, type PayLine } from '../engine.ts'
import { loadPayInputs, overtimeMultiplier, type Payee, type PayrollInstallment } from '../inputs.ts'
import { daysOf, monthOf } from './creation.ts'

/** The pay of all employees for a month, with or without a payroll run. Nothing is stored. */
export function getEmployeeCompensationPreview(ctx: Ctx, filters: Ctx['query'] = {}) {
  checkHrPermission(ctx, 'getEmployeeCompensationPreview')
  const { companyId } = ctx
  ensureDefaultSalaryComponents(companyId)
  const { payroll_month: month, payroll_year: year } = previewedMonth(ctx, filters)
  const period = { month, year, ...daysOf({ payroll_month: month, payroll_year: year }) }
  const scope = { employee: filters.employee_id, department: filters.department_id }
  const multiplier = overtimeMultiplier(companyId)
  const items = loadPayInputs(companyId, period, scope).map((payee) =>
    previewOf(payee, { month, year }, multiplier),
  )
  return {
    month,
    year,
    employeesCount: items.length,
    summary: summaryOf(items, bookDecimals(companyId)),
    items,
  }
}

/** The month may also be given as one value, such as 2026-03. */
function previewedMonth(ctx: Ctx, { year, month, period_month }: Ctx['query']) {
  const parts = textOf(period_month).split('-')
  const isNamed = parts.length === 2 && !(year && month)
  return monthOf(ctx, isNamed ? { year: parts[0], month: parts[1] } : { year, month })
}

function previewOf(
  { employee, inputs }: Payee,
  month: { month: number; year: number },
  overtime_multiplier: number,
) {
  const { lines, installments, amounts } = computePay(inputs)
  const entriesOf = (kind: PayLine['kind']) => lines.filter((line) => line.kind === kind).map(entryOf)
  return {
    employee_id: employee.id,
    employee_code: employee.code,
    employee_name: employee.name,
    department_id: employee.department_id,
    ...month,
    basic_salary: amounts.basic_salary,
    allowances: entriesOf('ALLOWANCE'),
    total_allowances: amounts.allowances,
    bonuses: entriesOf('BONUS'),
    total_bonuses: amounts.bonuses,
    approved_overtime_hours: 0,
    overtime_multiplier,
    overtime_pay: amounts.overtime_pay,
    gross_earnings: amounts.gross_salary,
    deductions: entriesOf('DEDUCTION'),
    total_other_deductions: amounts.other_deductions,
    advance_installments_due: installments.map(installmentEntry),
    total_advance_installments: amounts.advance_deductions,
    total_deductions: amounts.deductions,
    net_payable_preview: amounts.net_salary,
    employer_contributions: entriesOf('EMPLOYER_COST'),
    total_employer_contributions: amounts.employer_contributions,
    total_employer_cost: amounts.total_employer_cost,
  }
}

type Preview = ReturnType<typeof previewOf>

function entryOf({ component, amount }: PayLine) {
  const { assignment_id, component_id, code, name, component_type, nature, calculation_method, value } =
    component
  const entry = {
    assignment_id,
    component_id,
    code,
    name,
    component_type,
    nature,
    calculation_method,
    value,
    amount,
  }
  if (component.assignment_id === null) return { ...entry, policy_notes: component.policy_notes }
  const { is_overridden, override_reason } = component
  return { ...entry, is_overridden, override_reason }
}

const installmentEntry = ({ installment, amount }: { installment: PayrollInstallment; amount: number }) => ({
  ...installment,
  /**
   * The amount that would be deducted. Lower than `remaining_amount` if the advance or the pay is too low.
   */
  amount,
  requires_review_before_posting: true,
  review_status: installment.status === 'PENDING_PAYROLL_REVIEW' ? 'APPROVED_FOR_PAYROLL' : 'AWAITING_REVIEW',
})

const SUMMARY = {
  totalBasicSalary: 'basic_salary',
  totalAllowances: 'total_allowances',
  totalBonuses: 'total_bonuses',
  totalOvertimePay: 'overtime_pay',
  totalGrossEarnings: 'gross_earnings',
  totalOtherDeductions: 'total_other_deductions',
  totalAdvanceInstallments: 'total_advance_installments',
  totalDeductions: 'total_deductions',
  totalNetPayablePreview: 'net_payable_preview',
  totalEmployerContributions: 'total_employer_contributions',
  totalEmployerCost: 'total_employer_cost',
} as const satisfies Record<string, keyof Preview>

function summaryOf(items: readonly Preview[], decimals: number): Record<keyof typeof SUMMARY, number> {
  const totals = Object.entries(SUMMARY).map(([total, amount]) => [
    total,
    items.reduce((sum, item) => round(sum + item[amount], decimals), 0),
  ])
  return Object.fromEntries(totals)
}
