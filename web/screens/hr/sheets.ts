/** Prints attendance, leave requests and leave balances. */
import type { AttendanceSheet, ListedAttendance } from '../../../src/hr/attendance/records.ts'
import type { LeaveBalance } from '../../../src/hr/leave/balances.ts'
import type { LeaveRequest } from '../../../src/hr/leave/requests.ts'
import { getAttendanceWorkedMinutes, getLocalToday, openReportPreview } from '../../engines/index.ts'
import { formatMinutesToHHMM, type Tone, toneLook } from '../../frame/index.ts'
import {
  a4Document,
  bidiWithCodes,
  callApi,
  type Html,
  html,
  isHtml,
  showToast,
  signatureRow,
  summaryCards,
} from '../../kit/index.ts'
import { addMembers } from '../../shell/modules.ts'
import { withRight } from '../../shell/session.ts'
import { ATTENDANCE_QUERY } from './attendance/tab.ts'
import { hrQuery } from './filters.ts'
import { BALANCES_QUERY, LEAVE_WORDS, paidText, requestsQuery, SCOPE } from './leave/tab.ts'

interface Leaves {
  company: { name?: string } | null
  year: number
  summary: Record<
    'totalOpening' | 'totalAccrued' | 'totalUsed' | 'totalRemaining' | 'approvedRequestsCount',
    number
  >
  requests: LeaveRequest[]
  balances: LeaveBalance[]
}

interface Table<Row> {
  heading?: string
  columns: Record<string, (row: Row) => unknown>
  rows: readonly Row[]
  /** The text shown if there are no rows. */
  emptyText?: string
}

interface Sheet {
  title: string
  company: string | undefined
  subtitle: string
  facts: Record<string, unknown>
  cards?: Record<string, unknown>
  tables: Html[]
  signatures: readonly string[]
}

function tableOf<Row>({ heading, columns, rows, emptyText }: Table<Row>): Html {
  const cells = Object.values(columns)
  const draw = (value: unknown) => {
    if (isHtml(value)) return html`<td>${value}</td>`
    const text = String(value ?? '')
    // Codes and dates would otherwise break at their hyphens.
    return html`<td class="${!text.includes(' ') && 'whole'}"><bdi>${bidiWithCodes(text)}</bdi></td>`
  }
  return html`${heading && html`<h2>${heading}</h2>`}<table class="print-table">
    <thead><tr>${Object.keys(columns).map((label) => html`<th>${label}</th>`)}</tr></thead>
    <tbody>${rows.map((row) => html`<tr>${cells.map((cell) => draw(cell(row)))}</tr>`)}
      ${rows.length === 0 && emptyText && html`<tr><td class="print-empty" colspan="${cells.length}">${emptyText}</td></tr>`}</tbody></table>`
}

async function print(
  file: string,
  { title, company, subtitle, facts, cards = {}, tables, signatures }: Sheet,
): Promise<void> {
  const shown = Object.entries(cards).map(([label, value]) => ({ label, value }))
  const paper = a4Document({
    title,
    landscape: true,
    body: html`<header class="print-header">
        <div><div class="print-company-name">${company || 'VUVIDAZUR AZE'}</div><div>${subtitle}</div></div>
        <div>${Object.entries(facts).map(([label, value]) => html`<div>${label} <b><bdi>${String(value)}</bdi></b></div>`)}</div></header>
      ${summaryCards(shown)}${tables}${signatureRow(signatures)}`,
  })
  await openReportPreview(paper, `${file}.pdf`, title, true)
}

/** Loads the data to print. On failure, shows the reason and returns undefined. */
async function load<T>(path: string, failure: string): Promise<T | undefined> {
  const answer = await callApi<T>('GET', `tenant/hr/${path}`)
  if (answer.ok && answer.data) return answer.data
  showToast((!answer.ok && answer.message) || failure, 'error')
  return undefined
}

