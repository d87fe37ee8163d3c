/**
 * Instalments and transactions of advances, and the balance that follows from them. No other module changes
 * the amounts of instalments.
 */
import { storedNow } from '../../../core/dates.ts'
import { round } from '../../../core/numbers.ts'
import { bookDecimals } from '../../company/localization.ts'
import { newRowId } from '../../db/codes.ts'
import { db } from '../../db/connections.ts'
import { findOwned } from '../../db/owned.ts'
import { insertRow, updateRow } from '../../db/rows.ts'
import { inList, type Row } from '../../db/sql.ts'
import type { Ctx } from '../../http/context.ts'
import { actorName } from '../operation.ts'
import type { PlannedInstallment } from './schedule.ts'

export type AdvanceStatus =
  'PENDING' | 'APPROVED' | 'REJECTED' | 'DISBURSED' | 'PARTIALLY_REPAID' | 'SETTLED' | 'REVERSED'

export interface AdvanceRow {
  id: string
  company_id: string
  code: string
  employee_id: string
  employee_account_id: string | null
  treasury_account_id: string | null
  advance_type: string
  request_date: string
  disbursement_date: string | null
  repayment_start_date: string
  principal_amount: number
  /**
   * While this is zero, the balance is worked out from principal_amount instead.
   */
  disbursed_amount: number
  /**
   * Derived together with remaining_balance from the instalments. A value written by hand lasts
   * until the next _recalculateAdvanceTotals.
   */
  repaid_amount: number
  remaining_balance: number
  installments_count: number
  installment_amount: number
  auto_deduct_from_payroll: number
  status: AdvanceStatus
  reason: string | null
  approval_notes: string | null
  approved_by: string | null
  approved_by_name: string | null
  approved_at: string | null
  disbursed_by: string | null
  disbursed_by_name: string | null
  reversed_by: string | null
  reversed_at: string | null
  reversal_reason: string | null
  notes: string | null
  is_active: number
  created_by: string | null
  created_at: string
  updated_at: string
}

/**
 * PARTIALLY_PAID is still open and can take further payments. DEDUCTED and PAID_DIRECT both mean
 * paid in full and differ in the kind of the payment that completed the instalment.
 */
export type InstallmentStatus =
  | 'SCHEDULED'
  | 'PENDING_PAYROLL_REVIEW'
  | 'DEFERRED'
  | 'PARTIALLY_PAID'
  | 'DEDUCTED'
  | 'PAID_DIRECT'
  | 'REVERSED'

export interface AdvanceInstallment {
  id: string
  company_id: string
  advance_id: string
  employee_id: string
  installment_number: number
  due_date: string
  payroll_month: number
  payroll_year: number
  scheduled_amount: number
  paid_amount: number
  /**
   * Scheduled minus paid, never below zero. Closing an instalment sets it to zero whatever was
   * paid.
   */
  remaining_amount: number
  status: InstallmentStatus
  /**
   * Holds a single record, though several payrolls may pay one instalment in parts. The
   * transactions keep the full trail.
   */
  payroll_record_id: string | null
  deducted_at: string | null
  is_overridden: number
  override_reason: string | null
  overridden_by: string | null
  overridden_at: string | null
  notes: string | null
  created_at: string
  updated_at: string
}

export type Repayment = 'PAYROLL_DEDUCTION' | 'DIRECT_REPAYMENT'

/** A transaction of an advance, before it is stored. */
export interface AdvanceEvent {
  transaction_type: Repayment | 'APPROVAL' | 'DISBURSEMENT' | 'INSTALLMENT_OVERRIDE' | 'REVERSAL'
  /** Today by default. */
  transaction_date?: string
  /**
   * Positive for a reopened deduction too; the direction shows in the balances before and after.
   */
  amount: number
  balance_before: number
  balance_after: number
  installment_id?: string
  payroll_record_id?: string
  /** The code of the advance by default. */
  reference_code?: string
  notes: string
}

/**
 * Fields with a default are always present once stored. The two ids are left out of Required
 * because a stored row holds null when they do not apply.
 */
export interface AdvanceTransaction
  extends Required<Omit<AdvanceEvent, 'installment_id' | 'payroll_record_id'>> {
  installment_id: string | null
  payroll_record_id: string | null
  id: string
  company_id: string
  advance_id: string
  employee_id: string
  created_by: string | null
  created_by_name: string
  created_at: string
}

/**
 * The same two statuses are spelled out in the SQL of closeInstallments and of the advance list,
 * so a further paid status has to be added there as well.
 */
const PAID: readonly InstallmentStatus[] = ['DEDUCTED', 'PAID_DIRECT']

/** Whether nothing more is due, because the instalment is paid or reversed. */
export const isClosed = ({ status }: Pick<AdvanceInstallment, 'status'>): boolean =>
  status === 'REVERSED' || PAID.includes(status)

/**
 * Differs from isClosed for a reversed instalment, which is closed but not paid.
 */
export const isPaid = ({ status }: Pick<AdvanceInstallment, 'status'>): boolean => PAID.includes(status)

