/** The page at /forgot-password: asks for a reset token, and sets a new password with it. */
import { act, callApi, html } from '../kit/index.ts'
import { hideAlert, showAlert } from './parts/alert.ts'
import { bindForm, byId } from './parts/forms.ts'

const LEAVE_DELAY_MS = 1500

function enterToken(token = ''): void {
  hideAlert()
  byId('requestForm').hidden = true
  byId('resetForm').hidden = false
  byId<HTMLInputElement>('token').value = token
  byId(token ? 'newPassword' : 'token').focus()
}

const token = new URLSearchParams(location.search).get('token')
if (token) enterToken(token)
else byId('email').focus()

bindForm<{ email: string }>('requestForm', {
  busy: 'جاري الإرسال...',
  async send(request) {
    const answer = await callApi('POST', 'auth/forgot-password', request)
    if (!answer.ok) return showAlert(answer.message)
    const link = html`<button type="button" class="link" ${act('click', enterToken, '')}>هل تملك رمز إعادة التعيين؟ اضغط هنا لإدخاله الآن</button>`
    showAlert(html`<p>${answer.message}</p>${link}`, 'success')
  },
})

bindForm<{ token: string; newPassword: string }>('resetForm', {
  busy: 'جاري الحفظ...',
  async send(request) {
    const answer = await callApi('POST', 'auth/reset-password', request)
    if (!answer.ok) return showAlert(answer.message)
    showAlert('تم تغيير كلمة المرور بنجاح! جاري توجيهك لتسجيل الدخول...', 'success')
    setTimeout(() => location.assign('/desktop-login'), LEAVE_DELAY_MS)
  },
})
