/**
 * The form in which the administrator changes his own password. The change ends all his sessions, including
 * this one.
 */
import {
  type ActEvent,
  act,
  type Html,
  html,
  notice,
  readFields,
  showToast,
  submitWithButton,
} from '../../kit/index.ts'
import {
  clearClientSession,
  passwordField,
  saApi,
  showAdminLoginScreen,
  showStrength,
  strengthMeter,
} from '../frame/index.ts'
import { cardHead } from './cards.ts'
import { checkPasswordStrength, type Passwords, passwordFault } from './passwordRules.ts'

const METER = 'sa-pwd-strength'
const PLACEHOLDER = '••••••••••••'

export const passwordCard = (): Html => html`<section class="card">
  ${cardHead('lock', 'تغيير كلمة المرور الرئيسية', 'تشفير آمن باستخدام خوارزمية scrypt وعزل الجلسات')}
  <form class="card-body settings-form" id="sa-change-password-form" novalidate ${act('submit', handleChangePassword)}>
    ${passwordField({
      id: 'currentPassword',
      label: 'كلمة المرور الحالية:',
      placeholder: PLACEHOLDER,
      autocomplete: 'current-password',
    })}
    <div>
      ${passwordField({
        id: 'newPassword',
        label: 'كلمة المرور الجديدة:',
        placeholder: PLACEHOLDER,
        more: act('input', updateStrength),
      })}
      ${strengthMeter(METER, checkPasswordStrength(''))}
    </div>
    ${passwordField({ id: 'confirmPassword', label: 'تأكيد كلمة المرور الجديدة:', placeholder: PLACEHOLDER })}
    ${notice(
      'info',
      'shield',
      html`<strong>إجراء أمني تلقائي:</strong> عند تغيير كلمة المرور، يتم فوراً إنهاء صلاحية كافة الجلسات النشطة لحماية حسابك، وسيتطلب النظام تسجيل الدخول مجدداً بكلمة المرور الجديدة.`,
    )}
    <p class="form-error" id="sa-change-pwd-alert" role="alert" hidden></p>
    <p><button type="submit" class="btn btn-primary">تغيير كلمة المرور وتأمين الحساب</button></p>
  </form>
</section>`

const updateStrength = ({ target }: ActEvent<'input'>): void =>
  showStrength(METER, checkPasswordStrength((target as HTMLInputElement).value))

/** Time to read the message before the sign-in appears. */
const MESSAGE_MS = 1600

async function handleChangePassword({ currentTarget }: ActEvent<'submit'>): Promise<void> {
  const form = currentTarget as HTMLFormElement
  const passwords = readFields<Passwords>(form)
  const fault = passwordFault(passwords)
  showFault(form, fault)
  if (fault) return

  const button = form.querySelector('.btn-primary') as HTMLButtonElement
  const answer = await submitWithButton(button, 'جارٍ تشفير وحفظ كلمة المرور...', () =>
    saApi('POST', 'settings/change-password', passwords, { fallback: 'فشل تغيير كلمة المرور.' }),
  )
  if (!answer) return
  if (!answer.ok) return showFault(form, answer.message)
  showToast(answer.message || 'تم تغيير كلمة المرور بنجاح. يرجى تسجيل الدخول مجدداً.', 'success')
  form.reset()
  showStrength(METER, checkPasswordStrength(''))
  setTimeout(() => {
    clearClientSession()
    showAdminLoginScreen('تم تغيير كلمة المرور بنجاح. يرجى تسجيل الدخول بكلمة المرور الجديدة.')
  }, MESSAGE_MS)
}

function showFault(form: HTMLFormElement, fault = ''): void {
  const alert = form.querySelector('#sa-change-pwd-alert') as HTMLElement
  alert.textContent = fault
  alert.hidden = !fault
}
