/**
 * The trial balance of a fiscal year or a range of dates. Shows opening, period and ending amounts, or only
 * the ending ones.
 */
import type { TrialBalanceResult, TrialBalanceRow } from '../../../../src/ledger/journal/trialBalance.ts'
import {
  type ColumnDescriptor,
  exportTable,
  getLocalToday,
  moneyText,
  printTable,
} from '../../../engines/index.ts'
import {
  amountCell,
  badge,
  EXPORT_TOOL,
  PRINT_TOOL,
  periodFields,
  queryOf,
  REFRESH_TOOL,
  readPeriod,
  toolButton,
  triggerGlobalRefresh,
} from '../../../frame/index.ts'
import {
  act,
  callApi,
  callMember,
  callOnClick,
  failureCard,
  type Html,
  html,
  icon,
  latest,
  render,
  renderTable,
  showToast,
} from '../../../kit/index.ts'
import { addMembers, erpModules } from '../../../shell/modules.ts'
import { session } from '../../../shell/session.ts'
import { daysOutsideYear, hasDaysToPrint, outsideYearNotice } from '../../fiscal/outsideYear.ts'
import { dateRange } from './dateRange.ts'

type ViewMode = '6col' | '2col'

interface TrialBalanceState {
  dateFrom: string
  dateTo: string
  fiscalYearId: string
  viewMode: ViewMode
}

declare module '../../../kit/act.ts' {
  interface ErpModules {
    /** The filters and layout. Cleared when the fiscal year changes. */
    _tbState?: TrialBalanceState | null
    _trialBalanceData?: TrialBalanceResult | null
  }
}

/** A column of amounts, with the names of its value and its total in the server's answer. */
interface AmountColumn {
  key:
    | 'opening_debit'
    | 'opening_credit'
    | 'period_debit'
    | 'period_credit'
    | 'ending_debit'
    | 'ending_credit'
    | 'debit'
    | 'credit'
  total: keyof TrialBalanceResult
  /** Heading in prints and workbooks. */
  label: string
  look?: string
}

const DETAILED: readonly AmountColumn[] = [
  { key: 'opening_debit', total: 'totalOpeningDebit', label: 'افتتاحي مدين' },
  { key: 'opening_credit', total: 'totalOpeningCredit', label: 'افتتاحي دائن' },
  { key: 'period_debit', total: 'totalPeriodDebit', label: 'حركة مدين', look: 'text-success' },
  { key: 'period_credit', total: 'totalPeriodCredit', label: 'حركة دائن', look: 'text-danger' },
  { key: 'ending_debit', total: 'totalEndingDebit', label: 'ختامي مدين' },
  { key: 'ending_credit', total: 'totalEndingCredit', label: 'ختامي دائن' },
]
const ENDING: readonly AmountColumn[] = [
  { key: 'debit', total: 'totalDebit', label: 'مدين' },
  { key: 'credit', total: 'totalCredit', label: 'دائن' },
]

const VIEWS: Readonly<Record<ViewMode, { title: string; columns: readonly AmountColumn[] }>> = {
  '6col': { title: '6 أعمدة (تفصيلي)', columns: DETAILED },
  '2col': { title: 'عمودين (ختامي)', columns: ENDING },
}

const TITLE = 'ميزان المراجعة المحاسبي (Trial Balance)'

export async function renderTrialBalanceTab(view: HTMLElement): Promise<void> {
  const isLatest = latest(view)
  const { dateFrom, dateTo, fiscalYearId } = currentState()
  const query = queryOf({ fiscalYearId, dateFrom, dateTo })
  const answer = await callApi<TrialBalanceResult>('GET', `tenant/trial-balance${query}`)
  if (!isLatest() || !view.isConnected) return
  if (!answer.ok) {
    erpModules._trialBalanceData = null
    return render(
      view,
      failureCard(answer, callOnClick('switchAccTab', 'trial'), 'خطأ في تحميل ميزان المراجعة:'),
    )
  }
  erpModules._trialBalanceData = answer.data
  draw(view, answer.data)
}

/** The filters and layout. Without dates, the whole active year. */
function currentState(): TrialBalanceState {
  const year = session.currentActiveFiscalYear ?? erpModules._selectedFiscalYear
  const wholeYear = {
    dateFrom: year?.start_date ?? '',
    dateTo: year?.end_date ?? '',
    fiscalYearId: year?.id ?? '',
  }
  const state = erpModules._tbState
  const current =
    state?.dateFrom || (state && !year) ? state : { ...wholeYear, viewMode: state?.viewMode ?? '6col' }
  erpModules._tbState = current
  return current
}

