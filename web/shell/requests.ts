import { sessionHeaders } from '../kit/api.ts'

/**
 * Lets every request to the API say who asks, on which day and in which zone. What a caller says himself holds, and
 * requests to anybody else stay as they are.
 */
export function wrapRequests(): void {
  const send = globalThis.fetch
  globalThis.fetch = (address, options) => {
    if (!isApiCall(address)) return send(address, options)
    const headers = new Headers(options?.headers)
    for (const [name, value] of Object.entries(sessionHeaders()))
      if (!headers.has(name)) headers.set(name, value)
    return send(address, { ...options, headers })
  }
}

const isApiCall = (address: unknown): address is string =>
  typeof address === 'string' &&
  (address.startsWith('/api/') || address.startsWith(`${location.origin}/api/`))
