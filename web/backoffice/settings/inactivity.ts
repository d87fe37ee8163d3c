/** Signs the administrator out who has left the console open and gone away. */
import { showToast } from '../../kit/index.ts'
import { saSession, signOut } from '../frame/index.ts'
import { _saSettingsState } from './state.ts'

const CHECK_MS = 15_000
const MINUTE_MS = 60_000
const USUAL_MINUTES = 30
const SIGNS_OF_LIFE = ['mousemove', 'keydown', 'click', 'touchstart', 'scroll']

let lastActivity = Date.now()
let inactivityTimer: ReturnType<typeof setInterval> | undefined

const noteActivity = (): void => {
  lastActivity = Date.now()
}

/** From now on, and on every screen. What is saved meanwhile counts from the next check on. */
export function initClientInactivityTracker(): void {
  noteActivity()
  // The same listener is never added twice. On the way down, because a part of the page that scrolls tells nobody else.
  for (const type of SIGNS_OF_LIFE) addEventListener(type, noteActivity, { passive: true, capture: true })
  clearInterval(inactivityTimer)
  inactivityTimer = setInterval(signOutWhenIdle, CHECK_MS)
}

function signOutWhenIdle(): void {
  const security = _saSettingsState.data?.security
  if (!saSession.superAdminUser || !security?.inactivity_logout_enabled) return
  const limit = (security.inactivity_timeout_minutes || USUAL_MINUTES) * MINUTE_MS
  if (Date.now() - lastActivity < limit) return
  clearInterval(inactivityTimer)
  showToast('تم تسجيل الخروج تلقائياً بسبب عدم النشاط للحفاظ على أمان حسابك.', 'warning')
  signOut()
}
