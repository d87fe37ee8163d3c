/**
 * Creates, edits and deletes journal entries with all checks. `posting.ts` posts and reverses them. Documents
 * that check their data themselves write their entries by `insertEntry` instead.
 */
import { numberOrZero } from '../../../core/numbers.ts'
import { requireApproval } from '../../access/approval.ts'
import { auditChange } from '../../audit/changes.ts'
import { db } from '../../db/connections.ts'
import { requireOwned } from '../../db/owned.ts'
import { updateRow } from '../../db/rows.ts'
import { isReferenced } from '../../db/schema.ts'
import type { Ctx } from '../../http/context.ts'
import { Refusal } from '../../http/refusal.ts'
import { kindOfEntry } from '../documentKinds.ts'
import { resolveFiscalYearIdForDate } from '../fiscal/context.ts'
import type { PeriodOptions } from '../fiscal/openPeriod.ts'
import { assertOpenFor } from '../fiscal/postingGate.ts'
import { auditActionOf, auditEntry, authorOf } from './audit.ts'
import { assertBalanced, postedAs, validateDate, validateLines } from './checks.ts'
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

export interface EntryData {
  /** Defaults to today. */
  date?: string
  description?: string
  /** Defaults to MANUAL. */
  reference_type?: string
  reference_id?: string | null
  notes?: string
  /** Defaults to the next number of the journal. */
  entry_number?: string
  fiscal_year_id?: string | null
  period_id?: string | null
  lines: readonly NewLine[]
  /** POSTED posts the entry immediately. Defaults to a draft. */
  status?: 'DRAFT' | 'POSTED'
}

export type EntryChanges = Pick<EntryData, 'date' | 'description' | 'lines'>

type Refusals = Partial<Record<EntryStatus, string>>

export const MISSING_ENTRY = 'قيد اليومية غير موجود.'
export const POSTED_NOT_DELETABLE =
  'لا يمكن حذف القيود المحاسبية المرحلة (POSTED). طبقاً للمعايير المحاسبية، يجب عمل قيد تسوية أو إلغاء القيد.'

const DEFAULT_DESCRIPTIONS: Readonly<Record<string, string>> = {
  OPENING: 'قيد أرصدة افتتاحية',
  ADJUSTMENT: 'قيد تسوية محاسبية',
}

/** Which approval can open a closed period. None by default. */
type PeriodApproval = Pick<PeriodOptions, 'allowsApproval' | 'internal'>

export function createJournalEntry(ctx: Ctx, data: EntryData, approval: PeriodApproval = {}): EntryWithLines {
  return db.transaction(() => {
    const { entry, lines } = checkedEntry(ctx, data, approval)
    const created = getJournalEntry(ctx.companyId, insertEntry(entry, lines)) as EntryWithLines
    auditEntry(ctx, auditActionOf('CREATE', entry.reference_type), created.id, {
      entryNumber: created.entry_number,
      refType: created.reference_type,
      totalDebit: created.total_debit,
      totalCredit: created.total_credit,
      autoPost: created.status === 'POSTED',
    })
    return created
  })
}

