/** The settings of the password that protects sensitive transactions, with a form to test the password. */
import type { ProtectionConfig } from '../../../src/access/protection.ts'
import { badge, REFRESH_TOOL, toolButton, triggerGlobalRefresh } from '../../frame/index.ts'
import {
  type ActEvent,
  act,
  callApi,
  field,
  type Html,
  html,
  icon,
  notice,
  readFields,
  render,
  showToast,
  submitWithButton,
} from '../../kit/index.ts'
import { addMembers } from '../../shell/modules.ts'
import { drawLoaded } from './loading.ts'
import { sendPageForm } from './pageForm.ts'

const PATH = 'transaction-security'
const SHORTEST_PASSWORD = 6

let shown: HTMLElement

function renderTransactionSecurity(view: HTMLElement): Promise<void> {
  shown = view
  return drawLoaded<{ config: ProtectionConfig }>(view, {
    wait: 'جاري تحميل إعدادات أمان وحماية الحركات...',
    paths: { config: PATH },
    draw: ({ config }) =>
      html`<div class="screen protection">${config.isLocked && lockNotice(config)}${protectionForm(config)}${selfTest()}</div>`,
  })
}

const lockNotice = ({ remainingLockSeconds }: ProtectionConfig): Html =>
  notice(
    'danger',
    'lock',
    html`<h2>تم قفل عمليات التحقق مؤقتاً لحماية النظام</h2>
      <p>تم استنفاد الحد الأقصى للمحاولات الخاطئة (5 محاولات). يرجى الانتظار لمدة <b>${Math.ceil(remainingLockSeconds / 60)} دقيقة</b> قبل إجراء أي محاولة جديدة.</p>`,
  )

interface PasswordField {
  id: string
  label: string
  required?: boolean
  placeholder: string
  hint?: string
  autocomplete: 'current-password' | 'new-password'
}

/**
 * Not validated in the browser: which fields are required depends on the change, so the server reports what is missing.
 */
const passwordField = ({ placeholder, autocomplete, ...text }: PasswordField): Html =>
  field(
    text,
    html`<input type="password" class="input" id="${text.id}" name="${text.id}" placeholder="${placeholder}" autocomplete="${autocomplete}">`,
  )

const stateOf = (enabled: boolean, hasPassword: boolean): Html => {
  if (!hasPassword) return badge('لم يتم تعيين كلمة المرور بعد', 'warning')
  return enabled
    ? badge('كلمة المرور مضبوطة ومفعلة', 'success')
    : badge('كلمة المرور مضبوطة، والحماية متوقفة', 'warning')
}

const protectionForm = ({ enabled, hasPassword }: ProtectionConfig): Html => html`
  <form class="card" novalidate ${act('submit', handleUpdateTransactionSecurity)}>
    <header class="card-header">
      <div class="card-title"><h2>الأمان وحماية تعديل وحذف الحركات المالية</h2>
        <p class="cell-note">حماية العمليات المالية والمخزنية الحساسة بكلمة مرور مخصصة ومستقلة لمنع التعديل أو الحذف غير المصرح به.</p></div>
      ${toolButton(REFRESH_TOOL, act('click', triggerGlobalRefresh))}
    </header>
    <div class="card-body settings-form">
      <div><label class="check strong"><input type="checkbox" id="tx-sec-enabled" name="tx-sec-enabled" ${enabled && html`checked`}>
        تفعيل الحماية الصارمة لتعديل وحذف الحركات</label>
        <p class="field-hint">عند التفعيل، لن يسمح بإلغاء فواتير المبيعات أو المشتريات، أو إلغاء سندات الدفع، أو عكس قيود اليومية، أو حذف الأصناف والمستودعات إلا بعد إدخال كلمة مرور الحماية.
          وتُطلب كذلك عند تسجيل كل سند قبض أو صرف، وتعديل الفواتير والسجلات المحفوظة، وإقفال الفترات والسنوات المالية وإعادة فتحها.</p></div>
      <section class="form-section">
        <header class="protection-state"><h3>ضبط كلمة مرور حماية العمليات</h3>
          ${stateOf(enabled, hasPassword)}</header>
        <p class="field-hint">تستخدم هذه الكلمة حصرياً لحماية العمليات الحساسة وهي منفصلة تماماً عن كلمة مرور تسجيل دخول المستخدم.</p>
        <div class="form-grid">
          ${
            hasPassword &&
            html`<div class="field-wide">${passwordField({
              id: 'tx-sec-current-pwd',
              label: 'كلمة مرور الحماية الحالية',
              required: true,
              placeholder: 'مطلوبة لحفظ أي تغييرات...',
              hint: 'أدخل كلمة المرور الحالية لتأكيد هويتك كمدير للنظام. إن نسيتها فأدخل كلمة مرور دخولك.',
              autocomplete: 'current-password',
            })}</div>`
          }
          ${passwordField({
            id: 'tx-sec-new-pwd',
            label: hasPassword ? 'كلمة مرور جديدة (اختياري)' : 'تعيين كلمة مرور الحماية',
            required: !hasPassword,
            placeholder: '6 أحرف على الأقل...',
            hint: 'اختر كلمة مرور قوية وغير متطابقة مع كلمة مرور الدخول العادية.',
            autocomplete: 'new-password',
          })}
          ${passwordField({
            id: 'tx-sec-confirm-pwd',
            label: 'تأكيد كلمة المرور الجديدة',
            placeholder: 'أعد كتابة كلمة المرور الجديدة...',
            autocomplete: 'new-password',
          })}
        </div>
      </section>
    </div>
    <footer class="modal-footer"><button type="submit" class="btn btn-primary">حفظ إعدادات الأمان</button></footer>
  </form>`

