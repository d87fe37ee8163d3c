import { type Answer, accepted, callApi, refused } from './api.ts'
import { bridge, type Identity } from './bridge.ts'
import type { StoredSession } from './session.ts'

export type Credentials = Identity & { password: string }

export const SIGN_IN_FAILED = 'فشل تسجيل الدخول.'

/**
 * Signs a user in to a company. In the desktop window its program sends the request, because it needs the
 * session too.
 */
export async function signIn(credentials: Credentials): Promise<Answer<StoredSession>> {
  const ask = bridge()?.desktopLogin
  if (!ask) {
    const { rememberMe: _, ...sent } = credentials
    return callApi('POST', 'license/desktop-login', sent)
  }
  const { success, data, message, code } = await ask(credentials)
  return success && data ? accepted(data) : refused(message || SIGN_IN_FAILED, code)
}
