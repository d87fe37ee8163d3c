/**
 * Runs every report over 10,000 orders, with and without filters, including the values that the filters
 * offer.
 */
import { reportTime } from '../../../tests/bench.ts'
import { addBusyWorkshop } from '../../../tests/busyWorkshop.ts'
import { COMPANY } from '../../../tests/company.ts'
import { readFilters } from './filters.ts'
import { getReport, REPORTS } from './registry.ts'
import { openRun } from './run.ts'

addBusyWorkshop(10_000, 5)

const QUERIES = {
  whole: {},
  filtered: { category: 'CAT:خامات', search: 'صنف 1', warehouseId: 'wh_main' },
}

for (const { key } of REPORTS)
  for (const [what, query] of Object.entries(QUERIES)) {
    const times: number[] = []
    for (let round = 0; round < 5; round++) {
      const start = performance.now()
      await getReport(key, openRun(COMPANY, readFilters({ fiscalYearId: 'ALL', ...query })))
      times.push(performance.now() - start)
    }
    reportTime(`${key}, ${what}`, times, 1000)
  }
