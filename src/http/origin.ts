import type { IncomingMessage } from 'node:http'

/** Whether the browser uses HTTPS, which a proxy in front of this server provides. */
export function isEncrypted({ headers }: IncomingMessage): boolean {
  return headers['x-forwarded-proto'] === 'https'
}

/** Whether browsers should use HTTPS only, for pages and cookies. */
export function isSecure(req: IncomingMessage): boolean {
  return process.env.NODE_ENV === 'production' || isEncrypted(req)
}

/**
 * Whether a request comes from one of this server's pages, or from a program. Cookies do not tell: for
 * browsers, all ports of a host are the same site, so pages of other local servers send them too.
 */
export function isOwnOrigin(req: IncomingMessage): boolean {
  const { origin, host } = req.headers
  return !origin || origin === `${isEncrypted(req) ? 'https' : 'http'}://${host}`
}