interface Fields {
  'tx-sec-enabled': boolean
  'tx-sec-current-pwd': string
  'tx-sec-new-pwd': string
  'tx-sec-confirm-pwd': string
}

async function handleUpdateTransactionSecurity({ currentTarget: form }: ActEvent<'submit'>): Promise<void> {
  const fields = readFields<Fields>(form)
  const newPassword = fields['tx-sec-new-pwd']
  const confirmPassword = fields['tx-sec-confirm-pwd']
  if (newPassword && newPassword.length < SHORTEST_PASSWORD)
    return showToast('كلمة المرور الجديدة يجب ألا تقل عن 6 أحرف.', 'error')
  if (newPassword && newPassword !== confirmPassword)
    return showToast('كلمة المرور الجديدة غير متطابقة مع التأكيد.', 'error')
  const sent = {
    enabled: fields['tx-sec-enabled'],
    currentPassword: fields['tx-sec-current-pwd'] ?? '',
    newPassword,
    confirmPassword,
  }
  const saved = await sendPageForm(
    form,
    () => callApi('POST', `tenant/${PATH}`, sent),
    'فشل تحديث إعدادات الأمان.',
  )
  if (!saved) return
  showToast(saved.message || 'تم حفظ إعدادات الأمان بنجاح.', 'success')
  // The result of an earlier test does not apply to the new password.
  shown.querySelector<HTMLFormElement>('[data-trial]')?.reset()
  await renderTransactionSecurity(shown)
}

const selfTest = (): Html => html`<section class="card">
  <header class="card-header"><div class="card-title"><h2>اختبار كلمة المرور (Security Self-Test)</h2>
    <p class="cell-note">يمكنك اختبار كلمة المرور الحالية للتأكد من حفظها وصحتها دون إجراء أي تعديل على البيانات.</p></div></header>
  <div class="card-body"><form class="toolbar" data-trial ${act('submit', handleVerifyTransactionPasswordTest)}>
    <input type="password" class="input" id="tx-sec-test-input" aria-label="كلمة المرور للاختبار" placeholder="اكتب كلمة المرور للاختبار..." autocomplete="off">
    <button type="submit" class="btn">${icon('check')}تحقق الآن</button>
    <output class="strong" id="tx-sec-test-result" for="tx-sec-test-input"></output>
  </form></div></section>`

/** Checks the password like a protected transaction does: wrong attempts count towards the lock. */
async function handleVerifyTransactionPasswordTest({ currentTarget }: ActEvent<'submit'>): Promise<void> {
  const password = shown.querySelector<HTMLInputElement>('#tx-sec-test-input')?.value
  if (!password) return showToast('يرجى إدخال كلمة المرور للاختبار.', 'error')
  const answer = await submitWithButton(
    currentTarget.querySelector('button') as HTMLButtonElement,
    'جاري التحقق...',
    () => callApi<{ required: boolean }>('POST', `tenant/${PATH}/verify`, { password }),
  )
  if (!answer) return
  if (!answer.ok) {
    const reason = answer.status ? 'كلمة المرور غير صحيحة' : 'خطأ في التحقق'
    return showTestResult(
      `${reason}: ${answer.message}`,
      'danger',
      answer.message || 'كلمة المرور غير صحيحة.',
    )
  }
  if (answer.data.required)
    showTestResult('كلمة المرور صحيحة ومعتمدة بنجاح!', 'success', 'كلمة المرور صحيحة ومؤكدة.')
  else showTestResult('الحماية متوقفة حالياً، لذلك لم يتم التحقق من كلمة المرور.', 'soft')
}

function showTestResult(text: string, tone: 'success' | 'danger' | 'soft', toast = text): void {
  const result = shown.querySelector('#tx-sec-test-result')
  if (result) {
    result.className = `strong text-${tone}`
    render(result, html`${text}`)
  }
  showToast(toast, ({ success: 'success', danger: 'error', soft: 'info' } as const)[tone])
}

export const members = addMembers({ renderTransactionSecurity })
