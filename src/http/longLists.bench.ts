/** The lists of a busy year. */
import { fillLists } from '../../tests/busyLists.ts'
import { fillYear } from '../../tests/busyYear.ts'
import { reportOpenings } from '../../tests/openings.ts'

fillYear()
fillLists()
await reportOpenings('sales-invoices', 'payments', 'journal-entries', 'stock-moves', 'attendance')