export const installmentsOf = (advanceId: string): AdvanceInstallment[] =>
  db.all<AdvanceInstallment>(
    'SELECT * FROM employee_advance_installments WHERE advance_id = ? ORDER BY installment_number',
    advanceId,
  )

export function addInstallment(
  {
    company_id,
    advance_id,
    employee_id,
  }: Pick<AdvanceInstallment, 'company_id' | 'advance_id' | 'employee_id'>,
  planned: PlannedInstallment & Pick<Partial<AdvanceInstallment>, 'notes'>,
): void {
  const id = newRowId('abi_', 'employee_advance_installments', 8)
  insertRow('employee_advance_installments', { id, company_id, advance_id, employee_id, ...planned })
}

/** Records a payment on an instalment. */
export function applyToInstallment(
  installment: AdvanceInstallment,
  amount: number,
  kind: Repayment,
  payrollRecordId?: string,
): void {
  // With 100 scheduled and 40 paid, a payment of 60 leaves 0 and closes the instalment, while 30
  // leaves 30 and makes it PARTIALLY_PAID. The amount is not capped here, so the caller splits a
  // larger payment beforehand. The totals of the advance stay as they are until
  // _recalculateAdvanceTotals runs.
  const amounts = amountsOf(installment, { paid_amount: installment.paid_amount + amount })
  const isPaidUp = amounts.remaining_amount <= 0
  const paidBy = kind === 'PAYROLL_DEDUCTION' ? 'DEDUCTED' : 'PAID_DIRECT'
  updateRow('employee_advance_installments', installment.id, {
    ...amounts,
    status: isPaidUp ? paidBy : 'PARTIALLY_PAID',
    payroll_record_id: payrollRecordId,
    deducted_at: storedNow(),
  })
}

/**
 * Records a payment that exceeds the schedule on the last instalment. An override can leave the schedule too
 * short.
 */
export function addToLastInstallment(installment: AdvanceInstallment, amount: number): void {
  const { scheduled_amount, paid_amount } = installment
  // Raising both sides by the same amount keeps the remainder unchanged: 100 scheduled and 100
  // paid plus 20 becomes 120 and 120, with 0 remaining. The status is not written, so a paid
  // instalment stays paid.
  const more = { scheduled_amount: scheduled_amount + amount, paid_amount: paid_amount + amount }
  updateRow('employee_advance_installments', installment.id, amountsOf(installment, more))
}

/** Changes the scheduled amount of an instalment. */
export function reschedule(
  installment: AdvanceInstallment,
  scheduled_amount: number,
  others: Row = {},
): void {
  // What was already paid is kept and the remainder follows from it: lowering 100 to 80 with 30
  // paid leaves 50. The status changes only if others brings one.
  const amounts = amountsOf(installment, { scheduled_amount })
  updateRow('employee_advance_installments', installment.id, { ...amounts, ...others })
}

type Amounts = Pick<AdvanceInstallment, 'scheduled_amount' | 'paid_amount'>

/**
 * Works out the three amounts together so that they cannot drift apart; an amount missing from
 * changes keeps its stored value. Rounding comes before the subtraction. Paying 0.7 and then 0.1
 * sums to 0.7999999999999999, and against 0.8 scheduled that tiny rest would otherwise keep the
 * instalment from counting as paid up.
 */
function amountsOf(installment: AdvanceInstallment, changes: Partial<Amounts>) {
  const decimals = bookDecimals(installment.company_id)
  const scheduled_amount = round(changes.scheduled_amount ?? installment.scheduled_amount, decimals)
  const paid_amount = round(changes.paid_amount ?? installment.paid_amount, decimals)
  return {
    scheduled_amount,
    paid_amount,
    remaining_amount: Math.max(0, round(scheduled_amount - paid_amount, decimals)),
  }
}

/** Reverses the unpaid instalments of an advance that was rejected or reversed. */
export function closeInstallments(advanceId: string): void {
  // Partly paid instalments are closed too. Their paid_amount stays on the row, but
  // _recalculateAdvanceTotals leaves reversed instalments out of its sum.
  db.run(
    `UPDATE employee_advance_installments
     SET status = 'REVERSED', remaining_amount = 0, updated_at = datetime('now')
     WHERE advance_id = ? AND status NOT IN ('DEDUCTED', 'PAID_DIRECT')`,
    advanceId,
  )
}

export function recordAdvanceTransaction(
  ctx: Ctx,
  advance: Pick<AdvanceRow, 'id' | 'code' | 'employee_id'>,
  event: AdvanceEvent,
): void {
  // The event is spread first so that the defaults below win over it. Spread last, an optional
  // field passed as undefined would wipe out its default.
  insertRow('employee_advance_transactions', {
    ...event,
    id: newRowId('atx_', 'employee_advance_transactions', 8),
    company_id: ctx.companyId,
    advance_id: advance.id,
    employee_id: advance.employee_id,
    transaction_date: event.transaction_date ?? ctx.clientLocalDate,
    reference_code: event.reference_code ?? advance.code,
    created_by: ctx.user.id,
    created_by_name: actorName(ctx),
  })
}

