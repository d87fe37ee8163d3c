/** Loads anew what is on screen, without leaving the tab that is shown. */
import { callMember, showToast } from '../kit/index.ts'
import { fetchNotifications } from '../shell/notifications.ts'
import { currentView, handleHashChange, shownTab } from '../shell/router.ts'
import { currentScreen, isOpen } from '../shell/routes.ts'
import { rendererOf } from '../shell/screens.ts'
import { giveUpInput, wouldLoseInput } from '../shell/typedInput.ts'

/**
 * Draws the open screen again from the server: the tab that is shown, else the whole screen. One that asks the user
 * for something and has nothing to load bears `data-stays`, and is left alone.
 */
export async function refreshActiveModule(): Promise<void> {
  const screen = currentScreen()
  const view = currentView()
  const tab = shownTab()
  const returnToPlaces = notePlaces()
  if (tab && screen?.switchTab) await callMember(screen.switchTab, tab)
  else if (view && screen?.refreshesInPlace && isOpen(screen)) await rendererOf(screen)?.(view)
  else if (!view?.querySelector('[data-stays]')) handleHashChange()
  if (view !== currentView() || tab !== shownTab()) return
  returnToPlaces()
  // A long table gets its whole height only now.
  setTimeout(returnToPlaces)
}

/** Whoever reads far down, or in the last columns, goes on reading there, also where all around it was drawn anew. */
function notePlaces(): () => void {
  const areas = () =>
    document.querySelectorAll('#app-view-container, #app-view-container :is(.table-wrap, .statement)')
  const places = [...areas()].map(({ scrollTop, scrollLeft }) => ({ scrollTop, scrollLeft }))
  return () => {
    for (const [i, area] of areas().entries()) {
      const { scrollTop = 0, scrollLeft = 0 } = places[i] ?? {}
      if (area.scrollTop < scrollTop) area.scrollTop = scrollTop
      if (area.scrollLeft === 0) area.scrollLeft = scrollLeft
    }
  }
}

const QUESTION =
  'هناك تعديلات غير محفوظة في النموذج المفتوح. هل تريد بالتأكيد تحديث البيانات الآن؟ قد تفقد التعديلات غير المحفوظة.'

let isGlobalRefreshing = false

/** What the refresh buttons do, wherever they stand. While they are at it, a second press counts for nothing. */
export async function triggerGlobalRefresh(): Promise<void> {
  if (isGlobalRefreshing) return
  isGlobalRefreshing = true
  const focused = document.activeElement as HTMLElement | null
  disableButtons(true)
  try {
    if (wouldLoseInput() && !confirm(QUESTION)) return
    giveUpInput()
    await refreshActiveModule()
    void fetchNotifications()
    if (!showsFailure()) showToast('تم تحديث البيانات بنجاح.', 'success')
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

/** Screens say themselves why they could not be loaded. */
function showsFailure(): boolean {
  return currentView()?.querySelector('.status-card:is([data-state=failed], [data-state=refused])') != null
}
