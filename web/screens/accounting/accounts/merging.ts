/** Dialog that adds the missing accounts of the standard chart. */
import type { MergePreview } from '../../../../src/ledger/chart/template.ts'
import { figureCard } from '../../../frame/index.ts'
import { approvalField, callApi, type Html, html, openForm, showToast } from '../../../kit/index.ts'
import { addMembers } from '../../../shell/modules.ts'
import { withRight } from '../../../shell/session.ts'
import { switchAccTab } from '../workspace.ts'

const COVERAGE = [
  ['الأصول', 'نقدية وبنوك وعملاء ومخزون، وأصول ثابتة وغير ملموسة ومشروعات تحت التنفيذ.'],
  ['الالتزامات', 'موردون وقروض وضرائب وتأمينات، ومصروفات مستحقة ودفعات مقدمة.'],
  ['حقوق الملكية', 'رأس المال والاحتياطيات والأرباح المرحلة وجاري الشركاء.'],
  ['الإيرادات', 'مبيعات البضائع والمنتجات المصنعة، وإيرادات المقاولات والخدمات.'],
  ['تكلفة المبيعات', 'مشتريات وخامات وأجور إنتاج، وتكاليف صناعية وتكاليف مشروعات.'],
  ['المصروفات التشغيلية والعمومية', 'رواتب وإيجارات ومرافق وصيانة وتسويق وإهلاك ومصروفات تمويلية.'],
]

export async function openMergeAccountsModal(): Promise<void> {
  const preview = await callApi<MergePreview>('GET', 'tenant/chart-of-accounts/merge-preview')
  if (!preview.ok) return showToast(preview.message, 'error')
  const merged = await openForm<{ managerPassword: string }, unknown>({
    title: 'دمج وتحديث شجرة الحسابات بالدليل القياسي الموحد',
    icon: 'merge',
    note: 'توسيع دليل الحسابات ليدعم الأنشطة التجارية والصناعية والمقاولات والخدمات',
    body: html`${summary(preview.data)}
      ${approvalField({
        label: 'كلمة مرور حماية العمليات والمدير (إذا كانت مفعلة)',
        hint: 'مطلوبة فقط إذا كانت حماية الحركات مفعلة في إعدادات أمان الشركة.',
        required: false,
        more: html`placeholder="أدخل كلمة مرور حماية العمليات للمتابعة..."`,
      })}`,
    submit: { label: 'تأكيد وتنفيذ الدمج الآن', busy: 'جاري الدمج والتحديث...' },
    onSubmit: ({ managerPassword: password }) =>
      callApi('POST', 'tenant/chart-of-accounts/merge-execute', {
        adminApproval: { password, action: 'MERGE_UNIVERSAL_CHART_OF_ACCOUNTS' },
      }),
  })
  if (!merged) return
  showToast(merged.message, 'success')
  await switchAccTab('accounts')
}

const summary = ({ existingCount, toAddCount }: MergePreview): Html =>
  html`<p class="text-success"><b>ضمان الأمان المحاسبي والنزاهة الرقمية:</b> عملية الدمج <b>لا تمس ولا تعدل</b> أي رصيد قائم، ولا تحذف أي حساب مسجل، ولا تكسر أي قيد محاسبي تاريخي. ستقوم العملية فقط بإضافة الحسابات والهياكل الرئيسية المفقودة وتنظيم الشجرة الهرمية.</p>
    <div class="figures">
      ${figureCard('الحسابات المسجلة حالياً', existingCount)}
      ${figureCard('حسابات وهياكل جديدة ستضاف', `+${toAddCount}`)}
    </div>
    <p><b>التغطية الشاملة للأنشطة في الدليل الموحد:</b></p>
    <ul>${COVERAGE.map(([group, accounts]) => html`<li><b>${group}:</b> ${accounts}</li>`)}</ul>`

export const members = addMembers(
  // The dialog begins with a preview of the merged chart.
  withRight('accounting.account.edit', withRight('accounting.account.view', { openMergeAccountsModal })),
)