function draw(view: HTMLElement, data: TrialBalanceResult): void {
  const { viewMode, ...period } = currentState()
  const { columns } = VIEWS[viewMode]
  const { year, filters } = data
  const hasFigures = daysOutsideYear(year, filters) !== 'all'
  render(
    view,
    html`${outsideYearNotice(year, filters)}
      ${hasFigures && verdict(data, viewMode)}
      <section class="card list">
        <form class="toolbar" role="search" ${act('submit', filterTrialBalance)}>
          <span class="text-soft">الفترة الزمنية:</span>
          ${periodFields('tb', period)}
          <button class="btn">${icon('search')}تطبيق الفلترة</button>
          <button type="button" class="btn btn-quiet" ${act('click', resetTrialBalanceFilter)}>كل الفترات</button>
          <span class="badge" role="status">عدد الحسابات: <b>${data.rows.length}</b></span>
          <span class="toolbar-gap"></span>
          <div class="toolbar-box">
            ${toolButton(EXPORT_TOOL, act('click', exportTrialBalanceToExcel))}
            ${toolButton(PRINT_TOOL, act('click', printTrialBalance))}
            ${toolButton(REFRESH_TOOL, act('click', triggerGlobalRefresh))}
          </div>
        </form>
        ${hasFigures && html`<div class="table-wrap"></div>`}
      </section>`,
  )
  if (!hasFigures) return
  const drawRow = (row: TrialBalanceRow) => balanceRow(row, columns)
  renderTable(view.querySelector('.table-wrap') as Element, {
    rows: data.rows,
    drawRow,
    drawTable: (rows) => html`<table class="table">
      <thead>${viewMode === '2col' ? plainHead() : groupedHead()}</thead>
      <tbody>${rows.length > 0 ? rows.map(drawRow) : emptyRow(columns)}</tbody>
      ${rows.length > 0 && html`<tfoot>${totalsRow(data, columns)}</tfoot>`}
    </table>`,
  })
}

function verdict(data: TrialBalanceResult, viewMode: ViewMode): Html {
  const pair = (label: string, debit: number, credit: number) =>
    html`<span>${label} <bdi>${moneyText(debit)}</bdi> / دائن <bdi>${moneyText(credit)}</bdi></span>`
  return html`<section class="card verdict ${data.isBalanced ? 'verdict-right' : 'verdict-wrong'}">
    <div>
      <strong role="status">${
        data.isBalanced
          ? '✓ ميزان المراجعة متوازن ومطابق لمعايير القيد المزدوج'
          : '✗ ميزان المراجعة غير متوازن'
      }</strong>
      <div class="verdict-totals">${
        viewMode === '2col'
          ? html`<span>إجمالي المدين: <bdi>${moneyText(data.totalDebit)}</bdi></span>
              <span>إجمالي الدائن: <bdi>${moneyText(data.totalCredit)}</bdi></span>`
          : [
              pair('افتتاحي: مدين', data.totalOpeningDebit, data.totalOpeningCredit),
              pair('حركات الفترة: مدين', data.totalPeriodDebit, data.totalPeriodCredit),
              pair('ختامي: مدين', data.totalEndingDebit, data.totalEndingCredit),
            ]
      }</div>
    </div>
    <div class="choice" role="group" aria-label="طريقة العرض">${Object.entries(VIEWS).map(
      ([mode, { title }]) =>
        html`<button type="button" class="btn btn-sm" aria-pressed="${String(mode === viewMode)}" ${act('click', toggleTrialBalanceView, mode)}>${title}</button>`,
    )}</div>
  </section>`
}

const groupedHead = (): Html => html`
  <tr>
    <th rowspan="2">كود الحساب</th><th rowspan="2">اسم الحساب</th><th rowspan="2">النوع</th>
    ${['رصيد أول المدة', 'حركات الفترة', 'رصيد آخر المدة'].map((group) => html`<th class="span-head" colspan="2">${group}</th>`)}
    <th rowspan="2">كشف الحساب</th>
  </tr>
  <tr>${DETAILED.map(({ key }) => html`<th class="num">${key.endsWith('debit') ? 'مدين' : 'دائن'}</th>`)}</tr>`

const plainHead = (): Html => html`<tr>
  <th>كود الحساب</th><th>اسم الحساب</th><th>النوع</th>
  <th class="num">الرصيد المدين</th><th class="num">الرصيد الدائن</th><th>كشف الحساب</th>
</tr>`

const emptyRow = (columns: readonly AmountColumn[]): Html =>
  html`<tr><td class="table-empty" colspan="${columns.length + 4}">لا توجد حسابات مسجلة أو حركات بالفترة المحددة.</td></tr>`

function balanceRow(row: TrialBalanceRow, columns: readonly AmountColumn[]): Html {
  const isGroup = Boolean(row.is_parent) || !row.is_posting
  const link = (text: string) =>
    html`<button type="button" class="link" title="عرض دفتر الأستاذ" ${callOnClick('openAccountLedger', row.id)}>${text}</button>`
  return html`<tr class="${isGroup && 'group strong'}">
    <td class="code">${link(row.code)}</td>
    <td>${link(row.name_ar || row.name)} ${row.is_aggregated_parent && groupBadge(row)}</td>
    <td>${badge(row.type, 'quiet')}</td>
    ${columns.map(({ key, look }) => amountCell(row[key], look))}
    <td class="table-actions"><button type="button" class="btn btn-sm btn-quiet" title="عرض دفتر الأستاذ العام" ${callOnClick('openAccountLedger', row.id)}>كشف</button></td>
  </tr>`
}

