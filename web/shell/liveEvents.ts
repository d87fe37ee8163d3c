/** Hears of every change in the company, from whichever workstation, and loads anew what it concerns. */
import { callApi } from '../kit/api.ts'
import { act, html, icon } from '../kit/index.ts'
import { readToken } from '../kit/session.ts'
import { EventStream, type News } from './eventStream.ts'
import { followSettings } from './fiscalYear.ts'
import { erpModules } from './modules.ts'
import { fetchNotifications } from './notifications.ts'
import { sessionEnded } from './passwordInPlace.ts'
import { fillPlaces } from './places.ts'
import { currentView, handleHashChange, viewContainer } from './router.ts'
import { currentScreen } from './routes.ts'
import { concernOf } from './screens.ts'
import { isSaid, RESTORED, say } from './standingWords.ts'
import { holdsUnsavedInput, leaveAtOnce } from './typedInput.ts'

/** The acts that change what every page has read at its start, such as taxes and decimals. */
const OF_SETTINGS = ['UPDATE_SETTINGS', 'UPDATE_PROFILE']

/** One act of a user writes several audit rows, and an import thousands; what they concern is loaded once, afterwards. */
const REFRESH_DELAY_MS = 350

/** What is written in other rooms would load a screen all day long: it waits until things are quiet, but not for ever. */
const QUIET_MS = 5000
const LONGEST_WAIT_MS = 30_000

let pendingRefresh: ReturnType<typeof setTimeout> | undefined
/** Since when there is something that the open screen does not show yet. */
let outdatedSince: number | undefined
/** Whether some of it must not wait until things are quiet. */
let isUrgent = false
/** The view that is being loaded anew. It is not asked for again before its answer has come. */
let loading: HTMLElement | null = null
let pendingBell: ReturnType<typeof setTimeout> | undefined

/** Whether the stream has broken off: what has happened since then, nobody has told. */
let isCut = false

/** When the page asked for the stream, and for what it shows first, and by which session. */
let subscribedAt = 0
let subscribedWith: string | null = null

/** The way to the stream that all pages share, or else the page's own. */
let port: MessagePort | undefined
let ownStream: EventStream | undefined

/** The build that this page is of: the first that it has heard of. */
let ownVersion: string | undefined

/** Subscribes to the changes; once more when the session has become another. */
export function initLanEventSubscription(): void {
  const token = readToken()
  if (!token) return
  subscribedAt = performance.now()
  subscribedWith = token
  const address = `${location.origin}/api/events/subscribe?token=${encodeURIComponent(token)}`
  // Some phones have no workers that pages share, and few pages.
  if (!('SharedWorker' in globalThis)) {
    ownStream?.close()
    ownStream = new EventStream(address, hear)
    return
  }
  if (!port) {
    port = new SharedWorker('/js/eventStream.js', { type: 'module' }).port
    port.onmessage = ({ data }) => hear(data)
  }
  port.postMessage(address)
}

function hear(news: News): void {
  if (typeof news === 'string') {
    readEvent(news)
    return
  }
  if (news && typeof news === 'object') {
    compareVersions(news.version)
    return
  }
  updateLanConnectionIndicator(Boolean(news))
  // A restore ends all sessions, and its page is left when its user says so.
  if (news === null && !isOutlived()) void checkSession()
  if (news && isCut) {
    scheduleBell()
    void followSettings()
  }
  if (news && (isCut || showsFailure())) scheduleRefresh()
  // An answer that was on its way over a lost connection may never come.
  if (!news) loading = null
  isCut = !news
}

/** The program has been updated under the page, which goes on with its old one until its user has finished. */
function compareVersions(version: string): void {
  ownVersion ??= version
  if (version === ownVersion) return
  say(
    'program-updated',
    html`<strong>تم تحديث البرنامج على الخادم.</strong>
      ما زالت هذه الصفحة تعمل بالإصدار السابق. احفظ ما تكتبه ثم أعد تحميلها.`,
    // The browser asks by itself before anything typed is lost.
    reloadButton(reload),
  )
}

const reload = () => location.reload()
const reloadAtOnce = () => leaveAtOnce(reload)

