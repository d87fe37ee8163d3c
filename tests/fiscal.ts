import { db } from '../src/db/connections.ts'
import { insertRow } from '../src/db/rows.ts'
import type { Row } from '../src/db/sql.ts'
import { COMPANY } from './company.ts'

let written = 0

/** Inserts an open calendar year without periods, with the id `fy_YEAR`. */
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
 * Runs `work` as if `year` lasted until the end of the next one. Earlier versions posted like that while the
 * next year was not set up: its documents counted in the year before.
 */
export function withYearUntilNext<T>(year: number, work: () => T): T {
  const endOn = (day: string) =>
    db.run('UPDATE fiscal_years SET end_date = ? WHERE id = ?', day, `fy_${year}`)
  endOn(`${year + 1}-12-31`)
  try {
    return work()
  } finally {
    endOn(`${year}-12-31`)
  }
}

/** Inserts an entry without lines, posted by default. */
export function addEntry(date: string, more: Row = {}): void {
  const id = `je_${++written}`
  insertRow('journal_entries', { id, company_id: COMPANY, entry_number: id, date, status: 'POSTED', ...more })
}

/** Deletes all fiscal years, periods and entries. */
export function clearCalendar(): void {
  for (const table of ['journal_entries', 'account_days', 'accounting_periods', 'fiscal_years'])
    db.run(`DELETE FROM ${table}`)
  db.run("DELETE FROM company_settings WHERE setting_key LIKE '%fiscal_year%'")
}
