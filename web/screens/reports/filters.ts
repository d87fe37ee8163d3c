/** The filters that all reports share. */
import type { Party } from '../../../src/parties/kinds.ts'
import { EXPORT_TOOL, PRINT_TOOL, queryOf, REFRESH_TOOL, toolButton } from '../../frame/index.ts'
import {
  act,
  type Choice,
  callMember,
  createPicker,
  DATE_INPUT,
  getCurrentLoad,
  type Html,
  html,
  icon,
  loadRows,
  type Picker,
  runForLoad,
  selectOptions,
} from '../../kit/index.ts'
import { noMatchText } from '../../shell/listRights.ts'
import { erpModules } from '../../shell/modules.ts'
import type { ReportsState } from '../accounting/reports/returnToReport.ts'
import { partyOption } from '../trade/partyOption.ts'

export type ReportTab =
  'pnl' | 'balance-sheet' | 'sales' | 'mappings' | 'warehouse-movement' | 'manufacturing'

export function reportsState(): ReportsState {
  erpModules._reportsState ??= { activeTab: 'pnl', status: 'ALL' }
  return erpModules._reportsState
}

export function reportQuery(tab: ReportTab): string {
  const { fiscalYearId, periodId, dateFrom, dateTo, includeDrafts, customerId, status } = reportsState()
  const window = { fiscalYearId, periodId, dateFrom, dateTo }
  if (tab !== 'sales') return queryOf({ ...window, includeDrafts: includeDrafts ? 'true' : '' })
  return queryOf({ ...window, customerId, status: status === 'ALL' ? '' : status })
}

interface Year {
  id: string
  name: string
  is_active: number
  is_viewing?: unknown
}

interface Period {
  id: string
  name: string
  start_date: string
  end_date: string
}

export interface FilterLists {
  years: Year[]
  periods: Period[]
  customers: Party[]
  /** The year that the report covers. */
  yearId: string
}

/** Lists that the user may not see stay empty. */
export async function loadFilterLists(tab: ReportTab): Promise<FilterLists> {
  const load = getCurrentLoad()
  const customers = tab === 'sales' ? loadRows<Party>('customers') : []
  const years = await loadRows<Year>('fiscal-years')
  const shown =
    years.find(({ is_viewing }) => is_viewing) ?? years.find(({ is_active }) => is_active) ?? years[0]
  const yearId = reportsState().fiscalYearId || shown?.id || ''
  const ofYear = () => loadRows<Period>(`accounting-periods?fiscalYearId=${yearId}`)
  const periods = yearId && yearId !== 'ALL' ? await runForLoad(load, ofYear) : []
  return { years, periods, customers: await customers, yearId }
}

const STATES: readonly Choice[] = [
  { id: 'ALL', name: 'الكل' },
  { id: 'POSTED', name: 'مرحلة' },
  { id: 'PAID', name: 'مسددة بالكامل' },
  { id: 'DRAFT', name: 'مسودة' },
  { id: 'CANCELLED', name: 'ملغاة' },
]

const CUSTOMER_FIELD = 'rep-customer-select'

/** Inserted into the filter bar after that has been drawn. */
export const customerPicker = ({ customers }: FilterLists): Picker<Party> =>
  createPicker<Party>({
    id: CUSTOMER_FIELD,
    name: 'customerId',
    placeholder: '(كافة العملاء)',
    noMatchText: noMatchText('customers'),
    rows: customers,
    show: partyOption,
    chosen: customers.find(({ id }) => id === reportsState().customerId),
  })

