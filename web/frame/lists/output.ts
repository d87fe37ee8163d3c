/** Prints and exports lists, with the same rows in the same order as on screen. */
import { counted } from '../../../core/counting.ts'
import type { PermissionKey } from '../../../src/db/permissionCatalogue.ts'
import {
  type ColumnDescriptor,
  exportTable,
  getLocalToday,
  isSearching,
  printTable,
  redrawTable,
} from '../../engines/index.ts'
import { showToast } from '../../kit/index.ts'
import { shownYearSuffix } from '../../shell/fiscalYear.ts'
import { ensurePermission, hasPermission } from '../../shell/session.ts'
import { refreshActiveModule } from '../refresh.ts'
import { moduleConfigs } from './definition.ts'
import { lacksRows, loadOlderRows } from './extent.ts'
import { showProgressOf } from './progress.ts'
import { isLoaded, readList, type ShownList } from './shown.ts'

export type Output = 'export' | 'print'

const rightsFor = (moduleKey: string, output: Output): PermissionKey[] => {
  const right = moduleConfigs[moduleKey]?.outputRights?.[output]
  return right ? [right] : []
}

export const mayOutput = (moduleKey: string, output: Output): boolean =>
  hasPermission(...rightsFor(moduleKey, output))

export async function exportModuleToExcel(moduleKey: string): Promise<void> {
  const list = await listFor(moduleKey, 'export')
  if (!list) return
  const { filenamePrefix, exportColumns: columns } = list.config
  const filename = `${filenamePrefix}_${getLocalToday()}`
  await exportTable({ ...titlesOf(list, columns), filename, sheetName: 'البيانات', columns, data: list.rows })
}

export async function printModuleTable(moduleKey: string): Promise<void> {
  const list = await listFor(moduleKey, 'print')
  if (!list) return
  const { config, rows, loaded } = list
  const columns = config.printColumns
  printTable({
    ...titlesOf(list, columns),
    columns,
    data: rows,
    summaryCards: config.getSummaryCards?.(rows, loaded),
    orientation: config.printOrientation ?? (columns.length > 5 ? 'landscape' : 'portrait'),
  })
}

/**
 * Returns the list with all its rows, loading them if necessary, or undefined if the user lacks the right.
 */
async function listFor(moduleKey: string, output: Output): Promise<ShownList | undefined> {
  if (!moduleConfigs[moduleKey] || !ensurePermission(...rightsFor(moduleKey, output))) return undefined
  if (!isLoaded(moduleKey)) await refreshActiveModule()
  if (lacksRows(moduleKey, Infinity)) {
    const answer = await loadOlderRows(moduleKey, Infinity, showProgressOf(moduleKey))
    redrawTable(moduleKey)
    if (!answer.ok) {
      showToast(answer.message, 'error')
      return undefined
    }
  }
  const list = isLoaded(moduleKey) ? readList(moduleKey) : undefined
  if (list && list.rows.length > SLOW_ROW_COUNT) await announceWait(list.rows.length)
  return list
}

/** Preparing more rows than this blocks the page for seconds. */
const SLOW_ROW_COUNT = 10_000

async function announceWait(rows: number): Promise<void> {
  showToast(`جارٍ إعداد ${counted(rows, 'سجل')}. قد يستغرق ذلك لحظات...`)
  // Give the message time to appear.
  await new Promise((appeared) => setTimeout(appeared, 100))
}

/** A list names the fiscal year on screen if its totals belong to that year. */
function titlesOf(
  { config, search }: ShownList,
  columns: readonly ColumnDescriptor[],
): { title: string; subtitle: string } {
  const filtered = isSearching(search) ? ` (مصفى حسب: "${search.text}")` : ''
  const year = columns.some(({ total, isSameInAllYears }) => total && !isSameInAllYears)
    ? shownYearSuffix()
    : ''
  return { title: config.printTitle, subtitle: config.printSubtitle + filtered + year }
}
