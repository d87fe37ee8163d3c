/** The ways out of the console. */
import { callApi, dropSession, showToast } from '../../kit/index.ts'
import { showAdminLoginScreen } from './layers.ts'
import { getSaHeaders } from './requests.ts'
import { clearClientSession, SA_AUTH_STATE, saSession, whereKept } from './session.ts'

/** Ends the session here at once: nobody stays signed in because the server is slow or cannot be told. */
export function signOut(): void {
  void callApi('POST', 'superadmin/logout', undefined, undefined, getSaHeaders())
  endSession()
  whereKept(dropSession)
  showAdminLoginScreen()
  history.replaceState(history.state, '', '/super-admin#/')
  showToast('تم تسجيل الخروج من لوحة الإدارة المركزية بنجاح.', 'info')
}

/** The server no longer accepts the session. The address stays, so that the next sign-in leads back to it. */
export function handleAuthExpired(): void {
  const wasKnown = saSession.superAdminUser !== null
  endSession()
  showAdminLoginScreen(wasKnown ? 'انتهت الجلسة أو تم تسجيل الخروج. يرجى إعادة تسجيل الدخول.' : '')
}

/** Leads to the sign-in when the session could not be checked. */
export function forceAdminLoginScreen(): void {
  endSession()
  showAdminLoginScreen()
}

function endSession(): void {
  saSession.currentSaAuthState = SA_AUTH_STATE.UNAUTHENTICATED
  clearClientSession()
}
