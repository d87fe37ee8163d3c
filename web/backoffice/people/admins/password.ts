/** The dialog for an administrator's new password, which ends all his sessions. */
import { temporaryPasswordFault } from '../../../../core/commands/commands.ts'
import { type ActEvent, act, html, notice, openForm, refused } from '../../../kit/index.ts'
import { passwordField, saApi, showStrength, strengthMeter } from '../../frame/index.ts'
import { passwordStrength } from './passwordStrength.ts'
import { pathOf } from './requests.ts'

interface Fields {
  new_password: string
  confirm_password: string
}

/**
 * Opens the form and leaves the screen as it is afterwards, since the table shows nothing that
 * depends on the password. An empty name is replaced by a general word in the title.
 */
export async function openChangeAdminPasswordModal(id: string, name: string): Promise<void> {
  await openForm<Fields, unknown>({
    title: `تغيير كلمة المرور: ${name || 'المسؤول'}`,
    icon: 'lock',
    size: 'modal-sm',
    body: html`
      ${notice(
        'danger',
        'warning',
        html`<strong>تنبيه أمني هام:</strong> تغيير كلمة المرور سيؤدي فوراً إلى إبطال وإنهاء جميع الجلسات النشطة لهذا الحساب على كافة الأجهزة والمتصفحات. سيتوجب على المسؤول تسجيل الدخول مجدداً بكلمة المرور الجديدة.`,
      )}
      <div>
        ${passwordField({
          id: 'new_password',
          label: 'كلمة المرور الجديدة',
          required: true,
          placeholder: '8 أحرف على الأقل تحتوي على حروف وأرقام',
          more: act('input', validateAdminPwStrength),
        })}
        ${strengthMeter(METER, passwordStrength(''))}
      </div>
      ${passwordField({
        id: 'confirm_password',
        label: 'تأكيد كلمة المرور الجديدة',
        required: true,
        placeholder: 'أعد إدخال كلمة المرور للتأكيد',
      })}`,
    submit: { label: 'حفظ وتحديث كلمة المرور', busy: 'جاري التحديث...' },
    onSubmit: (fields) => changePassword(id, fields),
    done: 'تم تحديث كلمة المرور بنجاح وإلغاء كافة الجلسات النشطة للمسؤول.',
  })
}

/**
 * Id of the strength meter. The form creates the meter under it and `validateAdminPwStrength`
 * updates it, so both must use the same one.
 */
const METER = 'sa-admin-password-strength'

/**
 * Rates the text at each input for display alone. What may be saved is decided in
 * `changePassword`, so a password rated as medium is accepted too.
 */
const validateAdminPwStrength = ({ target }: ActEvent<'input'>): void =>
  showStrength(METER, passwordStrength((target as HTMLInputElement).value))

/**
 * One message for each fault that `temporaryPasswordFault` can report. The keys must match its
 * results, because they are used as the index.
 */
const FAULTS = {
  SHORT: 'يجب أن لا تقل كلمة المرور عن 8 أحرف.',
  ONE_KIND: 'يجب أن تحتوي كلمة المرور على أحرف وأرقام معاً.',
}

/**
 * Checks both entries before a request is made, and returns either a refusal or the answer of the
 * server.
 */
function changePassword(
  id: string,
  { new_password: newPassword, confirm_password: confirmPassword }: Fields,
) {
  // Comes before the comparison, so 'abc1' with the confirmation 'abc2' is reported as too short
  // and not as different.
  const fault = temporaryPasswordFault(newPassword)
  if (fault) return refused(FAULTS[fault])
  // Compares the texts exactly as typed. A space at the end of one of them makes them differ.
  if (newPassword !== confirmPassword) return refused('كلمتا المرور غير متطابقتين.')
  // The request uses the names `newPassword` and `confirmPassword`, unlike the fields of the form.
  return saApi(
    'POST',
    `${pathOf(id)}/change-password`,
    { newPassword, confirmPassword },
    {
      fallback: 'فشل تحديث كلمة المرور',
    },
  )
}
