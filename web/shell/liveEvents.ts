/**
 * Listens to the server's events about changes in the company, and refreshes what they affect.
 * `eventStream.ts` keeps the connection, `screens.ts` says which changes affect a screen, and `screenRefresh.ts`
 * refreshes it.
 */
import { callApi } from '../kit/api.ts'
import { act, html, icon } from '../kit/index.ts'
import { readToken, SESSION_END } from '../kit/session.ts'
import { isBannerShown, RESTORED, showBanner } from './banners.ts'
import { reloadSession } from './changedRights.ts'
import { setElementTexts } from './elementTexts.ts'
import { EventStream, type StreamNews } from './eventStream.ts'
import { reloadSettings } from './fiscalYear.ts'
import { fetchNotifications } from './notifications.ts'
import { handleSessionEnd, onSignedInAgain, whenSignedInAgain } from './passwordInPlace.ts'
import { isShownDatabase } from './requests.ts'
import { viewContainer } from './router.ts'
import { currentScreen } from './routes.ts'
import { forgetRunningRefresh, scheduleRefresh } from './screenRefresh.ts'
import { affectsEveryPage, affectsRights, refreshTimingOf } from './screens.ts'
import { leaveWithoutAsking } from './typedInput.ts'

/** One action writes several audit rows, and an import thousands. */
const NOTIFICATIONS_DELAY_MS = 350

let pendingNotifications: ReturnType<typeof setTimeout> | undefined

/** Whether the connection was lost. Changes since then are unknown. */
let isDisconnected = false

/** The time of the latest subscription, and its session token. */
let subscribedAt = 0
let subscribedWith: string | null = null

/** The connection to the worker that all pages share, or the page's own stream. */
let port: MessagePort | undefined
let ownStream: EventStream | undefined

/** The version of this page: the first one that the server reports. */
let ownVersion: string | undefined

/** Subscribes to the events. Called again when the session token has changed. */
export function initLanEventSubscription(): void {
  const token = readToken()
  if (!token) return
  subscribedAt = performance.now()
  subscribedWith = token
  const address = `${location.origin}/api/events/subscribe?token=${encodeURIComponent(token)}`
  // Phones may lack shared workers. They rarely have several pages open.
  if (!('SharedWorker' in globalThis)) {
    ownStream?.close()
    ownStream = new EventStream(address, handleNews)
    return
  }
  if (!port) {
    port = new SharedWorker('/js/eventStream.js', { type: 'module' }).port
    port.onmessage = ({ data }) => handleNews(data)
  }
  port.postMessage(address)
}

function handleNews(news: StreamNews): void {
  if (typeof news === 'string') {
    readEvent(news)
    return
  }
  if (news && typeof news === 'object') {
    compareVersions(news.version)
    if (!isShownDatabase(news.database)) showRestoreBanner()
    return
  }
  updateLanConnectionIndicator(Boolean(news))
  // A restore ends all sessions, but its page stays open until the user leaves it.
  if (news === null && !isDatabaseReplaced() && !whenSignedInAgain()) void checkSession()
  if (news && isDisconnected) catchUp()
  else if (news && showsFailure()) scheduleRefresh()
  // A request sent over the lost connection may never be answered.
  if (!news) forgetRunningRefresh()
  isDisconnected = !news
}

/** Refreshes everything that may have changed without an event. */
function catchUp(): void {
  subscribedAt = performance.now()
  scheduleNotifications()
  void reloadCompany()
}

/**
 * While the password dialog was open, another user may have signed in on this browser. The shared stream was
 * then his, and this page has missed events.
 */
onSignedInAgain(() => {
  isDisconnected = true
  initLanEventSubscription()
})

/**
 * Tells the user that the server has been updated. The page keeps running the old version until it is
 * reloaded.
 */
function compareVersions(version: string): void {
  ownVersion ??= version
  if (version === ownVersion) return
  showBanner(
    'program-updated',
    html`<strong>تم تحديث البرنامج على الخادم.</strong>
      ما زالت هذه الصفحة تعمل بالإصدار السابق. احفظ ما تكتبه ثم أعد تحميلها.`,
    // The browser asks before a reload discards input.
    reloadButton(reload),
  )
}

