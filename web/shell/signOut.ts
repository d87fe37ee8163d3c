import { bridge, callApi, dropSession } from '../kit/index.ts'
import { endSession } from './session.ts'
import { leaveAtOnce, mayLeave } from './typedInput.ts'

/** Ends the session here even when the server cannot be told. */
export async function signOut(): Promise<void> {
  if (!mayLeave()) return
  const answer = await callApi('POST', 'auth/logout')
  if (!answer.ok) console.error('SignOut error:', answer.message)
  dropSession()
  leaveForSignIn()
}

/** Nobody is signed in any more, and nothing of him may stay on screen. */
export function leaveForSignIn(): void {
  endSession()
  const openDesktopLogin = bridge()?.openDesktopLogin
  // Without an entry in the history, so that the way back does not lead into the application.
  leaveAtOnce(() => (openDesktopLogin ? openDesktopLogin() : location.replace('/desktop-login')))
}
