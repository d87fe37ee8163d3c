/**
 * The three layers of the page, of which one is visible: the check of the session, the sign-in, and the
 * console.
 */
import { closeModal, html, render } from '../../kit/index.ts'
import { hideAlert, showAlert } from '../../pages/parts/alert.ts'
import { byId } from '../../pages/parts/forms.ts'
import { saSession } from './session.ts'

const LAYERS = ['sa-auth-loader', 'sa-login-screen', 'sa-app'] as const

export function showLayer(shown: (typeof LAYERS)[number]): void {
  for (const id of LAYERS) byId(id).hidden = id !== shown
}

export function showAuthLoader(text = 'جارٍ التحقق من جلسة المسؤول الرئيسي...'): void {
  drawCheck('loading', text)
}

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

/** Also removes the open dialog and the screen, so that nothing of the previous user remains visible. */
export function showAdminLoginScreen(alertMessage = ''): void {
  saSession.superAdminUser = null
  closeModal(true)
  render(byId('sa-container'), html``)
  showLayer('sa-login-screen')
  byId<HTMLInputElement>('admin-password').value = ''
  if (alertMessage) showAlert(alertMessage)
  else hideAlert()
  // The focus is set at once. If the user had already moved on to the password, it would jump back and the
  // password would be typed in the clear.
  byId('admin-identifier').focus()
}