async function printAttendanceSheetReport(): Promise<void> {
  const data = await load<AttendanceSheet>(
    `attendance/print${hrQuery(ATTENDANCE_QUERY)}`,
    'تعذر تجهيز كشف الحضور للطباعة',
  )
  if (!data) return
  const { summary, records, company } = data
  await print('كشف_الحضور_والانصراف', {
    title: 'كشف الحضور والانصراف التفصيلي',
    company: (company as { name?: string }).name,
    subtitle: 'إدارة الموارد البشرية وشؤون العاملين — كشف الحضور والانصراف الرسمي',
    facts: { 'تاريخ الإصدار:': getLocalToday(), 'إجمالي السجلات:': summary.totalRecords },
    cards: {
      'إجمالي الحضور': summary.presentCount,
      التأخير: `${summary.lateCount} (${summary.totalLateMinutes} د)`,
      الغياب: summary.absentCount,
      'إجمالي ساعات العمل': formatMinutesToHHMM(summary.totalWorkedMinutes),
      'إجمالي الإضافي': `${summary.totalOvertimeHours} س`,
    },
    tables: [
      tableOf<ListedAttendance>({
        rows: records,
        columns: {
          الكود: ({ code }) => code,
          التاريخ: ({ attendance_date }) => attendance_date,
          الموظف: ({ employee_name, employee_code }) => `${employee_name} (${employee_code})`,
          القسم: ({ department_name }) => department_name || '-',
          حضور: ({ check_in }) => check_in || '-',
          انصراف: ({ check_out }) => check_out || '-',
          'ساعات العمل': (record) => formatMinutesToHHMM(getAttendanceWorkedMinutes(record)),
          'التأخير (د)': ({ late_minutes }) => late_minutes || 0,
          'الإضافي (س)': ({ overtime_hours }) => overtime_hours || 0,
          الحالة: ({ status }) => status,
        },
      }),
    ],
    signatures: ['إعداد الموارد البشرية', 'مراجعة الشؤون الإدارية', 'اعتماد المدير العام'],
  })
}

/** The years in which the printed requests begin, because the list may contain all years. */
export function yearsOf(requests: readonly Pick<LeaveRequest, 'start_date'>[], year: unknown): string {
  const years = requests.map(({ start_date }) => start_date.slice(0, 4)).sort()
  const first = years[0] ?? String(year)
  const last = years.at(-1) ?? String(year)
  return first === last ? first : `${first} - ${last}`
}

async function printLeaveRequestsReport(): Promise<void> {
  const query = requestsQuery({ section: 'REQUESTS' })
  const data = await load<Leaves>(`leaves/print${query}`, 'تعذر تجهيز سجل طلبات الإجازات للطباعة')
  if (!data) return
  const { requests, company, year } = data
  const requestsWith = (...states: string[]) => requests.filter(({ status }) => states.includes(status))
  const days = requestsWith('APPROVED').reduce((sum, { days_count }) => sum + (Number(days_count) || 0), 0)
  await print('سجل_طلبات_الإجازات', {
    title: 'سجل طلبات الإجازات ودورة الاعتماد',
    company: company?.name,
    subtitle: `إدارة الموارد البشرية — سجل طلبات الإجازات ودورة الاعتماد الرسمية لعام (${yearsOf(requests, year)})`,
    facts: { 'تاريخ الطباعة:': getLocalToday(), 'إجمالي الطلبات:': requests.length },
    cards: {
      'إجمالي الطلبات': requests.length,
      'الطلبات المعتمدة': `${requestsWith('APPROVED').length} (${days} يوم)`,
      'قيد الاعتماد': requestsWith('PENDING').length,
      'مرفوضة / ملغاة': requestsWith('REJECTED', 'CANCELLED', 'REVERSED').length,
    },
    tables: [
      tableOf<LeaveRequest>({
        rows: requests,
        emptyText: 'لا توجد طلبات إجازة مطابقة لخيارات البحث المحددة.',
        columns: {
          'رقم الطلب': ({ code }) => code,
          الموظف: ({ employee_name, employee_code }) => `${employee_name} (${employee_code})`,
          القسم: ({ department_name }) => department_name || '-',
          'نوع الإجازة': (request) =>
            html`${request.leave_type_name} — ${colouredText(paidText(request), request.is_paid ? 'success' : 'warning')}`,
          'من تاريخ': ({ start_date }) => start_date,
          'إلى تاريخ': ({ end_date }) => end_date,
          الأيام: ({ days_count }) => days_count,
          'السبب / البيان': ({ reason }) => reason || '-',
          'الحالة والاعتماد': ({ status, approved_by_name }) =>
            html`<b>${stateOf(status)}</b>${approved_by_name && ` — ${approved_by_name}`}`,
        },
      }),
    ],
    signatures: ['إعداد شؤون الموظفين', 'مراجعة مدير الموارد البشرية', 'اعتماد الإدارة'],
  })
}

const colouredText = (text: string, tone: Tone): Html =>
  html`<span class="whole ${toneLook(tone)}">${text}</span>`

const stateOf = (status: string): Html => colouredText(...(LEAVE_WORDS[status] ?? [status, 'quiet']))

const daysLeft = ({ remaining_balance }: LeaveBalance): string => `${remaining_balance || 0} يوم`

