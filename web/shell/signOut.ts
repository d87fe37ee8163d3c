import { bridge, callApi, dropSession } from '../kit/index.ts'
import { endSession } from './session.ts'

/** Ends the session here even when the server cannot be told. */
export async function signOut(): Promise<void> {
  const answer = await callApi('POST', 'auth/logout')
  if (!answer.ok) console.error('SignOut error:', answer.message)
  endSession()
  dropSession()
  const openDesktopLogin = bridge()?.openDesktopLogin
  if (openDesktopLogin) openDesktopLogin()
  // Without an entry in the history, so that the way back does not lead into the application.
  else location.replace('/desktop-login')
}
