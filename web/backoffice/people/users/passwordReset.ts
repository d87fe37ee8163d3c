/** Gives a user a new password that the administrator chooses. */
import { type ActEvent, act, fact, html, notice, openForm, refused } from '../../../kit/index.ts'
import { passwordField, refreshScreen, saApi } from '../../frame/index.ts'

/**
 * Counted with `length`, so in UTF-16 code units. Both the live hints and the check on submit
 * compare against it, but the Arabic texts spell out the 8 themselves and have to be changed
 * together with it.
 */
const MIN_PASSWORD_LENGTH = 8

interface Fields {
  newPassword: string
  confirmPassword: string
}

/**
 * Opens the dialog and waits until it ends. `id` is used for the request alone, while the other
 * three values are shown so that the administrator can see whose password is about to change.
 */
export async function openResetPasswordModal(
  id: string,
  name: string,
  email: string,
  company: string,
): Promise<void> {
  const changed = await openForm<Fields, unknown>({
    title: 'إعادة تعيين كلمة المرور',
    icon: 'key',
    note: 'تعيين كلمة مرور جديدة لحساب المستخدم وتأكيدها بصورة مشفرة آمنة',
    size: 'modal-md',
    body: html`
      <dl class="facts">
        ${fact('اسم المستخدم:', name)}${fact('الشركة التابعة:', company)}
        ${fact('البريد الإلكتروني للعمل:', html`<bdi>${email}</bdi>`)}
      </dl>
      <div class="password-pair" ${act('input', validatePasswordInputs)}>
        ${passwordField({
          id: 'newPassword',
          label: 'كلمة المرور الجديدة',
          required: true,
          placeholder: 'أدخل كلمة المرور الجديدة (8 أحرف على الأقل)',
          hint: TOO_SHORT,
        })}
        ${passwordField({
          id: 'confirmPassword',
          label: 'تأكيد كلمة المرور الجديدة',
          required: true,
          placeholder: 'أعد إدخال كلمة المرور للمطابقة',
          hint: NOT_REPEATED,
        })}
      </div>
      ${notice(
        'warning',
        'warning',
        html`<strong>تنبيه الأمان والخصوصية:</strong> سيتم تشفير كلمة المرور فوراً وفق أحدث معايير الأمان (scrypt)، وإلغاء صلاحية كافة جلسات المتصفح النشطة الخاصة بهذا المستخدم دون التأثير على حساب المسؤول العام أو باقي مستخدمي المنصة. سيتم توثيق العملية فورياً في سجل التدقيق الإداري غير القابل للتعديل.`,
      )}`,
    submit: { label: 'حفظ وتأكيد كلمة المرور الجديدة', busy: 'جاري الحفظ والتشفير...' },
    onSubmit: (fields) => resetPassword(id, fields),
    done: 'تمت إعادة تعيين كلمة مرور المستخدم بنجاح وتحديث قاعدة البيانات.',
  })
  // A falsy result leaves the screen as it was, so nothing is loaded again without a change.
  if (changed) await refreshScreen()
}

/**
 * Declared below the function that uses them. That works because the dialog opens after the whole
 * module has been evaluated.
 */
const TOO_SHORT = 'يجب ألا تقل كلمة المرور عن 8 أحرف وأرقام.'
const NOT_REPEATED = 'يرجى إعادة كتابة كلمة المرور للتحقق من التطابق.'

/** Updates the hints below the two fields while the passwords are typed. */
function validatePasswordInputs({ currentTarget }: ActEvent<'input'>): void {
  // The inputs are told apart by their order alone: the first is the new password, the second its
  // repetition. Swapping the two fields in the form would swap their meaning here.
  const [password = '', repeated = ''] = [...currentTarget.querySelectorAll('input')].map(
    ({ value }) => value,
  )
  // The hints are paired with the fields by position as well, so this relies on one `.field-hint`
  // per field.
  const [length, match] = currentTarget.querySelectorAll('.field-hint')
  if (password.length >= MIN_PASSWORD_LENGTH)
    showHint(length, 'success', 'طول كلمة المرور مستوفٍ للشروط (8 أحرف أو أكثر).')
  else showHint(length, 'danger', TOO_SHORT)
  // The empty case comes before the comparison. Otherwise two empty fields would be equal and be
  // reported as a match.
  if (!repeated) showHint(match, 'soft', NOT_REPEATED)
  else if (repeated === password) showHint(match, 'success', 'كلمتا المرور متطابقتان تماماً.')
  else showHint(match, 'danger', 'كلمتا المرور غير متطابقتين!')
}

function showHint(hint: Element | undefined, tone: 'success' | 'danger' | 'soft', text: string): void {
  if (!hint) return
  hint.textContent = text
  // Replaces the whole class list, which removes the previous tone. `field-hint` has to be written
  // again, or the next keystroke would no longer find the element.
  hint.className = `field-hint text-${tone}`
}

/**
 * Repeats both rules on submit, because the hints only inform and block nothing. Length is tested
 * first: `abc1234` typed twice has 7 characters and is refused for its length, although both
 * entries match.
 */
function resetPassword(id: string, fields: Fields) {
  if (fields.newPassword.length < MIN_PASSWORD_LENGTH) return refused('يجب ألا تقل كلمة المرور عن 8 أحرف.')
  if (fields.newPassword !== fields.confirmPassword)
    return refused('كلمتا المرور غير متطابقتين. يرجى التحقق وإعادة الإدخال.')
  return saApi('POST', `users/${encodeURIComponent(id)}/reset-password`, fields, {
    fallback: 'فشل في إعادة تعيين كلمة المرور.',
  })
}
