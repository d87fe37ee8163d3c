/**
 * The screen of the manufacturing reports. It shows one report at a time, and the filters apply to all of
 * them.
 */
import { preloadWorkbookWriter } from '../../../engines/index.ts'
import {
  act,
  failureCard,
  type Html,
  html,
  icon,
  loadingCard,
  notice,
  render,
  selectOptions,
  statusCard,
  tieRequestsTo,
} from '../../../kit/index.ts'
import { addMembers } from '../../../shell/modules.ts'
import { daysOutsideYear, outsideYearNotice } from '../../fiscal/outsideYear.ts'
import { renderReportTable, renderSummaryKpis } from './drawing.ts'
import { drawLists, filterBar, placeProductPicker, readProductChoice, shownYear } from './filters.ts'
import { loadCatalog, loadLists, loadReport } from './loading.ts'
import { exportExcel, printReport } from './output.ts'
import { type Filters, type Report, resetState, state } from './state.ts'
import { type ReportKey, VIEWS } from './views/index.ts'
import { isolatePercentTerms } from './wording.ts'

/** Delay between the last key press in the search field and loading. */
const SEARCH_DELAY_MS = 250
let searchTimer: ReturnType<typeof setTimeout> | undefined

async function renderManufacturingReports(container: HTMLElement): Promise<void> {
  // On a refresh, keep the old figures until the new ones have arrived.
  if (state.container === container && place('mfg-report-content'))
    return loadReport(drawContent, { withLists: true, isRefresh: true })
  state.container = container
  render(container, page())
  drawBar()
  tieRequestsTo(container)
  await Promise.all([loadCatalog().then(drawSelector), loadLists()])
  if (container.isConnected) await reload()
}

const LOADING = loadingCard('جاري استخراج وتحليل بيانات التقرير الصناعي...')

const page = (): Html => html`<div class="screen mfg-page">
  <section class="card">
    <header class="card-header">
      <div class="mfg-heading">
        <h2 class="card-title">تقارير التصنيع وتكاليف الإنتاج والربحية (Manufacturing Intelligence)</h2>
        <p>15 تقريراً معتمداً مستخرجاً مباشرة من بيانات أوامر التشغيل، شجرة المواد (BOM)، تكلفة WAC الفعلية، ومطابقة الأستاذ العام</p>
      </div>
      <button type="button" class="btn" ${act('click', exportExcel)}>${icon('export')}تصدير إكسل</button>
      <button type="button" class="btn" ${act('click', printReport)}>${icon('print')}طباعة ومعاينة PDF</button>
    </header>
    <div class="mfg-filters" id="mfg-filter-bar"></div>
  </section>
  <div class="mfg-report" id="mfg-report-content">${LOADING}</div>
</div>`

const place = (id: string): Element | null | undefined => state.container?.querySelector(`#${id}`)

function redraw(id: string, content: Html): void {
  const element = place(id)
  if (element) render(element, content)
}

const numbered = (num: number, title: string): string =>
  title.startsWith(`${num}.`) ? title : `${num}. ${title}`

const reportOptions = (): Html =>
  selectOptions(
    state.catalog.map(({ num, key, title }) => ({ id: key, name: numbered(num, title) })),
    { stored: state.key },
  )

const drawSelector = (): void => redraw('mfg-report-selector', reportOptions())

type Changed = { currentTarget: HTMLElement }
const typedIn = ({ currentTarget }: Changed): string => (currentTarget as HTMLInputElement).value

const selectReport = (event: Changed) => onReportSelect(typedIn(event) as ReportKey)

const bar = (): Html => html`
  <div class="field mfg-selector"><label class="field-label" for="mfg-report-selector">اختر التقرير المطلوب:</label>
    <select class="input" id="mfg-report-selector" ${act('change', selectReport)}>${reportOptions()}</select></div>
  ${filterBar({ change: changeFilter, search, reset })}`

