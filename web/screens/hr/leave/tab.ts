/** The tab with leave requests and leave balances. */
import { LEAVE_STATES } from '../../../../core/choices.ts'
import type { LeaveBalance } from '../../../../src/hr/leave/balances.ts'
import type { LeaveRequest } from '../../../../src/hr/leave/requests.ts'
import type { LeaveType } from '../../../../src/hr/leave/types.ts'
import type { Master } from '../../../../src/hr/organisation/lists.ts'
import {
  actionButton,
  badge,
  callButton,
  drawWithOlderRows,
  loadList,
  loadTotals,
  type Tone,
} from '../../../frame/index.ts'
import {
  act,
  callApi,
  failureCard,
  type Html,
  html,
  icon,
  latest,
  loadingCard,
  loadRows,
  render,
  renderTable,
} from '../../../kit/index.ts'
import { addMembers } from '../../../shell/modules.ts'
import { filterSelect, filters, hrQuery, leaveYear, renderAround, searchBox } from '../filters.ts'

export const SCOPE = {
  employee_id: 'leaveEmployeeId',
  department_id: 'leaveDepartmentId',
  leave_type_id: 'leaveTypeId',
}
const REQUESTS_QUERY = { search: 'leaveReqSearch', ...SCOPE, status: 'leaveStatus' }

/** Requests of all years, or those with a day in the selected year. */
export function requestsQuery(more: Record<string, string> = {}): string {
  const year = filters.leaveRequestYear
  const days: Record<string, string> = year
    ? { year, date_from: `${year}-01-01`, date_to: `${year}-12-31` }
    : {}
  return hrQuery(REQUESTS_QUERY, { ...more, ...days })
}

export const BALANCES_QUERY = { search: 'leaveBalSearch', ...SCOPE, year: 'leaveYear' }

export const LEAVE_WORDS: Record<string, [string, Tone]> = {
  PENDING: [LEAVE_STATES.PENDING, 'warning'],
  APPROVED: [LEAVE_STATES.APPROVED, 'success'],
  REJECTED: [LEAVE_STATES.REJECTED, 'danger'],
  CANCELLED: [LEAVE_STATES.CANCELLED, 'quiet'],
  REVERSED: [LEAVE_STATES.REVERSED, 'quiet'],
}

export const paidText = ({ is_paid }: { is_paid: number }): string => (is_paid ? 'مدفوعة الأجر' : 'بدون أجر')

export async function renderHrLeavesTab(view: HTMLElement): Promise<void> {
  const isLatest = latest(view)
  const [types, departments, recorded] = await Promise.all([
    loadRows<LeaveType>('leave-types'),
    loadRows<Master>('departments'),
    loadRows<number>('leave-balances/years'),
  ])
  if (!isLatest() || !view.isConnected) return
  filters.leaveEmployeeId = ''
  const states = ['PENDING', 'APPROVED', 'REJECTED'].map((id) => ({ id, name: LEAVE_WORDS[id]?.[0] ?? id }))
  const named = (rows: readonly { id: string; name?: string }[]) =>
    rows.map(({ id, name = '' }) => ({ id, name }))
  const chosen = [leaveYear(), filters.leaveRequestYear || leaveYear()]
  const years = [...new Set([...chosen, ...recorded.map(String)])].sort().reverse()
  const yearsOf = (what: string) => years.map((id) => ({ id, name: `${what} ${id}` }))
  renderAround(
    view,
    '#leave-requests, #leave-requests-count, #leave-balances, #leave-balances-count',
    html`<section class="card">
        <div class="toolbar"><h3 class="card-title">إدارة الإجازات، الاستحقاقات، والأرصدة (<span class="leave-year">${leaveYear()}</span>)</h3><span class="toolbar-gap"></span>
          ${callButton({ text: 'تقديم طلب إجازة', call: 'openLeaveRequestModal', isMain: true })}
          ${callButton({ text: 'ضبط الرصيد الافتتاحي / التسويات', call: 'openLeaveBalanceModal', icon: 'balance' })}
          ${callButton({ text: 'احتساب الاستحقاق الدوري', call: 'handleRunLeaveAccrual', icon: 'bolt' })}
          ${callButton({ text: 'أنواع وسياسات الإجازات', call: 'openLeaveTypesModal', icon: 'settings' })}
        </div>
        <div class="toolbar" role="search">
          ${filterSelect('leaveDepartmentId', 'القسم', named(departments), 'كل الأقسام', updateHrLeavesTables)}
          ${filterSelect('leaveTypeId', 'نوع الإجازة', named(types), 'كل أنواع الإجازات', updateHrLeavesTables)}
          ${filterSelect('leaveStatus', 'حالة الطلب', states, 'كل الحالات', updateHrLeavesTables)}
          ${filterSelect('leaveRequestYear', 'سنة الطلبات', yearsOf('طلبات'), 'طلبات كل السنوات', updateRequests)}
          ${filterSelect('leaveYear', 'سنة الأرصدة', yearsOf('أرصدة'), undefined, showYear)}
        </div>
      </section>
      <section class="card list">
        <div class="toolbar"><h3 class="card-title">1. سجل طلبات الإجازات ودورة الاعتماد</h3><span class="badge" id="leave-requests-count"></span>
          <span class="toolbar-gap"></span>${searchBox('leaveReqSearch', 'بحث في طلبات الإجازة...', updateRequests)}
          ${callButton({ text: 'طباعة سجل الطلبات / PDF', call: 'printLeaveRequestsReport', icon: 'print' })}</div>
        <div class="table-wrap" id="leave-requests">${loadingCard('جاري تحميل سجل طلبات الإجازات...')}</div>
      </section>
      <section class="card list">
        <div class="toolbar"><h3 class="card-title">2. بيان أرصدة إجازات الموظفين لعام (<span class="leave-year">${leaveYear()}</span>)</h3><span class="badge" id="leave-balances-count"></span>
          <span class="toolbar-gap"></span>${searchBox('leaveBalSearch', 'بحث في بيان الأرصدة...', updateBalances)}
          <button type="button" class="btn btn-quiet" ${act('click', toggleAll, true)}>توسيع الكل</button>
          <button type="button" class="btn btn-quiet" ${act('click', toggleAll, false)}>طي الكل</button>
          ${callButton({ text: 'طباعة بيان الأرصدة / PDF', call: 'printLeaveBalancesReport', icon: 'print' })}</div>
        <div class="table-wrap" id="leave-balances">${loadingCard('جاري تحميل أرصدة إجازات الموظفين...')}</div>
      </section>`,
  )
  await updateHrLeavesTables()
}