export function filterBar(tab: ReportTab, { years, periods, yearId }: FilterLists): Html {
  const { periodId, dateFrom, dateTo, includeDrafts, status } = reportsState()
  const select = (id: string, label: string, options: Html, more?: Html) =>
    html`<label class="inline-field" for="${id}">${label} <select class="input" id="${id}" ${more}>${options}</select></label>`
  const date = (id: string, label: string, value: string | undefined) =>
    html`<label class="inline-field" for="${id}">${label} <input ${DATE_INPUT} id="${id}" value="${value}"></label>`
  const yearRows = [
    { id: 'ALL', name: 'كل السنوات المالية' },
    ...years.map(({ id, name, is_active }) => ({ id, name: `${name}${is_active ? ' ★' : ''}` })),
  ]
  const periodRows = periods.map(({ id, name, start_date, end_date }) => ({
    id,
    name: `${name} (${start_date.slice(5)} إلى ${end_date.slice(5)})`,
  }))
  return html`<form class="card toolbar report-box" role="search" ${act('submit', applyReportsFilter, tab)}>
    ${select('rep-fy-select', 'السنة المالية:', selectOptions(yearRows, { stored: yearId, none: '(السنة المالية النشطة)' }), act('change', chooseYear, tab))}
    ${select(
      'rep-period-select',
      'الفترة المحاسبية:',
      selectOptions(periodRows, { stored: periodId, none: '(كامل السنة / مخصص)' }),
      act(
        'change',
        choosePeriod,
        periods.map(({ id, start_date, end_date }) => [id, start_date, end_date]),
      ),
    )}
    ${date('rep-date-from', 'من:', dateFrom)} ${date('rep-date-to', 'إلى:', dateTo)}
    ${
      tab === 'sales'
        ? html`<div class="inline-field"><label for="${CUSTOMER_FIELD}">العميل:</label> <input id="${CUSTOMER_FIELD}"></div>
          ${select('rep-status-select', 'حالة الفاتورة:', selectOptions(STATES, { stored: status || 'ALL' }))}`
        : html`<label class="check"><input type="checkbox" id="rep-drafts-check" ${includeDrafts && html`checked`}>تضمين المسودات</label>`
    }
    <div class="toolbar-box"><button class="btn btn-primary">${icon('search')}تطبيق</button>
      <button type="button" class="btn btn-quiet" ${act('click', resetReportsFilter, tab)}>إلغاء</button></div>
    <span class="toolbar-gap"></span>
    <div class="toolbar-box">
      ${toolButton({ ...EXPORT_TOOL, tooltip: 'تصدير كشف إكسل رسمي (.xlsx)' }, act('click', output, 'exportFinancialReportToExcel', tab))}
      ${toolButton(PRINT_TOOL, act('click', output, 'printFinancialReport', tab))}
      ${toolButton({ ...REFRESH_TOOL, tooltip: 'تحديث البيانات اللحظية' }, act('click', reload, tab))}
    </div>
  </form>`
}

const output = (call: 'exportFinancialReportToExcel' | 'printFinancialReport', tab: ReportTab) =>
  callMember(call, tab)
const reload = (tab: ReportTab) => callMember('switchReportTab', tab)

const field = (id: string) => document.getElementById(id) as HTMLInputElement | HTMLSelectElement | null
const entered = (id: string): string => field(id)?.value ?? ''

function chooseYear(tab: ReportTab): unknown {
  Object.assign(reportsState(), {
    fiscalYearId: entered('rep-fy-select'),
    periodId: '',
    dateFrom: '',
    dateTo: '',
  })
  return reload(tab)
}

/** Fills in the dates of the period. The report changes only when the filters are applied. */
function choosePeriod(periods: string[][]): void {
  const periodId = entered('rep-period-select')
  const [, dateFrom, dateTo] = periods.find(([id]) => id === periodId) ?? []
  const state = reportsState()
  state.periodId = periodId
  if (!dateFrom || !dateTo) return
  Object.assign(state, { dateFrom, dateTo })
  for (const [id, value] of [
    ['rep-date-from', dateFrom],
    ['rep-date-to', dateTo],
  ] as const) {
    const input = field(id)
    if (input) input.value = value
  }
}

function applyReportsFilter(tab: ReportTab): unknown {
  const state = reportsState()
  const dateFrom = entered('rep-date-from')
  const dateTo = entered('rep-date-to')
  // Dates that differ from those of the period take precedence over it.
  const isPeriod = state.dateFrom === dateFrom && state.dateTo === dateTo
  Object.assign(state, {
    fiscalYearId: entered('rep-fy-select'),
    periodId: isPeriod ? entered('rep-period-select') : '',
    dateFrom,
    dateTo,
  })
  if (tab === 'sales')
    Object.assign(state, {
      customerId: document.querySelector<HTMLInputElement>('.report-box [name=customerId]')?.value,
      status: entered('rep-status-select') || 'ALL',
    })
  else state.includeDrafts = (field('rep-drafts-check') as HTMLInputElement | null)?.checked ?? false
  return reload(tab)
}

function resetReportsFilter(tab: ReportTab): unknown {
  erpModules._reportsState = { activeTab: tab, status: 'ALL' }
  return reload(tab)
}
