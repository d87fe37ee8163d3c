/**
 * Starts the application: confirms the stored session, loads company and settings, and opens the first
 * screen.
 */
import { nowUtc } from '../../core/dates.ts'
import type { SessionDetails } from '../../src/access/types.ts'
import {
  act,
  bridge,
  dropToken,
  html,
  icon,
  onSignIn,
  onSignOut,
  readToken,
  render,
  SESSION_END,
  saveCompany,
  showToast,
  statusCard,
} from '../kit/index.ts'
import { hideBanner, showBanner } from './banners.ts'
import { ANSWER_LIMIT_MS, loadActiveFiscalYearConfig } from './fiscalYear.ts'
import { renderHeaderAndSidebar } from './header.ts'
import { initLanEventSubscription } from './liveEvents.ts'
import { loadCachedMenuPreferences, loadServerMenuPreferences } from './menuPreferences.ts'
import { fetchNotifications } from './notifications.ts'
import { handleSessionEnd, watchSignIns } from './passwordInPlace.ts'
import { followAddress, handleHashChange, viewContainer } from './router.ts'
import { session, startSession } from './session.ts'
import { leaveForSignIn } from './signOut.ts'
import { leaveWithoutAsking } from './typedInput.ts'

const CLOCK_WARNING_MS = 8000

/**
 * A clock that is off by a day or more dates documents into the wrong period. That warning stays until the
 * user closes it.
 */
const DAY_MS = 86_400_000
const CLOCK_BANNER = 'clock-warning'

/** An error with texts for the user. */
class StartFailure extends Error {
  readonly title: string
  readonly detail: string | undefined

  constructor(title: string, message: string, detail?: string) {
    super(message)
    this.title = title
    this.detail = detail
  }
}

/** Confirms the session and opens the application. The error card's retry button calls it again. */
export async function initApp(): Promise<void> {
  if (!readToken()) return leaveTo('/desktop-login')
  try {
    updateStartupLoadingProgress(
      'جارٍ التحقق من هويتك وجلسة العمل...',
      'الاتصال بالخادم والتحقق من صلاحية الجلسة المحلية',
    )
    const details = await confirmSession()
    if (details) await openApplication(details)
  } catch (error) {
    if (error instanceof StartFailure) return showStartupErrorState(error.title, error.message, error.detail)
    console.error('App init error:', error)
    showStartupErrorState(
      'خطأ أثناء تهيئة مساحة العمل',
      'حدث خطأ غير متوقع أثناء إعداد واجهة العمل. يرجى الضغط على زر إعادة المحاولة.',
      error instanceof Error ? (error.stack ?? error.message) : String(error),
    )
  }
}

const leaveTo = (path: string): void => location.replace(path)

/** Removes the token first, because the sign-in page redirects signed-in users back here. */
function leaveForNewSignIn(): void {
  dropToken()
  leaveTo('/desktop-login')
}

/** Loads the session of the token. Returns undefined if the page is redirecting to the sign-in. */
async function confirmSession(): Promise<SessionDetails | undefined> {
  const answer = await requestWithTimeout('/api/auth/me')
  if (answer.status === 401) {
    dropToken()
    sessionStorage.setItem(SESSION_END.expired, '1')
    const { code } = await answer.json().catch(() => ({}))
    if (code !== 'SESSION_EXPIRED') sessionStorage.setItem(SESSION_END.ended, '1')
    leaveTo('/desktop-login?expired=1')
    return undefined
  }
  if (!answer.ok)
    throw new StartFailure(
      'فشل استرجاع بيانات الحساب',
      `استجاب خادم النظام برمز الخطأ (${answer.status}). يرجى إعادة المحاولة أو تسجيل الدخول مرة أخرى.`,
      `HTTP status ${answer.status}: ${answer.statusText}`,
    )
  const { success, message, data } = await answer.json()
  if (success !== true || !data?.user)
    throw new StartFailure(
      'بيانات الجلسة غير مكتملة',
      message || 'تعذر التحقق من بيانات المستخدم المصرح له. يرجى إعادة تسجيل الدخول.',
    )
  return data
}

