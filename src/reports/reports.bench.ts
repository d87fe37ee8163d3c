/** The reports of a company whose year has 500,000 lines, against the sums that they are made of. */
import { compare } from '../../tests/bench.ts'
import { COMPANY } from '../../tests/company.ts'
import { addYear } from '../../tests/fiscal.ts'
import { reckonAccountDays } from '../db/accountDays.ts'
import { db } from '../db/connections.ts'
import { insertAccount } from '../ledger/chart/accounts.ts'
import { getBalanceSheet } from './balanceSheet.ts'
import { getIncomeStatement } from './incomeStatement.ts'
import { getSalesAndCustomersReport } from './salesReport.ts'
import { getTrialBalanceReport } from './trialBalance.ts'

const ENTRIES = 250_000
const ACCOUNTS = 200
const TYPES = ['ASSET', 'REVENUE', 'EXPENSE', 'LIABILITY'] as const

db.transaction(() => {
  addYear(2026, { is_active: 1 })
  for (let i = 0; i < ACCOUNTS; i++)
    insertAccount(COMPANY, {
      ...{ id: `acc_${i}`, code: String(122_000 + i), name_ar: `حساب ${i}`, category: null },
      type: TYPES[i % TYPES.length] ?? 'ASSET',
    })
  const numbers = `WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < ${ENTRIES})`
  db.run(
    `${numbers} INSERT INTO journal_entries (id, company_id, entry_number, date, description, reference_type,
       reference_id, status)
     SELECT 'je_' || i, ?, 'JE-' || i, DATE('2026-01-01', (i % 365) || ' days'), 'قيد ' || i,
       CASE WHEN i % 100 = 0 THEN 'ADJUSTMENT' ELSE 'SALES' END, 'sinv_' || i, 'POSTED' FROM n`,
    COMPANY,
  )
  for (const side of ['debit', 'credit'])
    db.run(
      `${numbers} INSERT INTO journal_lines (id, entry_id, account_id, ${side})
       SELECT 'jl_${side}_' || i, 'je_' || i, 'acc_' || (i * ${side.length} % ${ACCOUNTS}), i % 1000 FROM n`,
    )
  reckonAccountDays(db)
})

const sums = (dates = '') =>
  db.all(
    `SELECT line.account_id, SUM(line.debit), SUM(line.credit)
     FROM journal_entries je JOIN journal_lines line ON line.entry_id = je.id
     WHERE je.company_id = ? ${dates} GROUP BY line.account_id`,
    COMPANY,
  )
const ofYear = () => sums("AND je.date BETWEEN '2026-01-01' AND '2026-12-31'")
const byEntry = () =>
  db.all('SELECT entry_id FROM journal_lines GROUP BY entry_id HAVING ABS(SUM(debit) - SUM(credit)) > 0.005')

compare('The income statement of 500,000 lines', () => getIncomeStatement(COMPANY), ofYear, 0.1)
compare('The balance sheet', () => getBalanceSheet(COMPANY), ofYear, 0.1)
compare(
  'The trial balance with its audit of all years',
  () => getTrialBalanceReport(COMPANY),
  () => [ofYear(), sums(), byEntry()],
  0.1,
)
const filters = {
  fiscalYearId: null,
  periodId: null,
  customerId: null,
  status: null,
  dateFrom: null,
  dateTo: null,
}
compare(
  'Sales and customers, set against all years',
  () => getSalesAndCustomersReport(COMPANY, filters),
  () => [ofYear(), sums()],
  0.1,
)
