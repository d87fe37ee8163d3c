import { db } from '../../db/connections.ts'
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

/** Brings the notifications of a company in line with its business; not again at once, unless that is forced. */
export function reconcileAll(companyId: string, force = false): void {
  const now = performance.now()
  const last = lastRuns.get(companyId)
  if (!force && last !== undefined && now - last < PAUSE_MS) return
  lastRuns.set(companyId, now)
  try {
    for (const reconcile of RECONCILERS) reconcile(companyId)
  } catch (error) {
    console.warn(`[Notifications] Reconciliation error for company ${companyId}:`, (error as Error).message)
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
