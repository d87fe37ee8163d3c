import { ADMIN_SESSION_COOKIE, SESSION_COOKIE, sessionCookie } from '../../access/sessions.ts'
import type { Ctx } from '../../http/context.ts'
import { forbidCaching } from '../frame.ts'

/**
 * Sets the cookies of both the back office and the application, because the session is valid in both. Without
 * `maxAge` they last until the browser is closed.
 */
export function setCookies(ctx: Ctx, token: string, options: { maxAge?: number; secure?: boolean }): void {
  const names = [ADMIN_SESSION_COOKIE, SESSION_COOKIE]
  ctx.res.setHeader(
    'Set-Cookie',
    names.map((name) => sessionCookie(name, token, options)),
  )
  forbidCaching(ctx)
}
