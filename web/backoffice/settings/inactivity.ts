/** Signs the administrator out if he has not used the console for a while. */
import { showToast } from '../../kit/index.ts'
import { saSession, signOut } from '../frame/index.ts'
import { _saSettingsState } from './state.ts'

const CHECK_MS = 15_000
const MINUTE_MS = 60_000
const DEFAULT_MINUTES = 30
const ACTIVITY_EVENTS = ['mousemove', 'keydown', 'click', 'touchstart', 'scroll']

let lastActivity = Date.now()
let inactivityTimer: ReturnType<typeof setInterval> | undefined

const noteActivity = (): void => {
  lastActivity = Date.now()
}

/** Counts from now on and on every screen. Settings that are saved later apply from the next check on. */
export function initClientInactivityTracker(): void {
  noteActivity()
  // Adding the same listener again has no effect. `capture` is needed because scroll events of inner elements
  // do not bubble.
  for (const type of ACTIVITY_EVENTS) addEventListener(type, noteActivity, { passive: true, capture: true })
  clearInterval(inactivityTimer)
  inactivityTimer = setInterval(signOutWhenIdle, CHECK_MS)
}

function signOutWhenIdle(): void {
  const security = _saSettingsState.data?.security
  if (!saSession.superAdminUser || !security?.inactivity_logout_enabled) return
  const limit = (security.inactivity_timeout_minutes || DEFAULT_MINUTES) * MINUTE_MS
  if (Date.now() - lastActivity < limit) return
  clearInterval(inactivityTimer)
  showToast('تم تسجيل الخروج تلقائياً بسبب عدم النشاط للحفاظ على أمان حسابك.', 'warning')
  signOut()
}
