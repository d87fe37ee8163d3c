import { isDeepStrictEqual } from 'node:util'
import { db } from '../../db/connections.ts'
import { broadcast } from '../../http/events.ts'
import { onStartup } from '../../startup.ts'
import {
  reconcileAccounting,
  reconcileFilings,
  reconcileHR,
  reconcileLowStock,
  reconcilePayables,
  reconcileReceivables,
} from './reconcilers.ts'

const RECONCILERS = [
  reconcileLowStock,
  reconcileReceivables,
  reconcilePayables,
  reconcileFilings,
  reconcileAccounting,
  reconcileHR,
]

/** Pages ask for the notifications more often than the business changes. */
const PAUSE_MS = 15_000

/** When the last run of each company began, by a clock that nobody can set. */
const lastRuns = new Map<string, number>()

/** The companies that have been asked for within the pause, and are looked at once more after it. */
const awaiting = new Set<string>()

/** Brings the notifications of a company in line with its business; not again at once, unless that is forced. */
export function reconcileAll(companyId: string, force = false): void {
  const now = performance.now()
  const left = (lastRuns.get(companyId) ?? -PAUSE_MS) + PAUSE_MS - now
  if (!force && left > 0) {
    if (!awaiting.has(companyId)) setTimeout(lookAgain, left, companyId).unref()
    awaiting.add(companyId)
    return
  }
  lastRuns.set(companyId, now)
  try {
    for (const reconcile of RECONCILERS) reconcile(companyId)
  } catch (error) {
    console.warn(`[Notifications] Reconciliation error for company ${companyId}:`, (error as Error).message)
  }
}

/** Pages have asked already, and so are told where that brings something new. */
function lookAgain(companyId: string): void {
  awaiting.delete(companyId)
  const standing = () =>
    db.get(
      'SELECT COUNT(*) AS count, MAX(rowid) AS newest FROM notifications WHERE company_id = ?',
      companyId,
    )
  try {
    const before = standing()
    reconcileAll(companyId, true)
    if (!isDeepStrictEqual(standing(), before))
      broadcast(companyId, { type: 'RECORD_MUTATED', module: 'NOTIFICATIONS', companyId })
  } catch (error) {
    // The server may be ending, and its database be closed.
    console.warn('[Notifications] Not looked at once more:', (error as Error).message)
  }
}

/** Runs at the start of the server and from time to time. */
export function reconcileAllCompanies(): void {
  const companies = db.all<{ id: string }>(
    "SELECT id FROM companies WHERE COALESCE(status, '') IN ('', 'ACTIVE')",
  )
  for (const { id } of companies) reconcileAll(id, true)
}

onStartup('notifications', reconcileAllCompanies)
