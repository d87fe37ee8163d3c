/** The console's requests, which carry its own token. */
import { nowUtc } from '../../../core/dates.ts'
import { getDeviceTimezone } from '../../engines/time.ts'
import { type Answer, accepted, callApi, type Failure, type Method } from '../../kit/index.ts'
import { adminToken, SA_AUTH_STATE, saSession } from './session.ts'

const BACK_OFFICE = '/api/superadmin/'

export const clientHeaders = (): Record<string, string> => ({
  'X-Client-Timezone': getDeviceTimezone(),
  'X-Client-Device-Time': nowUtc(),
})

export function getSaHeaders(): Record<string, string> {
  const token = adminToken()
  return { ...(token && { Authorization: `Bearer ${token}` }), ...clientHeaders() }
}

/** Texts that replace those of the server. */
export interface Wording {
  /** For an error without a reason. */
  fallback?: string
  /** By error code or HTTP status; the code comes first. */
  texts?: Readonly<Record<string | number, string>>
}

/** Calls a path below /api/superadmin/. Like `callApi`, it never throws. */
export async function saApi<T>(
  method: Method,
  path: string,
  body?: object,
  wording: Wording = {},
): Promise<Answer<T>> {
  const answer = await callApi<T>(method, `superadmin/${path}`, body, undefined, getSaHeaders())
  return answer.ok ? answer : { ...answer, message: messageFor(answer, wording) }
}

/** The maximum that the server sends at once. */
const MAX_ROWS = 500

/** Loads all pages of a list, for screens that search and count by themselves. */
export async function loadAll<T>(list: 'users' | 'companies'): Promise<Answer<T[]>> {
  type Page = Record<typeof list, T[]> & { pagination: { totalPages: number } }
  const load = (page: number) => saApi<Page>('GET', `${list}?limit=${MAX_ROWS}&page=${page}`)
  const first = await load(1)
  if (!first.ok) return first
  const others = Array.from({ length: first.data.pagination.totalPages - 1 }, (_, i) => load(i + 2))
  const pages = [first]
  for (const page of await Promise.all(others)) {
    if (!page.ok) return page
    pages.push(page)
  }
  return accepted(pages.flatMap(({ data }) => data[list]))
}

function messageFor({ status, code, message }: Failure, { fallback, texts = {} }: Wording): string {
  return texts[code] ?? texts[status] ?? (code === 'NO_REASON' ? fallback : undefined) ?? message
}

/**
 * Replaces `fetch` so that all requests to the back office carry the token, and calls `expire` when the
 * server no longer accepts it. Headers of the caller take precedence, and other requests stay as they are.
 */
export function wrapRequests(expire: () => void): void {
  const send = globalThis.fetch
  globalThis.fetch = async (input, init) => {
    if (!isConsoleCall(input)) return send(input, init)
    const token = adminToken()
    const headers = new Headers(init?.headers ?? (input instanceof Request ? input.headers : undefined))
    if (token && !headers.has('Authorization')) headers.set('Authorization', `Bearer ${token}`)
    const answer = await send(input, { ...init, headers })
    // A late answer for an earlier session must not end the present one.
    const isOurs = headers.get('Authorization') === `Bearer ${adminToken()}`
    if (answer.status === 401 && isOurs && saSession.currentSaAuthState === SA_AUTH_STATE.AUTHENTICATED)
      expire()
    return answer
  }
}

function isConsoleCall(input: RequestInfo | URL): boolean {
  const { origin, pathname } = new URL(input instanceof Request ? input.url : input, location.href)
  return origin === location.origin && pathname.startsWith(BACK_OFFICE) && pathname !== `${BACK_OFFICE}login`
}
