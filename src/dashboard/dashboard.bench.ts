/** The dashboard and its chart in a company whose year has 100,000 invoices and 684,000 journal lines. */
import { compare } from '../../tests/bench.ts'
import { fillYear } from '../../tests/busyYear.ts'
import { COMPANY, ctxOf } from '../../tests/harness.ts'
import { db } from '../db/connections.ts'
import { COUNTED_ENTRY } from '../ledger/journal/writer.ts'
import { getDashboardMetrics } from './dashboard.ts'
import { getMonthlyBusinessAnalytics } from './monthlyAnalytics.ts'

fillYear()
const ctx = ctxOf()

const inYear = (columns: string, from: string, date: string, grouped: string) =>
  db.all(
    `SELECT ${columns} FROM ${from} AND ${date} BETWEEN '2026-01-01' AND '2026-12-31' GROUP BY ${grouped}`,
    COMPANY,
  )
const invoicesBy = (grouped: string) =>
  inYear(
    `${grouped}, COUNT(*), SUM(total_amount)`,
    'sales_invoices WHERE company_id = ?',
    'invoice_date',
    grouped,
  )

/** The grouped reads that the figures are made of, and nothing else. */
function readBare(): void {
  inYear(
    'line.account_id, SUM(line.debit), SUM(line.credit)',
    `journal_entries je JOIN journal_lines line ON line.entry_id = je.id
     WHERE je.company_id = ? AND ${COUNTED_ENTRY('je')}`,
    'je.date',
    'line.account_id',
  )
  inYear(
    'sm.product_id, SUM(sm.quantity)',
    `stock_moves sm WHERE sm.company_id = ?`,
    'sm.move_date',
    'sm.product_id',
  )
  inYear('reference_type, COUNT(*)', 'journal_entries WHERE company_id = ?', 'date', 'reference_type')
  invoicesBy('status')
}

compare('The whole dashboard', () => getDashboardMetrics(COMPANY, ctx), readBare, 0.2)
compare(
  'The chart of a year',
  () => getMonthlyBusinessAnalytics(COMPANY, 'fy', '2026-12-31'),
  () => invoicesBy('SUBSTR(invoice_date, 1, 7)'),
  1.5,
)
