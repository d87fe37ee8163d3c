/** What covers the page: the check of the session, the sign-in, or neither, when the console itself is open. */
import { closeModal, html, render } from '../../kit/index.ts'
import { hideAlert, showAlert } from '../../pages/parts/alert.ts'
import { byId } from '../../pages/parts/forms.ts'
import { saSession } from './session.ts'

const LAYERS = ['sa-auth-loader', 'sa-login-screen', 'sa-app'] as const

export function showLayer(shown: (typeof LAYERS)[number]): void {
  for (const id of LAYERS) byId(id).hidden = id !== shown
}

/** Says that the session is being checked. */
export function showAuthLoader(text = 'جارٍ التحقق من جلسة المسؤول الرئيسي...'): void {
  drawCheck('loading', text)
}

/** Says why the session could not be checked. */
export function showAuthError(message = 'حدث خطأ في الاتصال بالخادم الرئيسي.', canRetry = true): void {
  drawCheck('failed', 'تعذر التحقق من جلسة المسؤول', message)
  byId('sa-auth-retry').hidden = !canRetry
}

function drawCheck(state: 'loading' | 'failed', title: string, message = ''): void {
  byId('sa-auth-loader').dataset.state = state
  byId('sa-auth-status').textContent = title
  byId('sa-auth-message').textContent = message
  byId('sa-auth-error').hidden = state === 'loading'
  showLayer('sa-auth-loader')
}

/** Nothing of the one who was here stays on screen: neither a dialog nor what lies below the form. */
export function showAdminLoginScreen(alertMessage = ''): void {
  saSession.superAdminUser = null
  closeModal(true)
  render(byId('sa-container'), html``)
  showLayer('sa-login-screen')
  byId<HTMLInputElement>('admin-password').value = ''
  if (alertMessage) showAlert(alertMessage)
  else hideAlert()
  // At once: whoever has gone on to the password by then would type it where everybody can read it.
  byId('admin-identifier').focus()
}
