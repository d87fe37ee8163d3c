/** Every report over 10,000 orders, whole and narrowed by its filters, with what these may choose from. */
import { report } from '../../../tests/bench.ts'
import { addBusyWorkshop } from '../../../tests/busyWorkshop.ts'
import { COMPANY } from '../../../tests/company.ts'
import { sentFilters } from './filters.ts'
import { getReport, REPORTS } from './registry.ts'
import { openRun } from './run.ts'

addBusyWorkshop(10_000, 5)

const QUERIES = {
  whole: {},
  filtered: { category: 'CAT:خامات', search: 'صنف 1', warehouseId: 'wh_main' },
}

for (const { key } of REPORTS)
  for (const [what, query] of Object.entries(QUERIES)) {
    const times = Array.from({ length: 5 }, () => {
      const start = performance.now()
      getReport(key, openRun(COMPANY, sentFilters({ fiscalYearId: 'ALL', ...query })))
      return performance.now() - start
    })
    report(`${key}, ${what}`, times, 1000)
  }
