/** Suspends and reactivates companies. */
import { confirmDialog, html, notice, openForm, textareaField } from '../../kit/index.ts'
import { refreshScreen, saApi } from '../frame/index.ts'

const setStatus = (id: string, status: 'SUSPENDED' | 'ACTIVE', reason?: string) =>
  saApi('POST', `companies/${encodeURIComponent(id)}/status`, { status, reason })

export async function openSuspendCompanyModal(companyId: string, companyName: string): Promise<void> {
  const warning = html`<strong>إجراء أمني حاسم:</strong>
    <p>أنت على وشك إيقاف حساب شركة "<strong>${companyName}</strong>".</p>
    <p>سيؤدي هذا الإجراء فوراً إلى:</p>
    <ul>
      <li>رفض أي محاولات تسجيل دخول جديدة من تطبيق ويندوز المكتبي.</li>
      <li><strong>ضمان الأمان:</strong> تظل قواعد البيانات المحاسبية والمعاملات المالية المحلية للعميل محفوظة تماماً دون أي مساس أو حذف.</li>
    </ul>`
  const reason = textareaField({
    id: 'reason',
    label: 'سبب الإيقاف (مطلوب للتوثيق الإداري في سجل التدقيق):',
    required: true,
    more: html`placeholder="اكتب سبب الإيقاف بالتفصيل (مثال: بطلب رسمي من العميل، مخالفة شروط الاستخدام...)"
      data-missing="سبب الإيقاف مطلوب لإتمام العملية."`,
  })
  const suspended = await openForm<{ reason: string }, unknown>({
    title: `تأكيد إيقاف حساب الشركة — ${companyName}`,
    body: html`${notice('danger', 'warning', warning)}${reason}`,
    submit: { label: 'تأكيد إيقاف الشركة', busy: 'جاري إيقاف الحساب...', danger: true },
    onSubmit: ({ reason }) => setStatus(companyId, 'SUSPENDED', reason.trim()),
    done: `تم إيقاف حساب شركة "${companyName}" بنجاح.`,
  })
  if (suspended) await refreshScreen()
}

export async function handleReactivateCompany(companyId: string, companyName: string): Promise<void> {
  const reactivated = await confirmDialog({
    title: 'تفعيل واستئناف',
    text: `هل أنت متأكد من رغبتك في إعادة تفعيل حساب شركة "${companyName}" فوراً؟`,
    submit: { label: 'تفعيل واستئناف', busy: 'جارٍ التفعيل...' },
    onSubmit: () => setStatus(companyId, 'ACTIVE'),
    done: `تم إعادة تفعيل حساب شركة "${companyName}" بنجاح.`,
  })
  if (reactivated) await refreshScreen()
}
