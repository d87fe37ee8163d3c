/** The tab with the attendance records, their filters and totals. */
import { ATTENDANCE_SOURCES, ATTENDANCE_STATES } from '../../../../core/choices.ts'
import { groupDigits } from '../../../../core/numbers.ts'
import type { AttendanceFigures, ListedAttendance } from '../../../../src/hr/attendance/records.ts'
import type { Master } from '../../../../src/hr/organisation/lists.ts'
import { formatMinutesToHoursAr, getAttendanceWorkedMinutes } from '../../../engines/index.ts'
import {
  actionButton,
  badge,
  callButton,
  drawWithOlderRows,
  figureCard,
  formatMinutesToHHMM,
  loadList,
  loadTotals,
  type Tone,
} from '../../../frame/index.ts'
import {
  act,
  DATE_INPUT,
  failureCard,
  type Html,
  html,
  latest,
  loadingCard,
  loadRows,
  type Picker,
  placePicker,
  render,
  renderTable,
} from '../../../kit/index.ts'
import { filterSelect, filters, hrQuery, renderAround, searchBox } from '../filters.ts'
import { employeePicker, loadPeople, type Person } from '../people.ts'
import { sortAttendance } from './order.ts'

const STATES: Record<string, [string, Tone]> = {
  PRESENT: [ATTENDANCE_STATES.PRESENT, 'success'],
  LATE: [ATTENDANCE_STATES.LATE, 'warning'],
  ABSENT: [ATTENDANCE_STATES.ABSENT, 'danger'],
  ON_LEAVE: [ATTENDANCE_STATES.ON_LEAVE, 'info'],
  WEEKEND: [ATTENDANCE_STATES.WEEKEND, 'warning'],
  HOLIDAY: [ATTENDANCE_STATES.HOLIDAY, 'info'],
  EXCUSED: [ATTENDANCE_STATES.EXCUSED, 'warning'],
}

const SOURCES: Readonly<Record<string, string>> = ATTENDANCE_SOURCES

const SORTS = {
  attendance_date: 'التاريخ',
  code: 'رقم السجل',
  employee_name: 'اسم الموظف',
  check_in: 'وقت الحضور',
  check_out: 'وقت الانصراف',
  worked_minutes: 'ساعات العمل',
}

/** The query parameters of the list and of its print, each with the filter that it is read from. */
export const ATTENDANCE_QUERY = {
  search: 'attSearch',
  employee_id: 'attEmployeeId',
  department_id: 'attDepartmentId',
  status: 'attStatus',
  date_from: 'attDateFrom',
  date_to: 'attDateTo',
}

export async function renderHrAttendanceTab(view: HTMLElement): Promise<void> {
  const isLatest = latest(view)
  const [employees, departments] = await Promise.all([loadPeople(), loadRows<Master>('departments')])
  if (!isLatest() || !view.isConnected) return
  const reload = updateHrAttendanceContent
  const states = ['PRESENT', 'LATE', 'ABSENT', 'ON_LEAVE'].map((id) => ({ id, name: STATES[id]?.[0] ?? id }))
  const sorts = Object.entries(SORTS).map(([id, name]) => ({ id, name }))
  const directions = [
    { id: 'DESC', name: 'تنازلي ↓' },
    { id: 'ASC', name: 'تصاعدي ↑' },
  ]
  const dateInput = (filter: string, label: string) => {
    const chosen = ({ currentTarget }: { currentTarget: HTMLElement }) => {
      filters[filter] = (currentTarget as HTMLInputElement).value
      reload()
    }
    return html`<input ${DATE_INPUT} id="hr-${filter}" title="${label}" aria-label="${label}" value="${filters[filter]}" ${act('change', chosen)}>`
  }
  renderAround(
    view,
    '#hr-attendance',
    html`<section class="card list">
      <div class="toolbar">
        <h3 class="card-title">سجل الحضور والانصراف اليومي</h3><span class="toolbar-gap"></span>
        ${callButton({ text: 'بصمة سريعة', call: 'openQuickCheckInOutModal', icon: 'bolt' })}
        ${callButton({ text: 'تسجيل حضور / غياب', call: 'openAttendanceModal', isMain: true })}
        ${callButton({ text: 'طباعة كشف الحضور / PDF', call: 'printAttendanceSheetReport', icon: 'print' })}
      </div>
      <div class="toolbar" role="search" id="hr-attendance-filters" aria-label="البحث والترتيب والتصفية">
        ${searchBox('attSearch', 'بحث بالاسم أو الكود أو رقم السجل...', reload)}
        ${filterSelect('attSortField', 'عمود الترتيب', sorts, undefined, reload)}
        ${filterSelect('attSortOrder', 'اتجاه الترتيب', directions, undefined, reload)}
        <button type="button" class="btn" id="att-sort-toggle" title="تبديل اتجاه الترتيب (تصاعدي / تنازلي)"
          ${act('click', toggleSortOrder)}></button>
        <input id="hr-attEmployeeId">
        ${filterSelect(
          'attDepartmentId',
          'القسم',
          departments.map(({ id, name = '' }) => ({ id, name })),
          'كل الأقسام',
          reload,
        )}
        ${filterSelect('attStatus', 'الحالة', states, 'كل الحالات', reload)}
        ${dateInput('attDateFrom', 'من تاريخ')} ${dateInput('attDateTo', 'إلى تاريخ')}
      </div>
      <div id="hr-attendance">${loadingCard('جاري تحميل سجلات الحضور...')}</div>
    </section>`,
  )
  placePicker(view, employeeFilter(employees))
  await updateHrAttendanceContent()
}

