/**
 * Measures sorting and searching 5,000 rows, which happens at each letter typed into a list's search field.
 */
import { reportTime } from '../../tests/bench.ts'
import { sortList } from './order.ts'
import { filterList } from './search.ts'

const rows = Array.from({ length: 5000 }, (_, i) => ({
  name: `${['شركة الواحة للتوريدات', 'مؤسسة الهُدى', 'بقالة أبو فهد'][i % 3]} ${(i * 31) % 977}`,
  invoice_number: `INV-2026-${(i * 7919) % 5000}`,
}))

function timesOf(work: () => unknown): number[] {
  return Array.from({ length: 30 }, () => {
    const start = performance.now()
    work()
    return performance.now() - start
  })
}

reportTime(
  'sorting 5,000 rows by name',
  timesOf(() => sortList(rows, 'name', 'asc')),
  50,
)
reportTime(
  'searching 5,000 rows',
  timesOf(() => filterList(rows, { text: 'الهدى', mode: 'all' })),
  16,
)
