/** The trial balance as a tree of accounts, with an audit of the ledger. */
import type { FiscalYear } from '../../../../src/ledger/fiscal/context.ts'
import type {
  TrialBalanceFilters,
  TrialBalanceRow,
  TrialBalanceStatement,
} from '../../../../src/reports/types.ts'
import { preloadWorkbookWriter } from '../../../engines/index.ts'
import {
  badge,
  EXPORT_TOOL,
  PRINT_TOOL,
  periodFields,
  queryOf,
  readPeriod,
  toolButton,
  workspaceHead,
} from '../../../frame/index.ts'
import {
  act,
  bidi,
  type Choice,
  callApi,
  callOnClick,
  failureCard,
  type Html,
  html,
  icon,
  latest,
  notice,
  render,
  renderTable,
  selectOptions,
  statusCard,
} from '../../../kit/index.ts'
import { addMembers, erpModules } from '../../../shell/modules.ts'
import { rangeText } from '../../fiscal/display.ts'
import { auditPanel, balanceBanner } from './audit.ts'
import { exportTrialBalanceReport, printTrialBalanceReport } from './output.ts'
import {
  ACCOUNT_TYPES,
  amountCells,
  DRAFTS,
  englishName,
  GROUPS,
  LEVELS,
  openingWarning,
  REPORT_TYPES,
  totalCells,
  totalLabel,
} from './report.ts'

/** The values of the form: the requested filters, or those that the server has applied. */
type Shown = Partial<Record<keyof TrialBalanceFilters, string | boolean | null>>

const RESET_TOOL = { text: 'إعادة الضبط', tooltip: 'إعادة ضبط الفلاتر', icon: 'unfilter' } as const

let years: readonly FiscalYear[] = []
let isAuditShown = true

/** Without a year, the report covers the effective one. The filters are kept while other screens are open. */
async function renderTrialBalanceReport(view: HTMLElement): Promise<void> {
  const isLatest = latest(view)
  erpModules._trialBalanceReport ??= { asked: {} }
  const state = erpModules._trialBalanceReport
  const [answer] = await Promise.all([
    callApi<TrialBalanceStatement>('GET', `tenant/reports/trial-balance-statement${queryOf(state.asked)}`),
    loadYears(),
  ])
  if (!isLatest() || !view.isConnected) return
  if (answer.ok) {
    state.report = answer.data
    preloadWorkbookWriter()
  }
  draw(view, answer.ok ? answer.data.filters : state.asked, state.report)
  const place = view.querySelector('.table-wrap') as Element
  if (answer.ok && answer.data.rows.length > 0) drawTable(place, answer.data)
  else if (answer.ok) render(place, nothing())
  else render(place, failureCard(answer, act('click', reloadReport), 'تعذر تحميل تقرير ميزان المراجعة'))
}

async function loadYears(): Promise<void> {
  const answer = await callApi<FiscalYear[]>('GET', 'tenant/fiscal-years')
  if (answer.ok) years = answer.data
}

/** After a failed request, the check, prints and exports still show the last report. */
function draw(view: HTMLElement, filters: Shown, report: TrialBalanceStatement | undefined): void {
  const warning = report && openingWarning(report)
  render(
    view,
    html`<div class="screen">
      ${workspaceHead(
        'ميزان المراجعة المالي والتشغيلي (Trial Balance)',
        html`<p class="workspace-place">كشف شامل ومباشر لجميع الأرصدة الافتتاحية، حركات الفترة، والأرصدة الختامية مستخرجة لحظياً من القيود اليومية المرحلة.</p>`,
        html`<div class="toolbar" id="trial-tools">${tools()}</div>`,
      )}
      <div class="tab-area"><div class="tab-view">
        ${warning && notice('warning', 'warning', bidi(warning))}
        ${report && balanceBanner(report)}
        ${report && html`<section class="trial-audit" id="trial-audit" ${!isAuditShown && html`hidden`}>${auditPanel(report)}</section>`}
        <div id="trial-drafts" ${!(filters.includeDrafts || report?.filters.includeDrafts) && html`hidden`}>${notice('danger', 'warning', DRAFTS)}</div>
        <section class="card list">
          <form class="trial-filters" role="search" id="trial-filters" ${act('submit', applyFilters)}>${filterBar(filters)}</form>
          <div class="table-wrap"></div>
        </section>
      </div></div>
    </div>`,
  )
}

const tools = (): Html => html`
  <button type="button" class="btn btn-quiet" ${act('click', toggleAudit)}>${icon('shield')}${
    isAuditShown ? 'إخفاء' : 'عرض'
  } لوحة الفحص والمطابقة</button>
  ${toolButton(EXPORT_TOOL, act('click', exportTrialBalanceReport))}
  ${toolButton(PRINT_TOOL, act('click', printTrialBalanceReport))}
  <button type="button" class="btn btn-primary" ${act('click', reloadReport)}>${icon('refresh')}تحديث الميزان</button>`

