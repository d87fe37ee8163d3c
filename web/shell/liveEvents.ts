/** Hears of every change in the company, from whichever workstation, and loads anew what it concerns. */
import { callApi } from '../kit/api.ts'
import { act, html, icon } from '../kit/index.ts'
import { readToken } from '../kit/session.ts'
import { type News, openStream } from './eventStream.ts'
import { erpModules } from './modules.ts'
import { fetchNotifications } from './notifications.ts'
import { fillPlaces } from './places.ts'
import { handleHashChange, viewContainer } from './router.ts'
import { currentRoute, currentScreen, mainRouteOf } from './routes.ts'
import { holdsUnsavedInput, leaveAtOnce } from './typedInput.ts'

/** One act of a user writes several audit rows, and an import thousands; what they concern is loaded once, afterwards. */
const REFRESH_DELAY_MS = 350

/** A screen that every change concerns would load all day long: it waits until things are quiet, but not for ever. */
const QUIET_MS = 5000
const LONGEST_WAIT_MS = 30_000

const RESTORED_ID = 'database-restored'

let pendingRefresh: ReturnType<typeof setTimeout> | undefined
/** Since when there is something that the open screen does not show yet. */
let outdatedSince: number | undefined
let pendingBell: ReturnType<typeof setTimeout> | undefined

/** Whether the stream has broken off: what has happened since then, nobody has told. */
let isCut = false

/** When the page asked for the stream, and for what it shows first. */
let subscribedAt = 0

/** Subscribes to the changes. */
export function initLanEventSubscription(): void {
  const token = readToken()
  if (!token) return
  subscribedAt = performance.now()
  const address = `${location.origin}/api/events/subscribe?token=${encodeURIComponent(token)}`
  // Some phones have no workers that pages share, and few pages.
  if (!('SharedWorker' in globalThis)) {
    openStream(address, hear)
    return
  }
  const { port } = new SharedWorker('/js/eventStream.js', { type: 'module' })
  port.onmessage = ({ data }) => hear(data)
  port.postMessage(address)
}

function hear(news: News): void {
  if (typeof news === 'string') {
    readEvent(news)
    return
  }
  updateLanConnectionIndicator(Boolean(news))
  // A restore ends all sessions, and its page is left when its user says so.
  if (news === null && !isOutlived()) void checkSession()
  if (news && isCut) scheduleBell()
  if (news && (isCut || showsFailure())) scheduleRefresh()
  isCut = !news
}

/** What could not be loaded while the server was away can be by now. */
const showsFailure = (): boolean => viewContainer()?.querySelector('.status-card[data-state=failed]') != null

/** An ended session loses its stream. The start of the page finds that out too, and leads to the sign-in. */
async function checkSession(): Promise<void> {
  const { status } = await callApi('GET', 'auth/me')
  if (status === 401) leaveAtOnce(() => location.reload())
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
  if (concernsScreen(event.module)) scheduleRefresh()
}

/** While the stream was on its way to the page, something may have changed that the page had already loaded. */
function catchUp(quietMs = Infinity): void {
  if (quietMs > performance.now() - subscribedAt || isOutlived()) return
  scheduleBell()
  scheduleRefresh()
}

/** Whether the page shows records of a database that has been replaced. */
const isOutlived = (): boolean => document.getElementById(RESTORED_ID) !== null

/** The page stays until its user has taken from it what he needs: what he has typed, or the result of the restore. */
function tellOfRestore(): void {
  const notice = html`<div id="${RESTORED_ID}" class="restored" role="alert">
    <p><strong>تمت استعادة قاعدة البيانات من نسخة احتياطية.</strong>
      ما تعرضه هذه الصفحة يعود إلى البيانات السابقة، ولن يُحفظ ما تكتبه فيها. انسخ ما تحتاج إليه ثم أعد تحميلها.</p>
    <button type="button" class="btn btn-primary" ${act('click', reload)}>${icon('refresh')}إعادة تحميل الصفحة</button>
  </div>`
  viewContainer()?.insertAdjacentHTML('beforebegin', notice.toString())
}

const reload = () => leaveAtOnce(() => location.reload())

function concernsScreen(module = ''): boolean {
  const { events = [mainRouteOf(currentRoute())] } = currentScreen() ?? {}
  return events === 'all' || events.includes(module.toLowerCase())
}

function scheduleBell(): void {
  clearTimeout(pendingBell)
  pendingBell = setTimeout(fetchNotifications, REFRESH_DELAY_MS)
}

/** A screen that the user opens in the meantime has loaded what is new by itself. */
function scheduleRefresh(): void {
  clearTimeout(pendingRefresh)
  outdatedSince ??= Date.now()
  const screen = currentScreen()
  pendingRefresh = setTimeout(() => {
    if (isOutlived()) return
    if (holdsUnsavedInput()) {
      scheduleRefresh()
      return
    }
    outdatedSince = undefined
    if (currentScreen() === screen) void refreshScreen()
  }, refreshDelay(outdatedSince))
}

function refreshDelay(since: number): number {
  if (currentScreen()?.events !== 'all') return REFRESH_DELAY_MS
  const left = since + LONGEST_WAIT_MS - Date.now()
  return Math.max(REFRESH_DELAY_MS, Math.min(QUIET_MS, left))
}

async function refreshScreen(): Promise<void> {
  try {
    if (erpModules.refreshActiveModule) await erpModules.refreshActiveModule()
    else handleHashChange()
  } catch (error) {
    console.warn('The open screen could not be refreshed:', error)
  }
}
