/** A list on screen: search, sorting, count and tools above its table. */
import { searchToolbar, sortToolbar } from '../../engines/index.ts'
import { act, type Html, html, render } from '../../kit/index.ts'
import { refreshActiveModule, triggerGlobalRefresh } from '../refresh.ts'
import { EXPORT_TOOL, PRINT_TOOL, REFRESH_TOOL, type ToolButton, toolButton } from '../tools.ts'
import { moduleConfigs } from './definition.ts'
import { exportModuleToExcel, mayHave, type Output, printModuleTable } from './output.ts'
import { isLoaded, readList, type ShownList } from './shown.ts'

/** Draws a list whose rows have been loaded. */
export function renderModuleShell(moduleKey: string, element: Element): void {
  const list = readList(moduleKey)
  if (!list) return
  const { config, search, sort } = list
  const tools = TOOLS.filter(({ output }) => !output || mayHave(moduleKey, output))
  render(
    element,
    html`<section class="card list">
      <div class="toolbar">
        ${searchToolbar(moduleKey, search, config.searchPlaceholder)}
        ${config.sortFields.length > 0 && sortToolbar(moduleKey, config.sortFields, sort.field, sort.dir)}
        <span class="badge" role="status" id="count-badge-${moduleKey}">${countText(list)}</span>
        <span class="toolbar-gap"></span>
        ${config.extraHeaderButtons?.()}
        ${tools.map((tool) => toolButton(tool, act('click', tool.run, moduleKey)))}
      </div>
      <div class="table-wrap" id="table-container-${moduleKey}"></div>
    </section>`,
  )
  drawTable(list)
}

/** Draws the rows and their count again. The toolbar stays, and with it whatever is being typed there. */
export async function updateModuleTable(moduleKey: string): Promise<void> {
  if (!moduleConfigs[moduleKey]) return
  if (!placeOf(moduleKey) || !isLoaded(moduleKey)) return refreshActiveModule()
  const list = readList(moduleKey) as ShownList
  const count = document.getElementById(`count-badge-${moduleKey}`)
  if (count) render(count, countText(list))
  drawTable(list)
}

const placeOf = (moduleKey: string): HTMLElement | null =>
  document.getElementById(`table-container-${moduleKey}`)

/** The table stays scrolled as it was, unless it now has other rows or another order. */
function drawTable({ config, rows, search, sort }: ShownList): void {
  const place = placeOf(config.name)
  if (!place) return
  const selection = JSON.stringify([search, sort])
  if (place.dataset.selection !== selection) place.scrollTop = 0
  place.dataset.selection = selection
  config.drawTable(place, rows, search)
}

function countText({ search, loaded, rows }: ShownList): Html {
  return search.text
    ? html`نتائج البحث: <b>${rows.length}</b> من أصل <b>${loaded.length}</b>`
    : html`إجمالي: <b>${loaded.length}</b>`
}

interface Tool extends ToolButton {
  run(moduleKey: string): unknown
  /** What the user must have the right to. */
  output?: Output
}

const TOOLS: readonly Tool[] = [
  { ...EXPORT_TOOL, run: exportModuleToExcel, output: 'export' },
  { ...PRINT_TOOL, run: printModuleTable, output: 'print' },
  { ...REFRESH_TOOL, run: triggerGlobalRefresh },
]
