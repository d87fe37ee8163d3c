/** The loaded audit entries, the filters, and the entries that match them. */
import { normalizeArabic } from '../../../../core/text.ts'
import type { AuditNotice } from '../../../../src/company/auditLog.ts'
import type { Figures } from '../../../../src/db/longList.ts'
import { signedInCompany } from '../../../engines/company.ts'
import { extendList, type LoadedRows, type ReportProgress } from '../../../frame/index.ts'
import type { Answer } from '../../../kit/index.ts'

export const PATH = 'audit-logs?limit=all'

/** The names are those of the form fields. An empty filter matches everything. */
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
  /** The latest entries, or all if `isWhole`. */
  logs: [] as readonly AuditNotice[],
  isWhole: true,
  /** The server's totals over all entries, once loaded. */
  figures: undefined as Figures | undefined,
  filteredLogs: [] as readonly AuditNotice[],
  ...NO_FILTERS,
}

export function storeLogs({ rows, isWhole }: LoadedRows): void {
  const logs = (rows as readonly AuditNotice[]).map(withDescription)
  Object.assign(auditLogsState, { logs, isWhole })
  filterLogs()
}

export function clearFilters(): void {
  Object.assign(auditLogsState, NO_FILTERS)
}

/** Loads the older entries too, because filters, export and printing cover all of them. */
export async function loadAllLogs(tell: ReportProgress): Promise<Answer<unknown>> {
  const answer = await extendList(PATH, Infinity, tell)
  if (answer.ok) storeLogs(answer.data)
  return answer
}

/** The server describes its rows, since it can name their records. Rows without a description get one here. */
function withDescription(row: AuditNotice): AuditNotice {
  if (row.summary_ar) return row
  const company_name = row.company_name || (signedInCompany().name ?? null)
  return { ...globalThis.QorveliumAuditLocalization?.localizeAuditEntry({ ...row, company_name }), ...row }
}

export const isFiltered = (): boolean =>
  Object.keys(NO_FILTERS).some((name) => auditLogsState[name as keyof AuditFilters].trim())

export function filterLogs(filters: Partial<AuditFilters> = {}): void {
  Object.assign(auditLogsState, filters)
  const { logs, searchQuery, selectedCompany, selectedModule, selectedAction } = auditLogsState
  const words = normalizeArabic(searchQuery)
  auditLogsState.filteredLogs = logs.filter(
    (row) =>
      (!selectedCompany || row.company_name === selectedCompany) &&
      (!selectedModule || row.module_label === selectedModule) &&
      (!selectedAction || row.action_label === selectedAction) &&
      (!words || textOf(row).includes(words)),
  )
}

/** The searchable text of each entry, cached because every typed letter searches all of them. */
const searchTexts = new WeakMap<AuditNotice, string>()

function textOf(row: AuditNotice): string {
  const known = searchTexts.get(row)
  if (known !== undefined) return known
  const text = normalizeArabic(SEARCHED_FIELDS.map((field) => row[field] ?? '').join('\n'))
  searchTexts.set(row, text)
  return text
}

const SEARCHED_FIELDS = [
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
] as const satisfies readonly (keyof AuditNotice)[]
