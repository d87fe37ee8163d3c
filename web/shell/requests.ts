import { sessionHeaders } from '../kit/api.ts'
import { passwordAwaited, sessionEnded } from './passwordInPlace.ts'

/** They find out who is signed in, or change that. */
const WITHOUT_SESSION = ['/api/auth/me', '/api/auth/logout', '/api/license/desktop-login']

/**
 * Lets every request to the API say who asks, on which day and in which zone. What a caller says himself holds, and
 * requests to anybody else stay as they are. One that finds the session ended is sent again when its user is back.
 */
export function wrapRequests(): void {
  const send = globalThis.fetch
  globalThis.fetch = async (address, options) => {
    if (!isApiCall(address)) return send(address, options)
    const path = address.replace(location.origin, '')
    if (WITHOUT_SESSION.includes(path)) return send(address, withHeaders(options))
    const awaited = passwordAwaited()
    await awaited
    const answer = await send(address, withHeaders(options, awaited !== undefined))
    if (answer.status !== 401 || !(await sessionEnded(stay))) return answer
    return send(address, withHeaders(options, true))
  }
}

/** Where nothing was typed, the screen says itself that the session has ended. */
const stay = () => {}

function withHeaders(options: RequestInit = {}, isSignedInAgain = false): RequestInit {
  const headers = new Headers(options.headers)
  if (isSignedInAgain) headers.delete('Authorization')
  for (const [name, value] of Object.entries(sessionHeaders()))
    if (!headers.has(name)) headers.set(name, value)
  return { ...options, headers }
}

const isApiCall = (address: unknown): address is string =>
  typeof address === 'string' &&
  (address.startsWith('/api/') || address.startsWith(`${location.origin}/api/`))
