/** Deletes the company's transactions and records, and keeps its accounts, users and settings. */
import {
  APPROVAL_REQUIRED,
  act,
  approvalField,
  callApi,
  type Html,
  html,
  icon,
  isApprovalRequired,
  notice,
  readFields,
  render,
  showApprovalField,
  showToast,
  submitWithButton,
} from '../../../kit/index.ts'
import { loadActiveFiscalYearConfig } from '../../../shell/fiscalYear.ts'
import { inputSaved } from '../../../shell/typedInput.ts'
import { accountingChanged } from '../../accounting/changes.ts'
import { confirmAction } from './question.ts'

const PHRASE = 'حذف بيانات العمليات'

const DELETED = [
  'كافة فواتير المبيعات وبنودها والتحصيلات.',
  'كافة فواتير المشتريات والتوريدات.',
  'كافة المنتجات وكمياتها وحركات المخزون ومستنداته.',
  'كافة أوامر الإنتاج والتصنيع.',
  'كافة قيود اليومية العامة والمصروفات ومسيرات الرواتب.',
  'كافة العملاء والموردين وأرصدتهم.',
  'كافة الموظفين وسجلات حضورهم وإجازاتهم وسلفهم.',
  'كافة المشروعات وقوائم المواد.',
]

export const renderDangerZone = (view: HTMLElement): void => render(view, screen())

const screen =
  (): Html => html`<form class="screen" id="safe-reset" data-stays novalidate ${act('submit', executeSafeReset)}>
  <section class="card card-danger">
    <header class="card-header">${icon('warning')}<h2 class="card-title">أداة إعادة ضبط وتصفير بيانات العمليات (Safe Reset Tool)</h2></header>
    <div class="card-body long-work">
      <p>تتيح هذه الأداة الإدارية تنظيف قاعدة البيانات وبدء العمل من نقطة الصفر الحقيقية، مع الحفاظ الكامل على بيانات شركتك وحساباتك.</p>
      ${notice('danger', 'delete', html`<strong>ما الذي سيتم حذفه وتصفيره؟</strong><ul class="two-columns">${DELETED.map((item) => html`<li>${item}</li>`)}</ul>`)}
      ${notice('success', 'shield', html`<strong>ما الذي سيبقى آمناً دون حذف؟</strong><p>إعدادات الشركة، المستخدمون، الصلاحيات، ودليل الحسابات الأساسي.</p>`)}
      <div class="long-work">
        <div class="field">
          <label class="field-label" for="confirmation">لتأكيد الحذف النهائي، اكتب العبارة التالية بدقة في الحقل أدناه: <strong class="text-danger nowrap">${PHRASE}</strong></label>
          <input type="text" class="input" id="confirmation" name="confirmation" dir="rtl" autocomplete="off" placeholder="اكتب هنا: ${PHRASE}">
        </div>
        ${approvalField({
          label: 'كلمة مرور حماية العمليات (المدير)',
          hint: 'مطلوبة عند تفعيل "حماية العمليات بكلمة مرور المدير" لتأكيد الهوية قبل تصفير البيانات وحذف السجلات.',
          required: false,
          more: html`placeholder="أدخل كلمة مرور حماية تعديل وحذف العمليات (إن كانت مفعّلة)"`,
        })}
      </div>
      <div class="toolbar">
        <button type="submit" class="btn btn-danger">${icon('delete')}تأكيد وتنفيذ مسح بيانات العمليات الآن</button>
        <a class="btn" href="#/dashboard">إلغاء والعودة للوحة التحكم</a>
      </div>
    </div>
  </section>
</form>`

interface ResetFields {
  confirmation: string
  managerPassword?: string
}

export async function executeSafeReset(): Promise<void> {
  const form = document.getElementById('safe-reset') as HTMLFormElement | null
  if (!form) return
  const { confirmation, managerPassword: password } = readFields<ResetFields>(form)
  const phrase = confirmation.trim()
  if (phrase !== PHRASE) return showToast(`يرجى كتابة عبارة التأكيد بدقة: ${PHRASE}`, 'warning')
  if (isApprovalRequired() && !password?.trim()) {
    showToast('يرجى إدخال كلمة مرور حماية العمليات (المدير) للمتابعة.', 'warning')
    return showApprovalField(form)
  }
  if (!(await confirmAction(LAST_QUESTION))) return
  const button = form.querySelector('[type=submit]') as HTMLButtonElement
  const answer = await submitWithButton(button, 'جارٍ إعادة ضبط بيانات العمليات...', () =>
    callApi('POST', 'tenant/reset-business-data', {
      confirmation: phrase,
      confirmationPhrase: phrase,
      txPassword: password,
      managerPassword: password,
      adminApproval: { password, txPassword: password },
    }),
  )
  if (!answer) return
  if (!answer.ok) {
    showToast(answer.message || 'فشل تنفيذ إعادة الضبط.', 'error')
    if (answer.code === APPROVAL_REQUIRED) showApprovalField(form)
    return
  }
  showToast(
    answer.message || 'تمت إعادة ضبط بيانات العمليات بنجاح، وأصبح النظام في حالة بدء نظيفة.',
    'success',
  )
  inputSaved(form)
  await loadActiveFiscalYearConfig()
  await accountingChanged()
  location.hash = '#/dashboard'
}

const LAST_QUESTION = {
  title: 'تحذير نهائي',
  icon: 'warning' as const,
  text: 'تحذير نهائي: هل أنت متأكد من رغبتك في حذف كافة المعاملات والعمليات وتصفير الأرصدة؟ لا يمكن التراجع عن هذا الإجراء.',
  label: 'حذف بيانات العمليات',
}
