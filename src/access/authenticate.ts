import type { IncomingMessage } from 'node:http'
import type { Ctx } from '../http/context.ts'
import { isOwnOrigin } from '../http/origin.ts'
import { ADMIN_SESSION_COOKIE, getSession, SESSION_COOKIE } from './sessions.ts'

/** Addresses that the browser opens itself, without a way to set a header. */
const OPENED_BY_BROWSER = /^\/api\/events|\/(export|download|print)/

/** Loads the session of a request. A request without a valid session is not refused here, but has no user. */
export function authenticate(ctx: Ctx): void {
  Object.assign(ctx, { token: null, session: null, authError: null })
  try {
    const token = extractToken(ctx.req, ctx.path, ctx.query)
    const session = getSession(token)
    if (!token || !session) return
    if ('disabled' in session) {
      ctx.authError = { statusCode: 403, code: 'USER_DISABLED', message: session.message }
      return
    }
    ctx.token = token
    ctx.session = session
  } catch (error) {
    console.error('Session authentication error:', (error as Error).message)
  }
}

/**
 * Returns the token of a request from its header, else from a cookie, else from the query where that is
 * allowed. Cookies count only if the request comes from the server's own pages, because other pages can make
 * the browser send them.
 */
export function extractToken(
  req: IncomingMessage,
  path: string,
  query: Record<string, string | undefined>,
): string | undefined {
  const { authorization = '', cookie: sent = '' } = req.headers
  const cookie = isOwnOrigin(req) ? sent : ''
  // Node removes the final blank of a header without a token.
  if (/^Bearer( |$)/.test(authorization)) return authorization.slice(7).trim() || undefined
  return (
    cookieValue(cookie, ADMIN_SESSION_COOKIE) ??
    cookieValue(cookie, SESSION_COOKIE) ??
    (OPENED_BY_BROWSER.test(path) ? query.token : undefined)
  )
}

function cookieValue(cookies: string, name: string): string | undefined {
  const pair = cookies
    .split(';')
    .map((part) => part.trim())
    .find((part) => part.startsWith(`${name}=`))
  return pair && decodeURIComponent(pair.slice(name.length + 1))
}
