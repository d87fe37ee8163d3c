import type { Ctx } from '../http/context.ts'
import { endpoint } from '../http/endpoint.ts'
import { isEncrypted } from '../http/origin.ts'
import { Refusal } from '../http/refusal.ts'
import { route } from '../http/routes.ts'
import { sendSession, sendSignedOut } from './answers.ts'
import { extractToken } from './authenticate.ts'
import { authenticateDesktopUserInBackground } from './desktopSignIn.ts'
import { requestPasswordReset, resetPasswordInBackground } from './passwordReset.ts'
import { hasExpired } from './sessions.ts'
import { loginInBackground, logout, validateSavedIdentity } from './signIn.ts'
import type { SessionDetails } from './types.ts'

/** These routes have no guards, because their users are not signed in yet, or are about to sign out. */
export const authRoutes = [
  route('POST', ['license/desktop-login', 'v1/license/desktop-login'], [], endpoint(signInAtCompany)),
  // Clients of this route use only the text of a refusal.
  route('POST', 'auth/login', [], endpoint(signIn, { refusal: {} })),
  route(
    'POST',
    'auth/validate-saved-identity',
    [],
    endpoint(({ body }) => validateSavedIdentity(body), {
      message: 'تم فحص هوية الدخول المحفوظة بنجاح.',
    }),
  ),
  route('POST', 'auth/logout', [], endpoint(signOut)),
  route('GET', 'auth/me', [], endpoint(getMe)),
  route(
    'POST',
    'auth/forgot-password',
    [],
    endpoint(forgotPassword, {
      message: 'إذا كان هذا البريد مسجلاً في النظام، فسيتم إرسال تعليمات إعادة تعيين كلمة المرور إليه.',
    }),
  ),
  route(
    'POST',
    'auth/reset-password',
    [],
    endpoint(({ body, ipAddress }) => resetPasswordInBackground(body.token, body.newPassword, ipAddress), {
      message: 'Your password has been successfully reset. You may now sign in.',
    }),
  ),
]

async function signInAtCompany(ctx: Ctx): Promise<void> {
  const session = await authenticateDesktopUserInBackground({ ...ctx.body, clientIp: ctx.ipAddress })
  sendSession(ctx, session.token, { days: 30, message: 'Success', data: session })
}

async function signIn(ctx: Ctx): Promise<void> {
  const { body, ipAddress, userAgent } = ctx
  const session = await loginInBackground({ ...body, ipAddress, userAgent })
  const days = body.rememberMe === true ? 30 : 1
  sendSession(ctx, session.token, { days, message: 'Login successful.', data: session })
}

function signOut(ctx: Ctx): void {
  logout(ctx.token)
  sendSignedOut(ctx, 'Signed out successfully.')
}

/** The code tells the sign-in page why the user has to sign in again. */
function getMe({ session, req, path, query }: Ctx): SessionDetails {
  if (session) return session
  const code = hasExpired(extractToken(req, path, query)) ? 'SESSION_EXPIRED' : undefined
  throw new Refusal('Authentication required or session expired.', { status: 401, code })
}

function forgotPassword({ req, body, ipAddress }: Ctx): { success: true } {
  if (process.env.NODE_ENV === 'production' && !isEncrypted(req))
    throw new Refusal('يجب استخدام اتصال آمن (HTTPS) لإعادة تعيين كلمة المرور.', { status: 403 })
  if (!body.email) throw new Refusal('البريد الإلكتروني مطلوب.')
  return requestPasswordReset(body.email, { ip: ipAddress })
}