const reload = () => location.reload()
const reloadAtOnce = () => leaveWithoutAsking(reload)

const reloadButton = (leave: () => void) =>
  html`<button type="button" class="btn btn-primary" ${act('click', leave)}>${icon('refresh')}إعادة تحميل الصفحة</button>`

/** Whether the screen shows a failure that a retry may solve now that the server is back. */
const showsFailure = (): boolean => viewContainer()?.querySelector('.status-card[data-state=failed]') != null

/** The server refuses the stream if the session has ended. */
async function checkSession(): Promise<void> {
  const token = readToken()
  const { status } = await callApi('GET', 'auth/me')
  // The user may have signed in again before a slow refusal arrives. It would ask for the password once more.
  if (status === 401 && readToken() === token) await handleSessionEnd(reloadAtOnce)
  // If the user has signed in again, the stream needs the new token.
  if (readToken() !== subscribedWith) initLanEventSubscription()
}

function readEvent(text: string): void {
  try {
    handleLanLiveEvent(JSON.parse(text))
  } catch (error) {
    console.warn('A live event could not be read:', error)
  }
}

export function updateLanConnectionIndicator(isConnected: boolean): void {
  const pill = document.getElementById('lan-topbar-pill')
  if (pill) pill.dataset.connected = String(isConnected)
  setElementTexts({ 'lan-topbar-text': isConnected ? 'شبكة LAN (متصل)' : 'شبكة LAN (إعادة اتصال...)' })
}

/**
 * Handles an event. Events only say that something has changed; the page then loads the data from the server.
 */
export function handleLanLiveEvent(
  event: { type?: string; module?: string; action?: string; quietMs?: number } | null,
): void {
  if (isDatabaseReplaced()) return
  // `quietMs` is the time since the last change. If the change came after the subscription, the page may have
  // missed it.
  if (event?.type === 'CONNECTED' && (event.quietMs ?? Infinity) <= performance.now() - subscribedAt)
    catchUp()
  if (event?.type !== 'RECORD_MUTATED') return
  if (event.action === 'DATABASE_RESTORED') {
    showRestoreBanner()
    return
  }
  scheduleNotifications()
  if (affectsEveryPage(event.action)) {
    void reloadCompany(true)
    return
  }
  if (affectsRights(event.module)) void reloadRights()
  const timing = refreshTimingOf(currentScreen(), event.module)
  if (timing) scheduleRefresh(timing === 'NOW')
}

/** Reloads user, settings and fiscal year, then refreshes the screen. */
async function reloadCompany(mustNotWait?: boolean): Promise<void> {
  if (whenSignedInAgain()) return
  // Printed documents use the company's name from the session.
  const haveRightsChanged = await reloadSession()
  await reloadSettings()
  scheduleRefresh(haveRightsChanged || mustNotWait)
}

async function reloadRights(): Promise<void> {
  if (!whenSignedInAgain() && (await reloadSession())) scheduleRefresh(true)
}

/** Whether the page shows records of a database that has been replaced. */
const isDatabaseReplaced = (): boolean => isBannerShown(RESTORED)

/**
 * Tells the user about the restore. The page stays open, so that he can copy his input or read the result of
 * the restore.
 */
function showRestoreBanner(): void {
  // The restore has ended all sessions. The sign-in page shows the reason.
  sessionStorage.setItem(SESSION_END.restored, '1')
  showBanner(
    RESTORED,
    html`<strong>تمت استعادة قاعدة البيانات من نسخة احتياطية.</strong>
      ما تعرضه هذه الصفحة يعود إلى البيانات السابقة، ولن يُحفظ ما تكتبه فيها. انسخ ما تحتاج إليه ثم أعد تحميلها.`,
    reloadButton(reloadAtOnce),
  )
}

function scheduleNotifications(): void {
  clearTimeout(pendingNotifications)
  pendingNotifications = setTimeout(() => whenSignedInAgain() || fetchNotifications(), NOTIFICATIONS_DELAY_MS)
}