const reloadButton = (leave: () => void) =>
  html`<button type="button" class="btn btn-primary" ${act('click', leave)}>${icon('refresh')}إعادة تحميل الصفحة</button>`

/** What could not be loaded while the server was away can be by now. */
const showsFailure = (): boolean => viewContainer()?.querySelector('.status-card[data-state=failed]') != null

/** An ended session loses its stream. The start of the page finds that out too, and leads to the sign-in. */
async function checkSession(): Promise<void> {
  const { status } = await callApi('GET', 'auth/me')
  if (status === 401) await sessionEnded(reloadAtOnce)
  // Whoever has signed in again gets a stream by his new session.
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
  fillPlaces({ 'lan-topbar-text': isConnected ? 'شبكة LAN (متصل)' : 'شبكة LAN (إعادة اتصال...)' })
}

/** What arrives is no more than a hint that something has changed; the page asks the server what. */
export function handleLanLiveEvent(
  event: { type?: string; module?: string; action?: string; quietMs?: number } | null,
): void {
  if (event?.type === 'CONNECTED') catchUp(event.quietMs)
  if (event?.type !== 'RECORD_MUTATED' || isOutlived()) return
  if (event.action === 'DATABASE_RESTORED') {
    tellOfRestore()
    return
  }
  scheduleBell()
  // They are there before a screen is drawn anew, which waits a little.
  if (OF_SETTINGS.includes(event.action ?? '')) void followSettings()
  const concern = concernOf(currentScreen(), event.module)
  if (concern) scheduleRefresh(concern === 'NOW')
}

/** While the stream was on its way to the page, something may have changed that the page had already loaded. */
function catchUp(quietMs = Infinity): void {
  if (quietMs > performance.now() - subscribedAt || isOutlived()) return
  scheduleBell()
  scheduleRefresh()
}

/** Whether the page shows records of a database that has been replaced. */
const isOutlived = (): boolean => isSaid(RESTORED)

/** The page stays until its user has taken from it what he needs: what he has typed, or the result of the restore. */
function tellOfRestore(): void {
  say(
    RESTORED,
    html`<strong>تمت استعادة قاعدة البيانات من نسخة احتياطية.</strong>
      ما تعرضه هذه الصفحة يعود إلى البيانات السابقة، ولن يُحفظ ما تكتبه فيها. انسخ ما تحتاج إليه ثم أعد تحميلها.`,
    reloadButton(reloadAtOnce),
  )
}

function scheduleBell(): void {
  clearTimeout(pendingBell)
  pendingBell = setTimeout(fetchNotifications, REFRESH_DELAY_MS)
}

/** A screen that the user opens in the meantime has loaded what is new by itself. */
function scheduleRefresh(mustNotWait = currentScreen()?.quietEvents !== 'all'): void {
  clearTimeout(pendingRefresh)
  outdatedSince ??= Date.now()
  isUrgent ||= mustNotWait
  const screen = currentScreen()
  pendingRefresh = setTimeout(() => {
    if (isOutlived()) return
    if (holdsUnsavedInput() || isCopying() || (loading && loading === currentView())) {
      scheduleRefresh(isUrgent)
      return
    }
    outdatedSince = undefined
    isUrgent = false
    if (currentScreen() === screen) void refreshScreen()
  }, refreshDelay(outdatedSince))
}

/** Whoever has just marked something on the screen is about to copy it, and would lose the mark. */
function isCopying(): boolean {
  const { anchorNode = null, isCollapsed = true } = getSelection() ?? {}
  const isMarked = !isCollapsed && currentView()?.contains(anchorNode) === true
  return isMarked && Date.now() - (outdatedSince ?? 0) < LONGEST_WAIT_MS
}

function refreshDelay(since: number): number {
  if (isUrgent) return REFRESH_DELAY_MS
  const left = since + LONGEST_WAIT_MS - Date.now()
  return Math.max(REFRESH_DELAY_MS, Math.min(QUIET_MS, left))
}

async function refreshScreen(): Promise<void> {
  const view = currentView()
  loading = view
  try {
    if (erpModules.refreshActiveModule) await erpModules.refreshActiveModule()
    else handleHashChange()
  } catch (error) {
    console.warn('The open screen could not be refreshed:', error)
  } finally {
    if (loading === view) loading = null
  }
}
