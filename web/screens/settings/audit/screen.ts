/** The audit log: lists the latest actions first, with filters, export and printing. */
import type { AuditNotice } from '../../../../src/company/auditLog.ts'
import type { Figures } from '../../../../src/db/longList.ts'
import { drawWithOlderRows, loadList, loadTotals, PRINT_TOOL, toolButton } from '../../../frame/index.ts'
import {
  type ActEvent,
  act,
  failureCard,
  type Html,
  html,
  icon,
  latest,
  loadingCard,
  readFields,
  render,
  renderTable,
  selectOptions,
  statusCard,
} from '../../../kit/index.ts'
import { addMembers } from '../../../shell/modules.ts'
import { handleHashChange } from '../../../shell/router.ts'
import { ALL_COLUMNS, cellOf, columnWidths } from './columns.ts'
import { showCount, showProgress } from './count.ts'
import { showAuditDetailsModal } from './details.ts'
import { exportAuditLogsToCsv, printAuditLogsTable } from './output.ts'
import {
  type AuditFilters,
  auditLogsState,
  clearFilters,
  filterLogs,
  isFiltered,
  loadAllLogs,
  PATH,
  storeLogs,
} from './state.ts'

const byId = (id: string): HTMLElement | null => document.getElementById(id)

async function renderAuditLogsView(view: HTMLElement): Promise<void> {
  const isLatest = latest(view)
  // A refresh keeps the filters and the loaded rows.
  const isRefresh = view.querySelector('#audit-table') !== null
  if (!isRefresh) {
    clearFilters()
    render(view, loadingCard('جاري تحميل سجل التدقيق والرقابة...'))
  }
  const answer = await loadList(PATH, isRefresh ? rowsToLoad() : 1)
  if (!isLatest()) return
  if (!answer.ok) {
    const failure = failureCard(answer, act('click', handleHashChange), 'تعذر تحميل سجل التدقيق والرقابة')
    return render(view, html`<div class="screen"><section class="card">${failure}</section></div>`)
  }
  storeLogs(answer.data)
  if (!isRefresh) render(view, screen())
  // With a filter set before the first rows arrived, the older ones are still loading.
  if (isFiltered() && !auditLogsState.isWhole) drawMatches()
  else drawLogs()
  const figures = await loadTotals<Figures>(PATH)
  if (!figures.ok || !isLatest()) return
  auditLogsState.figures = figures.data
  showCount()
  drawChoices()
}

/** Filters apply to all entries, and a user who has scrolled down keeps the rows that were loaded. */
const rowsToLoad = (): number => (isFiltered() ? Infinity : auditLogsState.logs.length)

/**
 * The select elements of the filters. One with fewer choices than `least` is hidden, such as the companies if there is
 * only one.
 */
const CHOICES = [
  { name: 'selectedCompany', label: 'company_name', all: 'جميع الشركات', least: 2 },
  { name: 'selectedModule', label: 'module_label', all: 'جميع وحدات النظام', least: 0 },
  { name: 'selectedAction', label: 'action_label', all: 'جميع العمليات', least: 0 },
] as const

const screen = (): Html => html`<div class="screen"><section class="card list">
  <header class="card-header">
    <div class="card-title"><h2>سجل التدقيق والامتثال والرقابة</h2>
      <p class="cell-note">سجل تاريخي دقيق للقراءة فقط، يتم تدوينه وتوثيقه آلياً ومحمي من التعديل لجميع أنشطة المنظومة</p></div>
    <span class="badge" role="status" id="audit-count"></span>
    ${toolButton({ text: 'تصدير Excel', tooltip: 'تصدير السجل إلى ملف جدول بيانات', icon: 'export' }, act('click', exportAuditLogsToCsv))}
    ${toolButton({ ...PRINT_TOOL, tooltip: 'طباعة السجل الرسمي' }, act('click', printAuditLogsTable))}
  </header>
  <form class="toolbar" role="search" id="audit-filters" ${act('input', applyAuditFilters)} ${act('submit', applyAuditFilters)}>
    <input type="search" class="input" name="searchQuery" autocomplete="off" aria-label="بحث" placeholder="بحث في سجل التدقيق (المستخدم، الإجراء، الكيان)...">
    ${CHOICES.map(({ name, all }) => html`<select class="input" name="${name}" aria-label="${all}"></select>`)}
    <button type="button" class="btn btn-quiet" ${act('click', resetAuditFilters)}>${icon('unfilter')}إعادة ضبط</button>
  </form>
  <div class="table-wrap" id="audit-table"></div>
</section></div>`

