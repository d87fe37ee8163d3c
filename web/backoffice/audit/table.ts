import { arabicNumber } from '../../../core/audit/wording.ts'
import type { AuditLogEntry, AuditLogPage } from '../../../src/backoffice/audit/log.ts'
import { badge } from '../../frame/lists/wording.ts'
import { type ActEvent, act, type Html, html, icon, selectOptions, statusCard } from '../../kit/index.ts'
import { formatDate, pageButtons } from '../frame/index.ts'
import { openAuditDetailsModal } from './details.ts'
import { pagesAround } from './ranges.ts'
import { isFiltered } from './state.ts'

interface Steps {
  openPage(page: number): unknown
  setLimit(event: ActEvent<'change'>): unknown
  clearFilters(): unknown
}

/** The entries of one page, with the buttons for the other pages. */
export const logPart = ({ logs, pagination }: AuditLogPage, steps: Steps): Html => html`
  ${logs.length > 0 ? table(logs) : emptyCard(steps)}
  <footer class="list-pages">${counter(pagination)}${pagination.totalPages > 1 && pager(pagination, steps)}</footer>`

const emptyCard = ({ clearFilters }: Steps): Html =>
  isFiltered()
    ? statusCard({
        state: 'empty',
        title: 'لا توجد سجلات تدقيق مطابقة',
        text: 'لم يتم العثور على أي عمليات مسجلة تطابق معايير البحث أو التصفية المختارة.',
        actions: html`<button type="button" class="btn" ${act('click', clearFilters)}>${icon('unfilter')}إعادة ضبط خيارات البحث والتصفية</button>`,
      })
    : statusCard({
        state: 'empty',
        title: 'لا توجد سجلات تدقيق مسجلة',
        text: 'سجل التدقيق فارغ حالياً. سيبدأ النظام بتسجيل كافة العمليات والأنشطة الإدارية والتشغيلية تلقائياً.',
      })

const HEADINGS = [
  'التاريخ والوقت',
  'المستخدم المنفذ',
  'الدور والصلاحية',
  'الشركة التابعة',
  'نوع العملية',
  'وحدة النظام',
  'وصف العملية',
  'النتيجة',
  'عنوان IP',
]

const table = (
  logs: readonly AuditLogEntry[],
): Html => html`<div class="table-wrap"><table class="table audit-table">
  <thead><tr>${HEADINGS.map((heading) => html`<th scope="col">${heading}</th>`)}<th scope="col" class="table-actions">التفاصيل</th></tr></thead>
  <tbody>${logs.map(row)}</tbody>
</table></div>`

function row(log: AuditLogEntry): Html {
  const { id, created_at, actor_timezone, user_name, outcome } = log
  return html`<tr>
    <td><span title="${created_at} (UTC)">${formatDate(created_at)}</span>${
      actor_timezone &&
      html`<small class="cell-note" title="النطاق الزمني لمنفذ العملية"><bdi>${actor_timezone}</bdi></small>`
    }</td>
    <td><span class="user-name"><span class="avatar avatar-user" aria-hidden="true">${user_name?.slice(0, 2).toUpperCase() || 'U'}</span>${actorName(user_name)}</span></td>
    <td>${badge(log.user_role)}</td>
    <td>${log.company_name}</td>
    <td>${badge(log.action_label, 'info')}</td>
    <td>${badge(log.module_label)}</td>
    <td>${log.summary_ar}</td>
    <td>${outcome === 'SUCCESS' ? badge('ناجح', 'success') : badge('فشل', 'danger')}</td>
    <td><bdi>${log.ip_address || '127.0.0.1'}</bdi></td>
    <td class="table-actions"><button type="button" class="btn btn-sm" title="استعراض تفاصيل العملية ومقارنة التغييرات"
      ${act('click', openAuditDetailsModal, id)}>${icon('view')}تفاصيل</button></td>
  </tr>`
}

const ACTORS: Readonly<Record<string, string>> = {
  System: 'النظام',
  SuperAdmin: 'المسؤول العام',
  'QORVELIUM Platform SuperAdmin': 'المسؤول العام',
}

const actorName = (name: string | null): string => ACTORS[name ?? ''] ?? (name || 'النظام')

type Pages = AuditLogPage['pagination']

function counter({ total, page, limit }: Pages): Html {
  const from = total === 0 ? 0 : (page - 1) * limit + 1
  const to = Math.min(total, page * limit)
  return html`<p class="text-soft">عرض ${arabicNumber(from)} - ${arabicNumber(to)} من إجمالي ${arabicNumber(total)} عملية</p>`
}

const LIMITS = [10, 25, 50, 100].map((limit) => ({ id: limit, name: String(limit) }))

const pager = ({ page, limit, totalPages }: Pages, { openPage, setLimit }: Steps): Html => html`
  ${pageButtons(
    page,
    totalPages,
    openPage,
    html`${pagesAround(page, totalPages).map(
      (one) =>
        html`<button type="button" class="btn btn-sm ${one === page && 'btn-primary'}" ${one === page && html`aria-current="page"`} ${act('click', openPage, one)}>${String(one)}</button>`,
    )}`,
  )}
  <p>صفحة ${String(page)} من ${String(totalPages)}</p>
  <label class="toolbar-box">عدد السجلات بالصفحة:
    <select class="input" ${act('change', setLimit)}>${selectOptions(LIMITS, { stored: limit })}</select></label>`
