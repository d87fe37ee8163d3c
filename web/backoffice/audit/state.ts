/** The filters and the page of the audit log. They are kept while the administrator visits other screens. */
import { onSessionEnd } from '../frame/index.ts'
import { daysIn } from './ranges.ts'

const NO_FILTERS = { search: '', companyId: '', module: '', action: '', dateRange: '', outcome: '' }

export type AuditFilters = typeof NO_FILTERS

export const _saAuditState = {
  ...NO_FILTERS,
  page: 1,
  limit: 25,
  /**
   * The companies that the administrator may access. They are requested again as long as the list is empty.
   */
  companies: [] as readonly { id: string; name: string }[],
  /** The number of entries in the whole log, regardless of the filters. */
  totalLogs: 0,
}

onSessionEnd(() => Object.assign(_saAuditState, { companies: [], companyId: '', totalLogs: 0 }))

/** Also goes back to the first page, because the result is another one. */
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