/** The server's totals name the values of all entries, including those not loaded yet. */
function drawChoices(): void {
  const { logs, figures = {} } = auditLogsState
  for (const { name, label, all, least } of CHOICES) {
    const counted = Object.keys(figures).filter((figure) => figure.startsWith(`${label}:`))
    const words = new Set([
      ...counted.map((figure) => figure.slice(label.length + 1)),
      ...logs.map((row) => row[label]),
    ])
    words.delete('')
    const select = byId('audit-filters')?.querySelector<HTMLSelectElement>(`[name=${name}]`)
    // Redrawing would close a list that the user has just opened.
    if (!select || select.options.length === words.size + 1) continue
    const choices = [...words].map((word) => ({ id: word, name: word }))
    render(select, selectOptions(choices, { stored: select.value, none: all }))
    select.hidden = choices.length < least
  }
}

function applyAuditFilters({ currentTarget }: ActEvent<'input' | 'submit'>): Promise<void> {
  return filterBy(currentTarget as HTMLFormElement)
}

function resetAuditFilters({ currentTarget }: ActEvent<'click'>): Promise<void> {
  const form = currentTarget.closest('form') as HTMLFormElement
  form.reset()
  return filterBy(form)
}

/** Filters apply to all entries, so the older ones are loaded before the result is final. */
async function filterBy(form: HTMLFormElement): Promise<void> {
  const isLatest = latest(form)
  filterLogs(readFields<AuditFilters>(form))
  if (isFiltered()) {
    if (!auditLogsState.isWhole) drawMatches()
    const answer = await loadAllLogs(showProgress)
    const rows = byId('audit-table')
    if (!isLatest() || !rows) return
    const retry = () => filterBy(form)
    if (!answer.ok) return render(rows, failureCard(answer, act('click', retry)))
  }
  drawLogs()
}

/**
 * Shows the matches among the loaded rows while the rest is loading. "Nothing found" is shown only once all are loaded.
 */
function drawMatches(): void {
  const rows = byId('audit-table')
  if (auditLogsState.filteredLogs.length > 0) drawLogs()
  else if (rows) render(rows, loadingCard('جارٍ البحث في كل السجلات...'))
}

/** Draws the matching rows. Without filters, scrolling down loads older ones. */
function drawLogs(): void {
  const rows = byId('audit-table')
  if (!rows) return
  const { filteredLogs, isWhole } = auditLogsState
  drawWithOlderRows<AuditNotice>(
    rows,
    PATH,
    { rows: filteredLogs, isWhole: isWhole || isFiltered() },
    (loaded) => {
      if (loaded !== filteredLogs) storeLogs({ rows: loaded, isWhole: false })
      renderTable(rows, { rows: auditLogsState.filteredLogs, drawTable, drawRow })
    },
  )
  showCount()
  drawChoices()
}

const drawTable = (rows: readonly AuditNotice[]): Html => html`<table class="table audit-table">
  <colgroup>${columnWidths}<col></colgroup>
  <thead><tr>${ALL_COLUMNS.map(({ header }) => html`<th>${header}</th>`)}<th class="table-actions"><span class="unseen">عرض التفاصيل</span></th></tr></thead>
  <tbody id="audit-rows">${rows.length > 0 ? rows.map(drawRow) : NOTHING_FOUND}</tbody>
</table>`

const drawRow = (row: AuditNotice): Html => html`<tr>
  ${ALL_COLUMNS.map((column) => html`<td>${cellOf(column, row)}</td>`)}
  <td class="table-actions"><button type="button" class="btn btn-sm btn-quiet" title="عرض تفاصيل العملية" aria-label="عرض التفاصيل"
    ${act('click', showAuditDetailsModal, row.id)}>${icon('view')}</button></td></tr>`

const NOTHING_FOUND = html`<tr><td class="table-empty" colspan="${ALL_COLUMNS.length + 1}">${statusCard({
  state: 'empty',
  title: 'لا توجد سجلات تدقيق مطابقة للمحددات',
  text: 'جرّب تغيير كلمات البحث أو إعادة ضبط الفلاتر',
})}</td></tr>`

export const members = addMembers({
  renderAuditLogsView,
  showAuditDetailsModal,
  exportAuditLogsToCsv,
  printAuditLogsTable,
})
