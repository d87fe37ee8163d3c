import { db } from '../src/db/connections.ts'
import { insertRow } from '../src/db/rows.ts'
import type { Row } from '../src/db/sql.ts'
import { COMPANY } from './company.ts'

let written = 0

/** A company's calendar year as it is stored, open and without periods, under the id `fy_2026`. */
export function addYear(year: number, more: Row = {}): string {
  const id = `fy_${year}`
  insertRow('fiscal_years', {
    id,
    company_id: COMPANY,
    name: `سنة ${year}`,
    start_date: `${year}-01-01`,
    end_date: `${year}-12-31`,
    ...more,
  })
  return id
}

/**
 * Has something written on days of the next year as earlier versions did it while that was missing: it counts in the year
 * before, until its own is set up.
 */
export function beforeItsYear<T>(year: number, work: () => T): T {
  const endOn = (day: string) =>
    db.run('UPDATE fiscal_years SET end_date = ? WHERE id = ?', day, `fy_${year}`)
  endOn(`${year + 1}-12-31`)
  try {
    return work()
  } finally {
    endOn(`${year}-12-31`)
  }
}

/** An entry of the journal without lines; posted, unless something else is said. */
export function addEntry(date: string, more: Row = {}): void {
  const id = `je_${++written}`
  insertRow('journal_entries', { id, company_id: COMPANY, entry_number: id, date, status: 'POSTED', ...more })
}

/** Takes all years, periods and entries away again. */
export function clearCalendar(): void {
  for (const table of ['journal_entries', 'account_days', 'accounting_periods', 'fiscal_years'])
    db.run(`DELETE FROM ${table}`)
  db.run("DELETE FROM company_settings WHERE setting_key LIKE '%fiscal_year%'")
}
