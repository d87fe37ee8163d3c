/**
 * Refreshes the open screen after changes by others, but not while the user is typing in it or marking text.
 */
import { callMemberWith } from '../kit/index.ts'
import { isBannerShown, RESTORED } from './banners.ts'
import { areRightsOutdated, markRightsDrawn } from './changedRights.ts'
import { clearPreviousYear, hasYearChanged } from './fiscalYear.ts'
import { erpModules } from './modules.ts'
import { whenSignedInAgain } from './passwordInPlace.ts'
import { currentView, handleHashChange, shownTab } from './router.ts'
import { currentScreen, mayOpenScreen } from './routes.ts'
import { rendererOf } from './screens.ts'
import { hasUnsavedInput, wouldLoseInput } from './typedInput.ts'

/**
 * A refresh waits until no event has come for this long, because one action writes several audit rows, and an
 * import thousands.
 */
const REFRESH_DELAY_MS = 350

/** Changes in other subjects are frequent, so the refresh waits for a pause in them, up to a limit. */
const QUIET_MS = 5000
const LONGEST_WAIT_MS = 30_000

interface Outdated {
  since: number
  /** Whether the refresh must not wait for a pause. */
  isUrgent: boolean
}

/** Exists while the screen waits for a refresh. */
let outdated: Outdated | undefined
let pendingRefresh: ReturnType<typeof setTimeout> | undefined
/** The view that is being refreshed. No second refresh starts before it has finished. */
let refreshingView: HTMLElement | null = null

/** Refreshes the screen after a delay. A screen opened meanwhile has already loaded the changes. */
export function scheduleRefresh(mustNotWait = currentScreen()?.refreshWhenQuietFor !== 'all'): void {
  clearTimeout(pendingRefresh)
  const { since, isUrgent } = outdated ?? { since: Date.now(), isUrgent: false }
  outdated = { since, isUrgent: isUrgent || mustNotWait }
  const screen = currentScreen()
  pendingRefresh = setTimeout(() => {
    if (isBannerShown(RESTORED)) return
    if (whenSignedInAgain() || isTyping() || wouldDisturb(since) || isBusy()) {
      scheduleRefresh(false)
      return
    }
    outdated = undefined
    if (hasYearChanged() || currentScreen() === screen) void refreshScreen()
  }, refreshDelay(outdated))
}

/**
 * Whether the user has input that a refresh would discard. If the year has changed, report filters don't
 * count, because they belong to the previous year.
 */
const isTyping = (): boolean => (hasYearChanged() ? wouldLoseInput() : hasUnsavedInput())

/** Whether the view is already being refreshed, or an open dialog still uses data of the previous year. */
const isBusy = (): boolean =>
  (refreshingView !== null && refreshingView === currentView()) ||
  (hasYearChanged() && document.querySelector('.modal-content') !== null)

/**
 * A refresh would clear selected text before the user can copy it. If it draws the whole screen, the focused field is
 * missing until the screen has loaded, and what the user types meanwhile is lost. So it waits up to `LONGEST_WAIT_MS`.
 */
function wouldDisturb(since: number): boolean {
  const { anchorNode = null, isCollapsed = true } = getSelection() ?? {}
  const isMarked = !isCollapsed && currentView()?.contains(anchorNode) === true
  const isInField = currentView()?.querySelector(':is(input, select, textarea):focus') != null
  const isInUse = isMarked || (isInField && isWholeScreenOutdated())
  return isInUse && Date.now() - since < LONGEST_WAIT_MS
}

const isWholeScreenOutdated = (): boolean => hasYearChanged() || areRightsOutdated()

function refreshDelay({ since, isUrgent }: Outdated): number {
  if (isUrgent) return REFRESH_DELAY_MS
  const left = since + LONGEST_WAIT_MS - Date.now()
  return Math.max(REFRESH_DELAY_MS, Math.min(QUIET_MS, left))
}

/** Lets the next refresh start, although the last one may never finish. */
export function forgetRunningRefresh(): void {
  refreshingView = null
}

async function refreshScreen(): Promise<void> {
  const view = currentView()
  // The first screen is still to come, and loads the changes itself.
  if (!view) return
  refreshingView = view
  try {
    if (isWholeScreenOutdated()) await drawWholeScreen()
    else if (erpModules.refreshActiveModule) await erpModules.refreshActiveModule()
    else handleHashChange()
  } catch (error) {
    console.warn('The open screen could not be refreshed:', error)
  } finally {
    if (refreshingView === view) refreshingView = null
  }
}

/** Redraws the whole screen instead of only its data, and reopens its tab. */
async function drawWholeScreen(): Promise<void> {
  if (hasYearChanged()) clearPreviousYear()
  markRightsDrawn()
  const screen = currentScreen()
  const view = currentView()
  const tab = shownTab()
  // `handleHashChange` opens the tab if the address names it.
  if (!view || !tab || !screen?.switchTab || screen.tabs?.includes(tab) || !mayOpenScreen(screen))
    return handleHashChange()
  await rendererOf(screen)?.(view)
  await callMemberWith(screen.switchTab, [tab])
}
