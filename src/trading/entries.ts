/** Writes and reverses the journal entries of invoices, returns, vouchers and expenses. */
import { tolerances } from '../../core/invoice.ts'
import { round } from '../../core/numbers.ts'
import { InternalApproval } from '../access/approval.ts'
import { bookDecimals } from '../company/localization.ts'
import { db } from '../db/connections.ts'
import type { Ctx } from '../http/context.ts'
import { Refusal } from '../http/refusal.ts'
import type { Account } from '../ledger/chart/accounts.ts'
import { ensureChart } from '../ledger/chart/template.ts'
import { kindOfEntry } from '../ledger/documentKinds.ts'
import type { PostingPeriod } from '../ledger/fiscal/postingGate.ts'
import { authorOf } from '../ledger/journal/audit.ts'
import { reverseJournalEntry } from '../ledger/journal/posting.ts'
import { insertEntry } from '../ledger/journal/writer.ts'
import './documentKinds.ts'

/** Prefixes of entry numbers, by type of document. */
const PREFIXES = {
  SALES: 'JE-SALES-',
  PURCHASE: 'JE-PURCH-',
  SALES_RETURN: 'JE-SR-',
  PURCHASE_RETURN: 'JE-PR-',
  CUSTOMER_RECEIPT: 'JE-',
  SUPPLIER_PAYMENT: 'JE-',
  EXPENSE: 'JE-',
} as const

export type DocumentEntryType = keyof typeof PREFIXES

export interface DocumentLine {
  /** A function is called only if the line is written, so that it can create the account. */
  account: Pick<Account, 'id'> | (() => Pick<Account, 'id'>)
  debit?: number
  credit?: number
  memo: string
  /**
   * Rounding differences between debit and credit may be added to this line. If several lines allow it, the first one
   * written takes the difference.
   */
  absorbsRounding?: boolean
  /** Whether the line is written even if its amount is zero. */
  isAlwaysWritten?: boolean
}

export interface DocumentEntry {
  type: DocumentEntryType
  /** The document's number, which is also used in the entry's number. */
  number: string
  documentId: string
  date: string
  description: string
  lines: readonly DocumentLine[]
  /** Fiscal year and period of the entry. By default, they follow from its date. */
  postingPeriod?: PostingPeriod
  /** Whether to record who posted the entry, and when. */
  recordsPosting?: boolean
}

/**
 * Writes and posts the journal entry of a document and updates the account balances. Call it in the transaction of the
 * document. It does not update the balance of the customer or supplier.
 */
export function writeDocumentEntry(ctx: Ctx, entry: DocumentEntry): { entryId: string; entryNumber: string } {
  const { companyId } = ctx
  ensureChart(companyId)
  const { type, number, date, description, documentId, postingPeriod, recordsPosting } = entry
  const lines = balancedLines(companyId, entry)
  const entryNumber = freeNumber(companyId, PREFIXES[type] + number)
  const author = authorOf(ctx)
  const header = {
    company_id: companyId,
    entry_number: entryNumber,
    date,
    description,
    reference_type: type,
    reference_id: documentId,
    fiscal_year_id: postingPeriod?.fiscalYear?.id,
    period_id: postingPeriod?.period?.id,
    created_by: author,
    posted_by: recordsPosting ? author : undefined,
  }
  const written = lines.map(({ account, debit, credit, memo }) => ({
    account_id: (typeof account === 'function' ? account() : account).id,
    debit,
    credit,
    memo,
  }))
  return { entryId: insertEntry(header, written), entryNumber }
}

/** The lines to write, with any rounding difference added to one of them. A larger difference is refused. */
function balancedLines(companyId: string, entry: DocumentEntry): DocumentLine[] {
  // Costs can have more decimals than the company's currency.
  const decimals = bookDecimals(companyId)
  const { rounding, balance } = tolerances(decimals)
  const written = entry.lines.filter(
    ({ debit, credit, isAlwaysWritten }) => debit || credit || isAlwaysWritten,
  )
  const total = (side: 'debit' | 'credit') =>
    round(
      written.reduce((sum, line) => sum + (line[side] ?? 0), 0),
      decimals,
    )

  const difference = round(total('debit') - total('credit'), decimals)
  const position = written.findIndex(({ absorbsRounding }) => absorbsRounding)
  const line = written[position]
  if (line && difference !== 0 && Math.abs(difference) <= rounding) {
    written[position] = line.debit
      ? { ...line, debit: round(line.debit - difference, decimals) }
      : { ...line, credit: round((line.credit ?? 0) + difference, decimals) }
  }
  const debit = total('debit')
  const credit = total('credit')
  if (Math.abs(debit - credit) > balance) throw new Refusal(unbalanced(entry, debit, credit))
  return written
}

function unbalanced({ type, number }: DocumentEntry, debit: number, credit: number): string {
  const document = kindOfEntry(type)?.name
  return type.endsWith('RETURN')
    ? `خطأ في توازن القيد المحاسبي ل${document}: المدين (${debit}) لا يتساوى مع الدائن (${credit}).`
    : `القيد المحاسبي ل${document} ${number} غير متزن (المدين: ${debit}، الدائن: ${credit}).`
}

/**
 * A corrected document is posted again under the same number. Its earlier entry stays in the journal, so the new one
 * gets a suffix.
 */
function freeNumber(companyId: string, number: string): string {
  const taken = 'SELECT 1 FROM journal_entries WHERE company_id = ? AND entry_number = ?'
  let free = number
  for (let suffix = 1; db.get(taken, companyId, free); suffix++) free = `${number}-${suffix}`
  return free
}

/** Selects the entries to reverse: a single one by its id, or those of a document by type. */
export type WrittenEntries = { entryId: string | null } | { type: DocumentEntryType; documentId: string }

/**
 * Reverses the entries of a document. Entries that were already reversed are skipped. Any other refusal, such as a
 * closed year, has to cancel the whole operation.
 */
export function reverseDocumentEntries(
  ctx: Ctx,
  entries: WrittenEntries,
  reason: string,
  date: string,
): void {
  const [condition, ...params] =
    'entryId' in entries
      ? ['id = ?', entries.entryId]
      : ['reference_id = ? AND reference_type = ?', entries.documentId, entries.type]
  const posted = db.all<{ id: string }>(
    `SELECT id FROM journal_entries WHERE company_id = ? AND ${condition}
       AND status = 'POSTED' AND reversal_entry_id IS NULL ORDER BY rowid`,
    ctx.companyId,
    ...params,
  )
  // The calling operation already has the manager's approval.
  for (const { id } of posted)
    reverseJournalEntry(ctx, id, reason, { date, internal: new InternalApproval() })
}
