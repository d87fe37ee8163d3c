/** The journal and the trial balance of a company whose year has 500,000 lines. */
import { compare, report } from '../../../tests/bench.ts'
import { COMPANY } from '../../../tests/company.ts'
import { reckonAccountDays } from '../../db/accountDays.ts'
import { db } from '../../db/connections.ts'
import { insertRow } from '../../db/rows.ts'
import { insertAccount } from '../chart/accounts.ts'
import { getJournalEntries } from './queries.ts'
import { getTrialBalance } from './trialBalance.ts'

const ENTRIES = 250_000
const ACCOUNTS = 200
const [start_date, end_date] = ['2026-01-01', '2026-12-31']

db.transaction(() => {
  insertRow('fiscal_years', {
    id: 'fy_2026',
    company_id: COMPANY,
    name: '2026',
    start_date,
    end_date,
    is_active: 1,
  })
  for (let i = 0; i < ACCOUNTS; i++) {
    const type = i % 2 ? 'ASSET' : 'REVENUE'
    insertAccount(COMPANY, {
      id: `acc_${i}`,
      code: String(900000 + i),
      name_ar: `حساب ${i}`,
      type,
      category: null,
    })
  }
  // Of twenty entries one is written by hand, and half of them do not name their year.
  const numbers = `WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < ${ENTRIES})`
  db.run(
    `${numbers} INSERT INTO journal_entries (id, company_id, entry_number, date, description, reference_type,
       reference_id, status, fiscal_year_id)
     SELECT 'je_' || i, ?, 'JE-' || i, DATE('${start_date}', (i % 365) || ' days'), 'قيد ' || i,
       CASE WHEN i % 20 = 0 THEN 'MANUAL' ELSE 'SALES' END, 'sinv_' || i, 'POSTED', IIF(i % 2, 'fy_2026', NULL)
     FROM n`,
    COMPANY,
  )
  for (const side of ['debit', 'credit'])
    db.run(
      `${numbers} INSERT INTO journal_lines (id, entry_id, account_id, ${side})
       SELECT 'jl_${side}_' || i, 'je_' || i, 'acc_' || (i * ${side.length} % ${ACCOUNTS}), i % 1000 FROM n`,
    )
  reckonAccountDays(db)
})

compare(
  'The trial balance of 500,000 lines',
  () => getTrialBalance(COMPANY),
  () =>
    db.all(
      `SELECT line.account_id, SUM(line.debit), SUM(line.credit)
       FROM journal_entries je JOIN journal_lines line ON line.entry_id = je.id
       WHERE je.company_id = ? AND je.date BETWEEN ? AND ? GROUP BY line.account_id`,
      COMPANY,
      start_date,
      end_date,
    ),
  0.1,
)

const times = Array.from({ length: 20 }, () => {
  const start = performance.now()
  getJournalEntries(COMPANY, { limit: 50 })
  return performance.now() - start
})
report('The first page of the journal among 500,000 lines', times, 50)
