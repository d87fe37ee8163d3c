import { getSystemTimezone, nowUtc } from '../../core/dates.ts'
import { askServer } from '../../src/http/otherServers.ts'

export interface HostRequest {
  method?: 'GET' | 'POST'
  headers?: Record<string, string>
  body?: unknown
  timeoutMs?: number
  mostBytes?: number
}

/** The longest answer is a company's record with all its people, for whom this is room by the ten thousand. */
const MOST_BYTES = 10 * 1024 * 1024

/** Asks a server for something, as JSON. Raises an error if no answer comes. */
export function hostFetch(
  url: string,
  { method, headers, body, timeoutMs, mostBytes = MOST_BYTES }: HostRequest = {},
): Promise<Response> {
  return askServer(url, mostBytes, {
    method,
    headers: {
      Accept: 'application/json',
      ...(body === undefined ? {} : { 'Content-Type': 'application/json' }),
      ...headers,
    },
    body: body === undefined ? undefined : JSON.stringify(body),
    signal: timeoutMs ? AbortSignal.timeout(timeoutMs) : undefined,
  })
}

/** The session of a page, which may have none. */
export const bearer = (token: unknown): Record<string, string> =>
  token ? { Authorization: `Bearer ${token}` } : {}

/** Whatever listens there may be another program, which never answers. */
const HEALTH_TIMEOUT_MS = 2000

export async function isAnswering(serverUrl: string, timeoutMs = HEALTH_TIMEOUT_MS): Promise<boolean> {
  try {
    return (await hostFetch(`${serverUrl}/api/health`, { timeoutMs })).ok
  } catch {
    return false
  }
}

/** By which the server knows what time it is here. */
export const clockHeaders = (): Record<string, string> => ({
  'X-Client-Timezone': getSystemTimezone(),
  'X-Client-Device-Time': nowUtc(),
})
