/** A list on screen: search, sorting, count and tools above its table. */
import { sum } from '../../../core/aggregates.ts'
import { groupDigits } from '../../../core/numbers.ts'
import { getDecimalPlaces, isSearching, searchToolbar, sortToolbar } from '../../engines/index.ts'
import {
  act,
  failureCard,
  type Html,
  html,
  latest,
  loadingCard,
  render,
  tieRequestsTo,
} from '../../kit/index.ts'
import { session } from '../../shell/session.ts'
import { refreshActiveModule, triggerGlobalRefresh } from '../refresh.ts'
import { EXPORT_TOOL, PRINT_TOOL, REFRESH_TOOL, type ToolButton, toolButton } from '../tools.ts'
import { moduleConfigs } from './definition.ts'
import {
  countOf,
  figuresOf,
  isWhole,
  lacksRows,
  loadFigures,
  loadOlderRows,
  neededRowCount,
} from './extent.ts'
import { loadOlderOnScroll } from './older.ts'
import { exportModuleToExcel, mayOutput, type Output, printModuleTable } from './output.ts'
import { countBadgeOf, showProgressOf } from './progress.ts'
import { keepScrollPosition } from './scrollPositions.ts'
import { fillSearchCache, isLoaded, readList, type ShownList } from './shown.ts'

/** Draws a list whose rows have been loaded. */
export function renderModuleShell(moduleKey: string, element: Element): void {
  const list = readList(moduleKey)
  if (!list) return
  const { config, search, sort } = list
  const tools = TOOLS.filter(({ output }) => !output || mayOutput(moduleKey, output))
  render(
    element,
    html`<section class="card list">
      <div class="toolbar">
        ${searchToolbar(moduleKey, search, config.searchPlaceholder)}
        ${config.sortFields.length > 0 && sortToolbar(moduleKey, config.sortFields, sort.field, sort.dir)}
        <span class="badge" role="status" id="count-badge-${moduleKey}"></span>
        <span class="toolbar-gap"></span>
        ${config.extraHeaderButtons?.()}
        <div class="toolbar-box">${tools.map((tool) => toolButton(tool, act('click', tool.run, moduleKey)))}</div>
      </div>
      <div class="table-wrap" id="table-container-${moduleKey}"></div>
    </section>`,
  )
  element
    .querySelector(`#search-input-${moduleKey}`)
    ?.addEventListener('focus', () => void fillSearchCache(moduleKey))
  drawRows(list)
  keepScrollPosition(moduleKey, placeOf(moduleKey) as HTMLElement)
  if (lacksRows(moduleKey)) void updateModuleTable(moduleKey)
}

/** Redraws the rows and their count, but not the toolbar, where the user may be typing. */
export async function updateModuleTable(moduleKey: string): Promise<void> {
  if (!moduleConfigs[moduleKey]) return
  const place = placeOf(moduleKey)
  if (!place || !isLoaded(moduleKey)) return refreshActiveModule()
  if (lacksRows(moduleKey) && !(await loadNeededRows(moduleKey, place))) return
  drawRows(readList(moduleKey) as ShownList)
}

/**
 * Loads the older rows that a search or another sort order needs. Returns false if a later call has
 * superseded this one.
 */
async function loadNeededRows(moduleKey: string, place: HTMLElement): Promise<boolean> {
  const isLatest = latest(countBadgeOf(moduleKey) ?? place)
  const { search, rows, ...list } = readList(moduleKey) as ShownList
  if (isSearching(search) && rows.length > 0) drawTable({ ...list, search, rows })
  else if (isSearching(search)) render(place, loadingCard('جارٍ البحث في كل السجلات...'))
  tieRequestsTo(place)
  const answer = await loadOlderRows(moduleKey, neededRowCount(moduleKey), showProgressOf(moduleKey))
  if (!isLatest() || !place.isConnected || !isLoaded(moduleKey)) return false
  if (!answer.ok) render(place, failureCard(answer, act('click', updateModuleTable, moduleKey)))
  return answer.ok
}

function drawRows(list: ShownList): void {
  const { name } = list.config
  const badge = countBadgeOf(name)
  if (badge) render(badge, countText(list))
  drawTable(list)
  const place = placeOf(name)
  if (!place || isWhole(name)) return
  loadOlderOnScroll(
    place,
    () => loadOlderRows(name, list.loaded.length + 1),
    () => isLoaded(name) && drawRows(readList(name) as ShownList),
  )
}

/** Loads and shows the total number of rows if only the latest are loaded. */
export async function showCount(moduleKey: string): Promise<void> {
  if (isWhole(moduleKey) || !(await loadFigures(moduleKey)) || lacksRows(moduleKey)) return
  const badge = countBadgeOf(moduleKey)
  if (badge && isLoaded(moduleKey)) render(badge, countText(readList(moduleKey) as ShownList))
}

const placeOf = (moduleKey: string): HTMLElement | null =>
  document.getElementById(`table-container-${moduleKey}`)

/** Keeps the scroll position unless search, order or year have changed. */
function drawTable({ config, rows, search, sort }: ShownList): void {
  const place = placeOf(config.name)
  if (!place) return
  const selection = JSON.stringify([search, sort, session.currentEffectiveFiscalYear?.id])
  if (place.dataset.selection !== selection) place.scrollTop = 0
  place.dataset.selection = selection
  config.drawTable(place, rows, search)
}

function countText(list: ShownList): Html {
  const { config, search, loaded, rows } = list
  return html`${
    isSearching(search)
      ? html`نتائج البحث: <b>${rows.length}</b> من أصل <b>${loaded.length}</b>`
      : html`إجمالي: <b>${countOf(config.name) ?? '...'}</b>`
  }${sumsOf(list).map(([label, amount]) => html` | <span class="nowrap">${label}: <b>${amount === undefined ? '...' : groupDigits(amount, getDecimalPlaces())}</b></span>`)}`
}

/** The sums of the rows on screen, or those from the server if only the latest rows are loaded. */
const sumsOf = ({ config, search, rows }: ShownList): [label: string, amount: number | undefined][] =>
  Object.entries(config.sums ?? {}).map(([name, { label, of }]) => [
    label,
    isSearching(search) || isWhole(config.name)
      ? sum(rows, of, getDecimalPlaces())
      : figuresOf(config.name)[name],
  ])

interface Tool extends ToolButton {
  run(moduleKey: string): unknown
  /** The kind of output that the user needs a right for. */
  output?: Output
}

const TOOLS: readonly Tool[] = [
  { ...EXPORT_TOOL, run: exportModuleToExcel, output: 'export' },
  { ...PRINT_TOOL, run: printModuleTable, output: 'print' },
  { ...REFRESH_TOOL, run: triggerGlobalRefresh },
]
