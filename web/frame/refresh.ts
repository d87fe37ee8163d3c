/** Reloads what is on screen. The open tab, the scroll position and unsaved input stay. */
import { rowKeyOf } from '../kit/focus.ts'
import {
  act,
  bidi,
  callMemberWith,
  type Failure,
  html,
  icon,
  onFailedRefresh,
  showToast,
} from '../kit/index.ts'
import { hideBanner, isBannerShown, NOT_REFRESHED, RESTORED, showBanner } from '../shell/banners.ts'
import { fetchNotifications } from '../shell/notifications.ts'
import { currentView, handleHashChange, shownTab } from '../shell/router.ts'
import { currentScreen, mayOpenScreen } from '../shell/routes.ts'
import { rendererOf } from '../shell/screens.ts'
import { discardInput, hasUnsavedInput, wouldLoseInput } from '../shell/typedInput.ts'

/**
 * Reloads the open tab, or else the whole screen. Forms marked `data-stays` have nothing to load and are left
 * alone.
 */
export async function refreshActiveModule(): Promise<void> {
  hasFailed = false
  await reloadScreen()
  if (hasFailed) return
  hideBanner(NOT_REFRESHED)
  failures = 0
}

async function reloadScreen(): Promise<void> {
  const screen = currentScreen()
  const view = currentView()
  const tab = shownTab()
  const loading = new AbortController()
  const restorePositions = recordScrollPositions(loading.signal)
  try {
    if (tab && screen?.switchTab) await callMemberWith(screen.switchTab, [tab])
    else if (view && screen?.refreshesInPlace && mayOpenScreen(screen)) await rendererOf(screen)?.(view)
    else if (!view?.querySelector('[data-stays]')) handleHashChange()
  } finally {
    loading.abort()
  }
  if (view !== currentView() || tab !== shownTab()) return
  restorePositions()
  // A long table reaches its full height only after this task.
  setTimeout(restorePositions)
}

/** Whether a request has failed since the current refresh began. */
let hasFailed = false
/** The number of consecutive failed refreshes. The delay before the next retry grows with it. */
let failures = 0
let retryTimer: ReturnType<typeof setTimeout> | undefined

const FIRST_RETRY_MS = 4000
const MAX_RETRY_DELAY_MS = 60_000

/** Handles failed refreshes: keeps the content on screen, tells the user and retries. */
export function watchRefreshes(): void {
  onFailedRefresh((place, failure) => {
    if (!currentView()?.contains(place)) return false
    if (!isBannerShown(NOT_REFRESHED)) failures = 0
    if (!hasFailed) failures++
    hasFailed = true
    showRefreshFailure(failure)
    scheduleRetry(Math.min(FIRST_RETRY_MS * 2 ** (failures - 1), MAX_RETRY_DELAY_MS))
    return true
  })
}

function showRefreshFailure({ message }: Failure): void {
  showBanner(
    NOT_REFRESHED,
    html`<strong>تعذر تحديث ما تعرضه هذه الشاشة.</strong>
      ما تراه هو آخر ما وصل من الخادم، وتُعاد المحاولة تلقائياً. ${bidi(message)}`,
    html`<button type="button" class="btn" ${act('click', triggerGlobalRefresh)}>${icon('refresh')}إعادة المحاولة الآن</button>`,
  )
}

function scheduleRetry(delayMs: number): void {
  clearTimeout(retryTimer)
  retryTimer = setTimeout(retryRefresh, delayMs)
}

/** Postpones the retry while the user has unsaved input. */
async function retryRefresh(): Promise<void> {
  if (!isBannerShown(NOT_REFRESHED) || isBannerShown(RESTORED)) return
  if (hasUnsavedInput()) scheduleRetry(FIRST_RETRY_MS)
  else await refreshActiveModule()
}

/**
 * Records the scroll positions. The returned function restores them after redrawing, with the same rows on
 * screen even if rows were added above them.
 */
