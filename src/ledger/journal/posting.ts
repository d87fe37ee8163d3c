import { entryTotals } from '../../../core/entries.ts'
import { type InternalApproval, requireApproval } from '../../access/approval.ts'
import { getCompanyLocalizationConfig } from '../../company/localization.ts'
import { db } from '../../db/connections.ts'
import { findOwned } from '../../db/owned.ts'
import type { Ctx } from '../../http/context.ts'
import { Refusal } from '../../http/refusal.ts'
import { kindOfEntry } from '../documentKinds.ts'
import { assertCanChoose, cancellationDay, type DocumentToUndo } from '../fiscal/cancellationDay.ts'
import { assertOpenFor } from '../fiscal/postingGate.ts'
import { auditActionOf, auditEntry, authorOf } from './audit.ts'
import { postedAs, validateDate } from './checks.ts'
import { MISSING_ENTRY } from './entries.ts'
import { assertReversibleByHand } from './manualReversals.ts'
import { type EntryWithLines, getJournalEntry } from './queries.ts'
import { type JournalEntry, updateBalances, writeReversal } from './writer.ts'

export interface ReversedEntry {
  success: true
  message: string
  originalEntryId: string
  originalEntry: EntryWithLines
  reversalEntry: EntryWithLines
}

/** Posts a draft. Its status and the balances of accounts and parties change in one transaction. */
export function postJournalEntry(ctx: Ctx, id: string): EntryWithLines {
  const { companyId } = ctx
  const entry = getJournalEntry(companyId, id)
  if (!entry) throw new Refusal('Journal entry not found.')
  assertCanPost(ctx, entry)

  return db.transaction(() => {
    updateBalances(entry, entry.lines)
    db.run(
      `UPDATE journal_entries SET status = 'POSTED', posted_by = ?, posted_at = datetime('now'),
         updated_at = datetime('now') WHERE id = ?`,
      authorOf(ctx),
      id,
    )
    const { entry_number: entryNumber, total_debit: total, reference_type: refType } = entry
    auditEntry(ctx, auditActionOf('POST', refType), id, { entryNumber, total, refType })
    return getJournalEntry(companyId, id) as EntryWithLines
  })
}

function assertCanPost(ctx: Ctx, entry: JournalEntry): void {
  const { companyId } = ctx
  const { date, total_debit: debit, total_credit: credit } = entry
  if (entry.status === 'POSTED') throw new Refusal('القيد مرحل بالفعل.')
  assertOpenFor(ctx, 'ENTRY_POSTING', date)
  if (entry.status === 'CANCELLED') throw new Refusal('لا يمكن ترحيل قيد تم إلغاؤه أو عكسه مسبقاً.')
  const { decimals } = getCompanyLocalizationConfig(companyId)
  if (!entryTotals([{ debit, credit }], decimals).isBalanced)
    throw new Refusal(`القيد غير متوازن أو مبالغه صفرية (المدين: ${debit}، الدائن: ${credit}).`)
  assertOpenFor(ctx, 'ENTRY', date, {
    fiscalYearId: entry.fiscal_year_id,
    periodId: entry.period_id,
    referenceType: postedAs(entry),
    allowsApproval: true,
  })
}

/** What `cancellationDay` needs to know about an entry. Expenses are vouchers that are cancelled in the journal. */
export const entryToUndo = ({ id, date, reference_type }: JournalEntry): DocumentToUndo => ({
  id,
  date,
  gate: isExpense(reference_type) ? undefined : 'ENTRY_REVERSAL',
  isMoney: true,
})

const isExpense = (type: string): boolean => kindOfEntry(type)?.undoneBy === 'JOURNAL'

/**
 * Reverses a posted entry with one that has debit and credit exchanged. This is the only way to undo a posted
 * entry. Documents that reverse their own entry pass the `internal` approval that they already have.
 */
export function reverseJournalEntry(
  ctx: Ctx,
  id: string,
  reason?: string,
  { date, internal }: { date?: string; internal?: InternalApproval } = {},
): ReversedEntry {
  const { companyId } = ctx
  const entry = findOwned<JournalEntry>('journal_entries', companyId, id)
  const chosen = validateDate(date)
  const day = chosen ?? (entry ? cancellationDay(ctx, entryToUndo(entry)) : ctx.clientLocalDate)
  if (chosen && entry && isExpense(entry.reference_type)) assertCanChoose(ctx, entryToUndo(entry), chosen)
  assertOpenFor(ctx, 'ENTRY_REVERSAL', day)
  const act = { action: 'REVERSE_JOURNAL_ENTRY', entityType: 'JournalEntry', entityId: id }
  const { managerUser } = requireApproval(ctx, act, internal)
  if (!entry) throw new Refusal(MISSING_ENTRY)
  if (entry.status !== 'POSTED')
    throw new Refusal(`لا يمكن عكس قيد بحالة (${entry.status}). يمكن عكس القيود المرحلة فقط.`)
  if (entry.reversal_entry_id) throw new Refusal('هذا القيد تم عكسه وإلغاؤه مسبقاً.')
  // An earlier date would change balances that have already been reported.
  if (day < entry.date)
    throw new Refusal(`تاريخ القيد العكسي (${day}) لا يمكن أن يسبق تاريخ القيد الأصلي (${entry.date}).`)
  if (!internal) assertReversibleByHand(entry)

  const authorizedBy = managerUser?.name || authorOf(ctx)
  const given = reason?.trim() || 'تسوية وعكس محاسبي معتمد'
  return db.transaction(() => {
    const reversalId = writeReversal(entry, { date: day, reason: given, authorizedBy })
    const originalEntry = getJournalEntry(companyId, id) as EntryWithLines
    const reversalEntry = getJournalEntry(companyId, reversalId) as EntryWithLines
    const originalEntryNumber = entry.entry_number
    const reversalEntryNumber = reversalEntry.entry_number
    auditEntry(ctx, act.action, id, { originalEntryNumber, reversalEntryNumber, reason: given, authorizedBy })
    return {
      success: true,
      message: `تم إلغاء وعكس القيد ${originalEntryNumber} بنجاح وإنشاء القيد العكسي ${reversalEntryNumber}.`,
      originalEntryId: id,
      originalEntry,
      reversalEntry,
    }
  })
}