function filterBar(filters: Shown): Html {
  const select = (name: keyof Shown, label: string, choices: readonly Choice[]) =>
    html`<select class="input" name="${name}" aria-label="${label}" title="${label}">${selectOptions(
      choices,
      {
        stored: String(filters[name] || choices[0]?.id),
      },
    )}</select>`
  const tick = (name: keyof Shown, text: string, attribute?: Html) =>
    html`<label class="check"><input type="checkbox" name="${name}" value="true" ${filters[name] && html`checked`} ${attribute}> ${text}</label>`
  const period = { dateFrom: String(filters.dateFrom ?? ''), dateTo: String(filters.dateTo ?? '') }
  return html`<div class="toolbar">
      ${select('reportType', 'نوع الميزان', REPORT_TYPES)}
      <select class="input" name="fiscalYearId" aria-label="السنة المالية" title="السنة المالية" ${act('change', chooseYear)}>${selectOptions(
        years.map((year) => ({ id: year.id, name: `${year.name} (${rangeText(year)})` })),
        {
          stored: String(filters.fiscalYearId ?? ''),
          storedName: String(filters.fiscalYearName ?? ''),
          none: '-- السنة النشطة الحالية --',
        },
      )}</select>
      ${periodFields('trial', period, ['من تاريخ:', 'إلى تاريخ:'])}
      <button class="btn">${icon('search')}تطبيق الفلترة</button>
      ${toolButton(RESET_TOOL, act('click', resetFilters))}
    </div>
    <div class="toolbar">
      ${select('level', 'مستوى العرض الشجري', LEVELS)}
      ${select('accountType', 'نوع الحساب', ACCOUNT_TYPES)}
      ${tick('showZeroAccounts', 'عرض الحسابات الصفرية غير المتحركة')}
      ${tick('includeDrafts', 'تضمين القيود غير المرحلة / المسودات (معاينة تجريبية فقط)', act('change', warnOfDrafts))}
    </div>`
}

const viewContaining = (element: HTMLElement) => element.closest('.view') as HTMLElement

type Event = { currentTarget: HTMLElement }

function requestReport(element: HTMLElement, asked: Record<string, string>): Promise<void> {
  erpModules._trialBalanceReport = { ...erpModules._trialBalanceReport, asked }
  return renderTrialBalanceReport(viewContaining(element))
}

function applyFilters({ currentTarget: form }: Event): unknown {
  const period = readPeriod(form, 'trial')
  if (!period) return undefined
  const chosen = Object.fromEntries(new FormData(form as HTMLFormElement)) as Record<string, string>
  return requestReport(form, { ...chosen, ...period })
}

const resetFilters = ({ currentTarget: button }: Event) => requestReport(button, {})

/** Requests the report with the current values of the form. */
const reloadReport = () => (document.getElementById('trial-filters') as HTMLFormElement).requestSubmit()

/** Fills in the dates of the year. Without a year, the server uses the current one. */
function chooseYear({ currentTarget }: Event): void {
  const select = currentTarget as HTMLSelectElement
  const year = years.find(({ id }) => id === select.value)
  const fill = (name: string, day = '') => {
    const field = document.getElementById(`trial-${name}`) as HTMLInputElement
    field.value = day
  }
  fill('dateFrom', year?.start_date)
  fill('dateTo', year?.end_date)
}

/** The figures on screen may still contain drafts after the box has been unchecked. */
function warnOfDrafts({ currentTarget: box }: Event): void {
  const hasDrafts = erpModules._trialBalanceReport?.report?.filters.includeDrafts
  const warning = document.getElementById('trial-drafts') as HTMLElement
  warning.hidden = !((box as HTMLInputElement).checked || hasDrafts)
}

function toggleAudit(): void {
  isAuditShown = !isAuditShown
  const panel = document.getElementById('trial-audit')
  if (panel) panel.hidden = !isAuditShown
  render(document.getElementById('trial-tools') as Element, tools())
}

function drawTable(place: Element, report: TrialBalanceStatement): void {
  const drawRow = (row: TrialBalanceRow) => accountRow(row, report)
  renderTable(place, {
    rows: report.rows,
    drawRow,
    drawTable: (first) => html`<table class="table">
      <thead>
        <tr><th rowspan="2">كود الحساب</th><th rowspan="2">اسم الحساب المالي</th>
          ${GROUPS.map((group) => html`<th class="span-head" colspan="2">${group}</th>`)}<th rowspan="2">كشف الحساب</th></tr>
        <tr>${GROUPS.map(() => html`<th class="num">مدين</th><th class="num">دائن</th>`)}</tr>
      </thead>
      <tbody>${first.map(drawRow)}</tbody>
      <tfoot><tr class="total"><td colspan="2" title="محسوب من الحركات الفعلية بدون تكرار للمجموعات">${totalLabel(report)}</td>${totalCells(report)}<td></td></tr></tfoot>
    </table>`,
  })
}

const nothing = (): Html =>
  statusCard({
    state: 'empty',
    title: 'لا توجد حسابات أو حركات تطابق الفلترة المحددة',
    text: 'يرجى تجربة توسيع نطاق التاريخ، أو تفعيل خيار "عرض الحسابات الصفرية"، أو تغيير مستوى العرض.',
    actions: html`<button type="button" class="btn" ${act('click', resetFilters)}>إعادة ضبط الفلاتر</button>`,
  })

/** Passes the report's dates to the ledger, so that it lists the entries behind the row. */
function accountRow(row: TrialBalanceRow, report: TrialBalanceStatement): Html {
  const { id, code, name_ar, depth, is_leaf } = row
  const { fiscalYearId, dateFrom, dateTo } = report.filters
  const asked = { fiscalYearId: fiscalYearId ?? 'ALL', dateFrom, dateTo, returnContext: null }
  return html`<tr class="tree-row ${!is_leaf && 'group'} ${depth === 1 && 'strong'}">
    <td class="code">${code}</td>
    <td><div class="tree-cell" style="--depth: ${Math.min(depth - 1, 5)}"><span>${name_ar}${englishName(row)}</span> ${!is_leaf && badge('مجموعة', 'quiet')}</div></td>
    ${amountCells(row, report)}
    <td class="table-actions"><button type="button" class="btn btn-sm btn-quiet" title="عرض كشف حركة الحساب في دفتر الأستاذ العام"
      ${callOnClick('openAccountLedger', id, asked)}>كشف</button></td>
  </tr>`
}

export const members = addMembers({ renderTrialBalanceReport })
