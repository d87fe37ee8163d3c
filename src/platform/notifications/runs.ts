/** Decides when the notifications of a company are updated. */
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

/**
 * The shortest time between two runs for a company, because pages ask for notifications more often than the
 * data changes.
 */
const MIN_INTERVAL_MS = 15_000

/** When the last run of each company began, by the monotonic clock. */
const lastRuns = new Map<string, number>()

/** The companies for which a postponed run is scheduled. */
const postponed = new Set<string>()

/**
 * Updates the notifications of a company. If the last run was only seconds ago, the update is postponed,
 * unless it is forced.
 */
export function reconcileAll(companyId: string, force = false): void {
  const now = performance.now()
  const left = (lastRuns.get(companyId) ?? -MIN_INTERVAL_MS) + MIN_INTERVAL_MS - now
  if (!force && left > 0) {
    if (!postponed.has(companyId)) setTimeout(runPostponed, left, companyId).unref()
    postponed.add(companyId)
    return
  }
  lastRuns.set(companyId, now)
  try {
    for (const reconcile of RECONCILERS) reconcile(companyId)
  } catch (error) {
    console.warn(`[Notifications] Reconciliation error for company ${companyId}:`, (error as Error).message)
  }
}

/** The pages that asked have their answer already, so they are notified if this run changes something. */
function runPostponed(companyId: string): void {
  postponed.delete(companyId)
  const countWrites = () => db.get<{ changes: number }>('SELECT total_changes() AS changes')?.changes
  try {
    const before = countWrites()
    reconcileAll(companyId, true)
    if (countWrites() !== before)
      broadcast(companyId, { type: 'RECORD_MUTATED', module: 'NOTIFICATIONS', companyId })
  } catch (error) {
    // The server may be shutting down, with its database closed.
    console.warn('[Notifications] Postponed update failed:', (error as Error).message)
  }
}

export function reconcileAllCompanies(): void {
  const companies = db.all<{ id: string }>(
    "SELECT id FROM companies WHERE COALESCE(status, '') IN ('', 'ACTIVE')",
  )
  for (const { id } of companies) reconcileAll(id, true)
}

onStartup('notifications', reconcileAllCompanies)
