import { readNumber, round } from '../../../core/numbers.ts'
import { bookDecimals } from '../../company/localization.ts'
import { db } from '../../db/connections.ts'
import { requireOwned } from '../../db/owned.ts'
import type { Ctx } from '../../http/context.ts'
import { Refusal } from '../../http/refusal.ts'
import { type RequestData, readTextField } from '../../http/requestFields.ts'
import { _logCompensationAudit } from '../auditLog.ts'
import { readAmount, readDate } from '../fields.ts'
import { hrOperation } from '../operation.ts'
import { type EmployeeAdvance, MISSING_ADVANCE, requireAdvance } from './advances.ts'
import {
  _recalculateAdvanceTotals,
  type AdvanceInstallment,
  type AdvanceRow,
  addToLastInstallment,
  applyToInstallment,
  installmentsOf,
  isClosed,
  isPaid,
  type Repayment,
  recordAdvanceTransaction,
} from './book.ts'

/** Records a repayment. Cash that the employee pays in is posted by a separate voucher. */
export function recordAdvanceRepayment(ctx: Ctx, advanceId: string, data: RequestData): EmployeeAdvance {
  return hrOperation(ctx, { operation: 'recordAdvanceRepayment' }, () => {
    repayAdvance(ctx, advanceId, data)
    return requireAdvance(ctx.companyId, advanceId)
  })
}

/**
 * `recordAdvanceRepayment` without a check of rights, for operations that have their own, such as posting a
 * payroll run.
 */
export function repayAdvance(ctx: Ctx, advanceId: string, data: RequestData): void {
  const { companyId } = ctx
  const advance = requireOwned<AdvanceRow>('employee_advances', companyId, advanceId, MISSING_ADVANCE)
  assertOwing(advance)
  const decimals = bookDecimals(companyId)
  const payment = checkedPayment(advance, data, decimals)
  const { kind, paid, date, firstPaid, payrollRecordId } = payment
  payOff(advanceId, payment, decimals)

  const before = round(advance.remaining_balance, decimals)
  const notes = readTextField(data, 'notes') || defaultNotes(payment)
  recordAdvanceTransaction(ctx, advance, {
    transaction_type: kind,
    transaction_date: date,
    amount: paid,
    balance_before: before,
    balance_after: round(before - paid, decimals),
    installment_id: firstPaid?.id,
    payroll_record_id: payrollRecordId,
    reference_code: readTextField(data, 'reference_code') || undefined,
    notes,
  })
  const after = _recalculateAdvanceTotals(companyId, advanceId)
  _logCompensationAudit(ctx, {
    entityType: 'EmployeeAdvance',
    entityId: advanceId,
    action: 'REPAY',
    employeeId: advance.employee_id,
    oldValues: { remaining_balance: before, installment_number: firstPaid?.installment_number },
    newValues: { remaining_balance: after?.remaining_balance, paid_amount: paid, transaction_type: kind },
    reason: notes,
  })
}

interface Payment {
  kind: Repayment
  paid: number
  date: string | undefined
  /** The instalments that the payment is applied to, in this order. */
  applyTo: readonly AdvanceInstallment[]
  /** The instalment that the records refer to. */
  firstPaid: AdvanceInstallment | undefined
  payrollRecordId: string | undefined
}

function checkedPayment(advance: AdvanceRow, data: RequestData, decimals: number): Payment {
  const installments = installmentsOf(advance.id)
  const named = namedInstallment(installments, data)
  const open = installments.filter((one) => !isClosed(one) && one.remaining_amount > 0)
  const first = named ?? open[0] ?? installments.at(-1)
  const payrollRecordId = readTextField(data, 'payroll_record_id') || undefined
  if (payrollRecordId) assertFirstDeduction(payrollRecordId, advance, first)
  const due = named ?? open.find(({ status }) => status !== 'DEFERRED')
  // The amount sent, otherwise what is left of the due instalment, otherwise everything owed.
  const defaultAmount = round(due?.remaining_amount ?? advance.remaining_balance, decimals)
  const paid = data.amount === undefined ? defaultAmount : (readAmount(data, 'amount', decimals) ?? 0)
  assertWithin(paid, decimals, advance, named)
  return {
    kind: data.transaction_type === 'PAYROLL_DEDUCTION' ? 'PAYROLL_DEDUCTION' : 'DIRECT_REPAYMENT',
    date: readDate(data, 'transaction_date', 'repayment_date'),
    paid,
    applyTo: named ? [named] : open,
    firstPaid: first,
    payrollRecordId,
  }
}

