/** Whose company this is and what its user may do, as others change it while his page is open. */
import type { SessionDetails } from '../../src/access/types.ts'
import { callApi, latest, saveCompany } from '../kit/index.ts'
import { renderHeaderAndSidebar } from './header.ts'
import { currentView } from './router.ts'
import { session, startSession } from './session.ts'

/** The view whose buttons are those of other rights. */
let outdated: HTMLElement | null = null

const rightsNow = () => JSON.stringify([session.currentRoles, session.userPermissions])

/** Reads who is at work here, and tells whether he may do something else than before. */
export async function followSession(): Promise<boolean> {
  const isLatest = latest(followSession)
  const answer = await callApi<SessionDetails>('GET', 'auth/me')
  // Whoever else has signed in meanwhile gets a page of his own.
  if (!isLatest() || !answer.ok || answer.data.user.id !== session.currentUser?.id) return false
  const before = rightsNow()
  startSession(answer.data)
  saveCompany(session.currentCompany)
  renderHeaderAndSidebar()
  if (rightsNow() === before) return false
  outdated = currentView()
  return true
}

export const hasOtherRights = (): boolean => outdated !== null && outdated === currentView()

export function drawnWithRights(): void {
  outdated = null
}
