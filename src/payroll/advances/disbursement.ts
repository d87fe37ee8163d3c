import { storedNow } from '../../../core/dates.ts'
import { bookDecimals } from '../../company/localization.ts'
import { updateRow } from '../../db/rows.ts'
import type { Ctx } from '../../http/context.ts'
import { Refusal } from '../../http/refusal.ts'
import { type RequestData, readTextField } from '../../http/requestFields.ts'
import type { Account } from '../../ledger/chart/accounts.ts'
import { ensureEmployeeAccount } from '../../ledger/chart/linked.ts'
import { assertOpenFor } from '../../ledger/fiscal/postingGate.ts'
import { createJournalEntry } from '../../ledger/journal/entries.ts'
import type { JournalEntry } from '../../ledger/journal/writer.ts'
import { _logCompensationAudit } from '../auditLog.ts'
import { readAmount, readDate } from '../fields.ts'
import { _resolveDefaultSalaryAccounts, payingAccount } from '../ledger.ts'
import { actorName, hrOperation } from '../operation.ts'
import { type EmployeeAdvance, requireAdvance } from './advances.ts'
import { recordAdvanceTransaction, reschedule } from './book.ts'
import { splitAmount } from './schedule.ts'

/** Pays an advance out and posts it to the ledger. This also approves an advance that is still pending. */
export function disburseEmployeeAdvance(ctx: Ctx, id: string, data: RequestData): EmployeeAdvance {
  return hrOperation(ctx, { operation: 'disburseEmployeeAdvance' }, () => {
    const payout = checkedPayout(ctx, id, data)
    const { advance, paid, date, treasury, notes } = payout
    const { id: journal_entry_id, entry_number } = postPayout(ctx, payout)
    updateRow('employee_advances', id, {
      status: 'DISBURSED',
      disbursement_date: date,
      disbursed_amount: paid,
      remaining_balance: paid,
      treasury_account_id: treasury.id,
      disbursed_by: ctx.user.id,
      disbursed_by_name: actorName(ctx),
      approved_by: advance.approved_by ?? ctx.user.id,
      approved_by_name: advance.approved_by_name ?? actorName(ctx),
      approved_at: advance.approved_at ?? storedNow(),
    })
    if (paid !== advance.principal_amount) rescheduleAll(advance, paid)
    recordAdvanceTransaction(ctx, advance, {
      transaction_type: 'DISBURSEMENT',
      transaction_date: date,
      amount: paid,
      balance_before: 0,
      balance_after: paid,
      notes: `${notes} (قيد رقم: ${entry_number})`,
    })
    _logCompensationAudit(ctx, {
      entityType: 'EmployeeAdvance',
      entityId: id,
      action: 'DISBURSE',
      employeeId: advance.employee_id,
      oldValues: { status: advance.status, disbursed_amount: 0 },
      newValues: {
        status: 'DISBURSED',
        disbursed_amount: paid,
        disbursement_date: date,
        journal_entry_id,
        entry_number,
        treasury_account_id: treasury.id,
      },
      reason: notes,
    })
    return requireAdvance(ctx.companyId, id)
  })
}

interface Payout {
  advance: EmployeeAdvance
  paid: number
  date: string
  treasury: Account
  notes: string
}

function checkedPayout(ctx: Ctx, id: string, data: RequestData): Payout {
  const { companyId } = ctx
  const date = readDate(data, 'disbursement_date') ?? ctx.clientLocalDate
  assertOpenFor(ctx, 'ADVANCE_DISBURSEMENT', date)
  const advance = payableAdvance(companyId, id)
  const paid = readAmount(data, 'disbursed_amount', bookDecimals(companyId)) || advance.principal_amount
  if (paid < 0) throw new Refusal('مبلغ صرف السلفة يجب أن يكون أكبر من الصفر.')
  const account = readTextField(data, 'treasury_account_id') || advance.treasury_account_id || ''
  const treasury = treasuryAccount(companyId, account)
  const notes =
    readTextField(data, 'notes') || `صرف السلفة رقم ${advance.code} للموظف ${advance.employee_name}`
  return { advance, paid, date, treasury, notes }
}

function postPayout(ctx: Ctx, { advance, paid, date, treasury, notes }: Payout): JournalEntry {
  const { id, code, employee_id, employee_name } = advance
  const memo = `صرف سلفة موظف - ${employee_name} (${code})`
  return createJournalEntry(ctx, {
    date,
    description: notes,
    status: 'POSTED',
    reference_type: 'EMPLOYEE_ADVANCE_DISBURSEMENT',
    reference_id: id,
    lines: [
      { account_id: advancesAccountId(ctx.companyId, employee_id), debit: paid, memo },
      { account_id: treasury.id, credit: paid, memo: notes },
    ],
  })
}

function payableAdvance(companyId: string, id: string): EmployeeAdvance {
  const advance = requireAdvance(companyId, id)
  const { code, status } = advance
  if (status !== 'PENDING' && status !== 'APPROVED')
    throw new Refusal(`لا يمكن صرف السلفة (${code}) لأن حالتها الحالية هي (${status}).`)
  return advance
}

/** The cash or bank account that an advance is paid from. */
export const treasuryAccount = (companyId: string, idOrCode: string): Account =>
  payingAccount(companyId, idOrCode, {
    missing: 'يرجى تحديد حساب الخزينة أو البنك المنصرف منه مبلغ السلفة.',
    unusable: 'حساب الخزينة/البنك المحدد لصرف السلفة غير موجود أو غير نشط.',
    group: 'لا يمكن الصرف من حساب رئيسي. يرجى اختيار حساب فرعي قابل للترحيل.',
  })

/** The company's account for advances, or the employee's own account if there is none. */
function advancesAccountId(companyId: string, employeeId: string): string {
  const id = _resolveDefaultSalaryAccounts(companyId).advancesAccId
  return id ?? (ensureEmployeeAccount(companyId, employeeId) as Account).id
}

/**
 * Spreads the amount that was paid out over the existing instalments, if it differs from the requested one.
 */
function rescheduleAll({ id, company_id, installments }: EmployeeAdvance, paid: number): void {
  const parts = splitAmount(paid, installments.length, bookDecimals(company_id))
  installments.forEach((installment, index) => {
    reschedule(installment, parts[index] ?? 0)
  })
  updateRow('employee_advances', id, { installment_amount: parts[0] })
}
