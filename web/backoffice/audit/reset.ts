import type { AuditReset } from '../../../src/backoffice/audit/archive.ts'
import { enableWhen, html, notice, openForm, refused, showToast } from '../../kit/index.ts'
import { refreshScreen, saApi } from '../frame/index.ts'
import { _saAuditState } from './state.ts'

const PHRASE = 'RESET_CENTRAL_AUDIT_LOG'

interface Confirmation {
  confirmation: string
}

const isConfirmed = ({ confirmation }: Confirmation): boolean => confirmation.trim() === PHRASE

/** Archives the whole log and empties it. The server allows this to the primary administrator only. */
export async function openResetAuditLogsModal(): Promise<void> {
  const reset = await openForm<Confirmation, AuditReset>({
    title: 'إعادة ضبط سجل التدقيق المركزي وبدء السجل من الصفر',
    icon: 'warning',
    size: 'modal-md',
    body: html`${warning()}
      <div class="field">
        <label class="field-label" for="confirmation">يرجى كتابة العبارة التالية للتأكيد: <mark><bdi>${PHRASE}</bdi></mark></label>
        <input class="input code" id="confirmation" name="confirmation" autocomplete="off" spellcheck="false"
          placeholder="اكتب ${PHRASE} هنا...">
      </div>`,
    submit: {
      label: 'تأكيد أخذ النسخة الاحتياطية وإعادة الضبط فوراً',
      busy: 'جاري أخذ النسخة الاحتياطية وتصفير السجلات...',
      danger: true,
    },
    cancelLabel: 'إلغاء الأمر',
    onOpen: (form) => enableWhen(form, isConfirmed),
    onSubmit: (fields) =>
      isConfirmed(fields)
        ? saApi<AuditReset>(
            'POST',
            'audit-logs/reset',
            { confirmationText: PHRASE },
            { fallback: 'فشلت عملية إعادة ضبط السجل' },
          )
        : refused('يرجى كتابة نص التأكيد بدقة.'),
  })
  if (!reset) return
  showToast(
    `تمت إعادة ضبط سجل التدقيق بنجاح وبدء السجل من الصفر. تم حفظ النسخة: ${reset.data.backupFile}`,
    'success',
  )
  _saAuditState.page = 1
  await refreshScreen()
}

const warning = () =>
  notice(
    'danger',
    'shield',
    html`<strong>إجراء أمني رفيع المستوى — مقصور على المسؤول العام الأساسي:</strong>
      <ul>
        <li>سيقوم النظام بإنشاء <strong>نسخة احتياطية أرشيفية معتمدة ومؤرخة فوراً</strong> في مجلد النسخ الاحتياطية مصحوبة ببصمة تشفير رقمية SHA-256.</li>
        <li>سيتم تصفير سجلات التدقيق المركزية الحالية (<strong>${String(_saAuditState.totalLogs)} عملية مسجلة</strong>) بالكامل لتبدأ لوحة التحكم المركزية من الصفر.</li>
        <li><strong>سلامة البيانات:</strong> لا تتأثر أي حسابات أو شركات أو قيود محاسبية أو إعدادات للنظام بهذه العملية.</li>
        <li>سجل التدقيق الجديد سيسجل فقط عمليات الإدارة المركزية للمسؤولين ويمنع تماماً دخول العمليات التشغيلية لعملاء ERP.</li>
      </ul>`,
  )
