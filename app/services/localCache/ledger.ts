/**
 * Posts, cancels and deletes journal entries of the workstation's local database. The program itself never
 * calls these functions: the company's ledger is in `src/ledger`.
 */
import { randomUUID } from 'node:crypto'
import type { Connection } from '../../../src/db/connection.ts'

export interface EntryAnswer {
  success: true
  message: string
}

/**
 * Holds just the columns that requireEntry selects, so a new field here needs the same column in
 * that query.
 */
interface Entry {
  id: string
  entry_number: string
  status: string
}

/**
 * An amount may be null on either side. Both total and moveBalances read null as 0.
 */
interface Line {
  account_id: string
  debit: number | null
  credit: number | null
}

/** Debit and credit may differ by this much. */
const TOLERANCE = 0.001

/**
 * A posted entry is already part of the account balances, so deleting its row would leave them
 * changed with nothing to explain them. The lines are not deleted here: the schema declares their
 * reference to the entry with ON DELETE CASCADE.
 */
export function deleteJournalEntry(file: Connection, id: string): EntryAnswer {
  const { status } = requireEntry(file, id, 'القيد المحاسبي غير موجود.')
  if (status === 'POSTED')
    throw new Error(
      'لا يمكن حذف القيود المحاسبية المرحلة (POSTED). طبقاً للمعايير المحاسبية، يجب عمل قيد تسوية أو إلغاء القيد.',
    )
  file.run('DELETE FROM journal_entries WHERE id = ?', id)
  return { success: true, message: 'تم حذف مسودة القيد بنجاح.' }
}

export function postJournalEntry(file: Connection, id: string, userId: string): EntryAnswer {
  const entry = requireEntry(file, id, 'القيد غير موجود.')
  if (entry.status === 'POSTED') throw new Error('هذا القيد مرحل بالفعل.')
  const lines = linesOf(file, id)
  // An entry without lines would pass the comparison below, as 0 equals 0, so the count is checked
  // first.
  if (lines.length < 2) throw new Error('القيد يجب أن يحتوي على طرفين على الأقل (مدين ودائن).')
  const debit = total(lines, 'debit')
  const credit = total(lines, 'credit')
  // Sums of floating-point numbers can differ in their last digits. Totals of 100 and 99.9995
  // pass, while 100.01 against 100 is refused.
  if (Math.abs(debit - credit) > TOLERANCE)
    throw new Error(`القيد المحاسبي غير متوازن! إجمالي المدين: ${debit}، إجمالي الدائن: ${credit}`)

  // Balances, status and audit row belong together, so a failure in one must not leave the others
  // in place.
  file.transaction(() => {
    moveBalances(file, lines, 1)
    file.run(
      `UPDATE journal_entries SET status = 'POSTED', posted_at = datetime('now'), updated_at = datetime('now'),
         posted_by = ?, total_amount = ?
       WHERE id = ?`,
      userId,
      debit,
      id,
    )
    recordAction(
      file,
      userId,
      'POST_JOURNAL_ENTRY',
      id,
      `Posted entry ${entry.entry_number} for amount ${debit}`,
    )
  })
  return { success: true, message: 'تم ترحيل القيد بنجاح وتحديث أرصدة دفتر الأستاذ.' }
}

export function cancelJournalEntry(file: Connection, id: string, userId: string): EntryAnswer {
  const entry = requireEntry(file, id, 'القيد غير موجود.')
  // Only posting moves balances, so only a posted entry has something to reverse. This also stops
  // a second cancellation, which would reverse it twice.
  if (entry.status !== 'POSTED') throw new Error('يمكن إلغاء القيود المرحلة فقط.')
  file.transaction(() => {
    moveBalances(file, linesOf(file, id), -1)
    file.run("UPDATE journal_entries SET status = 'CANCELLED', updated_at = datetime('now') WHERE id = ?", id)
    recordAction(file, userId, 'CANCEL_JOURNAL_ENTRY', id, `Cancelled entry ${entry.entry_number}`)
  })
  return { success: true, message: 'تم إلغاء القيد المحاسبي وعكس الأرصدة بنجاح.' }
}

function requireEntry(file: Connection, id: string, missing: string): Entry {
  const entry = file.get<Entry>('SELECT id, entry_number, status FROM journal_entries WHERE id = ?', id)
  if (!entry) throw new Error(missing)
  return entry
}

const linesOf = (file: Connection, entryId: string): Line[] =>
  file.all('SELECT account_id, debit, credit FROM journal_lines WHERE entry_id = ?', entryId)

const total = (lines: readonly Line[], side: 'debit' | 'credit'): number =>
  lines.reduce((sum, line) => sum + (line[side] ?? 0), 0)

/**
 * Adds debit minus credit whatever the type of the account: a credit of 50 lowers the balance by
 * 50, also for revenue. With direction -1 the same line adds 50 again.
 */
function moveBalances(file: Connection, lines: readonly Line[], direction: 1 | -1): void {
  for (const { account_id, debit, credit } of lines)
    file.run(
      'UPDATE accounts SET balance = balance + ? WHERE id = ?',
      direction * ((debit ?? 0) - (credit ?? 0)),
      account_id,
    )
}

function recordAction(
  file: Connection,
  userId: string,
  action: string,
  entryId: string,
  details: string,
): void {
  file.run(
    `INSERT INTO local_audit_trail (id, user_id, action, entity_type, entity_id, details)
     VALUES (?, ?, ?, 'JOURNAL_ENTRY', ?, ?)`,
    randomUUID(),
    userId,
    action,
    entryId,
    details,
  )
}
