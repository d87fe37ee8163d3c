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
import type { PostingPlace } from '../ledger/fiscal/postingGate.ts'
import { authorOf } from '../ledger/journal/audit.ts'
import { reverseJournalEntry } from '../ledger/journal/posting.ts'
import { insertEntry } from '../ledger/journal/writer.ts'
import './documentKinds.ts'

/** How the numbers of the entries of trading documents begin, by their reference type. */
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
  /** Looked up, or made, only if the line is written. */
  account: Pick<Account, 'id'> | (() => Pick<Account, 'id'>)
  debit?: number
  credit?: number
  memo: string
  /** Makes up for what rounding leaves between the sides; of several such lines the first that has an amount. */
  absorbs?: boolean
  /** Written also without an amount. */
  always?: boolean
}

export interface DocumentEntry {
  type: DocumentEntryType
  /** That of the document, which the entry's repeats. */
  number: string
  documentId: string
  date: string
  description: string
  lines: readonly DocumentLine[]
  /** The year and period that the entry is stamped with; without them it is placed by its date. */
  place?: PostingPlace
  /** Whether it says when, and by whom, it was posted. */
  keepsPosting?: boolean
}

/**
 * Writes the journal entry of a document, posted at once, and moves the balances of its accounts. It belongs into the
 * document's transaction. The balance of the party is the document's own affair.
 */
export function writeDocumentEntry(ctx: Ctx, entry: DocumentEntry): { entryId: string; entryNumber: string } {
  const { companyId } = ctx
  ensureChart(companyId)
  const { type, number, date, description, documentId, place, keepsPosting } = entry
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
    fiscal_year_id: place?.fiscalYear?.id,
    period_id: place?.period?.id,
    created_by: author,
    posted_by: keepsPosting ? author : undefined,
  }
  const written = lines.map(({ account, debit, credit, memo }) => ({
    account_id: (typeof account === 'function' ? account() : account).id,
    debit,
    credit,
    memo,
  }))
  return { entryId: insertEntry(header, written), entryNumber }
}

/** The lines that are written. What rounding has left between the sides is put on one of them; more is refused. */
function balancedLines(companyId: string, entry: DocumentEntry): DocumentLine[] {
  // Costs have more decimals than a company may count in.
  const decimals = bookDecimals(companyId)
  const { rounding, balance } = tolerances(decimals)
  const written = entry.lines.filter(({ debit, credit, always }) => debit || credit || always)
  const total = (side: 'debit' | 'credit') =>
    round(
      written.reduce((sum, line) => sum + (line[side] ?? 0), 0),
      decimals,
    )

  const difference = round(total('debit') - total('credit'), decimals)
  const absorber = written.findIndex(({ absorbs }) => absorbs)
  const line = written[absorber]
  if (line && difference !== 0 && Math.abs(difference) <= rounding) {
    written[absorber] = line.debit
      ? { ...line, debit: round(line.debit - difference, decimals) }
      : { ...line, credit: round((line.credit ?? 0) + difference, decimals) }
  }
  const [debit, credit] = [total('debit'), total('credit')]
  if (Math.abs(debit - credit) > balance) throw new Refusal(unbalanced(entry, debit, credit))
  return written
}

function unbalanced({ type, number }: DocumentEntry, debit: number, credit: number): string {
  const document = kindOfEntry(type)?.name
  return type.endsWith('RETURN')
    ? `خطأ في توازن القيد المحاسبي ل${document}: المدين (${debit}) لا يتساوى مع الدائن (${credit}).`
    : `القيد المحاسبي ل${document} ${number} غير متزن (المدين: ${debit}، الدائن: ${credit}).`
}

/** A document that is posted anew, such as an invoice that has been changed, leaves its earlier entry in the journal. */
function freeNumber(companyId: string, number: string): string {
  const taken = 'SELECT 1 FROM journal_entries WHERE company_id = ? AND entry_number = ?'
  let free = number
  for (let suffix = 1; db.get(taken, companyId, free); suffix++) free = `${number}-${suffix}`
  return free
}

/** The entries to undo: one by its id, or those of a document by their type. */
export type WrittenEntries = { entryId: string | null } | { type: DocumentEntryType; documentId: string }

/**
 * Reverses the entries of a document that is undone. One that somebody has reversed already is passed over; any other
 * refusal, such as that of a closed year, must undo the whole operation.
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
  // The operation around this has been approved already.
  for (const { id } of posted)
    reverseJournalEntry(ctx, id, reason, { date, internal: new InternalApproval() })
}
