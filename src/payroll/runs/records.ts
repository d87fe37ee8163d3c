import { fieldsOf } from '../../../core/audit/values.ts'
import { round } from '../../../core/numbers.ts'
import {
  computePay,
  deductInstallments,
  type Pay,
  type PayAmounts,
  type PayInputs,
  type PayLine,
  type PayParts,
  paySums,
  totalAmount,
} from '../engine.ts'
import type { PayrollInstallment } from '../inputs.ts'

/** The stored pay of an employee for a month, either part of a payroll run or entered by hand. */
export interface PayrollRecord extends PayAmounts {
  id: string
  company_id: string
  employee_id: string
  month: number
  year: number
  payroll_run_id: string | null
  overtime_hours: number
  payment_date: string | null
  status: 'DRAFT' | 'CALCULATED' | 'APPROVED' | 'POSTED' | 'REVERSED'
  has_exceptions: number
  exception_notes: string | null
  is_adjusted: number
  adjustment_amount: number
  adjustment_reason: string | null
  adjusted_by: string | null
  breakdown_json: string | null
  payment_method: string | null
  treasury_account_id: string | null
  is_settled: number
  settled_amount: number
  settled_at: string | null
  notes: string | null
  created_at: string
}

interface BreakdownLine {
  code: string
  name: string
  amount: number
  component_type?: string
  assignment_id?: string | null
  component_id?: string
  is_overridden?: number
  override_reason?: string | null
  installment_id?: string
}

/** An instalment that is deducted from the pay. When the pay is posted, these lines become repayments. */
export interface AdvanceLine {
  advance_id: string
  installment_id: string
  advance_code: string
  installment_number: number
  amount: number
  due_date: string
}

/** How the amounts of a record were computed, for payslips and later checks. */
export interface PayrollBreakdown {
  basic_salary: number
  earnings: BreakdownLine[]
  deductions: BreakdownLine[]
  advances: AdvanceLine[]
  employer_costs: BreakdownLine[]
  overtime: { hours: number; pay: number; multiplier: number }
  /** As calculated; adjustments do not change it. */
  calculations: { gross: number; total_deductions: number; net: number; employer_cost: number }
  /** The basic salary when the run was first calculated. Missing until it is calculated again. */
  first_basic?: number
  /** What had already been paid for the month by hand. */
  paid_by_hand?: number
  adjustments?: { id: string; type: AdjustmentType; amount: number; reason: string }[]
}

function breakdownOf(
  pay: Pay<PayrollInstallment>,
  multiplier: number,
  first_basic: number | undefined,
): PayrollBreakdown {
  const { lines, installments, amounts } = pay
  const linesOf = (...kinds: PayLine['kind'][]) =>
    lines.filter(({ kind }) => kinds.includes(kind)).map(lineOf)
  return {
    basic_salary: amounts.basic_salary,
    earnings: linesOf('BONUS', 'OVERTIME', 'ALLOWANCE'),
    deductions: [
      ...linesOf('DEDUCTION'),
      ...absenceLines(pay),
      ...paidLines(pay),
      ...installments.map(installmentLine),
    ],
    advances: installments.map(advanceLine),
    employer_costs: linesOf('EMPLOYER_COST'),
    overtime: { hours: 0, pay: amounts.overtime_pay, multiplier },
    calculations: {
      gross: amounts.gross_salary,
      total_deductions: amounts.deductions,
      net: amounts.net_salary,
      employer_cost: amounts.total_employer_cost,
    },
    first_basic,
    ...(pay.paidByHand > 0 && { paid_by_hand: pay.paidByHand }),
  }
}

function lineOf({ component, amount }: PayLine): BreakdownLine {
  const { assignment_id, component_id, code, name, component_type } = component
  const line = { assignment_id, component_id, code, name, component_type, amount }
  if (component.assignment_id === null) return line
  const { is_overridden, override_reason } = component
  return { ...line, is_overridden, override_reason }
}

const absenceLines = ({ unpaidDays, amounts }: Pay): BreakdownLine[] =>
  unpaidDays
    ? [{ code: 'ATT-ABS', name: `خصم غياب (${unpaidDays} يوم)`, amount: amounts.absence_deductions }]
    : []

const paidLines = ({ paidByHand: amount }: Pay): BreakdownLine[] =>
  amount > 0 ? [{ code: 'PAID-HAND', name: 'مصروف عن الشهر نفسه خارج المسير', amount }] : []

type DeductedInstallment = Pay<PayrollInstallment>['installments'][number]