function employeeFilter(employees: readonly Person[]): Picker<Person> {
  const narrow = (employee: Person | null) => {
    filters.attEmployeeId = employee?.id ?? ''
    void updateHrAttendanceContent()
  }
  return employeePicker(employees, narrow, {
    id: 'hr-attEmployeeId',
    label: 'الموظف',
    placeholder: 'كل الموظفين',
    chosen: employees.find(({ id }) => id === filters.attEmployeeId),
  })
}

/**
 * In the usual order, the first page with the latest days is enough to start with. Any other order needs all
 * matching records, so the progress is shown.
 */
async function updateHrAttendanceContent(): Promise<void> {
  const place = document.getElementById('hr-attendance')
  if (!place) return
  showSortOrder()
  const isLatest = latest(place)
  const path = `attendance${hrQuery(ATTENDANCE_QUERY)}`
  const isUsualOrder = filters.attSortField === 'attendance_date' && filters.attSortOrder !== 'ASC'
  const wanted = [path, filters.attSortField, filters.attSortOrder].join(' ')
  const showProgress = (loaded: number) => {
    // On a refresh, keep the old records until the new ones have arrived.
    if (!isLatest() || place.dataset.shown === wanted) return
    render(place, loadingCard(`جارٍ تحميل كل السجلات المطابقة: ${loaded}`))
  }
  const answer = await loadList(path, isUsualOrder ? 1 : Infinity, showProgress)
  if (!isLatest() || !place.isConnected) return
  place.dataset.shown = answer.ok ? wanted : ''
  if (!answer.ok) {
    const retry = act('click', updateHrAttendanceContent)
    return render(place, failureCard(answer, retry, 'خطأ في تحميل سجلات الحضور:'))
  }
  render(
    place,
    html`<div class="figures figures-row invoice-figures">${cards()}</div><div class="table-wrap"></div>`,
  )
  const table = place.querySelector('.table-wrap') as HTMLElement
  drawWithOlderRows<ListedAttendance>(table, path, answer.data, (loaded) => {
    const rows = sortAttendance(loaded, filters.attSortField ?? '', filters.attSortOrder === 'ASC')
    renderTable(table, { rows, drawRow: recordRow, drawTable: tableOf })
  })
  const totals = await loadTotals<AttendanceFigures>(path)
  const figures = place.querySelector('.figures')
  if (isLatest() && figures && totals.ok) render(figures, cards(totals.data))
}

const HOUR_DECIMALS = 2
const hoursText = (hours: number): string => `${groupDigits(hours, HOUR_DECIMALS)} س`

/** Totals of all matching records. They may arrive later than the first records. */
function cards(figures?: AttendanceFigures): Html {
  const card = (label: string, value: (figures: AttendanceFigures) => string) =>
    figureCard(label, figures ? value(figures) : '...')
  const inHours = (minutes: number) => (minutes >= 60 ? ` — ${formatMinutesToHoursAr(minutes)}` : '')
  return html`
    ${card('إجمالي الحضور', ({ present }) => String(present))}
    ${card('حالات التأخير', ({ late, late_minutes }) => `${late} (${late_minutes} دقيقة${inHours(late_minutes)})`)}
    ${card('حالات الغياب', ({ absent }) => String(absent))}
    ${card('ساعات العمل الفعلية', ({ worked_minutes }) => `${formatMinutesToHHMM(worked_minutes)} (${formatMinutesToHoursAr(worked_minutes)})`)}
    ${card('ساعات العمل الإضافي', ({ overtime_hours }) => hoursText(overtime_hours))}`
}