function recordScrollPositions(signal: AbortSignal): () => void {
  const areas = () => [
    ...document.querySelectorAll('#app-view-container, #app-view-container :is(.table-wrap, .statement)'),
  ]
  const areasBefore = areas()
  const positions = areasBefore.map(scrollPositionOf)
  /**
   * If the user scrolls during the refresh, the new position counts. Scrolling to the end may also be caused
   * by shorter content, so it is ignored.
   */
  const trackScroll = ({ target }: Event) => {
    const i = areasBefore.indexOf(target as Element)
    const area = areasBefore[i]
    if (area && area.scrollTop + area.clientHeight < area.scrollHeight - 1)
      positions[i] = scrollPositionOf(area)
  }
  document.addEventListener('scroll', trackScroll, { capture: true, signal })
  return () => {
    for (const [i, area] of areas().entries()) {
      const position = positions[i]
      if (position) restoreScrollPosition(area, position)
    }
  }
}

/** Restores the scroll position of a redrawn area. */
export function restoreScrollPosition(area: Element, { scrollTop, scrollLeft, rows }: ScrollPosition): void {
  if (area.scrollTop < scrollTop) area.scrollTop = scrollTop
  if (area.scrollLeft === 0) area.scrollLeft = scrollLeft
  area.scrollTop += medianRowShift(area, rows)
}

const SCROLL_AREAS = '.table-wrap, .statement, #app-view-container'

export type ScrollPosition = ReturnType<typeof scrollPositionOf>

/**
 * The scroll position of an area and its visible rows. At the top no rows are recorded, so that new rows
 * appear there.
 */
export function scrollPositionOf(area: Element) {
  const { scrollTop, scrollLeft, clientHeight } = area
  const rows = scrollTop > 0 ? [...rowOffsets(area)] : []
  return { scrollTop, scrollLeft, rows: rows.filter(([, offset]) => offset > 0 && offset < clientHeight) }
}

function rowOffsets(area: Element): Map<string, number> {
  const { top } = area.getBoundingClientRect()
  const rows = [...area.querySelectorAll('tbody > tr:not(.table-gap)')]
  return new Map(
    rows
      .filter((row) => row.closest(SCROLL_AREAS) === area)
      .map((row) => [rowKeyOf(row), row.getBoundingClientRect().top - top]),
  )
}

/**
 * The distance that the rows have moved: the median, because single rows may have changed their place in the
 * list.
 */
function medianRowShift(area: Element, rows: ScrollPosition['rows']): number {
  if (rows.length === 0) return 0
  const offsets = rowOffsets(area)
  const moves = rows
    .map(([key, offset]) => (offsets.get(key) ?? Number.NaN) - offset)
    .filter(Number.isFinite)
    .sort((a, b) => a - b)
  return moves[Math.floor(moves.length / 2)] ?? 0
}

const QUESTION =
  'هناك تعديلات غير محفوظة في النموذج المفتوح. هل تريد بالتأكيد تحديث البيانات الآن؟ قد تفقد التعديلات غير المحفوظة.'

let isGlobalRefreshing = false

/** The action of all refresh buttons. Ignored while a refresh is running. */
export async function triggerGlobalRefresh(): Promise<void> {
  if (isGlobalRefreshing) return
  isGlobalRefreshing = true
  const focused = document.activeElement as HTMLElement | null
  disableButtons(true)
  try {
    if (wouldLoseInput() && !confirm(QUESTION)) return
    discardInput()
    await refreshActiveModule()
    void fetchNotifications()
    if (hasFailed) showToast('تعذر تحديث البيانات. ما زالت الشاشة تعرض آخر ما وصل.', 'error')
    else if (!showsFailure()) showToast('تم تحديث البيانات بنجاح.', 'success')
  } catch (error) {
    console.error('Global refresh error:', error)
    showToast(`تعذر تحديث البيانات: ${error instanceof Error ? error.message : error}`, 'error')
  } finally {
    disableButtons(false)
    isGlobalRefreshing = false
    if (document.activeElement === document.body) focused?.focus()
  }
}

function disableButtons(disabled: boolean): void {
  const buttons = document.querySelectorAll<HTMLButtonElement>(
    '#global-topbar-refresh-btn, .global-refresh-btn',
  )
  for (const button of buttons) button.disabled = disabled
}

/** Whether the screen itself shows an error message. */
function showsFailure(): boolean {
  return currentView()?.querySelector('.status-card:is([data-state=failed], [data-state=refused])') != null
}
