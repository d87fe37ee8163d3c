/** The ways to leave the console. */
import { callApi, dropSession, showToast } from '../../kit/index.ts'
import { showAdminLoginScreen } from './layers.ts'
import { getSaHeaders } from './requests.ts'
import { clearClientSession, SA_AUTH_STATE, saSession, tryStorage } from './session.ts'

/** Ends the session in the browser at once, even if the server is slow or cannot be reached. */
export function signOut(): void {
  void callApi('POST', 'superadmin/logout', undefined, undefined, getSaHeaders())
  endSession()
  tryStorage(dropSession)
  showAdminLoginScreen()
  history.replaceState(history.state, '', '/super-admin#/')
  showToast('تم تسجيل الخروج من لوحة الإدارة المركزية بنجاح.', 'info')
}

/**
 * Called when the server no longer accepts the session. The address stays, so that the next sign-in leads
 * back to the same screen.
 */
export function handleAuthExpired(): void {
  const wasKnown = saSession.superAdminUser !== null
  endSession()
  showAdminLoginScreen(wasKnown ? 'انتهت الجلسة أو تم تسجيل الخروج. يرجى إعادة تسجيل الدخول.' : '')
}

/** Goes to the sign-in after a failed check of the session. */
export function forceAdminLoginScreen(): void {
  endSession()
  showAdminLoginScreen()
}

function endSession(): void {
  saSession.currentSaAuthState = SA_AUTH_STATE.UNAUTHENTICATED
  clearClientSession()
}
