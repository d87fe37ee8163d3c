/** Who has changed what: the latest acts in the company, to look through, to keep and to print. */
import type { AuditLogEntry } from '../../../../src/company/auditLog.ts'
import { PRINT_TOOL, toolButton } from '../../../frame/index.ts'
import {
  type ActEvent,
  act,
  type Html,
  html,
  icon,
  readFields,
  render,
  selectOptions,
  statusCard,
} from '../../../kit/index.ts'
import { erpModules } from '../../../shell/modules.ts'
import { drawLoaded } from '../loading.ts'
import { ALL_COLUMNS, cellOf, columnWidths } from './columns.ts'
import { showAuditDetailsModal } from './details.ts'
import { exportAuditLogsToCsv, printAuditLogsTable } from './output.ts'
import { type AuditFilters, auditLogsState, filterLogs, keepLogs } from './state.ts'

const renderAuditLogsView = (view: HTMLElement): Promise<void> =>
  drawLoaded<{ logs: AuditLogEntry[] }>(view, {
    wait: 'جاري تحميل سجل التدقيق والرقابة...',
    failed: 'تعذر تحميل سجل التدقيق والرقابة',
    paths: { logs: 'audit-logs?limit=100' },
    draw: ({ logs }) => {
      keepLogs(logs)
      return screen(auditLogsState.logs)
    },
  })

const screen = (logs: readonly AuditLogEntry[]): Html => html`<div class="screen"><section class="card list">
  <header class="card-header">
    <div class="card-title"><h2>سجل التدقيق والامتثال والرقابة</h2>
      <p class="cell-note">سجل تاريخي دقيق للقراءة فقط، يتم تدوينه وتوثيقه آلياً ومحمي من التعديل لجميع أنشطة المنظومة</p></div>
    <span class="badge" role="status" id="audit-count">${logs.length} عملية مسجلة</span>
    ${toolButton({ text: 'تصدير Excel', tooltip: 'تصدير السجل إلى ملف جدول بيانات', icon: 'export' }, act('click', exportAuditLogsToCsv))}
    ${toolButton({ ...PRINT_TOOL, tooltip: 'طباعة السجل الرسمي' }, act('click', printAuditLogsTable))}
  </header>
  <form class="toolbar" role="search" id="audit-filters" ${act('input', applyAuditFilters)} ${act('submit', applyAuditFilters)}>
    <input type="search" class="input" name="searchQuery" aria-label="بحث" placeholder="بحث في سجل التدقيق (المستخدم، الإجراء، الكيان)...">
    ${choice(logs, 'selectedCompany', 'company_name', 'جميع الشركات')}
    ${choice(logs, 'selectedModule', 'module_label', 'جميع وحدات النظام')}
    ${choice(logs, 'selectedAction', 'action_label', 'جميع العمليات')}
    <button type="button" class="btn btn-quiet" ${act('click', resetAuditFilters)}>${icon('undo')}إعادة ضبط</button>
  </form>
  <div class="table-wrap"><table class="table audit-table">
    <colgroup>${columnWidths}<col></colgroup>
    <thead><tr>${ALL_COLUMNS.map(({ header }) => html`<th>${header}</th>`)}<th class="table-actions"><span class="unseen">عرض التفاصيل</span></th></tr></thead>
    <tbody id="audit-rows">${renderAuditLogsTableRows(logs)}</tbody>
  </table></div>
</section></div>`

/** One company's rows need no choice between companies. */
function choice(
  logs: readonly AuditLogEntry[],
  name: keyof AuditFilters,
  label: 'company_name' | 'module_label' | 'action_label',
  all: string,
): Html {
  const labels = [...new Set(logs.map((row) => row[label] ?? ''))].filter(Boolean)
  if (name === 'selectedCompany' && labels.length < 2) return html``
  const options = labels.map((text) => ({ id: text, name: text }))
  return html`<select class="input" name="${name}" aria-label="${all}">${selectOptions(options, { stored: '', none: all })}</select>`
}

function applyAuditFilters({ currentTarget }: ActEvent<'input' | 'submit'>): void {
  filterBy(currentTarget as HTMLFormElement)
}

function resetAuditFilters({ currentTarget }: ActEvent<'click'>): void {
  const form = currentTarget.closest('form') as HTMLFormElement
  form.reset()
  filterBy(form)
}

function filterBy(form: HTMLFormElement): void {
  filterLogs({ selectedCompany: '', ...readFields<Omit<AuditFilters, 'selectedCompany'>>(form) })
  const { logs, filteredLogs } = auditLogsState
  const screen = form.closest('.screen') as HTMLElement
  const place = (id: string) => screen.querySelector(`#${id}`) as HTMLElement
  render(place('audit-rows'), renderAuditLogsTableRows(filteredLogs))
  render(place('audit-count'), html`${filteredLogs.length} من ${logs.length} عملية`)
}

const renderAuditLogsTableRows = (rows: readonly AuditLogEntry[]): Html =>
  rows.length > 0 ? html`${rows.map(auditRow)}` : NOTHING_FOUND

const auditRow = (row: AuditLogEntry): Html => html`<tr>
  ${ALL_COLUMNS.map((column) => html`<td>${cellOf(column, row)}</td>`)}
  <td class="table-actions"><button type="button" class="btn btn-sm btn-quiet" title="عرض تفاصيل العملية" aria-label="عرض التفاصيل"
    ${act('click', showAuditDetailsModal, row.id)}>${icon('view')}</button></td></tr>`

const NOTHING_FOUND = html`<tr><td class="table-empty" colspan="${ALL_COLUMNS.length + 1}">${statusCard({
  state: 'empty',
  title: 'لا توجد سجلات تدقيق مطابقة للمحددات',
  text: 'جرّب تغيير كلمات البحث أو إعادة ضبط الفلاتر',
})}</td></tr>`

Object.assign(erpModules, {
  renderAuditLogsView,
  showAuditDetailsModal,
  exportAuditLogsToCsv,
  printAuditLogsTable,
})