function drawBar(): void {
  const element = place('mfg-filter-bar')
  if (!element) return
  render(element, bar())
  placeProductPicker(element, onProductOrCategoryChange)
}

const changeFilter = (name: keyof Filters, event: Changed) => onFilterChange(name, typedIn(event))
const search = (event: Changed) => onSearchInput(typedIn(event))
const reset = () => resetFilters()

function reload({ withLists = false } = {}): Promise<void> {
  clearTimeout(searchTimer)
  return loadReport(drawContent, { withLists })
}

function onReportSelect(key: ReportKey): Promise<void> {
  state.key = key
  drawSelector()
  return reload()
}

function onFilterChange<Name extends keyof Filters>(name: Name, value: Filters[Name]): Promise<void> {
  state.filters[name] = value
  return reload({ withLists: name === 'warehouseId' })
}

function onProductOrCategoryChange(value: string): Promise<void> {
  Object.assign(state.filters, readProductChoice(value))
  drawLists()
  return reload()
}

function onSearchInput(text: string): void {
  state.filters.search = text
  clearTimeout(searchTimer)
  searchTimer = setTimeout(reload, SEARCH_DELAY_MS)
}

function clearSearch(): Promise<void> {
  state.filters.search = ''
  drawBar()
  return reload()
}

/** When the working year changes, `reload` is false, because the screen is redrawn anyway. */
async function resetFilters({ reload: withReport = true } = {}): Promise<void> {
  resetState()
  drawBar()
  if (withReport) await reload({ withLists: true })
}

function drawContent(): void {
  const content = place('mfg-report-content')
  if (!content) return
  const { isLoading, failure, report } = state
  if (isLoading) render(content, LOADING)
  else if (failure) render(content, failureCard(failure, act('click', retry), 'حدث خطأ أثناء تحميل التقرير'))
  else if (report) drawReport(content, report)
}

const retry = () => reload()

function drawReport(
  content: Element,
  { reportKey, summary, rows, calculationRule, rulesNotice }: Report,
): void {
  const view = VIEWS[reportKey]
  const rule = calculationRule || rulesNotice
  const hasDays = daysOutsideYear(shownYear(), state.filters) !== 'all'
  render(
    content,
    html`${outsideYearNotice(shownYear(), state.filters)}
      ${
        hasDays &&
        html`${rule && notice('info', 'info', html`<b>قاعدة الاحتساب المحاسبي:</b> ${isolatePercentTerms(rule)}`)}
          ${view && renderSummaryKpis(view, summary ?? {})}
          <section class="card">${rows?.length ? html`<div class="table-wrap table-container"></div>` : emptyCard()}</section>`
      }`,
  )
  preloadWorkbookWriter()
  const table = content.querySelector('.table-container')
  if (table && view && rows) renderReportTable(table, view, rows)
}

function emptyCard(): Html {
  const { search } = state.filters
  if (!search.trim())
    return statusCard({
      state: 'empty',
      title: 'لا توجد بيانات مسجلة في هذا التقرير',
      text: 'لم يتم العثور على أي حركات أو سجلات تطابق الفلاتر المحددة حالياً.',
    })
  return statusCard({
    state: 'empty',
    title: `لا توجد نتائج مطابقة للبحث عن "${search}"`,
    text: 'جرّب البحث باسم منتج آخر، أو كود المادة الخام، أو رقم أمر التشغيل.',
    actions: html`<button type="button" class="btn" ${act('click', clearSearch)}>${icon('close')}مسح كلمة البحث وعرض كل السجلات</button>`,
  })
}

const manufacturingReportsModule = {
  init: renderManufacturingReports,
  render: renderManufacturingReports,
  onReportSelect,
  onFilterChange,
  onProductOrCategoryChange,
  onSearchInput,
  clearSearch,
  resetFilters,
  reload: retry,
  exportExcel,
  printReport,
}

globalThis.manufacturingReportsModule = manufacturingReportsModule
export const members = addMembers({ renderManufacturingReports })
