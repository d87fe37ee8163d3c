import { bridge, callApi, dropSession } from '../kit/index.ts'
import { endSession } from './session.ts'
import { confirmLeaving, leaveWithoutAsking } from './typedInput.ts'

/** Ends the session on this device, even if the server cannot be reached. */
export async function signOut(): Promise<void> {
  if (!confirmLeaving()) return
  const answer = await callApi('POST', 'auth/logout')
  if (!answer.ok) console.error('SignOut error:', answer.message)
  dropSession()
  leaveForSignIn()
}

/** Clears the user's data and opens the sign-in page. */
export function leaveForSignIn(): void {
  endSession()
  const openDesktopLogin = bridge()?.openDesktopLogin
  // `replace` keeps the back button from returning to the application.
  leaveWithoutAsking(() => (openDesktopLogin ? openDesktopLogin() : location.replace('/desktop-login')))
}
