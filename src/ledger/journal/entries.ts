import { numberOrZero } from '../../../core/numbers.ts'
import { requireApproval } from '../../access/approval.ts'
import { auditChange } from '../../audit/changes.ts'
import { db } from '../../db/connections.ts'
import { requireOwned } from '../../db/owned.ts'
import { updateRow } from '../../db/rows.ts'
import { isReferenced } from '../../db/schema.ts'
import type { Ctx } from '../../http/context.ts'
import { Refusal } from '../../http/refusal.ts'
import { resolveFiscalYearIdForDate } from '../fiscal/context.ts'
import { assertOpenFor, type PlaceOptions } from '../fiscal/postingGate.ts'
import { actOn, auditEntry, authorOf } from './audit.ts'
import { assertBalanced, checkedDate, checkedLines, postedAs } from './checks.ts'
import { generateNextJournalEntryNumber } from './numbers.ts'
import { type EntryWithLines, getJournalEntry, type JournalLine } from './queries.ts'
import {
  type EntryStatus,
  insertEntry,
  insertLines,
  type JournalEntry,
  type NewEntry,
  type NewLine,
} from './writer.ts'

/** An entry as somebody writes it down. */
export interface EntryData {
  /** Today, where none is given. */
  date?: string
  description?: string
  /** What it stems from; MANUAL, where nothing is given. */
  reference_type?: string
  reference_id?: string | null
  notes?: string
  /** The next one of the journal, where none is given. */
  entry_number?: string
  fiscal_year_id?: string | null
  period_id?: string | null
  lines: readonly NewLine[]
  /** POSTED puts the entry into the books at once. Otherwise it is a draft. */
  status?: 'DRAFT' | 'POSTED'
}

export type EntryChanges = Pick<EntryData, 'date' | 'description' | 'lines'>

/** What is said of an entry that is no longer a draft. */
type Refusals = Partial<Record<EntryStatus, string>>

export const MISSING_ENTRY = 'قيد اليومية غير موجود.'
export const POSTED_STAYS =
  'لا يمكن حذف القيود المحاسبية المرحلة (POSTED). طبقاً للمعايير المحاسبية، يجب عمل قيد تسوية أو إلغاء القيد.'

const USUAL_DESCRIPTIONS: Readonly<Record<string, string>> = {
  OPENING: 'قيد أرصدة افتتاحية',
  ADJUSTMENT: 'قيد تسوية محاسبية',
}

/** Whose consent may open a closed period: by default nobody's. */
type Consent = Pick<PlaceOptions, 'withApproval' | 'internal'>

/** Writes an entry into the journal, as a draft or posted at once. */
export function createJournalEntry(ctx: Ctx, data: EntryData, consent: Consent = {}): EntryWithLines {
  return db.transaction(() => {
    const { entry, lines } = checkedEntry(ctx, data, consent)
    const created = getJournalEntry(ctx.companyId, insertEntry(entry, lines)) as EntryWithLines
    auditEntry(ctx, actOn('CREATE', entry.reference_type), created.id, {
      entryNumber: created.entry_number,
      refType: created.reference_type,
      totalDebit: created.total_debit,
      totalCredit: created.total_credit,
      autoPost: created.status === 'POSTED',
    })
    return created
  })
}

function checkedEntry(ctx: Ctx, data: EntryData, consent: Consent): { entry: NewEntry; lines: NewLine[] } {
  const { companyId } = ctx
  assertOpenFor(ctx, 'ENTRY_CREATION', data.date)
  const { lines, totals } = checkedLines(companyId, data.lines)
  if (totals.debit <= 0) throw new Refusal('إجمالي مبالغ القيد يجب أن يكون أكبر من الصفر.')
  assertBalanced(totals)

  const date = checkedDate(data.date) ?? ctx.clientLocalDate
  const reference_type = data.reference_type?.toUpperCase() || 'MANUAL'
  const notes = data.notes?.trim() ?? ''
  const { fiscalYear, period } = assertOpenFor(ctx, 'ENTRY', date, {
    fiscalYearId: data.fiscal_year_id,
    periodId: data.period_id,
    referenceType: postedAs({ reference_type, notes }),
    ...consent,
  })
  const author = authorOf(ctx)
  const entry: NewEntry = {
    company_id: companyId,
    entry_number:
      data.entry_number?.trim() || generateNextJournalEntryNumber(companyId, reference_type, date),
    date,
    description: (data.description || USUAL_DESCRIPTIONS[reference_type] || 'قيد يومية عام').trim(),
    reference_type,
    reference_id: data.reference_id,
    status: data.status ?? 'DRAFT',
    fiscal_year_id: fiscalYear?.id,
    period_id: period?.id,
    notes,
    created_by: author,
    posted_by: data.status === 'POSTED' ? author : undefined,
  }
  return { entry, lines }
}