const installmentLine = ({ installment, amount }: DeductedInstallment): BreakdownLine => ({
  code: 'CMP-007',
  name: `قسط سلفة (${installment.advance_code} #${installment.installment_number})`,
  component_type: 'ADVANCE_DEDUCTION',
  amount,
  installment_id: installment.id,
})

export const advanceLine = ({ installment, amount }: DeductedInstallment): AdvanceLine => ({
  advance_id: installment.advance_id,
  installment_id: installment.id,
  advance_code: installment.advance_code,
  installment_number: installment.installment_number,
  amount,
  due_date: installment.due_date,
})

export const readBreakdown = ({ breakdown_json }: Pick<PayrollRecord, 'breakdown_json'>) =>
  (fieldsOf(breakdown_json) as PayrollBreakdown | undefined) ?? null

/** The part of the pay that each type of adjustment changes. */
const ADJUSTED_PARTS = {
  ALLOWANCE: 'allowances',
  BONUS: 'bonuses',
  DEDUCTION: 'other_deductions',
  OVERTIME: 'overtime_pay',
} as const satisfies Record<string, keyof PayParts>

export type AdjustmentType = keyof typeof ADJUSTED_PARTS

export const isAdjustmentType = (type: string): type is AdjustmentType => Object.hasOwn(ADJUSTED_PARTS, type)

/** A user's change of one record, with the reason. */
export interface PayrollAdjustment {
  id: string
  company_id: string
  payroll_run_id: string
  payroll_record_id: string
  employee_id: string
  adjustment_type: AdjustmentType
  amount: number
  reason: string
  authorized_by: string | null
  authorized_by_name: string | null
  created_at: string
}

/** The columns of a record that adjustments read and write. */
type Adjustable = PayAmounts &
  Pick<PayrollRecord, 'is_adjusted' | 'adjustment_amount' | 'adjustment_reason' | 'adjusted_by'> &
  Pick<PayrollRecord, 'breakdown_json'>

/** Computes the pay of an employee, with its adjustments, as a record stores it. */
export function recordedPay(
  inputs: PayInputs<PayrollInstallment>,
  adjustments: readonly PayrollAdjustment[],
  multiplier: number,
  firstBasic?: number,
): Adjustable {
  const pay = computePay(inputs)
  const calculated = {
    ...pay.amounts,
    is_adjusted: 0,
    adjustment_amount: 0,
    adjustment_reason: null,
    adjusted_by: null,
    breakdown_json: JSON.stringify(breakdownOf(pay, multiplier, firstBasic)),
  }
  return applyAdjustments<Adjustable>(calculated, adjustments, inputs)
}

interface Owed {
  /** Those that are due with this pay. */
  installments: readonly PayrollInstallment[]
  decimals: number
}

/** Applies adjustments to a record. Instalments are deducted last, from what is left of the pay. */
export function applyAdjustments<Row extends Adjustable>(
  record: Row,
  adjustments: readonly PayrollAdjustment[],
  { installments, decimals }: Owed,
): Row {
  if (adjustments.length === 0) return record
  const changed = adjustments.reduce((row, adjustment) => applyAdjustment(row, adjustment, decimals), {
    ...record,
    advance_deductions: 0,
  })
  const taken = deductInstallments(installments, paySums(changed, decimals).net_salary, decimals)
  const parts = { ...changed, advance_deductions: totalAmount(taken, decimals) }
  const breakdown = readBreakdown(changed)
  const others = breakdown?.deductions?.filter(({ installment_id }) => !installment_id) ?? []
  return {
    ...parts,
    ...paySums(parts, decimals),
    breakdown_json: JSON.stringify({
      ...breakdown,
      deductions: [...others, ...taken.map(installmentLine)],
      advances: taken.map(advanceLine),
    }),
  }
}

function applyAdjustment<Row extends Adjustable>(
  record: Row,
  { id, adjustment_type: type, amount, reason, authorized_by }: PayrollAdjustment,
  decimals: number,
): Row {
  const part = ADJUSTED_PARTS[type]
  const breakdown = readBreakdown(record)
  const adjustments = [...(breakdown?.adjustments ?? []), { id, type, amount, reason }]
  return {
    ...record,
    [part]: round(record[part] + amount, decimals),
    is_adjusted: 1,
    adjustment_amount: round(record.adjustment_amount + amount, decimals),
    adjustment_reason: joinNotes([record.adjustment_reason, `${type}: ${amount} (${reason})`]),
    adjusted_by: authorized_by,
    breakdown_json: JSON.stringify({ ...breakdown, adjustments }),
  }
}

/** Joins notes into one text. Null if there are none. */
export const joinNotes = (notes: readonly (string | null | undefined)[]): string | null =>
  notes.filter(Boolean).join(' | ') || null