/** A second click on the same heading reverses the order. */
function setAttendanceSort(field: string): unknown {
  if (filters.attSortField === field) return toggleSortOrder()
  filters.attSortField = field
  filters.attSortOrder = ['employee_name', 'code'].includes(field) ? 'ASC' : 'DESC'
  return updateHrAttendanceContent()
}

function toggleSortOrder(): unknown {
  filters.attSortOrder = filters.attSortOrder === 'ASC' ? 'DESC' : 'ASC'
  return updateHrAttendanceContent()
}

/** Shows the current order in the selects and on the button that reverses it. */
function showSortOrder(): void {
  for (const [label, value] of [
    ['عمود الترتيب', filters.attSortField],
    ['اتجاه الترتيب', filters.attSortOrder],
  ] as const) {
    const select = document.querySelector<HTMLSelectElement>(`select[aria-label="${label}"]`)
    if (select && value) select.value = value
  }
  const toggle = document.getElementById('att-sort-toggle')
  if (toggle) toggle.textContent = filters.attSortOrder === 'ASC' ? '↑ تصاعدي' : '↓ تنازلي'
}

function sortable(field: keyof typeof SORTS, text: string): Html {
  const mark = filters.attSortField !== field ? '⇅' : filters.attSortOrder === 'ASC' ? '▲' : '▼'
  return html`<th><button type="button" class="btn btn-sm btn-quiet" title="ترتيب ب${SORTS[field]}" ${act('click', setAttendanceSort, field)}>${text}\u00a0${mark}</button></th>`
}

const tableOf = (rows: readonly ListedAttendance[]): Html => html`<table class="table">
  <thead><tr>${sortable('code', 'رقم السجل')}${sortable('attendance_date', 'التاريخ')}${sortable('employee_name', 'الموظف')}<th>القسم</th
    ><th>الوردية</th>${sortable('check_in', 'وقت الحضور')}${sortable('check_out', 'وقت الانصراف')}${sortable('worked_minutes', 'ساعات العمل')}<th
    >التأخير</th><th>انصراف مبكر</th><th>الإضافي</th><th>المصدر</th><th>الحالة</th><th class="table-actions">الإجراءات</th></tr></thead>
  <tbody>${rows.map(recordRow)}${rows.length === 0 && html`<tr><td colspan="14">لا توجد سجلات حضور مطابقة للفلاتر المحددة.</td></tr>`}</tbody></table>`

const minutesCell = (minutes: number, look: string): Html =>
  html`<td class="${minutes > 0 && look}">${minutes || 0} دقيقة${minutes >= 60 && html`<small class="cell-note">(${formatMinutesToHoursAr(minutes)})</small>`}</td>`

function recordRow(record: ListedAttendance): Html {
  const { id, code, overtime_minutes: overtime } = record
  const worked = getAttendanceWorkedMinutes(record)
  const [state, tone] = STATES[record.status] ?? [record.status, 'warning' as const]
  return html`<tr>
    <td class="code">${code}</td><td class="code">${record.attendance_date}</td>
    <td><span class="strong">${record.employee_name}</span><small class="cell-note">${record.employee_code}</small></td>
    <td>${record.department_name || '-'}</td><td>${record.shift_name || 'الافتراضية'}</td>
    <td class="code">${record.check_in || '-'}</td><td class="code">${record.check_out || '-'}</td>
    <td>${formatMinutesToHHMM(worked)}<small class="cell-note">(${formatMinutesToHoursAr(worked)})</small></td>
    ${minutesCell(record.late_minutes, 'text-danger strong')}${minutesCell(record.early_leave_minutes, 'text-warning')}
    <td>${hoursText(record.overtime_hours)}${overtime > 0 && html`<small class="cell-note">(${formatMinutesToHoursAr(overtime)})</small>`}</td>
    <td>${SOURCES[record.source] ?? record.source}${record.is_manual_adjustment ? html`<small class="cell-note">(معدل يدوياً)</small>` : ''}</td>
    <td>${badge(state, tone)}</td>
    <td class="table-actions">
      ${actionButton({ text: 'تعديل', icon: 'edit', call: 'openEditAttendanceModal', args: [id] })}
      ${actionButton({ text: 'السجل', icon: 'history', call: 'openAttendanceAuditModal', args: [id] })}
      ${actionButton({ text: 'عكس', icon: 'undo', tone: 'danger', call: 'handleReverseAttendance', args: [id, code] })}
    </td></tr>`
}
