/** The acts that have been loaded, and those of them that the filters leave. */
import { normalizeArabic } from '../../../../core/text.ts'
import type { AuditLogEntry } from '../../../../src/company/auditLog.ts'
import { signedInCompany } from '../../../engines/company.ts'

/** Each filter by the name of its field; an empty one lets everything pass. */
export interface AuditFilters {
  searchQuery: string
  selectedCompany: string
  selectedModule: string
  selectedAction: string
}

const NO_FILTERS: AuditFilters = {
  searchQuery: '',
  selectedCompany: '',
  selectedModule: '',
  selectedAction: '',
}

export const auditLogsState = {
  logs: [] as readonly AuditLogEntry[],
  filteredLogs: [] as readonly AuditLogEntry[],
  ...NO_FILTERS,
}

export function keepLogs(rows: readonly AuditLogEntry[]): void {
  const logs = rows.map(inWords)
  Object.assign(auditLogsState, { logs, filteredLogs: logs }, NO_FILTERS)
}

/** The server puts its rows into words, since it can name their records. One that comes without them speaks for itself. */
function inWords(row: AuditLogEntry): AuditLogEntry {
  if (row.summary_ar) return row
  const company_name = row.company_name || (signedInCompany().name ?? null)
  return { ...globalThis.QorveliumAuditLocalization?.localizeAuditEntry({ ...row, company_name }), ...row }
}

export function filterLogs(filters: AuditFilters): void {
  const { searchQuery, selectedCompany, selectedModule, selectedAction } = filters
  const words = normalizeArabic(searchQuery)
  const filteredLogs = auditLogsState.logs.filter(
    (row) =>
      (!selectedCompany || row.company_name === selectedCompany) &&
      (!selectedModule || row.module_label === selectedModule) &&
      (!selectedAction || row.action_label === selectedAction) &&
      SEARCHED.some((field) => normalizeArabic(row[field]).includes(words)),
  )
  Object.assign(auditLogsState, filters, { filteredLogs })
}

const SEARCHED = [
  'user_name',
  'user_role_label',
  'company_name',
  'action_label',
  'action',
  'module_label',
  'module',
  'entity_label',
  'entity_type',
  'resolved_entity_name',
  'business_code',
  'summary_ar',
] as const satisfies readonly (keyof AuditLogEntry)[]
