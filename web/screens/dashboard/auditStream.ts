import type { AuditNotice } from '../../../src/company/auditLog.ts'
import { formatDateTime, formatShortDate, getLocalDateString } from '../../engines/index.ts'
import { act, answerView, callApi, type Html, html, latest, loadingCard, render } from '../../kit/index.ts'
import { screenLink } from '../../shell/routes.ts'

export const auditCard = (): Html => html`<section class="card">
  <header class="card-header"><h2 class="card-title">سجل العمليات والأمان الموثق <bdi>(Audit Trail)</bdi></h2>
    ${screenLink('#/settings/audit', 'عرض السجل الكامل', 'btn-quiet')}</header>
  <div id="dashboard-audit-container">${loadingCard('جاري قراءة سجل العمليات...')}</div>
</section>`

export async function fillAuditStream(): Promise<void> {
  const area = document.getElementById('dashboard-audit-container')
  if (!area) return
  const isLatest = latest(area)
  const answer = await callApi<AuditNotice[]>('GET', 'tenant/audit-logs?limit=5')
  if (!isLatest()) return
  const empty = { title: 'لا توجد حركات تدقيق سابقة.' }
  render(area, answerView(answer, { empty, retry: act('click', fillAuditStream) }, noticeTable))
}

function noticeTable(notices: readonly AuditNotice[]): Html {
  return html`<div class="table-wrap"><table class="table">
    <thead><tr><th>التوقيت</th><th>المستخدم</th><th>الإجراء</th><th>الوحدة</th><th>النوع</th></tr></thead>
    <tbody>${notices.map(noticeRow)}</tbody>
  </table></div>`
}

function noticeRow({ created_at, user_name, action_label, module_label, entity_label }: AuditNotice): Html {
  return html`<tr>
    <td class="code" title="${formatDateTime(created_at)}">${formatShortDate(getLocalDateString(created_at))}</td>
    <td class="strong">${user_name || 'النظام'}</td>
    <td><span class="badge badge-info">${action_label}</span></td>
    <td><span class="badge">${module_label}</span></td>
    <td>${entity_label || '-'}</td>
  </tr>`
}
