import type { IncomingMessage } from 'node:http'

/** Whether the connection to the browser is encrypted, by us or by a server in front of us. */
export function isEncrypted({ headers }: IncomingMessage): boolean {
  return headers['x-forwarded-proto'] === 'https'
}

/** Whether browsers may be told to use encrypted connections only, for pages and for cookies alike. */
export function isSecure(req: IncomingMessage): boolean {
  return process.env.NODE_ENV === 'production' || isEncrypted(req)
}

/**
 * Whether a request comes from one of our own pages, or from no page at all. To a browser every page on this
 * machine is of the same site, whatever its port, so it sends our cookies along with theirs.
 */
export function isOwnOrigin(req: IncomingMessage): boolean {
  const { origin, host } = req.headers
  return !origin || origin === `${isEncrypted(req) ? 'https' : 'http'}://${host}`
}