/** Replaces what a draft says. Its number and what it stems from stay, and so do lines that say the same. */
export function updateJournalEntry(ctx: Ctx, id: string, changes: EntryChanges): EntryWithLines {
  const { companyId } = ctx
  const entry = requireDraft(ctx, 'UPDATE_JOURNAL_ENTRY', id, {
    POSTED: 'لا يمكن تعديل القيود المحاسبية بعد ترحيلها. لتعديل قيد مرحل، يجب عكس القيد أو إنشاء قيد تسوية.',
    CANCELLED: 'لا يمكن تعديل القيود المحاسبية الملغاة أو العكسية.',
  })
  const stored = getJournalEntry(companyId, id) as EntryWithLines
  const description = changes.description?.trim() ?? entry.description
  const date = checkedDate(changes.date) ?? entry.date
  const keepsLines = saying(changes.lines) === saying(stored.lines)
  if (keepsLines && date === entry.date && description === entry.description) return stored
  const place = date === entry.date ? {} : placeOf(ctx, entry, date)
  const replaced = keepsLines ? undefined : checkedLines(companyId, changes.lines)
  if (replaced) assertBalanced(replaced.totals)

  const change = {
    action: 'UPDATE_JOURNAL_ENTRY',
    module: 'ACCOUNTING',
    entityType: 'JournalEntry',
    entityId: id,
    beside: () => ({ lines: getJournalEntry(companyId, id)?.lines.map(lineText) }),
  }
  return auditChange(ctx, change, () => {
    updateRow('journal_entries', id, { ...place, date, description })
    if (replaced) replaceLines(id, replaced)
    return getJournalEntry(companyId, id) as EntryWithLines
  })
}

const lineText = ({ account_code, account_name, debit, credit }: JournalLine): string =>
  `${account_code} - ${account_name}: ${debit ? `مدين ${debit}` : `دائن ${credit}`}`

/** What lines say. An account in them that takes no more entries by now is no reason to refuse another description. */
const saying = (lines: readonly NewLine[]): string =>
  JSON.stringify(
    lines.map(({ account_id, debit, credit, memo, cost_center_id }) => [
      account_id,
      numberOrZero(debit),
      numberOrZero(credit),
      memo || '',
      cost_center_id || '',
    ]),
  )

function replaceLines(id: string, { lines, totals }: ReturnType<typeof checkedLines>): void {
  updateRow('journal_entries', id, { total_debit: totals.debit, total_credit: totals.credit })
  db.run('DELETE FROM journal_lines WHERE entry_id = ?', id)
  insertLines(id, lines)
}

export function deleteJournalEntry(ctx: Ctx, id: string): { success: true; message: string } {
  requireDraft(ctx, 'DELETE_JOURNAL_ENTRY', id, {
    POSTED: POSTED_STAYS,
    CANCELLED: 'لا يمكن حذف القيود المحاسبية الملغاة أو العكسية.',
  })
  if (isReferenced(db, 'journal_entries', id, ['journal_lines']))
    throw new Refusal('لا يمكن حذف القيد لارتباطه بمستند مسجل في النظام.')
  db.transaction(() => {
    // The lines go with it.
    db.run('DELETE FROM journal_entries WHERE id = ?', id)
    auditEntry(ctx, 'DELETE_JOURNAL_ENTRY', id)
  })
  return { success: true, message: 'تم حذف مسودة القيد بنجاح.' }
}

/** The entry, if it is still a draft and a manager agrees to what is to be done with it. */
function requireDraft(ctx: Ctx, action: string, id: string, refusals: Refusals): JournalEntry {
  requireApproval(ctx, { action, entityType: 'JournalEntry', entityId: id })
  const entry = requireOwned<JournalEntry>('journal_entries', ctx.companyId, id, MISSING_ENTRY)
  const refusal = refusals[entry.status]
  if (refusal) throw new Refusal(refusal)
  return entry
}

/** The year and period of a draft on another date. Where its own year has that date, it stays in it. */
function placeOf(ctx: Ctx, entry: JournalEntry, date: string) {
  const yearId = resolveFiscalYearIdForDate(ctx.companyId, date)
  const { fiscalYear, period } = assertOpenFor(ctx, 'ENTRY', date, {
    fiscalYearId: yearId === entry.fiscal_year_id ? yearId : undefined,
    referenceType: postedAs(entry),
    withApproval: true,
  })
  return { fiscal_year_id: fiscalYear?.id, period_id: period?.id }
}
