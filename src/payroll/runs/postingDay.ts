import { db } from '../../db/connections.ts'
import type { SqlClause } from '../../db/sql.ts'
import type { Ctx } from '../../http/context.ts'
import { Refusal } from '../../http/refusal.ts'
import { getEffectiveFiscalYear } from '../../ledger/fiscal/context.ts'
import { periodsOfYear } from '../../ledger/fiscal/periods.ts'
import { assertOpenFor, type GateKind } from '../../ledger/fiscal/postingGate.ts'
import { type PayrollRun, recordsOf } from './runs.ts'

/** A payroll run. The id is missing while the run is being created. */
type PostedRun = Pick<PayrollRun, 'company_id' | 'payroll_month' | 'payroll_year'> & { id?: string }

/** Condition for payroll records of an employee whom this run pays too. */
const paysSameEmployee = (runId: string): SqlClause => ({
  sql: 'employee_id IN (SELECT employee_id FROM payroll_records WHERE payroll_run_id = ?)',
  params: [runId],
})

/**
 * SQL for the month whose expense a run is. A run that is dated before the month it names has named the wrong one. Its
 * payment date counts too, because a repeated run is posted later.
 */
const expenseMonth = (day: string, payment: string, year: string, month: string) =>
  `MIN(SUBSTR(${day}, 1, 7), SUBSTR(${payment}, 1, 7), printf('%04d-%02d', ${year}, ${month}))`

interface PostingDay {
  day: string
  /** Whether an earlier run of the month was reversed. */
  isRepeated: boolean
}

/**
 * The day on which a run is posted. If an earlier run of the month was reversed, its expense stays in its own
 * month, and the new run is posted on the day of the reversal and offsets it. A user can choose a later day,
 * because the month of the reversal may be closed by now.
 */
export function postingDay(run: PostedRun, usual: string, chosen?: string): PostingDay {
  const planned = chosen ?? usual
  const postings = postingsOfMonth(run, planned, usual)
  const isRepeated = postings.some(({ isReversal }) => isReversal)
  const open = [...Map.groupBy(postings, ({ employee }) => employee).values()].flatMap(openReversals)
  const employees = run.id ? recordsOf(run.id).length : 1
  const day = open.toSorted().at(-1)
  // A run that pays most of its employees for the first time stays in its own month.
  if (!day || 2 * open.length <= employees) return { day: planned, isRepeated }
  return { day: chosen && chosen > day ? chosen : day, isRepeated }
}

/** The posting or reversal of an employee's pay. */
interface Posting {
  employee: string
  day: string
  isReversal: 0 | 1
}

/** What was posted and reversed for the month of a run and its employees, in the order of writing. */
function postingsOfMonth(
  { id, company_id, payroll_month, payroll_year }: PostedRun,
  planned: string,
  usual: string,
): Posting[] {
  const { sql, params } = id ? paysSameEmployee(id) : { sql: 'TRUE', params: [] }
  return db.all<Posting>(
    `SELECT employee_id AS employee, entry.date AS day, entry.reference_type = 'PAYROLL_REVERSAL' AS isReversal
     FROM payroll_runs run JOIN payroll_records record ON record.payroll_run_id = run.id
     JOIN journal_entries accrual ON accrual.id = run.journal_entry_id
     JOIN journal_entries entry ON entry.company_id = run.company_id AND entry.reference_id = run.id
       AND entry.reference_type IN ('PAYROLL_RUN', 'PAYROLL_REVERSAL')
     WHERE run.company_id = ? AND ${sql}
       AND ${expenseMonth('accrual.date', 'IFNULL(run.payment_date, accrual.date)', 'payroll_year', 'payroll_month')}
         = ${expenseMonth('?', '?', '?', '?')}
     ORDER BY entry.rowid`,
    company_id,
    ...params,
    planned,
    usual,
    payroll_year,
    payroll_month,
  )
}

/** The days on which an employee's pay was reversed, without those that a repeated run has offset since. */
function openReversals(postings: readonly Posting[]): string[] {
  const open: string[] = []
  for (const { day, isReversal } of postings) {
    const offset = open.findLastIndex((reversed) => reversed <= day)
    if (isReversal) open.push(day)
    else if (offset >= 0) open.splice(offset, 1)
  }
  return open
}

interface DayToCheck extends PostingDay {
  /** The fields by which the user can choose another day, as the refusal names them. */
  fields: string
}

/** Refuses a closed posting day. For a repeated run, the refusal says from when on it can be posted. */
export function assertDayOpen(
  ctx: Ctx,
  kinds: readonly GateKind[],
  { day, isRepeated, fields }: DayToCheck,
): void {
  try {
    for (const kind of kinds) assertOpenFor(ctx, kind, day)
  } catch (error) {
    // With a remedy, the run can be posted on this day once the user has activated or added the year.
    if (!(error instanceof Refusal) || error.remedy || !isRepeated) throw error
    const year = getEffectiveFiscalYear(ctx.companyId)
    const periods = year && !year.is_viewing ? periodsOfYear(year.id) : []
    const next = periods.find(({ status, start_date }) => status === 'OPEN' && start_date > day)
    if (!next) throw error
    throw new Refusal(
      `${error.message} عُكس مسير سابق لهذا الشهر، ويمكن ترحيل هذا المسير بتاريخ لاحق (${fields})، ابتداءً من ${next.start_date}.`,
      error,
    )
  }
}
