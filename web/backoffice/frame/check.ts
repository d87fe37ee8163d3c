/**
 * Asks the server whether the session of this browser tab is still valid, and then shows the console, the
 * sign-in or the error.
 */
import type { SignedInAdministrator } from '../../../src/backoffice/session/signIn.ts'
import { dropSignIn } from '../../kit/index.ts'
import { showAdminLoginScreen, showAuthError, showAuthLoader } from './layers.ts'
import { getSaHeaders } from './requests.ts'
import {
  adminToken,
  clearClientSession,
  SA_AUTH_STATE,
  saSession,
  storeToken,
  tryStorage,
} from './session.ts'
import { showAdminDashboard } from './shell.ts'

const TIMEOUT_MS = 8000

/**
 * The result of a check: an administrator, a message for the sign-in, or an error that says nothing about the
 * session.
 */
type Verdict = { user: SignedInAdministrator; token: string } | { refusal: string } | { failure: string }

interface Check {
  abort: AbortController
  done: Promise<void>
}

let running: Check | null = null

/** Joins a check that is already running. With `force`, a new check replaces it. */
export function initSuperAdmin(force = false): Promise<void> {
  if (!force && running) return running.done
  if (!force && saSession.currentSaAuthState === SA_AUTH_STATE.AUTHENTICATED) return Promise.resolve()
  running?.abort.abort()
  const check: Check = { abort: new AbortController(), done: Promise.resolve() }
  running = check
  saSession.currentSaAuthState = SA_AUTH_STATE.CHECKING
  showAuthLoader()
  check.done = checkSession(check.abort.signal).then((verdict) => {
    if (running !== check) return
    running = null
    showVerdict(verdict)
  })
  return check.done
}

export const retryAdminAuth = (): Promise<void> => initSuperAdmin(true)

function showVerdict(verdict: Verdict): void {
  if ('failure' in verdict) {
    saSession.currentSaAuthState = SA_AUTH_STATE.ERROR
    showAuthError(verdict.failure)
  } else if ('refusal' in verdict) {
    saSession.currentSaAuthState = SA_AUTH_STATE.UNAUTHENTICATED
    clearClientSession()
    showAdminLoginScreen(verdict.refusal)
  } else {
    tryStorage(() => storeToken(verdict.token))
    showAdminDashboard(verdict.user)
  }
}

async function checkSession(replaced: AbortSignal): Promise<Verdict> {
  const limit = AbortSignal.timeout(TIMEOUT_MS)
  try {
    tryStorage(dropSignIn)
    takeTokenFromAddress()
    const token = adminToken()
    return token ? await fetchAdministrator(token, AbortSignal.any([replaced, limit])) : { refusal: '' }
  } catch (error) {
    if (limit.aborted) return { failure: 'انتهت مهلة التحقق من الجلسة بسبب بطء الاتصال بالخادم.' }
    const reason = error instanceof Error && error.message
    return { failure: `تعذر الاتصال بالخادم: ${reason || 'خطأ في الشبكة'}` }
  }
}

/** Takes the token that another page has handed over in the address, and removes it from there. */
function takeTokenFromAddress(): void {
  const query = new URLSearchParams(location.search)
  const token = query.get('token') || query.get('auth_token')
  if (!token) return
  history.replaceState(history.state, '', location.pathname + (location.hash || '#/overview'))
  storeToken(token)
}

async function fetchAdministrator(token: string, signal: AbortSignal): Promise<Verdict> {
  const answer = await fetch('/api/superadmin/me', { headers: getSaHeaders(), signal })
  if (answer.status === 401) return { refusal: '' }
  if (answer.status === 403) return { refusal: 'غير مصرح لك بالوصول إلى لوحة الإدارة المركزية.' }
  if (!answer.ok) return { failure: `خطأ من الخادم (رمز الاستجابة: ${answer.status}). يرجى إعادة المحاولة.` }
  const { success, data } = await answer.json()
  if (success === true && data?.user?.is_super_admin) return { user: data.user, token: data.token || token }
  return { refusal: 'تم رفض الوصول: هذا الحساب ليس لديه صلاحيات المسؤول العام.' }
}