function showYear(): Promise<void> {
  for (const heading of document.querySelectorAll('.leave-year')) heading.textContent = leaveYear()
  return updateBalances()
}

const updateHrLeavesTables = () => Promise.all([updateRequests(), updateBalances()])

/** Loads the rows of a section. Returns undefined if that fails, or if a newer call has replaced this one. */
async function loadSection<T>(
  id: string,
  path: string,
  failure: string,
  reload: () => unknown,
): Promise<{ place: HTMLElement; rows: T[] } | undefined> {
  const place = document.getElementById(id)
  if (!place) return undefined
  const isLatest = latest(place)
  const answer = await callApi<T[]>('GET', `tenant/${path}`)
  if (!isLatest() || !place.isConnected) return undefined
  if (answer.ok) return { place, rows: answer.data }
  render(place, failureCard(answer, act('click', reload), failure))
  return undefined
}

function showCount(id: string, text: string): void {
  const place = document.getElementById(id)
  if (place) place.textContent = text
}

async function updateRequests(): Promise<void> {
  const place = document.getElementById('leave-requests')
  if (!place) return
  const isLatest = latest(place)
  const path = `leave-requests${requestsQuery()}`
  const answer = await loadList(path)
  if (!isLatest() || !place.isConnected) return
  if (!answer.ok) {
    const retry = act('click', updateRequests)
    return render(place, failureCard(answer, retry, 'خطأ في تحديث سجل طلبات الإجازات:'))
  }
  drawWithOlderRows<LeaveRequest>(place, path, answer.data, (rows) => drawRequests(place, rows))
  const badge = document.getElementById('leave-requests-count')
  const isNewest = latest(badge ?? place)
  const totals = answer.data.isWhole ? undefined : await loadTotals(path)
  if (isNewest())
    showCount('leave-requests-count', `${totals?.ok ? totals.data.count : answer.data.rows.length} طلب`)
}

function drawRequests(place: HTMLElement, rows: readonly LeaveRequest[]): void {
  renderTable(place, {
    rows,
    drawRow: requestRow,
    drawTable: (
      first,
    ) => html`<table class="table"><thead><tr><th>رقم الطلب</th><th>الموظف</th><th>القسم</th><th>نوع الإجازة</th><th>من تاريخ</th
      ><th>إلى تاريخ</th><th>المدة (أيام)</th><th>السبب / البيان</th><th>الحالة</th><th class="table-actions">الإجراءات</th></tr></thead>
      <tbody>${first.map(requestRow)}${rows.length === 0 && html`<tr><td colspan="10">لا توجد طلبات إجازات مسجلة تطابق معايير البحث.</td></tr>`}</tbody></table>`,
  })
}

function requestRow(request: LeaveRequest): Html {
  const { id, code, status } = request
  const [state, tone] = LEAVE_WORDS[status] ?? [status, 'warning' as const]
  const isPending = status === 'PENDING'
  return html`<tr>
    <td class="code">${code}</td><td><span class="strong">${request.employee_name}</span><small class="cell-note">${request.employee_code}</small></td>
    <td>${request.department_name || '-'}</td><td>${request.leave_type_name}<small class="cell-note">${paidText(request)}</small></td>
    <td class="code">${request.start_date}</td><td class="code">${request.end_date}</td><td>${request.days_count} يوم</td><td>${request.reason || '-'}</td>
    <td>${badge(state, tone)}${request.approved_by_name && html`<small class="cell-note">بواسطة: ${request.approved_by_name}</small>`}</td>
    <td class="table-actions">
      ${isPending && actionButton({ text: 'اعتماد', tone: 'primary', call: 'handleApproveLeaveRequest', args: [id] })}
      ${isPending && actionButton({ text: 'رفض', tone: 'danger', call: 'handleRejectLeaveRequest', args: [id] })}
      ${(isPending || status === 'APPROVED') && actionButton({ text: 'عكس/إلغاء', tone: 'danger', call: 'handleReverseLeaveRequest', args: [id, code] })}
    </td></tr>`
}

