/** The only module that creates and reverses journal entries. It also updates the balances of accounts. */
import { storedNow } from '../../../core/dates.ts'
import { tolerances } from '../../../core/invoice.ts'
import { isExact, safeAdd } from '../../../core/numbers.ts'
import { getCompanyLocalizationConfig } from '../../company/localization.ts'
import { newRowId } from '../../db/codes.ts'
import { db } from '../../db/connections.ts'
import { insertRow, updateRow } from '../../db/rows.ts'
import { Refusal } from '../../http/refusal.ts'
import { PARTIES } from '../chart/holders.ts'
import { kindOfEntry } from '../documentKinds.ts'
import { assertInYear } from '../fiscal/missingYear.ts'
import './documentKinds.ts'
import { addToAccountDays, type DatedEntry, originalType } from './days.ts'
import { generateNextJournalEntryNumber } from './numbers.ts'

export { AFFECTS_BALANCES } from '../../db/accountDays.ts'

export type EntryStatus = 'DRAFT' | 'POSTED' | 'CANCELLED'

export interface JournalEntry {
  id: string
  company_id: string
  entry_number: string
  date: string
  description: string
  /** The kind of entry, such as MANUAL, SALES or REVERSAL. */
  reference_type: string
  /** Id of the document behind the entry, or of the entry that it reverses. */
  reference_id: string | null
  status: EntryStatus
  total_debit: number
  total_credit: number
  fiscal_year_id: string | null
  period_id: string | null
  notes: string | null
  /** Whether the entry only repeats balances of an earlier year. Null if its document does not say so. */
  repeats_earlier_year: 0 | 1 | null
  /** Where earlier versions have left the discount of a purchase. Null if it has its own account. */
  discount_kept_in: 'INVENTORY' | 'COST' | null
  created_by: string | null
  posted_by: string | null
  posted_at: string | null
  reversal_entry_id: string | null
  cancelled_at: string | null
  cancellation_reason: string | null
  authorized_by: string | null
  created_at: string
  updated_at: string
}

/** Data for a new entry. Totals are computed from its lines. */
export interface NewEntry {
  company_id: string
  entry_number: string
  date: string
  description: string
  reference_type: string
  reference_id?: string | null
  /** Defaults to POSTED. Only the journal itself creates drafts. */
  status?: 'DRAFT' | 'POSTED'
  fiscal_year_id?: string | null
  period_id?: string | null
  notes?: string | null
  repeats_earlier_year?: 0 | 1 | null
  created_by: string | null
  /** If set, the time of posting is stored as well. */
  posted_by?: string | null
}

export interface NewLine {
  account_id: string
  debit?: number
  credit?: number
  memo?: string | null
  cost_center_id?: string | null
}

export interface Reversal {
  date: string
  reason: string
  authorizedBy: string
  description?: string
  idPrefix?: string
  /** Makes the reversal an entry of its document. The original entry then stays posted. */
  counterEntry?: CounterEntry
}

export interface CounterEntry {
  reference_type: string
  reference_id: string
  memo: string
}

const updatesPartyBalances = (type: string): boolean => Boolean(kindOfEntry(type)?.updatesPartyBalances)

export const TOO_LARGE = 'المبلغ أكبر من أن تحفظه الدفاتر بدقة.'

/** The side on which accounts of a type usually have their balance. */
export const normalBalance = (type: string | null): 'DEBIT' | 'CREDIT' =>
  type === 'ASSET' || type === 'EXPENSE' ? 'DEBIT' : 'CREDIT'

/** The change of an account's balance by a movement, positive on the normal side of its type. */
export const amountOnNormalSide = (type: string | null, debit: number, credit: number): number =>
  normalBalance(type) === 'DEBIT' ? debit - credit : credit - debit

/**
 * Creates a journal entry with its lines and, unless it is a draft, updates the account balances. All entries
 * are created through this function. It checks that debit equals credit, but little else. Call it in the
 * transaction of the document. Returns the entry's id.
 */
export function insertEntry(entry: NewEntry, lines: readonly NewLine[], idPrefix?: string): string {
  const { total_debit: debit, total_credit: credit } = totalsOf(lines)
  if (debit !== credit && Math.abs(debit - credit) > toleranceOf(entry)) throw unbalanced(debit, credit)
  return writeEntry(entry, lines, idPrefix)
}

const toleranceOf = ({ company_id }: NewEntry): number =>
  tolerances(getCompanyLocalizationConfig(company_id).decimals).balance

