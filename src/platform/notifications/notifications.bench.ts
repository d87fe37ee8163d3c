/**
 * The notifications of a company with 100,000 invoices and journal entries, of which some 2,000 and 100 cause
 * one.
 */
import { reportTime } from '../../../tests/bench.ts'
import { fillYear } from '../../../tests/busyYear.ts'
import { COMPANY, ctxOf } from '../../../tests/harness.ts'
import { getNotificationsForUser } from './notifications.ts'
import { reconcileAll } from './runs.ts'

fillYear()
const ctx = ctxOf()
reconcileAll(COMPANY, true)

const times = Array.from({ length: 20 }, () => {
  const start = performance.now()
  reconcileAll(COMPANY, true)
  getNotificationsForUser(COMPANY, ctx)
  return performance.now() - start
})
reportTime('Notifications among 100,000 invoices and entries', times, 50)
