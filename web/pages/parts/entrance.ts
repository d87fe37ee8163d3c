import { bridge, callApi, dropSession, readToken } from '../../kit/index.ts'
import { wantsToBeRemembered } from './identity.ts'

export const APPLICATION = '/app/dashboard'

/** The key of the desktop program's run in which this page was last opened. */
const RUN_KEY = 'qorvelium_desktop_run'

/**
 * Leads a user who is still signed in to the application, also if he returns to the page with the browser's
 * back button.
 */
export async function openApplicationIfSignedIn(): Promise<void> {
  if (isPossiblyAnotherUser()) {
    if (readToken()) await callApi('POST', 'auth/logout')
    dropSession()
  }
  void openApplication()
  addEventListener('pageshow', ({ persisted }) => persisted && void openApplication())
}

async function openApplication(): Promise<void> {
  if (!readToken()) return
  const answer = await callApi('GET', 'auth/me')
  if (answer.ok) location.replace(APPLICATION)
}

/**
 * Whether another person may be at this computer now: the last user left by the tray menu, or the program was
 * started again and he had not asked to be remembered.
 */
function isPossiblyAnotherUser(): boolean {
  const run = bridge()?.run
  if (!run) return false
  const hasLeft = location.search === '?leave=1'
  if (hasLeft) history.replaceState(null, '', location.pathname)
  const isNewRun = localStorage.getItem(RUN_KEY) !== run
  localStorage.setItem(RUN_KEY, run)
  return hasLeft || (isNewRun && !wantsToBeRemembered())
}
