import { optionalText, textOf } from '../../../core/text.ts'
import { bookDecimals } from '../../company/localization.ts'
import { Refusal } from '../../http/refusal.ts'
import { type RequestData, readField, readTextField } from '../../http/requestFields.ts'
import type { SalaryComponent } from '../components/components.ts'
import { CALCULATION_METHODS, FREQUENCIES } from '../components/kinds.ts'
import { calculateComponentMonetaryAmount } from '../engine.ts'
import {
  readAmount,
  readChoice,
  readDate,
  readPayrollMonth,
  readPayrollYear,
  readPositiveOrZero,
} from '../fields.ts'
import { ASSIGNMENT_STATUSES, type Assignment, type AssignmentRow } from './assignments.ts'

/** What an assignment pays, how often and for how long. */
type Terms = Pick<
  AssignmentRow,
  | 'calculation_method'
  | 'value'
  | 'units_count'
  | 'frequency'
  | 'payroll_month'
  | 'payroll_year'
  | 'effective_from'
  | 'effective_to'
  | 'notes'
>

/** The terms of a new assignment. Terms missing from the form are those of the component. */
export function termsOf(data: RequestData, component: SalaryComponent, today: string): Terms {
  const terms: Terms = {
    calculation_method:
      readChoice(data, 'calculation_method', CALCULATION_METHODS) ?? component.calculation_method,
    value: readPositiveOrZero(data, 'value', 4) ?? component.default_value,
    units_count: readAmount(data, 'units_count', 4) ?? 1,
    frequency: readChoice(data, 'frequency', FREQUENCIES) ?? component.frequency,
    payroll_month: readPayrollMonth({ payroll_month: data.payroll_month || undefined }) ?? null,
    payroll_year: readPayrollYear({ payroll_year: data.payroll_year || undefined }) ?? null,
    effective_from: readDate(data, 'effective_from') ?? component.effective_from ?? today,
    effective_to: readDate(data, 'effective_to') ?? component.effective_to,
    notes: textOf(data.notes) || null,
  }
  assertInOrder(terms)
  assertPayable(terms, component)
  return terms
}

/** Refuses terms under which payroll would never pay. */
function assertPayable(
  { frequency, payroll_month, payroll_year }: Terms,
  { name }: Pick<SalaryComponent, 'name'>,
): void {
  if (frequency === 'INSTALLMENT_SCHEDULE')
    throw new Refusal(
      `أقساط السلف تُستقطع تلقائياً من جدول السلفة دون تخصيص. لاستقطاع مبلغ آخر بالبند (${name}) يرجى تحديد دورية أخرى.`,
    )
  if (frequency !== 'MONTHLY_RECURRING' && !(payroll_month && payroll_year))
    throw new Refusal(
      `يرجى تحديد شهر الراتب وسنته للبند (${name})، لأنه لا يتكرر كل شهر ولا يُحتسب إلا في مسير الشهر المحدد له.`,
    )
}

/**
 * The terms after the changes in a form. An amount entered by hand stays fixed until the method, the value or
 * the number of units changes.
 */
export function changedTerms(stored: Assignment, data: RequestData) {
  const date = (name: 'effective_from' | 'effective_to') =>
    data[name] === undefined ? stored[name] : (readDate(data, name) ?? null)
  const terms = {
    calculation_method:
      readChoice(data, 'calculation_method', CALCULATION_METHODS) ?? stored.calculation_method,
    value: readPositiveOrZero(data, 'value', 4) ?? stored.value,
    units_count: readAmount(data, 'units_count', 4) ?? stored.units_count,
    effective_from: date('effective_from'),
    effective_to: date('effective_to'),
    status: readChoice(data, 'status', ASSIGNMENT_STATUSES),
    notes: optionalText(data.notes),
  }
  assertInOrder(terms)
  const sentAmount = { calculated_amount: readField(data, 'calculated_amount', 'override_amount') }
  const isStillFixed =
    stored.is_amount_fixed && !readTextField(data, 'calculation_method', 'value', 'units_count')
  const enteredAmount =
    readPositiveOrZero(sentAmount, 'calculated_amount', bookDecimals(stored.company_id)) ??
    (isStillFixed ? stored.calculated_amount : undefined)
  return {
    ...terms,
    is_amount_fixed: enteredAmount === undefined ? 0 : 1,
    calculated_amount: enteredAmount ?? amountOf(stored.company_id, stored.employee_basic_salary, terms),
  }
}

/** Whether a form changes the amount paid, and not only its dates. */
export const changesPay = (data: RequestData): boolean =>
  readTextField(
    data,
    'calculation_method',
    'value',
    'units_count',
    'calculated_amount',
    'override_amount',
  ) !== ''

function assertInOrder({
  effective_from,
  effective_to,
}: Pick<Terms, 'effective_from' | 'effective_to'>): void {
  if (effective_from && effective_to && effective_to < effective_from)
    throw new Refusal('تاريخ نهاية السريان لا يمكن أن يكون قبل تاريخ البداية.')
}

export const amountOf = (
  companyId: string,
  basicSalary: number,
  { calculation_method, value, units_count }: Pick<Terms, 'calculation_method' | 'value' | 'units_count'>,
): number =>
  calculateComponentMonetaryAmount({
    basicSalary,
    calculationMethod: calculation_method,
    value,
    unitsCount: units_count,
    decimals: bookDecimals(companyId),
  })
