import { db } from '../../db/connections.ts'
import type { SqlClause } from '../../db/sql.ts'
import type { Ctx } from '../../http/context.ts'
import { Refusal } from '../../http/refusal.ts'
import { getEffectiveFiscalYear } from '../../ledger/fiscal/context.ts'
import { periodsOfYear } from '../../ledger/fiscal/periods.ts'
import { assertOpenFor, type GateKind } from '../../ledger/fiscal/postingGate.ts'
import type { PayrollRun } from './runs.ts'

/** A payroll run. The id is missing while the run is being created. */
type PostedRun = Pick<PayrollRun, 'company_id' | 'payroll_month' | 'payroll_year'> & { id?: string }

/** Condition for runs that have paid at least one employee of this run. */
const hasSameEmployee = (runId: string): SqlClause => ({
  sql: `EXISTS (SELECT 1 FROM payroll_records before JOIN payroll_records again USING (employee_id)
    WHERE before.payroll_run_id = run.id AND again.payroll_run_id = ?)`,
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
export function postingDay(
  { id, company_id, payroll_month, payroll_year }: PostedRun,
  usual: string,
  chosen?: string,
): PostingDay {
  const { sql, params } = id ? hasSameEmployee(id) : { sql: 'TRUE', params: [] }
  const planned = chosen ?? usual
  const reversal = db.get<{ day: string | null }>(
    `SELECT MAX(counter.date) AS day FROM payroll_runs run
     JOIN journal_entries accrual ON accrual.id = run.journal_entry_id
     JOIN journal_entries counter ON counter.company_id = run.company_id
       AND counter.reference_type = 'PAYROLL_REVERSAL' AND counter.reference_id = run.id
     WHERE run.company_id = ? AND run.status = 'REVERSED'
       AND ${expenseMonth('accrual.date', 'IFNULL(payment_date, accrual.date)', 'payroll_year', 'payroll_month')}
         = ${expenseMonth('?', '?', '?', '?')} AND ${sql}`,
    company_id,
    planned,
    usual,
    payroll_year,
    payroll_month,
    ...params,
  )
  const day = reversal?.day
  if (!day) return { day: planned, isRepeated: false }
  return { day: chosen && chosen > day ? chosen : day, isRepeated: true }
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
