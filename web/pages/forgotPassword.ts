/** The page at /forgot-password: requests a reset token and sets a new password with it. */
import { AUTHORITATIVE_CONTACT_DEFAULTS as CONTACT } from '../../core/contact.ts'
import type { SetupOffer } from '../../src/setup/types.ts'
import { act, callApi, html } from '../kit/index.ts'
import { hideAlert, showAlert } from './parts/alert.ts'
import { bindForm, byId, reasonOf } from './parts/forms.ts'

const LEAVE_DELAY_MS = 1500
const NOT_RESET = 'رابط إعادة التعيين غير صالح أو انتهت صلاحيته. يرجى طلب رابط جديد.'

/** The ways to a new password without mail. */
const WITHOUT_MAIL = html`<p>اطلب من مدير المنشأة تعيين كلمة مرور جديدة لك.</p>
  <p>إن كنت المدير الوحيد أو مدير المنصة، فافتح على جهاز الخادم نافذة الأوامر <bdi>(cmd)</bdi> في مجلد البرنامج، واكتب هذا الأمر وبعده اسم المستخدم، مثل:</p>
  <p><b class="code">npm run password admin</b></p>
  <p>ثم افتح هناك الرابط الذي يظهر. للمساعدة اتصل بالدعم الفني: <bdi dir="ltr">${CONTACT.supportPhone}</bdi></p>`

function hideRequest(): void {
  for (const id of ['intro', 'requestForm']) byId(id).hidden = true
}

/** If the server cannot send mail, as most cannot, the page shows the other ways instead of the form. */
async function showWaysWithoutMail(): Promise<void> {
  const status = await callApi<SetupOffer>('GET', 'setup/status')
  if (!status.ok || status.data.sendsMail) return
  hideRequest()
  showAlert(html`<p>لا يرسل هذا الخادم رسائل بريد إلكتروني.</p>${WITHOUT_MAIL}`, 'warning')
}

function enterToken(token = ''): void {
  hideAlert()
  hideRequest()
  byId('resetForm').hidden = false
  byId<HTMLInputElement>('token').value = token
  byId(token ? 'newPassword' : 'token').focus()
}

const token = new URLSearchParams(location.search).get('token')
if (token) enterToken(token)
else {
  byId('email').focus()
  void showWaysWithoutMail()
}

bindForm<{ email: string }>('requestForm', {
  busy: 'جاري الإرسال...',
  async send(request) {
    const answer = await callApi('POST', 'auth/forgot-password', request)
    if (!answer.ok) return showAlert(answer.message)
    const link = html`<button type="button" class="link" ${act('click', enterToken, '')}>هل تملك رمز إعادة التعيين؟ اضغط هنا لإدخاله الآن</button>`
    showAlert(html`<p>${answer.message}</p>${link}<p>إن لم تصلك رسالة:</p>${WITHOUT_MAIL}`, 'success')
  },
})

bindForm<{ token: string; newPassword: string }>('resetForm', {
  busy: 'جاري الحفظ...',
  async send(request) {
    if (request.newPassword.length < 8) return showAlert('كلمة المرور يجب أن لا تقل عن 8 أحرف.')
    const answer = await callApi('POST', 'auth/reset-password', request)
    if (!answer.ok) return showAlert(reasonOf(answer, NOT_RESET))
    showAlert('تم تغيير كلمة المرور بنجاح! جاري توجيهك لتسجيل الدخول...', 'success')
    setTimeout(() => location.assign('/desktop-login'), LEAVE_DELAY_MS)
  },
})