export const unbalanced = (debit: number, credit: number): Refusal =>
  new Refusal(
    `القيد المحاسبي غير متوازن! إجمالي المدين (${debit}) يجب أن يساوي إجمالي الدائن (${credit}) تماماً.`,
  )

const totalsOf = (lines: readonly NewLine[]) => ({
  total_debit: safeAdd(...lines.map(({ debit }) => debit)),
  total_credit: safeAdd(...lines.map(({ credit }) => credit)),
})

function writeEntry(entry: NewEntry, lines: readonly NewLine[], idPrefix = 'je_'): string {
  assertInYear(entry.company_id, entry.date)
  const id = newRowId(idPrefix, 'journal_entries')
  const { status = 'POSTED', posted_by } = entry
  insertRow('journal_entries', {
    ...entry,
    id,
    status,
    ...totalsOf(lines),
    posted_at: posted_by === undefined ? undefined : storedNow(),
  })
  insertLines(id, lines)
  if (status === 'POSTED') updateBalances(entry, lines)
  return id
}

export function insertLines(entryId: string, lines: readonly NewLine[]): void {
  for (const { account_id, debit = 0, credit = 0, memo, cost_center_id } of lines) {
    if (!isExact(debit) || !isExact(credit)) throw new Refusal(TOO_LARGE)
    insertRow('journal_lines', {
      id: newRowId('jl_', 'journal_lines'),
      entry_id: entryId,
      account_id,
      debit,
      credit,
      memo: memo ?? '',
      cost_center_id,
    })
  }
}

/**
 * Reverses a posted entry and returns the id of the reversal. Cancels the original, unless the reversal is a
 * counter-entry. Both entries keep counting, so together they amount to zero.
 */
export function writeReversal(entry: JournalEntry, reversal: Reversal): string {
  const { id, company_id, entry_number } = entry
  const { date, reason, authorizedBy, idPrefix, counterEntry } = reversal
  const description = reversal.description ?? `عكس وإلغاء القيد رقم ${entry_number} — ${reason}`
  const header: NewEntry = {
    company_id,
    entry_number: counterEntry
      ? generateNextJournalEntryNumber(company_id, counterEntry.reference_type, date)
      : `REV-${entry_number}`,
    date,
    description,
    reference_type: counterEntry?.reference_type ?? 'REVERSAL',
    reference_id: counterEntry?.reference_id ?? id,
    created_by: authorizedBy,
    posted_by: authorizedBy,
  }
  const lines = db
    .all<Required<NewLine>>('SELECT * FROM journal_lines WHERE entry_id = ? ORDER BY rowid', id)
    .map(({ account_id, debit, credit, memo, cost_center_id }) => ({
      account_id,
      debit: credit,
      credit: debit,
      memo: counterEntry?.memo ?? `عكس بند القيد ${entry_number} (${memo ?? ''})`,
      cost_center_id,
    }))
  // Not checked for balance, because unbalanced entries of earlier versions must be reversible.
  const reversalId = writeEntry(header, lines, idPrefix)
  if (counterEntry) return reversalId
  updateRow('journal_entries', id, {
    status: 'CANCELLED',
    reversal_entry_id: reversalId,
    cancelled_at: storedNow(),
    cancellation_reason: reason,
    authorized_by: authorizedBy,
  })
  return reversalId
}

/** Updates balances when an entry takes effect: those of accounts and, for manual entries, of parties. */
export function updateBalances(entry: DatedEntry, lines: readonly NewLine[]): void {
  addToAccountDays(entry, lines)
  const changesParties = changesPartyBalances(entry)
  for (const { account_id, debit = 0, credit = 0 } of lines) {
    addToAccountBalance(account_id, debit, credit)
    if (!changesParties) continue
    for (const { table, link, balance } of PARTIES)
      db.run(
        `UPDATE ${table} SET balance = balance + ?, updated_at = datetime('now') WHERE company_id = ? AND ${link} = ?`,
        balance === 'DEBIT' ? debit - credit : credit - debit,
        entry.company_id,
        account_id,
      )
  }
}

/** To undo a movement, swap the amounts. */
export function addToAccountBalance(accountId: string, debit: number, credit: number): void {
  const account = db.get<{ type: string | null }>('SELECT type FROM accounts WHERE id = ?', accountId)
  const amount = amountOnNormalSide(account?.type ?? null, debit, credit)
  db.run('UPDATE accounts SET balance = balance + ? WHERE id = ?', amount, accountId)
}

/** A reversal is treated like the entry that it reverses. */
function changesPartyBalances(entry: DatedEntry): boolean {
  const type = originalType(entry)
  return type === 'REVERSAL' || updatesPartyBalances(type)
}
