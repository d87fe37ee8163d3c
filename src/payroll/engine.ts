/**
 * Computes an employee's pay for a month. Payroll runs, the preview and assigned components all use this
 * module, so that their amounts always agree. It neither reads nor writes data.
 */
import { positiveOrZero, round } from '../../core/numbers.ts'

/** Pay is based on months of 30 days and days of 8 hours, regardless of the calendar. */
export const DAYS_PER_MONTH = 30
const HOURS_PER_DAY = 8

export interface ComponentValue {
  basicSalary?: unknown
  calculationMethod?: string
  value?: unknown
  /** Days or hours, for methods that count them; 1 if missing. */
  unitsCount?: unknown
  /** Decimal places of amounts. */
  decimals: number
}

/** The amount of a salary component for an employee with this basic salary. */
export function calculateComponentMonetaryAmount({
  basicSalary,
  calculationMethod,
  value,
  unitsCount,
  decimals,
}: ComponentValue): number {
  const basic = round(positiveOrZero(basicSalary), decimals)
  const roundedValue = round(positiveOrZero(value), 4)
  const units = positiveOrZero(unitsCount ?? 1)
  switch (calculationMethod) {
    case 'PERCENT_OF_BASIC':
    case 'POLICY_CONFIGURED_RATE':
      return round((basic * roundedValue) / 100, decimals)
    case 'DAILY_RATE_MULTIPLIER':
      return round((basic / DAYS_PER_MONTH) * roundedValue * units, decimals)
    case 'HOURLY_RATE_MULTIPLIER':
      return round((basic / (DAYS_PER_MONTH * HOURS_PER_DAY)) * roundedValue * units, decimals)
    default:
      return round(roundedValue, decimals)
  }
}

/** A component that applies to an employee in a month. */
interface Component {
  component_id: string
  code: string
  name: string
  component_type: string
  nature: string
  calculation_method: string
  value: number
}

/** A component that is assigned to the employee. */
export interface AssignedComponent extends Component {
  assignment_id: string
  units_count: number
  calculated_amount: number
  is_overridden: number
  /** 1 if a user has entered the amount, so that it no longer depends on the salary. */
  is_amount_fixed: number
  override_reason: string | null
}

/** A component that applies to all employees who have no assignment of their own. */
export interface CompanyWideComponent extends Component {
  assignment_id: null
  policy_notes: string | null
}

/** An instalment that is due, with the balance of its advance. */
export interface DueInstallment {
  id: string
  advance_id: string
  remaining_amount: number
  advance_remaining_balance: number
}

export interface PayInputs<Installment extends DueInstallment = DueInstallment> {
  basic: number
  assigned: readonly AssignedComponent[]
  companyWide: readonly CompanyWideComponent[]
  installments: readonly Installment[]
  unpaidDays: number
  /** What the employee has already earned this month by pay entered by hand. */
  paidByHand?: number
  /** Decimal places of amounts. */
  decimals: number
}

type PayKind = 'BONUS' | 'OVERTIME' | 'ALLOWANCE' | 'DEDUCTION' | 'EMPLOYER_COST'

export interface PayLine {
  kind: PayKind
  component: AssignedComponent | CompanyWideComponent
  amount: number
}

/** The parts of a month's pay, with the names of their columns in payroll records. */
export interface PayParts {
  basic_salary: number
  allowances: number
  bonuses: number
  overtime_pay: number
  advance_deductions: number
  other_deductions: number
  absence_deductions: number
  lateness_deductions: number
  employer_contributions: number
}

/** Sums that are computed from the parts. */
interface PaySums {
  gross_salary: number
  deductions: number
  net_salary: number
  total_employer_cost: number
}

export type PayAmounts = PayParts & PaySums

export interface Pay<Installment extends DueInstallment = DueInstallment> {
  lines: readonly PayLine[]
  /** The amount deducted for each instalment. */
  installments: readonly { installment: Installment; amount: number }[]
  unpaidDays: number
  paidByHand: number
  amounts: PayAmounts
}

