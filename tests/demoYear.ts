/** A company with a realistic year of entries, for looking at screens and reports. */
import { db } from '../src/db/connections.ts'
import { getKnownAccount } from '../src/ledger/chart/accounts.ts'
import { seedDefaultAccounts } from '../src/ledger/chart/template.ts'
import { createFiscalYear } from '../src/ledger/fiscal/years.ts'
import { createJournalEntry } from '../src/ledger/journal/entries.ts'
import { ADMIN, COMPANY } from './company.ts'
import { ctxOf } from './users.ts'

const YEAR = 2026

const MONTHLY: readonly (readonly [string, debit: string, credit: string, amount: number])[] = [
  ['مبيعات نقدية للفرع الرئيسي', '121000', '411000', 184_350.75],
  ['إيداع متحصلات الخزينة بالبنك', '121004', '121000', 150_000],
  ['شراء بضاعة من موردين محليين نقداً', '311000', '121004', 96_420.5],
  ['إيجار المعرض والمخزن الرئيسي', '322000', '121004', 18_000],
  ['كهرباء ومياه وغاز', '323000', '121000', 3_264.4],
  ['رسوم وعمولات بنكية', '327000', '121004', 412.35],
]

/** Adds the chart of accounts and monthly entries from January to September. */
export function fillRealisticYear(): void {
  seedDefaultAccounts(COMPANY)
  const ctx = ctxOf(ADMIN)
  createFiscalYear(ctx, {
    name: `السنة المالية ${YEAR}`,
    start_date: `${YEAR}-01-01`,
    end_date: `${YEAR}-12-31`,
  })
  const account = (code: string) => getKnownAccount(COMPANY, code)?.id ?? ''
  db.transaction(() => {
    const entry = (
      date: string,
      description: string,
      debit: string,
      credit: string,
      amount: number,
      type?: string,
    ) =>
      createJournalEntry(ctx, {
        date,
        description,
        reference_type: type,
        status: 'POSTED',
        lines: [
          { account_id: account(debit), debit: amount, memo: description },
          { account_id: account(credit), credit: amount, memo: description },
        ],
      })
    entry(`${YEAR}-01-01`, 'رصيد أول المدة - رأس المال', '121004', '211000', 750_000, 'OPENING')
    for (let month = 1; month <= 9; month++) {
      for (const [i, [description, debit, credit, amount]] of MONTHLY.entries()) {
        const date = `${YEAR}-${String(month).padStart(2, '0')}-${String(3 + i * 4).padStart(2, '0')}`
        entry(date, description, debit, credit, Math.round(amount * (90 + month * 3)) / 100)
      }
    }
  })
}
