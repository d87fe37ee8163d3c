import { ADMIN_SESSION_COOKIE, SESSION_COOKIE, sessionCookie } from '../../access/sessions.ts'
import type { Ctx } from '../../http/context.ts'
import { forbidCaching } from '../frame.ts'

/** The session lasts as long as the browser is open. It opens the application as well as the back office. */
export function setCookies(ctx: Ctx, token: string, options: { maxAge?: number; secure?: boolean }): void {
  const names = [ADMIN_SESSION_COOKIE, SESSION_COOKIE]
  ctx.res.setHeader(
    'Set-Cookie',
    names.map((name) => sessionCookie(name, token, options)),
  )
  forbidCaching(ctx)
}
