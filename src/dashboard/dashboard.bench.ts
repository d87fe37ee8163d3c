import { compare } from '../../tests/bench.ts'
import { fillYear } from '../../tests/busyYear.ts'
import { COMPANY } from '../../tests/company.ts'
import { db } from '../db/connections.ts'
import { getMonthlyBusinessAnalytics } from './monthlyAnalytics.ts'

fillYear()

compare(
  'The chart of a year',
  () => getMonthlyBusinessAnalytics(COMPANY, 'fy', '2026-12-31'),
  () =>
    db.all(
      `SELECT SUBSTR(invoice_date, 1, 7) AS month, COUNT(*), SUM(total_amount) FROM sales_invoices
       WHERE company_id = ? AND invoice_date BETWEEN '2026-01-01' AND '2026-12-31' GROUP BY month`,
      COMPANY,
    ),
  1.5,
)
