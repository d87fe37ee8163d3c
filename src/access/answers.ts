import type { Ctx } from '../http/context.ts'
import { isSecure } from '../http/origin.ts'
import { SESSION_COOKIE, sessionCookie } from './sessions.ts'

const DAY_SECONDS = 86_400

interface CookieAnswer {
  message: string
  data?: unknown
  status?: number
}

/** Answers with a new session: in the data for whoever keeps the token, and in a cookie for the browser. */
export function sendSession(
  ctx: Ctx,
  token: string,
  { days, ...answer }: CookieAnswer & { days: 1 | 30 },
): void {
  const secure = isSecure(ctx.req)
  sendWithCookie(ctx, sessionCookie(SESSION_COOKIE, token, { maxAge: days * DAY_SECONDS, secure }), answer)
}

/** Answers that there is no session any more, and has the browser forget its cookie. */
export function sendSignedOut(ctx: Ctx, message: string): void {
  sendWithCookie(ctx, sessionCookie(SESSION_COOKIE, '', { maxAge: 0 }), { message })
}

function sendWithCookie({ res }: Ctx, cookie: string, { status = 200, ...answer }: CookieAnswer): void {
  res.writeHead(status, { 'Content-Type': 'application/json', 'Set-Cookie': cookie })
  res.end(JSON.stringify({ success: true, ...answer }))
}