export function computePay<Installment extends DueInstallment>({
  basic,
  assigned,
  companyWide,
  installments,
  unpaidDays,
  paidByHand = 0,
  decimals,
}: PayInputs<Installment>): Pay<Installment> {
  const basicSalary = round(basic, decimals)
  const lines = payLines(basicSalary, { assigned, companyWide, decimals })
  const totalOf = (kind: PayKind) =>
    totalAmount(
      lines.filter((line) => line.kind === kind),
      decimals,
    )
  const before = {
    basic_salary: basicSalary,
    allowances: totalOf('ALLOWANCE'),
    bonuses: totalOf('BONUS'),
    overtime_pay: totalOf('OVERTIME'),
    advance_deductions: 0,
    other_deductions: round(totalOf('DEDUCTION') + paidByHand, decimals),
    absence_deductions: absenceDeduction(basicSalary, unpaidDays, decimals),
    // Attendance records lateness, but it is never deducted from pay.
    lateness_deductions: 0,
    employer_contributions: totalOf('EMPLOYER_COST'),
  }
  const taken = deductInstallments(installments, paySums(before, decimals).net_salary, decimals)
  const parts = { ...before, advance_deductions: totalAmount(taken, decimals) }
  const amounts = { ...parts, ...paySums(parts, decimals) }
  return { lines, installments: taken, unpaidDays, paidByHand, amounts }
}

export const totalAmount = (lines: readonly { amount: number }[], decimals: number): number =>
  lines.reduce((sum, { amount }) => round(sum + amount, decimals), 0)

export function paySums(parts: PayParts, decimals: number): PaySums {
  const sum = (...amounts: number[]) =>
    round(
      amounts.reduce((a, b) => a + b),
      decimals,
    )
  const gross_salary = sum(parts.basic_salary, parts.allowances, parts.bonuses, parts.overtime_pay)
  const deductions = sum(
    parts.advance_deductions,
    parts.other_deductions,
    parts.absence_deductions,
    parts.lateness_deductions,
  )
  return {
    gross_salary,
    deductions,
    net_salary: sum(gross_salary, -deductions),
    total_employer_cost: sum(gross_salary, parts.employer_contributions),
  }
}

function payLines(
  basicSalary: number,
  { assigned, companyWide, decimals }: Pick<PayInputs, 'assigned' | 'companyWide' | 'decimals'>,
): PayLine[] {
  const amountOf = ({ calculation_method, value }: Component, unitsCount = 1): number =>
    calculateComponentMonetaryAmount({
      basicSalary,
      calculationMethod: calculation_method,
      value,
      unitsCount,
      decimals,
    })
  const assignedIds = new Set(assigned.map(({ component_id }) => component_id))
  const general = companyWide
    .filter(({ component_id }) => !assignedIds.has(component_id))
    .map((component) => ({ component, amount: amountOf(component) }))
    .filter(({ amount }) => amount > 0)
  const given = assigned.map((component) => ({
    component,
    amount: component.is_amount_fixed
      ? round(component.calculated_amount, decimals)
      : amountOf(component, component.units_count),
  }))
  return [...given, ...general].flatMap((line) => {
    const kind = kindOf(line.component)
    return kind ? [{ kind, ...line }] : []
  })
}

/**
 * The part of the pay that a component belongs to. The basic salary is stored with the employee, so its
 * component is left out.
 */
function kindOf({ component_type, nature }: Component): PayKind | undefined {
  if (component_type === 'BASIC_SALARY') return undefined
  if (component_type === 'BONUS' || component_type === 'OVERTIME') return component_type
  if (nature === 'EARNING') return 'ALLOWANCE'
  return nature === 'DEDUCTION' || nature === 'EMPLOYER_COST' ? nature : undefined
}

function absenceDeduction(basicSalary: number, unpaidDays: number, decimals: number): number {
  if (unpaidDays <= 0) return 0
  return calculateComponentMonetaryAmount({
    basicSalary,
    calculationMethod: 'DAILY_RATE_MULTIPLIER',
    value: 1,
    unitsCount: unpaidDays,
    decimals,
  })
}

/**
 * Deducts at most the balance of each advance, because some of it may have been repaid in cash, and at most
 * the pay. The rest stays due.
 */
export function deductInstallments<Installment extends DueInstallment>(
  installments: readonly Installment[],
  available: number,
  decimals: number,
) {
  const owed = new Map<string, number>()
  let rest = available
  return installments.flatMap((installment) => {
    const left = owed.get(installment.advance_id) ?? installment.advance_remaining_balance
    const amount = round(Math.min(installment.remaining_amount, left, rest), decimals)
    if (amount <= 0) return []
    rest = round(rest - amount, decimals)
    owed.set(installment.advance_id, round(left - amount, decimals))
    return [{ installment, amount }]
  })
}