/**
 * An amount beyond the schedule is added to the last instalment, because the balance follows from the
 * instalments.
 */
function payOff(
  advanceId: string,
  { kind, paid, applyTo, payrollRecordId }: Payment,
  decimals: number,
): void {
  let rest = paid
  for (const installment of applyTo) {
    const slice = Math.min(rest, round(installment.remaining_amount, decimals))
    if (slice > 0) applyToInstallment(installment, slice, kind, payrollRecordId)
    rest = round(rest - slice, decimals)
  }
  const last = installmentsOf(advanceId).at(-1)
  if (rest > 0 && last) addToLastInstallment(last, rest)
}

function defaultNotes({ kind, firstPaid }: Payment): string {
  const number = firstPaid?.installment_number ?? '-'
  return kind === 'PAYROLL_DEDUCTION'
    ? `استقطاع قسط رقم ${number} من الراتب`
    : `سداد مباشر للقسط رقم ${number}`
}

function assertOwing({ code, status }: AdvanceRow): void {
  if (status === 'DISBURSED' || status === 'PARTIALLY_REPAID') return
  throw new Refusal(
    `لا يمكن تسجيل سداد على السلفة (${code}) لأن حالتها الحالية هي (${status}). يجب أن تكون السلفة مصروفة ونشطة.`,
  )
}

/** The instalment that the form names, or undefined if it names none. */
function namedInstallment(
  installments: readonly AdvanceInstallment[],
  data: RequestData,
): AdvanceInstallment | undefined {
  const id = readTextField(data, 'installment_id')
  if (!id && !data.installment_number) return undefined
  const number = readNumber(data.installment_number)
  const named = installments.find((one) => (id ? one.id === id : one.installment_number === number))
  if (!named) throw new Refusal('القسط المحدد غير موجود في جدول السلفة.')
  if (isPaid(named) || named.remaining_amount <= 0)
    throw new Refusal(
      `القسط رقم (${named.installment_number}) مسدد أو مستقطع بالكامل مسبقاً. يمنع النظام ازدواجية الاستقطاع.`,
    )
  return named
}

/** One payroll record may pay several instalments of an advance, but each of them only once. */
function assertFirstDeduction(
  payrollRecordId: string,
  { id, company_id }: AdvanceRow,
  target?: AdvanceInstallment,
): void {
  const earlier = db.get(
    `SELECT 1 FROM employee_advance_transactions WHERE company_id = ? AND advance_id = ?
       AND transaction_type = 'PAYROLL_DEDUCTION' AND payroll_record_id = ? AND installment_id IS ?`,
    company_id,
    id,
    payrollRecordId,
    target?.id,
  )
  if (earlier)
    throw new Refusal(
      `تم تسجيل استقطاع لهذه السلفة في مسير الرواتب (${payrollRecordId}) مسبقاً. يمنع النظام الاستقطاع المزدوج.`,
    )
}

function assertWithin(paid: number, decimals: number, advance: AdvanceRow, named?: AdvanceInstallment): void {
  if (paid <= 0) throw new Refusal('مبلغ السداد / الاستقطاع يجب أن يكون أكبر من الصفر.')
  const owed = round(advance.remaining_balance, decimals)
  if (paid > owed) throw new Refusal(`مبلغ السداد (${paid}) يتجاوز الرصيد المتبقي للسلفة (${owed}).`)
  if (!named) return
  const left = round(named.remaining_amount, decimals)
  if (paid > left)
    throw new Refusal(
      `مبلغ السداد (${paid}) يتجاوز المبلغ المتبقي للقسط رقم ${named.installment_number} (${left}).`,
    )
}