/** Updates the balance and the status of an advance from its instalments. */
export function _recalculateAdvanceTotals(companyId: string, advanceId: string): AdvanceRow | undefined {
  // An advance that the company does not own gives undefined, and nothing is written.
  const advance = findOwned<AdvanceRow>('employee_advances', companyId, advanceId)
  if (!advance) return undefined
  const decimals = bookDecimals(companyId)
  // Rounds after each addition, so that small floating-point errors do not build up over many
  // instalments.
  const repaid_amount = installmentsOf(advanceId)
    .filter(({ status }) => status !== 'REVERSED')
    .reduce((sum, { paid_amount }) => round(sum + paid_amount, decimals), 0)
  const isVoid = advance.status === 'REVERSED' || advance.status === 'REJECTED'
  // With a principal of 1000 but 900 paid out, 900 is owed. Repaying 300 leaves 600 and
  // PARTIALLY_REPAID; repaying 900 leaves 0 and SETTLED.
  const owed = advance.disbursed_amount > 0 ? advance.disbursed_amount : advance.principal_amount
  const remaining_balance = isVoid ? 0 : Math.max(0, round(owed - repaid_amount, decimals))
  const totals = {
    repaid_amount,
    remaining_balance,
    status: statusAfter(advance.status, repaid_amount, remaining_balance),
  }
  updateRow('employee_advances', advanceId, totals)
  return { ...advance, ...totals }
}

/**
 * Works in both directions: a settled advance becomes PARTIALLY_REPAID or DISBURSED again when a
 * deduction is taken back.
 */
function statusAfter(status: AdvanceStatus, repaid: number, remaining: number): AdvanceStatus {
  // The other statuses are left to the operations that set them. A rejected advance has a balance
  // of 0 and would otherwise go on to the repayment tests below.
  if (!['DISBURSED', 'PARTIALLY_REPAID', 'SETTLED'].includes(status)) return status
  if (repaid <= 0) return 'DISBURSED'
  return remaining <= 0 ? 'SETTLED' : 'PARTIALLY_REPAID'
}

/**
 * The amount is that of the one transaction, not all that was paid on the instalment.
 */
interface Deduction {
  advance_id: string
  installment_id: string
  amount: number
}

/**
 * Makes the instalments that a reversed payroll run has deducted due again. Those of an advance that was
 * reversed since stay closed.
 */
export function reopenDeductions(ctx: Ctx, payrollRecordIds: readonly string[], runCode: string): void {
  const { companyId } = ctx
  // Looks the deductions up through transactions, since an instalment keeps one payroll record and
  // a later payroll payment replaces it. The transactions themselves stay unmarked, so a second
  // call with the same records would find them again; call this once per reversal.
  const ofRecords = inList('deduction.payroll_record_id', payrollRecordIds)
  const deductions = db.all<Deduction>(
    `SELECT deduction.advance_id, deduction.installment_id, deduction.amount
     FROM employee_advance_transactions deduction
     JOIN employee_advances advance ON advance.id = deduction.advance_id AND advance.status <> 'REVERSED'
     WHERE deduction.company_id = ? AND deduction.transaction_type = 'PAYROLL_DEDUCTION'
       AND deduction.installment_id IS NOT NULL AND ${ofRecords.sql} ORDER BY deduction.rowid`,
    companyId,
    ...ofRecords.params,
  )
  // Goes one at a time in the order of recording. Each call reads the rows afresh, so the balance
  // before one reversal is the balance after the previous one.
  for (const deduction of deductions) reopen(ctx, deduction, runCode)
}

function reopen(ctx: Ctx, { advance_id, installment_id, amount }: Deduction, runCode: string): void {
  const { companyId } = ctx
  const installment = findOwned<AdvanceInstallment>(
    'employee_advance_installments',
    companyId,
    installment_id,
  )
  const advance = findOwned<AdvanceRow>('employee_advances', companyId, advance_id)
  // A deduction whose instalment or advance is not found under the company is passed over
  // silently, and the remaining ones still go through.
  if (!installment || !advance) return
  const decimals = bookDecimals(companyId)
  // Gives back no more than is still recorded as paid. If payroll paid 200 and the employee 300 on
  // an instalment of 500, reversing the 200 leaves 300 paid and 200 due, with the status
  // SCHEDULED.
  const givenBack = round(Math.min(amount, installment.paid_amount), decimals)
  updateRow('employee_advance_installments', installment.id, {
    ...amountsOf(installment, { paid_amount: installment.paid_amount - givenBack }),
    status: 'SCHEDULED',
    payroll_record_id: null,
  })
  // Uses the advance as read before the change, so its remaining_balance is still the balance
  // before the reversal.
  recordAdvanceTransaction(ctx, advance, {
    transaction_type: 'REVERSAL',
    amount: givenBack,
    balance_before: advance.remaining_balance,
    balance_after: round(advance.remaining_balance + givenBack, decimals),
    installment_id: installment.id,
    reference_code: runCode,
    notes: `عكس استقطاع قسط نتيجة عكس مسير ${runCode}`,
  })
  // Has to follow the instalment update, because the totals are summed from the stored
  // instalments.
  _recalculateAdvanceTotals(companyId, advance_id)
}
