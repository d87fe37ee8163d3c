import type { Ctx } from '../http/context.ts'
import { isSecure } from '../http/origin.ts'
import { SESSION_COOKIE, sessionCookie } from './sessions.ts'

const DAY_SECONDS = 86_400

interface CookieAnswer {
  message: string
  data?: unknown
  status?: number
}

/** Sends a new session. The token is in the data for clients that store it, and in a cookie for browsers. */
export function sendSession(
  ctx: Ctx,
  token: string,
  { days, ...answer }: CookieAnswer & { days: 1 | 30 },
): void {
  const secure = isSecure(ctx.req)
  sendWithCookie(ctx, sessionCookie(SESSION_COOKIE, token, { maxAge: days * DAY_SECONDS, secure }), answer)
}

/** Confirms the sign-out and deletes the browser's cookie. */
export function sendSignedOut(ctx: Ctx, message: string): void {
  sendWithCookie(ctx, sessionCookie(SESSION_COOKIE, '', { maxAge: 0 }), { message })
}

function sendWithCookie({ res }: Ctx, cookie: string, { status = 200, ...answer }: CookieAnswer): void {
  res.writeHead(status, { 'Content-Type': 'application/json', 'Set-Cookie': cookie })
  res.end(JSON.stringify({ success: true, ...answer }))
}
