import { bridge, callApi, dropSession, readToken } from '../../kit/index.ts'
import { wantsToBeRemembered } from './identity.ts'

export const APPLICATION = '/app/dashboard'

/** Which run of the desktop program somebody has last come by here in. */
const RUN = 'qorvelium_desktop_run'

/** Whoever is still signed in goes on to the application, also when he has come back to the page by the browser's button. */
export async function sendOnIfSignedIn(): Promise<void> {
  if (isForAnother()) {
    if (readToken()) await callApi('POST', 'auth/logout')
    dropSession()
  }
  void sendOn()
  addEventListener('pageshow', ({ persisted }) => persisted && void sendOn())
}

async function sendOn(): Promise<void> {
  if (!readToken()) return
  const answer = await callApi('GET', 'auth/me')
  if (answer.ok) location.replace(APPLICATION)
}

/**
 * Whether the next one at this computer may be somebody else: somebody has left by the tray, or has started the program anew
 * where the last one did not ask to be remembered.
 */
function isForAnother(): boolean {
  const run = bridge()?.run
  if (!run) return false
  const hasLeft = location.search === '?leave=1'
  if (hasLeft) history.replaceState(null, '', location.pathname)
  const isNewRun = localStorage.getItem(RUN) !== run
  localStorage.setItem(RUN, run)
  return hasLeft || (isNewRun && !wantsToBeRemembered())
}