const balanceColumns = (
  showDays: (days: number, mark: string, tone: Tone) => unknown,
): Table<LeaveBalance>['columns'] => ({
  'الموظف والكود': ({ employee_name, employee_code }) => `${employee_name} (${employee_code})`,
  القسم: ({ department_name }) => department_name || '-',
  'نوع الإجازة': ({ leave_type_name }) => leave_type_name,
  افتتاحي: ({ opening_balance }) => opening_balance || 0,
  المستحق: ({ accrued_days }) => showDays(accrued_days || 0, '+', 'success'),
  المستخدم: ({ used_days }) => showDays(used_days || 0, '-', 'danger'),
  معلق: ({ pending_days }) => showDays(pending_days || 0, '', 'warning'),
  'الرصيد المتبقي': (balance) =>
    html`<b>${balance.remaining_balance < 0 ? colouredText(daysLeft(balance), 'danger') : daysLeft(balance)}</b>`,
})

async function printLeaveBalancesReport(): Promise<void> {
  const query = hrQuery(BALANCES_QUERY, { section: 'BALANCES' })
  const data = await load<Leaves>(`leaves/print${query}`, 'تعذر تجهيز بيان أرصدة الإجازات للطباعة')
  if (!data) return
  const { balances, company, year, summary } = data
  const employees = new Set(balances.map(({ employee_id }) => employee_id)).size
  await print('بيان_أرصدة_الإجازات', {
    title: 'بيان أرصدة إجازات الموظفين',
    company: company?.name,
    subtitle: `إدارة الموارد البشرية — بيان أرصدة إجازات الموظفين الرسمية لعام (${year})`,
    facts: { 'تاريخ الطباعة:': getLocalToday(), 'إجمالي الموظفين:': employees },
    cards: {
      'عدد الموظفين': employees,
      'إجمالي الافتتاحي': summary.totalOpening || 0,
      'إجمالي المستحق': `+${summary.totalAccrued || 0}`,
      'إجمالي المستخدم': `-${summary.totalUsed || 0}`,
      'إجمالي المتبقي': `${summary.totalRemaining || 0} يوم`,
    },
    tables: [
      tableOf<LeaveBalance>({
        rows: balances,
        emptyText: 'لا توجد أرصدة إجازات مطابقة لخيارات البحث المحددة.',
        columns: balanceColumns(
          (days, mark, tone) => html`<bdi>${colouredText(`${mark}${days}`, days ? tone : 'quiet')}</bdi>`,
        ),
      }),
    ],
    signatures: ['إعداد مسؤول الإجازات', 'مراجعة الشؤون الإدارية', 'اعتماد الإدارة المالية'],
  })
}

async function printLeaveStatementReport(): Promise<void> {
  const query = hrQuery({ ...SCOPE, status: 'leaveStatus', year: 'leaveYear' })
  const data = await load<Leaves>(`leaves/print${query}`, 'تعذر تجهيز بيان الإجازات للطباعة')
  if (!data) return
  const { balances, requests, company, year, summary } = data
  await print('بيان_الإجازات_والأرصدة', {
    title: 'بيان الإجازات وأرصدة الموظفين',
    company: company?.name,
    subtitle: `بيان أرصدة واستخدامات إجازات الموظفين لعام (${year})`,
    facts: {
      'تاريخ الإصدار:': getLocalToday(),
      'إجمالي الطلبات المعتمدة:': summary.approvedRequestsCount,
    },
    tables: [
      tableOf<LeaveBalance>({
        heading: '1. ملخص أرصدة إجازات الموظفين',
        rows: balances,
        columns: { ...balanceColumns((days) => days), 'الرصيد المتبقي': daysLeft },
      }),
      tableOf<LeaveRequest>({
        heading: '2. بيان حركات وطلبات الإجازات التفصيلي',
        rows: requests,
        columns: {
          'رقم الطلب': ({ code }) => code,
          الموظف: ({ employee_name }) => employee_name,
          'نوع الإجازة': ({ leave_type_name }) => leave_type_name,
          'من تاريخ': ({ start_date }) => start_date,
          'إلى تاريخ': ({ end_date }) => end_date,
          الأيام: ({ days_count }) => days_count,
          الحالة: ({ status }) => stateOf(status),
        },
      }),
    ],
    signatures: ['إعداد الموارد البشرية', 'مراجعة مدير القسم', 'اعتماد الإدارة العليا'],
  })
}

export const members = addMembers(
  withRight('hr.attendance.print', { printAttendanceSheetReport }),
  withRight('hr.leave.print', {
    printLeaveRequestsReport,
    printLeaveBalancesReport,
    printLeaveStatementReport,
  }),
)
