import { getSystemTimezone, nowUtc } from '../../core/dates.ts'
import { askServer } from '../../src/http/otherServers.ts'

export interface ServerRequest {
  method?: 'GET' | 'POST'
  headers?: Record<string, string>
  body?: unknown
  timeoutMs?: number
  maxBytes?: number
}

/**
 * The longest answer is a company's record with all its users. This is enough for tens of thousands of them.
 */
const MAX_ANSWER_BYTES = 10 * 1024 * 1024

/** Sends a JSON request. Rejects if there is no answer. */
export function requestServer(
  url: string,
  { method, headers, body, timeoutMs, maxBytes = MAX_ANSWER_BYTES }: ServerRequest = {},
): Promise<Response> {
  return askServer(url, maxBytes, {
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

/** The header for the session of a page, which may have none. */
export const bearer = (token: unknown): Record<string, string> =>
  token ? { Authorization: `Bearer ${token}` } : {}

/** The address may belong to another program that never answers. */
const HEALTH_TIMEOUT_MS = 2000

export async function isAnswering(serverUrl: string, timeoutMs = HEALTH_TIMEOUT_MS): Promise<boolean> {
  try {
    return (await requestServer(`${serverUrl}/api/health`, { timeoutMs })).ok
  } catch {
    return false
  }
}

/** Tell the server the time and the time zone of this workstation. */
export const clockHeaders = (): Record<string, string> => ({
  'X-Client-Timezone': getSystemTimezone(),
  'X-Client-Device-Time': nowUtc(),
})