function checkedEntry(
  ctx: Ctx,
  data: EntryData,
  approval: PeriodApproval,
): { entry: NewEntry; lines: NewLine[] } {
  const { companyId } = ctx
  assertOpenFor(ctx, 'ENTRY_CREATION', data.date)
  const reference_type = data.reference_type?.toUpperCase() || 'MANUAL'
  const notes = data.notes?.trim() ?? ''
  const kind = kindOfEntry(postedAs({ reference_type, notes }))
  const allowsGroups = kind !== undefined && !kind.isManualEntry
  const { lines, totals } = validateLines(companyId, data.lines, { allowsGroups })
  if (totals.debit <= 0) throw new Refusal('إجمالي مبالغ القيد يجب أن يكون أكبر من الصفر.')
  assertBalanced(totals)

  const date = validateDate(data.date) ?? ctx.clientLocalDate
  const { fiscalYear, period } = assertOpenFor(ctx, 'ENTRY', date, {
    fiscalYearId: data.fiscal_year_id,
    periodId: data.period_id,
    referenceType: postedAs({ reference_type, notes }),
    ...approval,
  })
  const author = authorOf(ctx)
  const entry: NewEntry = {
    company_id: companyId,
    entry_number:
      data.entry_number?.trim() || generateNextJournalEntryNumber(companyId, reference_type, date),
    date,
    description: (data.description || DEFAULT_DESCRIPTIONS[reference_type] || 'قيد يومية عام').trim(),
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

/** Updates a draft. Its number and reference stay, and unchanged lines are not written again. */
export function updateJournalEntry(ctx: Ctx, id: string, changes: EntryChanges): EntryWithLines {
  const { companyId } = ctx
  const entry = requireDraft(ctx, 'UPDATE_JOURNAL_ENTRY', id, {
    POSTED: 'لا يمكن تعديل القيود المحاسبية بعد ترحيلها. لتعديل قيد مرحل، يجب عكس القيد أو إنشاء قيد تسوية.',
    CANCELLED: 'لا يمكن تعديل القيود المحاسبية الملغاة أو العكسية.',
  })
  const stored = getJournalEntry(companyId, id) as EntryWithLines
  const description = changes.description?.trim() ?? entry.description
  const date = validateDate(changes.date) ?? entry.date
  const keepsLines = contentOf(changes.lines) === contentOf(stored.lines)
  if (keepsLines && date === entry.date && description === entry.description) return stored
  const yearAndPeriod = date === entry.date ? {} : yearAndPeriodOf(ctx, entry, date)
  const newLines = keepsLines ? undefined : validateLines(companyId, changes.lines)
  if (newLines) assertBalanced(newLines.totals)

  const change = {
    action: 'UPDATE_JOURNAL_ENTRY',
    module: 'ACCOUNTING',
    entityType: 'JournalEntry',
    entityId: id,
    readRelated: () => ({ lines: getJournalEntry(companyId, id)?.lines.map(lineText) }),
  }
  return auditChange(ctx, change, () => {
    updateRow('journal_entries', id, { ...yearAndPeriod, date, description })
    if (newLines) replaceLines(id, newLines)
    return getJournalEntry(companyId, id) as EntryWithLines
  })
}

function lineText({ account_code, account_name, debit, credit, memo, cost_center_id }: JournalLine): string {
  const notes = [memo, cost_center_id].filter(Boolean).map((note) => ` - ${note}`)
  return `${account_code} - ${account_name}: ${debit ? `مدين ${debit}` : `دائن ${credit}`}${notes.join('')}`
}

/**
 * The content of lines for comparison. Unchanged lines are not validated, so that the description can still
 * be changed if one of their accounts has become inactive.
 */
const contentOf = (lines: readonly NewLine[]): string =>
  JSON.stringify(
    lines.map(({ account_id, debit, credit, memo, cost_center_id }) => [
      account_id,
      numberOrZero(debit),
      numberOrZero(credit),
      memo || '',
      cost_center_id || '',
    ]),
  )

function replaceLines(id: string, { lines, totals }: ReturnType<typeof validateLines>): void {
  updateRow('journal_entries', id, { total_debit: totals.debit, total_credit: totals.credit })
  db.run('DELETE FROM journal_lines WHERE entry_id = ?', id)
  insertLines(id, lines)
}

export function deleteJournalEntry(ctx: Ctx, id: string): { success: true; message: string } {
  requireDraft(ctx, 'DELETE_JOURNAL_ENTRY', id, {
    POSTED: POSTED_NOT_DELETABLE,
    CANCELLED: 'لا يمكن حذف القيود المحاسبية الملغاة أو العكسية.',
  })
  if (isReferenced(db, 'journal_entries', id, ['journal_lines']))
    throw new Refusal('لا يمكن حذف القيد لارتباطه بمستند مسجل في النظام.')
  db.transaction(() => {
    // A foreign key deletes the lines.
    db.run('DELETE FROM journal_entries WHERE id = ?', id)
    auditEntry(ctx, 'DELETE_JOURNAL_ENTRY', id)
  })
  return { success: true, message: 'تم حذف مسودة القيد بنجاح.' }
}

/** Returns the entry if it is still a draft and the required approval is given. */
function requireDraft(ctx: Ctx, action: string, id: string, refusals: Refusals): JournalEntry {
  requireApproval(ctx, { action, entityType: 'JournalEntry', entityId: id })
  const entry = requireOwned<JournalEntry>('journal_entries', ctx.companyId, id, MISSING_ENTRY)
  const refusal = refusals[entry.status]
  if (refusal) throw new Refusal(refusal)
  return entry
}

/**
 * The year and period of a draft after a change of its date. The entry stays in its own year if that contains
 * the new date.
 */
function yearAndPeriodOf(ctx: Ctx, entry: JournalEntry, date: string) {
  const yearId = resolveFiscalYearIdForDate(ctx.companyId, date)
  const { fiscalYear, period } = assertOpenFor(ctx, 'ENTRY', date, {
    fiscalYearId: yearId === entry.fiscal_year_id ? yearId : undefined,
    referenceType: postedAs(entry),
    allowsApproval: true,
  })
  return { fiscal_year_id: fiscalYear?.id, period_id: period?.id }
}
