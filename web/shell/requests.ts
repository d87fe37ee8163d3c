/**
 * Wraps `fetch` so that every request to the API carries the session's headers, and waits or is repeated if
 * the user has to sign in again.
 */
import { sessionHeaders } from '../kit/api.ts'
import { handleSessionEnd, whenSignedInAgain } from './passwordInPlace.ts'

/** These requests determine or change who is signed in, so they never wait for it. */
const WITHOUT_SESSION = ['/api/auth/me', '/api/auth/logout', '/api/license/desktop-login']

/** The id of the database whose records the page shows. Empty until the server has reported it. */
let shownDatabase = ''

/**
 * Whether the page shows records of this database. The first id reported is the page's own. Workers of older
 * versions may report none.
 */
export function isShownDatabase(database = ''): boolean {
  shownDatabase ||= database
  return !database || database === shownDatabase
}

/**
 * Adds session, local date and time zone to all API requests, unless the caller has set them. Requests to
 * other servers stay unchanged. A request refused because the session has ended is repeated after the user
 * has signed in again.
 */
export function wrapRequests(): void {
  const send = globalThis.fetch
  globalThis.fetch = async (address, options) => {
    if (!isApiCall(address)) return send(address, options)
    const path = address.replace(location.origin, '')
    if (WITHOUT_SESSION.includes(path)) return send(address, withHeaders(options))
    const request = withShownDatabase(options)
    const awaited = whenSignedInAgain()
    await awaited
    const answer = await send(address, withHeaders(request, awaited !== undefined))
    if (answer.status !== 401 || !(await handleSessionEnd(doNothing))) return answer
    return send(address, withHeaders(request, true))
  }
}

/** Without unsaved input nothing is done here: the screen shows the refusal. */
const doNothing = () => {}

function withHeaders(options: RequestInit = {}, isSignedInAgain = false): RequestInit {
  const headers = new Headers(options.headers)
  if (isSignedInAgain) headers.delete('Authorization')
  for (const [name, value] of Object.entries(sessionHeaders()))
    if (!headers.has(name)) headers.set(name, value)
  return { ...options, headers }
}

/**
 * The server refuses writes from a page that shows another database. Input typed before a restore belongs to
 * the old data, even if the user has signed in again.
 */
function withShownDatabase(options: RequestInit = {}): RequestInit {
  if (!shownDatabase || (options.method ?? 'GET') === 'GET') return options
  const headers = new Headers(options.headers)
  headers.set('X-Shown-Database', shownDatabase)
  return { ...options, headers }
}

const isApiCall = (address: unknown): address is string =>
  typeof address === 'string' &&
  (address.startsWith('/api/') || address.startsWith(`${location.origin}/api/`))
