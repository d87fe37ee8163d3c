import type { Ctx } from '../../http/context.ts'
import { endpoint } from '../../http/endpoint.ts'
import { isEncrypted } from '../../http/origin.ts'
import { type Route, route } from '../../http/routes.ts'
import { officeRoute } from '../frame.ts'
import { setCookies } from './cookies.ts'
import { loginAdminInBackground, logoutAdmin } from './signIn.ts'

/** Routes that require no session. */
export const sessionRoutes: Route[] = [
  route('POST', 'login', [], endpoint(signIn, { message: 'تم تسجيل دخول المسؤول بنجاح.' })),
  route('POST', 'logout', [], endpoint(signOut)),
]

export const ownSessionRoutes: Route[] = [
  officeRoute('GET', 'me', { run: ({ user, token }) => ({ user, token }) }),
]

async function signIn(ctx: Ctx) {
  const session = await loginAdminInBackground(ctx)
  setCookies(ctx, session.token, { secure: isEncrypted(ctx.req) })
  return session
}

function signOut(ctx: Ctx) {
  const answer = logoutAdmin(ctx)
  setCookies(ctx, '', { maxAge: 0 })
  return answer
}
