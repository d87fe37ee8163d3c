/** The dialog with all details of an audit entry, including the old and new values. */
import type { AuditLogEntry } from '../../../../src/company/auditLog.ts'
import {
  callApi,
  cancelButton,
  type Html,
  html,
  loadInDialog,
  modalHeader,
  openModal,
} from '../../../kit/index.ts'
import { COLUMNS, cellOf, entityCell } from './columns.ts'

export async function showAuditDetailsModal(id: string): Promise<void> {
  const row = await loadInDialog(
    {
      heading: { title: 'تفاصيل العملية', icon: 'search' },
      size: 'modal-lg',
      wait: 'جاري تحميل تفاصيل العملية...',
      failed: 'تعذر تحميل تفاصيل العملية',
    },
    callApi<AuditLogEntry>('GET', `tenant/audit-logs/${encodeURIComponent(id)}`),
  )
  if (!row) return
  void openModal(
    html`${modalHeader({ title: `تفاصيل العملية: ${row.action_label}`, icon: 'search' })}
      <div class="modal-body audit-details">${basics(row)}${summary(row)}${changes(row)}${technical(row)}</div>
      <footer class="modal-footer">${cancelButton('إغلاق النافذة')}</footer>`,
    'modal-lg',
  )
}

const line = (label: string, value: Html | string): Html =>
  html`<div><dt>${label}</dt><dd>${value}</dd></div>`

function basics(row: AuditLogEntry): Html {
  const { time, user, role, company, action, module, result } = COLUMNS
  return html`<section><h3>بيانات العملية الأساسية</h3><dl class="facts">
    ${line(time.header, time.text(row))}
    ${[user, role, company, action, module].map((column) => line(column.header, cellOf(column, row)))}
    ${line('العنصر المتأثر', entityCell(row, `حالة العنصر: ${row.entity_status_label}`))}
    ${line(result.header, cellOf(result, row))}
  </dl></section>`
}

const summary = ({ summary_ar }: AuditLogEntry): Html =>
  html`<section><h3>تفاصيل التغييرات والبيان التوضيحي</h3><p class="note note-info">${summary_ar}</p></section>`

/** Some actions record only the new values. The old ones are then unknown, which is not the same as empty. */
const hasOldValues = ({ old_values, action }: AuditLogEntry): boolean =>
  Boolean(old_values) || /CREATE|ADD/.test(action)

function changes(row: AuditLogEntry): Html {
  const { breakdown } = row
  if (breakdown.length === 0)
    return html`<p class="audit-unchanged">لا توجد فروق تفصيلية أو حقول سابقة ومستحدثة مسجلة لهذه العملية (عملية توثيقية إجرائية).</p>`
  return html`<section><h3>القيم السابقة والجديدة</h3><div class="table-wrap"><table class="table audit-changes">
    <thead><tr><th>الحقل</th><th>القيمة السابقة</th><th>القيمة الجديدة</th></tr></thead>
    <tbody>${breakdown.map(
      ({ label, oldValue, newValue }) =>
        html`<tr><td class="strong">${label}</td><td><bdi>${hasOldValues(row) ? oldValue : 'غير مسجلة'}</bdi></td><td><bdi>${newValue}</bdi></td></tr>`,
    )}</tbody></table></div></section>`
}

const technical = ({ id, entity_id, ip_address, action }: AuditLogEntry): Html =>
  html`<details><summary>المعلومات الفنية والتشخيصية (للمسؤولين فقط)</summary><dl class="facts">
    ${Object.entries({
      'معرف العملية': id,
      'معرف العنصر': entity_id,
      'عنوان الشبكة (IP)': ip_address,
      'الرمز الإجرائي': action,
    }).map(([label, value]) => line(label, html`<span class="code">${value || '-'}</span>`))}
  </dl></details>`