function groupBadge({ aggregation_label, aggregated_subaccounts_count: count }: TrialBalanceRow): Html {
  const text = `${aggregation_label || 'حساب تجميعي'} (${count})`
  return badge(text, 'info', text)
}

const totalsRow = (data: TrialBalanceResult, columns: readonly AmountColumn[]): Html =>
  html`<tr class="total"><td colspan="3">الإجمالي العام</td>${columns.map(
    ({ total }) => html`<td class="num">${moneyText(data[total])}</td>`,
  )}<td></td></tr>`

/** Applies the dates of the form. An empty start date selects the whole year. */
function filterTrialBalance(event: { currentTarget: HTMLElement }): unknown {
  const period = readPeriod(event.currentTarget, 'tb')
  if (!period) return undefined
  erpModules._tbState = { ...currentState(), ...period }
  return callMember('switchAccTab', 'trial')
}

function resetTrialBalanceFilter(): unknown {
  erpModules._tbState = { ...currentState(), dateFrom: '', dateTo: '' }
  return callMember('switchAccTab', 'trial')
}

function toggleTrialBalanceView(mode: string): unknown {
  erpModules._tbState = { ...currentState(), viewMode: mode === '2col' ? '2col' : '6col' }
  const view = document.querySelector<HTMLElement>('#accounting-tab-content > *')
  const data = erpModules._trialBalanceData
  return view && data ? draw(view, data) : callMember('switchAccTab', 'trial')
}

/** The loaded report. Tells the user if it is missing or has nothing for the requested days. */
function loadedReport(purpose: string): TrialBalanceResult | undefined {
  const data = erpModules._trialBalanceData
  if (data?.rows.length) return hasDaysToPrint(data.year, data.filters) ? data : undefined
  showToast(`بيانات ميزان المراجعة غير متوفرة ${purpose}.`, 'error')
  return undefined
}

/** The layout with two columns also has room for the net balance. */
function reportColumns(typeLabel: string): ColumnDescriptor<TrialBalanceRow>[] {
  const { viewMode } = currentState()
  const money = (key: AmountColumn['key'] | 'balance', label: string, total: boolean) => ({
    key,
    label,
    type: 'currency' as const,
    numFmt: '#,##0.00',
    total,
    getValue: (row: TrialBalanceRow) => moneyText(row[key]),
    getRawValue: (row: TrialBalanceRow) => row[key],
    formatTotal: (sum: number) => moneyText(sum),
  })
  return [
    { key: 'code', label: 'كود الحساب' },
    { key: 'name_ar', label: 'اسم الحساب' },
    { key: 'type', label: typeLabel },
    ...VIEWS[viewMode].columns.map(({ key, label }) => money(key, label, true)),
    ...(viewMode === '2col' ? [money('balance', 'الرصيد الصافي', false)] : []),
  ]
}

const stateOf = ({ isBalanced }: TrialBalanceResult): string => (isBalanced ? 'متوازن ✓' : 'غير متوازن ✗')

export async function exportTrialBalanceToExcel(): Promise<void> {
  const data = loadedReport('للتصدير')
  if (!data) return
  const { totalDebit, totalCredit } = data
  await exportTable({
    filename: `ميزان_المراجعة_${getLocalToday()}`,
    sheetName: 'ميزان المراجعة',
    title: TITLE,
    subtitle: `إجمالي المدين: ${moneyText(totalDebit)} | إجمالي الدائن: ${moneyText(totalCredit)} | الحالة: ${stateOf(data)}${dateRange(data)}`,
    columns: reportColumns('النوع المالي'),
    data: data.rows,
  })
}

export function printTrialBalance(): void {
  const data = loadedReport('للطباعة')
  if (!data) return
  printTable({
    title: TITLE,
    subtitle: `كشف ميزان المراجعة ومطابقة الأرصدة المدينة والدائنة${dateRange(data)}`,
    columns: reportColumns(currentState().viewMode === '2col' ? 'النوع المالي' : 'النوع'),
    data: data.rows,
    summaryCards: [
      { label: 'إجمالي المدين الختامي', value: moneyText(data.totalEndingDebit) },
      { label: 'إجمالي الدائن الختامي', value: moneyText(data.totalEndingCredit) },
      { label: 'حالة التوازن', value: stateOf(data) },
    ],
    orientation: 'landscape',
  })
}

export const members = addMembers({ renderTrialBalanceTab, exportTrialBalanceToExcel, printTrialBalance })