/** The time limit applies until the response's headers arrive. */
async function requestWithTimeout(path: string): Promise<Response> {
  const limit = new AbortController()
  const timer = setTimeout(() => limit.abort(), ANSWER_LIMIT_MS)
  try {
    return await requestWithDeviceTime(path, limit.signal)
  } catch (error) {
    const detail = (error as Error).message
    throw limit.signal.aborted
      ? new StartFailure(
          'مهلة الاتصال بالخادم انتهت',
          'استغرق خادم النظام وقتاً طويلاً للرد. يرجى التحقق من تشغيل خدمة QORVELIUM والضغط على إعادة المحاولة.',
          detail,
        )
      : new StartFailure(
          'تعذر الاتصال بخادم QORVELIUM المحلي',
          'تعذر الوصول إلى خادم النظام المحلي. يرجى التحقق من اتصال الشبكة وتشغيل الخدمة ثم الضغط على زر إعادة المحاولة.',
          detail,
        )
  } finally {
    clearTimeout(timer)
  }
}

/** Sends the device's time, which the server compares with its own. */
const requestWithDeviceTime = (path: string, signal?: AbortSignal): Promise<Response> =>
  fetch(path, { headers: { 'X-Client-Device-Time': nowUtc() }, signal })

async function openApplication(details: SessionDetails): Promise<void> {
  startSession(details)
  saveCompany(details.company)
  // In a browser, platform administrators use the back office. The desktop window belongs to a company.
  if (details.user.is_super_admin && !bridge()?.isDesktop) return location.assign('/super-admin')

  // Before anything is loaded. Otherwise the page would miss what changes between loading and subscribing.
  initLanEventSubscription()
  updateStartupLoadingProgress(
    'جاري تهيئة مساحة العمل المحلية...',
    'تحميل بيانات الشركة والصلاحيات والسنة المالية النشطة',
  )
  loadCachedMenuPreferences()
  renderHeaderAndSidebar()
  document.getElementById('app')?.removeAttribute('aria-busy')
  // Without the settings, new documents would propose wrong taxes and decimals.
  const refusal = await loadActiveFiscalYearConfig()
  if (refusal && details.company)
    throw new StartFailure(
      'تعذر تحميل إعدادات المنشأة',
      'لا تُفتح مساحة العمل دون إعدادات المنشأة، كالضريبة والعملة والسنة المالية. يرجى الضغط على إعادة المحاولة.',
      refusal.message,
    )

  updateStartupLoadingProgress(
    'جاري تحميل لوحة التحكم...',
    'قراءة مؤشرات الأداء الحية من قاعدة البيانات المحلية',
  )
  handleHashChange()
  void fetchNotifications()
  void checkSystemClockSynchronization()
  void loadServerMenuPreferences()
  watchAddress()
}

/** Follows sign-ins and sign-outs on other pages of this browser, also while this page is still loading. */
export function watchSession(): void {
  onSignIn(handleOtherSignIn)
  onSignOut(() => void handleSessionEnd(leaveForSignIn))
  watchSignIns()
}

/** If another user signs in on this browser, this page must not continue with his token. */
function handleOtherSignIn({ id }: { id: string }): void {
  if (id !== session.currentUser?.id) void handleSessionEnd(() => leaveWithoutAsking(() => location.reload()))
}

function watchAddress(): void {
  addEventListener('hashchange', followAddress)
  addEventListener('languageChanged', () => {
    renderHeaderAndSidebar()
    handleHashChange()
  })
}

export function updateStartupLoadingProgress(title: string, text: string): void {
  const view = viewContainer()
  if (view) render(view, statusCard({ state: 'loading', title, text }))
}

export function showStartupErrorState(title: string, text: string, detail?: string): void {
  const view = viewContainer()
  if (!view) return
  const actions = html`
    <button type="button" class="btn btn-primary" ${act('click', initApp)}>${icon('refresh')}إعادة المحاولة</button>
    <button type="button" class="btn" ${act('click', leaveForNewSignIn)}>${icon('user')}تسجيل الدخول من جديد</button>`
  render(view, statusCard({ state: 'failed', title, text, detail, actions }))
}

/** Warns about a wrong clock, because documents get the time of this device. */
export async function checkSystemClockSynchronization(): Promise<void> {
  try {
    const answer = await requestWithDeviceTime('/api/public/time')
    const { data } = await answer.json()
    const { isDriftExceeded, warning, driftMs = 0 } = data?.drift ?? {}
    if (!answer.ok || !isDriftExceeded || !warning) return
    console.warn('[ClockSync]', warning)
    if (Math.abs(driftMs) < DAY_MS) showToast(warning, 'warning', CLOCK_WARNING_MS)
    else
      showBanner(
        CLOCK_BANNER,
        html`${warning}`,
        html`<button type="button" class="btn" ${act('click', hideBanner, CLOCK_BANNER)}>إغلاق</button>`,
      )
  } catch {
    // Without an answer there is nothing to compare.
  }
}
