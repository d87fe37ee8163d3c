/** Hears of every change in the company, from whichever workstation, and loads anew what it concerns. */
import { callApi } from '../kit/api.ts'
import { act, callMember, html, icon } from '../kit/index.ts'
import { readToken } from '../kit/session.ts'
import { EventStream, type News } from './eventStream.ts'
import { followSettings, isOtherYear, leaveYearBehind } from './fiscalYear.ts'
import { erpModules } from './modules.ts'
import { fetchNotifications } from './notifications.ts'
import { onReturn, passwordAwaited, sessionEnded } from './passwordInPlace.ts'
import { fillPlaces } from './places.ts'
import { showsDatabase } from './requests.ts'
import { drawnWithRights, followSession, hasOtherRights } from './rights.ts'
import { currentView, handleHashChange, shownTab, viewContainer } from './router.ts'
import { currentScreen, isOpen } from './routes.ts'
import { concernOf, concernsEveryPage, concernsRights, rendererOf } from './screens.ts'
import { isSaid, RESTORED, say } from './standingWords.ts'
import { holdsUnsavedInput, leaveAtOnce, wouldLoseInput } from './typedInput.ts'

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

/** Since when nobody has told the page of changes, and by which session it has asked to be told. */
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
    if (!showsDatabase(news.database)) tellOfRestore()
    return
  }
  updateLanConnectionIndicator(Boolean(news))
  // A restore ends all sessions, and its page is left when its user says so.
  if (news === null && !isOutlived()) void checkSession()
  if (news && isCut) catchUp()
  else if (news && showsFailure()) scheduleRefresh()
  // An answer that was on its way over a lost connection may never come.
  if (!news) loading = null
  isCut = !news
}

/** Asks for whatever may have changed while nobody has told the page. */
function catchUp(): void {
  subscribedAt = performance.now()
  scheduleBell()
  void followCompany()
}

/**
 * While the page waited for its user's password, a colleague may have worked in this browser, in another company too: the
 * stream was his, and the page has asked for nothing.
 */
onReturn(() => {
  isCut = true
  initLanEventSubscription()
})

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
  if (isOutlived()) return
  // While the stream was on its way to the page, something may have changed that the page had already loaded.
  if (event?.type === 'CONNECTED' && (event.quietMs ?? Infinity) <= performance.now() - subscribedAt)
    catchUp()
  if (event?.type !== 'RECORD_MUTATED') return
  if (event.action === 'DATABASE_RESTORED') {
    tellOfRestore()
    return
  }
  scheduleBell()
  if (concernsEveryPage(event.action)) {
    void followCompany(true)
    return
  }
  if (concernsRights(event.module)) void followRights()
  const concern = concernOf(currentScreen(), event.module)
  if (concern) scheduleRefresh(concern === 'NOW')
}

/** Reads anew what every page has read at its start, by which the open screen is then drawn. */
async function followCompany(mustNotWait?: boolean): Promise<void> {
  if (passwordAwaited()) return
  // Papers name the company as its record does.
  const hasOtherRights = await followSession()
  await followSettings()
  scheduleRefresh(hasOtherRights || mustNotWait)
}

async function followRights(): Promise<void> {
  if (!passwordAwaited() && (await followSession())) scheduleRefresh(true)
}

/** Whether the page shows records of a database that has been replaced. */
const isOutlived = (): boolean => isSaid(RESTORED)

/** The page stays until its user has taken from it what he needs: what he has typed, or the result of the restore. */
function tellOfRestore(): void {
  // All sessions have ended with it, and the sign-in page says so.
  sessionStorage.setItem('qorvelium_data_restored', '1')
  say(
    RESTORED,
    html`<strong>تمت استعادة قاعدة البيانات من نسخة احتياطية.</strong>
      ما تعرضه هذه الصفحة يعود إلى البيانات السابقة، ولن يُحفظ ما تكتبه فيها. انسخ ما تحتاج إليه ثم أعد تحميلها.`,
    reloadButton(reloadAtOnce),
  )
}

function scheduleBell(): void {
  clearTimeout(pendingBell)
  pendingBell = setTimeout(() => passwordAwaited() || fetchNotifications(), REFRESH_DELAY_MS)
}

/** A screen that the user opens in the meantime has loaded what is new by itself. */
function scheduleRefresh(mustNotWait = currentScreen()?.quietEvents !== 'all'): void {
  clearTimeout(pendingRefresh)
  outdatedSince ??= Date.now()
  isUrgent ||= mustNotWait
  const screen = currentScreen()
  pendingRefresh = setTimeout(() => {
    if (isOutlived()) return
    if (passwordAwaited() || isTyping() || isCopying() || isBusy()) {
      scheduleRefresh(isUrgent)
      return
    }
    outdatedSince = undefined
    isUrgent = false
    if (isOtherYear() || currentScreen() === screen) void refreshScreen()
  }, refreshDelay(outdatedSince))
}

/** The filters of a report go with the year that they were set for: nobody should go on reading the books of another. */
const isTyping = (): boolean => (isOtherYear() ? wouldLoseInput() : holdsUnsavedInput())

/** Whether the view is being loaded, or a dialog goes on with what the page has of the year before. */
const isBusy = (): boolean =>
  (loading !== null && loading === currentView()) ||
  (isOtherYear() && document.querySelector('.modal-content') !== null)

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
    if (isOtherYear() || hasOtherRights()) await drawWholeScreen()
    else if (erpModules.refreshActiveModule) await erpModules.refreshActiveModule()
    else handleHashChange()
  } catch (error) {
    console.warn('The open screen could not be refreshed:', error)
  } finally {
    if (loading === view) loading = null
  }
}

/** Draws the whole screen, and not only the rows in it. The tab that is open stays open. */
async function drawWholeScreen(): Promise<void> {
  if (isOtherYear()) leaveYearBehind()
  drawnWithRights()
  const [screen, view, tab] = [currentScreen(), currentView(), shownTab()]
  // Where the address names the tab, it leads there.
  if (!view || !tab || !screen?.switchTab || screen.tabs || !isOpen(screen)) return handleHashChange()
  await rendererOf(screen)?.(view)
  await callMember(screen.switchTab, tab)
}
