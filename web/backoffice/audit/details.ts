import type { AuditLogDetails } from '../../../src/backoffice/audit/log.ts'
import { badge } from '../../frame/lists/wording.ts'
import {
  type Answer,
  cancelButton,
  fact,
  type Html,
  html,
  loadInDialog,
  modalHeader,
  openModal,
} from '../../kit/index.ts'
import { formatDate, saApi } from '../frame/index.ts'

export async function openAuditDetailsModal(id: string): Promise<void> {
  const log = await loadInDialog(
    {
      heading: {
        title: 'تفاصيل العملية الإدارية والرقابة',
        icon: 'view',
        note: 'استعراض السجل الشامل، القيم المعدلة، والبيانات الوصفية للعملية',
      },
      size: 'modal-lg',
      wait: 'جاري استرجاع التفاصيل الكاملة للسجل...',
      failed: 'خطأ في استرجاع السجل',
    },
    loadDetails(id),
  )
  if (log) void openModal(details(log), 'modal-lg')
}

async function loadDetails(id: string): Promise<Answer<AuditLogDetails>> {
  const answer = await saApi<AuditLogDetails>('GET', `audit-logs/${encodeURIComponent(id)}`, undefined, {
    fallback: 'تعذر تحميل بيانات السجل.',
  })
  return answer.ok || answer.status < 400
    ? answer
    : { ...answer, message: 'تعذر جلب تفاصيل سجل التدقيق من الخادم.' }
}

function details(log: AuditLogDetails): Html {
  const zone = log.actor_timezone
  const note = [`معرف العملية: ${log.id}`, formatDate(log.created_at), zone && `نطاق المنفذ: ${zone}`]
  return html`${modalHeader({ title: log.action_label, icon: 'history', note: note.filter(Boolean).join(' \u200f• ') })}
    <div class="modal-body">
      <section class="audit-summary">
        <p>${badge(log.action_label, 'info')} ${badge(log.module_label)}
          ${log.outcome === 'SUCCESS' ? badge('تمت بنجاح', 'success') : badge('فشلت / رُفضت', 'danger')}</p>
        <p class="strong">${log.summary_ar}</p>
      </section>
      ${facts(log)}${changes(log.breakdown)}
    </div>
    <footer class="modal-footer">${cancelButton('إغلاق')}</footer>`
}

/** An unknown value gets no line. */
const known = (label: string, value: string | null | undefined): Html =>
  html`${value && html`<small class="cell-note">${label} <bdi>${value}</bdi></small>`}`

const facts = (log: AuditLogDetails): Html => html`<dl class="facts audit-facts">
  ${fact(
    'المستخدم المنفذ:',
    html`<strong>${log.user_name || 'النظام'}</strong>${known('الدور:', log.user_role)}${known('ID:', log.user_id)}`,
  )}
  ${fact(
    'المنشأة والكيان المستهدف:',
    html`<strong>${log.company_name}</strong>${known('نوع الكيان:', log.entity_label || log.entity_type || '-')}
      ${log.target_entity_name && badge(`المستهدف: ${log.target_entity_name}`, 'warning')}${known('ID:', log.entity_id)}`,
  )}
  ${fact('عنوان IP والشبكة:', html`<bdi dir="ltr">${log.ip_address || '127.0.0.1'}</bdi>`)}
  ${fact('الوقت القياسي ونطاق المنفذ:', html`<bdi dir="ltr">${log.created_at}</bdi>${known('نطاق المنفذ:', log.actor_timezone)}`)}
</dl>`

type Changes = AuditLogDetails['breakdown']

function changes(breakdown: Changes): Html {
  if (breakdown.length === 0)
    return html`<p class="audit-unchanged">لا توجد حقول بيانات تفصيلية مسجلة لهذه العملية (عملية وصول أو إجراء أمني قياسي).</p>`
  return html`<section>
    <h3>مقارنة التغييرات والقيم المسجلة (${String(breakdown.length)} حقول معدلة):</h3>
    <div class="table-wrap"><table class="table audit-changes">
      <thead><tr><th scope="col">اسم الحقل / الخاصية</th><th scope="col">القيمة السابقة</th><th scope="col">القيمة الجديدة</th></tr></thead>
      <tbody>${breakdown.map(change)}</tbody>
    </table></div>
  </section>`
}

/** Secret values are masked with a fixed length. */
function change({ key, label, isSensitive, oldValue, newValue }: Changes[number]): Html {
  const [before, after] = isSensitive ? ['••••••••', '••••••••'] : [oldValue, newValue]
  return html`<tr><td><strong>${label || key}</strong><small class="cell-note"><bdi>${key}</bdi></small></td>
    <td class="text-soft">${before ?? '-'}</td><td><strong>${after ?? '-'}</strong></td></tr>`
}
