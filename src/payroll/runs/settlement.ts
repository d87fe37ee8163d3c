import { storedNow } from '../../../core/dates.ts'
import { round } from '../../../core/numbers.ts'
import { textOf } from '../../../core/text.ts'
import { bookDecimals } from '../../company/localization.ts'
import { db } from '../../db/connections.ts'
import { updateRow } from '../../db/rows.ts'
import { inList } from '../../db/sql.ts'
import { checkHrPermission } from '../../hr/access.ts'
import type { Ctx } from '../../http/context.ts'
import { Refusal } from '../../http/refusal.ts'
import { type RequestData, readTextField } from '../../http/requestFields.ts'
import type { Account } from '../../ledger/chart/accounts.ts'
import { assertOpenFor } from '../../ledger/fiscal/postingGate.ts'
import { createJournalEntry } from '../../ledger/journal/entries.ts'
import { _logCompensationAudit } from '../auditLog.ts'
import { readDate } from '../fields.ts'
import { payingAccount } from '../ledger.ts'
import { actorName, hrOperation } from '../operation.ts'
import { payableAccount } from './accrual.ts'
import { postApprovedRun } from './posting.ts'
import {
  type NamedRecord,
  type PayrollRun,
  type PayrollRunDetail,
  readRun,
  recordsOf,
  requireRun,
} from './runs.ts'

const PAYING_ACCOUNT = {
  missing: 'يرجى تحديد حساب الخزينة أو البنك المنصرف منه الرواتب.',
  unusable: 'حساب الخزينة/البنك المحدد غير صالح أو معطل.',
  group: 'لا يمكن الصرف من حساب رئيسي. يرجى اختيار حساب فرعي قابل للترحيل.',
}

/**
 * Pays the salaries of a run to all employees or to some. An approved run is posted first, on its own day,
 * because the salaries belong to its month. It stays posted if the payment is refused.
 */
export function settlePayrollRun(ctx: Ctx, id: string, data: RequestData): PayrollRunDetail {
  checkHrPermission(ctx, 'settlePayrollRun')
  const { status } = payableRun(ctx.companyId, id)
  const day = readDate(data, 'payment_date') ?? ctx.clientLocalDate
  assertOpenFor(ctx, 'PAYROLL_SETTLEMENT', day)
  if (status === 'APPROVED') hrOperation(ctx, { operation: 'postPayrollRun' }, () => postApprovedRun(ctx, id))
  return hrOperation(ctx, { operation: 'settlePayrollRun' }, () => {
    pay(ctx, payableRun(ctx.companyId, id), data, day)
    return readRun(id)
  })
}

function payableRun(companyId: string, id: string): PayrollRun {
  const run = requireRun(companyId, id)
  const { status, code } = run
  if (status === 'PAID') throw new Refusal(`تم صرف وسداد مسير الرواتب (${code}) مسبقاً بالكامل.`)
  if (status === 'DRAFT' || status === 'CALCULATED')
    throw new Refusal(
      `لا يمكن صرف مسير الرواتب بحالته الحالية (${status}). يجب اعتماد المسير (APPROVED) أولاً قبل الصرف.`,
    )
  if (status === 'REVERSED') throw new Refusal(`لا يمكن صرف مسير الرواتب لأن حالته ملغاة/معكوسة (${status}).`)
  return run
}

function pay(ctx: Ctx, run: PayrollRun, data: RequestData, payment_date: string): void {
  const { companyId } = ctx
  const account = payingAccount(
    companyId,
    readTextField(data, 'payment_account_id', 'disbursement_account_code'),
    PAYING_ACCOUNT,
  )
  const unpaid = recordsOf(run.id).filter(({ is_settled, net_salary }) => !is_settled && net_salary > 0)
  const paid = selectRecords(unpaid, data)
  if (paid.length === 0) throw new Refusal('لا توجد بنود رواتب غير مسددة في هذا المسير.')

  const decimals = bookDecimals(companyId)
  const total = paid.reduce((sum, { net_salary }) => round(sum + net_salary, decimals), 0)
  const entry = postPayment(ctx, run, { paid, account, total, payment_date })
  markPaid(paid, {
    account,
    payment_date,
    payment_method: readTextField(data, 'payment_method') || 'BANK_TRANSFER',
  })
  const status = paid.length === unpaid.length ? 'PAID' : 'PARTIALLY_PAID'
  updateRow('payroll_runs', run.id, {
    status,
    total_settled_amount: round(run.total_settled_amount + total, decimals),
    settlement_journal_entry_id: entry.id,
    settled_by: ctx.user.id,
    settled_by_name: actorName(ctx),
    settled_at: storedNow(),
  })
  _logCompensationAudit(ctx, {
    entityType: 'PayrollRun',
    entityId: run.id,
    action: 'SETTLE_PAYMENT',
    oldValues: { status: run.status, total_settled_amount: run.total_settled_amount },
    newValues: { status, settled_amount: total, entry_number: entry.entry_number },
    reason: `سداد وصرف رواتب بقيمة (${total}) من حساب (${account.name_ar})`,
  })
}

/** The records of the employees named in the request, or all if it names none. */
function selectRecords(
  records: readonly NamedRecord[],
  { employee_ids }: RequestData,
): readonly NamedRecord[] {
  const ids = [employee_ids ?? []].flat().map(textOf)
  return ids.length > 0 ? records.filter(({ employee_id }) => ids.includes(employee_id)) : records
}

interface Payment {
  paid: readonly NamedRecord[]
  account: Account
  total: number
  payment_date: string
}

function postPayment(ctx: Ctx, run: PayrollRun, { paid, account, total, payment_date }: Payment) {
  const { id, code, payroll_month, payroll_year } = run
  const month = `شهر ${payroll_month}/${payroll_year}`
  const lines = paid.map(({ employee_id, employee_name, net_salary }) => ({
    account_id: payableAccount(ctx.companyId, employee_id).id,
    debit: net_salary,
    memo: `سداد صافي راتب ${month} - ${employee_name}`,
  }))
  return createJournalEntry(ctx, {
    date: payment_date,
    description: `صرف وسداد صافي رواتب مسير ${code} — ${month}`,
    reference_type: 'PAYROLL_SETTLEMENT',
    reference_id: id,
    status: 'POSTED',
    lines: [...lines, { account_id: account.id, credit: total, memo: `صرف صافي رواتب ${month} (${code})` }],
  })
}

function markPaid(
  records: readonly NamedRecord[],
  {
    account,
    payment_date,
    payment_method,
  }: { account: Account; payment_date: string; payment_method: string },
): void {
  const { sql, params } = inList(
    'id',
    records.map(({ id }) => id),
  )
  db.run(
    `UPDATE payroll_records SET is_settled = 1, settled_amount = net_salary, settled_at = ?, payment_method = ?,
       treasury_account_id = ?, payment_date = ? WHERE ${sql}`,
    storedNow(),
    payment_method,
    account.id,
    payment_date,
    ...params,
  )
}
