import { sessionHeaders } from '../kit/api.ts'
import { passwordAwaited, sessionEnded } from './passwordInPlace.ts'

/** They find out who is signed in, or change that. */
const WITHOUT_SESSION = ['/api/auth/me', '/api/auth/logout', '/api/license/desktop-login']

/** The database that the records on the page are from. Until the server has told, it is not known. */
let shownDatabase = ''

/**
 * Whether the page shows the records of the database that the server has. The first that it hears of is its own; after an
 * update of the program the worker of older pages, which names none, may still be at work.
 */
export function showsDatabase(database = ''): boolean {
  shownDatabase ||= database
  return !database || database === shownDatabase
}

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
    const request = withDatabase(options)
    const awaited = passwordAwaited()
    await awaited
    const answer = await send(address, withHeaders(request, awaited !== undefined))
    if (answer.status !== 401 || !(await sessionEnded(stay))) return answer
    return send(address, withHeaders(request, true))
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

/** What was typed before a restore belongs to other books, also when its user has signed in again since. */
function withDatabase(options: RequestInit = {}): RequestInit {
  if (!shownDatabase || (options.method ?? 'GET') === 'GET') return options
  const headers = new Headers(options.headers)
  headers.set('X-Shown-Database', shownDatabase)
  return { ...options, headers }
}

const isApiCall = (address: unknown): address is string =>
  typeof address === 'string' &&
  (address.startsWith('/api/') || address.startsWith(`${location.origin}/api/`))
