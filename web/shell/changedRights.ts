/** Updates company, user and rights when others change them while the page is open. */
import type { SessionDetails } from '../../src/access/types.ts'
import { callApi, latest, saveCompany } from '../kit/index.ts'
import { renderHeaderAndSidebar } from './header.ts'
import { currentView } from './router.ts'
import { session, startSession } from './session.ts'

/** The view that was drawn before the rights changed. */
let outdatedView: HTMLElement | null = null

const rightsNow = () => JSON.stringify([session.currentRoles, session.userPermissions])

/** Reloads the session's user and rights. Returns whether the rights have changed. */
export async function reloadSession(): Promise<boolean> {
  const isLatest = latest(reloadSession)
  const answer = await callApi<SessionDetails>('GET', 'auth/me')
  // If another user has signed in meanwhile, `onSignIn` handles it.
  if (!isLatest() || !answer.ok || answer.data.user.id !== session.currentUser?.id) return false
  const before = rightsNow()
  startSession(answer.data)
  saveCompany(session.currentCompany)
  renderHeaderAndSidebar()
  if (rightsNow() === before) return false
  outdatedView = currentView()
  return true
}

export const areRightsOutdated = (): boolean => outdatedView !== null && outdatedView === currentView()

export function markRightsDrawn(): void {
  outdatedView = null
}