/** Employees whose details are open. Searches and reloads leave them open. */
const expanded = new Set<string>()
let shown: [id: string, rows: LeaveBalance[]][] = []

async function updateBalances(): Promise<void> {
  const path = `leave-balances${hrQuery(BALANCES_QUERY)}`
  const loaded = await loadSection<LeaveBalance>(
    'leave-balances',
    path,
    'خطأ في تحديث بيان أرصدة الإجازات:',
    updateBalances,
  )
  if (!loaded) return
  shown = [...Map.groupBy(loaded.rows, ({ employee_id }) => employee_id)]
  showCount('leave-balances-count', `${shown.length} موظف`)
  drawBalances()
}

function drawBalances(): void {
  const place = document.getElementById('leave-balances')
  if (!place) return
  renderTable(place, {
    rows: shown,
    drawRow: employeeRows,
    drawTable: (
      first,
    ) => html`<table class="table"><thead><tr><th><span class="unseen">عرض التفاصيل</span></th><th>الموظف</th><th>القسم</th><th>أرصدة الإجازات المتبقية الفعلية (حسب نوع الإجازة)</th><th>التفاصيل</th></tr></thead>
      <tbody>${first.map(employeeRows)}${
        shown.length === 0 &&
        html`<tr><td colspan="5">لا توجد أرصدة إجازات مطابقة للفلاتر المحددة.${
          // After a search without results, there is no reason to compute the leave of all employees again.
          !filters.leaveBalSearch &&
          ' اضغط على "احتساب الاستحقاق الدوري" أو "ضبط الرصيد الافتتاحي" لتوليد الأرصدة.'
        }</td></tr>`
      }</tbody></table>`,
  })
}

function toggleEmployee(id: string): void {
  if (!expanded.delete(id)) expanded.add(id)
  drawBalances()
}

function toggleAll(isOpen: boolean): void {
  for (const [id] of shown) isOpen ? expanded.add(id) : expanded.delete(id)
  drawBalances()
}

function employeeRows([id, rows]: (typeof shown)[number]): Html {
  const isOpen = expanded.has(id)
  const [
    {
      employee_name = 'موظف',
      employee_code = '-',
      employee_name_en = '',
      department_name = '-',
    } = {} as LeaveBalance,
  ] = rows
  return html`<tr class="row-opens ${isOpen && 'is-open'}" ${act('click', toggleEmployee, id)}>
      <td>${icon(isOpen ? 'down' : 'next')}</td>
      <td><span class="strong">${employee_name}</span><small class="cell-note">${employee_code}${employee_name_en && ` (${employee_name_en})`}</small></td>
      <td>${department_name}</td>
      <td>${rows.map(
        (row) =>
          html`${badge(
            `${row.leave_type_name}: ${row.remaining_balance} يوم`,
            row.remaining_balance < 0 ? 'danger' : 'success',
            `${row.leave_type_name} - المستحق: +${row.accrued_days || 0} / المستخدم: -${row.used_days || 0}`,
          )} `,
      )}(${rows.length} أنواع)</td>
      <td><button type="button" class="btn btn-sm btn-quiet" aria-expanded="${String(isOpen)}"
        aria-label="تفاصيل ${employee_name}">${isOpen ? 'طي التفاصيل' : 'عرض التفاصيل'}</button></td></tr>
    ${
      isOpen &&
      html`<tr><td colspan="5"><div class="leave-details"><b>تفاصيل استحقاقات وأرصدة إجازات: ${employee_name} <bdi>(${employee_code})</bdi> — قسم: ${department_name}</b
          ><span>سنة الرصيد: ${leaveYear()}</span></div><table class="table"><thead><tr><th>نوع الإجازة</th><th>الرصيد الافتتاحي</th><th>المستحق السنوي/الشهري</th><th>المرحّل</th
        ><th>التسويات</th><th>المستخدم (المعتمد)</th><th>قيد الاعتماد</th><th>الرصيد المتبقي الفعلي</th></tr></thead><tbody>${rows.map(
          (
            row,
          ) => html`<tr><td>${row.leave_type_name}<small class="cell-note">${paidText(row)} (${row.leave_type_code})</small></td>
            <td>${String(row.opening_balance || 0)}</td><td><bdi>+${row.accrued_days || 0}</bdi></td><td>${String(row.carried_forward_days || 0)}</td>
            <td>${String(row.manual_adjustment_days || 0)}</td><td><bdi>-${row.used_days || 0}</bdi></td><td>${String(row.pending_days || 0)}</td>
            <td class="strong ${row.remaining_balance < 0 && 'text-danger'}">${row.remaining_balance || 0} يوم</td></tr>`,
        )}</tbody></table></td></tr>`
    }`
}

export const members = addMembers({ updateHrLeavesTables })
