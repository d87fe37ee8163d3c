/** Which part of the log is looked at. It stays while the administrator moves between screens. */
import { onSessionEnd } from '../frame/index.ts'
import { daysIn } from './ranges.ts'

const NO_FILTERS = { search: '', companyId: '', module: '', action: '', dateRange: '', outcome: '' }

export type AuditFilters = typeof NO_FILTERS

export const _saAuditState = {
  ...NO_FILTERS,
  page: 1,
  limit: 25,
  /** Those that the administrator reaches, asked for until there are some. */
  companies: [] as readonly { id: string; name: string }[],
  /** How many acts the whole log holds, whatever the filters. */
  totalLogs: 0,
}

onSessionEnd(() => Object.assign(_saAuditState, { companies: [], companyId: '', totalLogs: 0 }))

/** What is looked for has changed, so the list begins anew. */
export function setFilters(filters: Partial<AuditFilters> = NO_FILTERS): void {
  Object.assign(_saAuditState, filters, { page: 1 })
}

export const isFiltered = (): boolean =>
  (Object.keys(NO_FILTERS) as (keyof AuditFilters)[]).some((name) => _saAuditState[name])

export function auditQuery(): URLSearchParams {
  const { page, limit, search, companyId, module, action, outcome, dateRange } = _saAuditState
  const wanted = { page, limit, search, companyId, module, action, outcome, ...daysIn(dateRange) }
  return new URLSearchParams(
    Object.entries(wanted).flatMap(([name, value]) => (value ? [[name, String(value)]] : [])),
  )
}
