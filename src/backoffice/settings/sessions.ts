import { endSessions } from '../../access/sessions.ts'
import type { Ctx } from '../../http/context.ts'
import { Refusal } from '../../http/refusal.ts'
import { auditAdministratorAction } from '../frame.ts'
import { readBothFiles } from './bothFiles.ts'
import { describeUserAgent } from './userAgent.ts'

interface StoredSession {
  id: string
  token: string
  ip_address: string | null
  user_agent: string | null
  created_at: string
  expires_at: string
  last_active_at: string | null
}

/** A session as the console shows it. The token is left out because it would give access. */
export interface ActiveSession {
  id: string
  ip_address: string
  user_agent: string
  device_description: string
  created_at: string
  expires_at: string
  last_active_at: string
  is_current: boolean
}

export function getActiveSessions({ user, token }: Ctx): ActiveSession[] {
  const isAlive = "datetime(expires_at) > datetime('now')"
  return sessionsOf(user.id, isAlive).map((session) => ({
    id: session.id,
    ip_address: session.ip_address || '127.0.0.1',
    user_agent: session.user_agent ?? '',
    device_description: describeUserAgent(session.user_agent),
    created_at: session.created_at,
    expires_at: session.expires_at,
    last_active_at: session.last_active_at || session.created_at,
    is_current: session.token === token,
  }))
}

/** The sessions of an account in both files, without duplicates. Those of the platform file come first. */
export function sessionsOf(userId: string, condition = 'TRUE'): StoredSession[] {
  const seen = new Set<string>()
  return readBothFiles((file) =>
    file.all<StoredSession>(
      `SELECT id, token, ip_address, user_agent, created_at, expires_at, last_active_at FROM sessions
       WHERE user_id = ? AND ${condition} ORDER BY datetime(created_at) DESC, rowid DESC`,
      userId,
    ),
  )
    .flat()
    .filter(({ token }) => !seen.has(token) && seen.add(token))
}

export function revokeSession(ctx: Ctx): { success: true; message: string } {
  const session = sessionsOf(ctx.user.id).find(({ id }) => id === ctx.params.id)
  if (!session) throw new Refusal('الجلسة المحددة غير موجودة أو منتهية بالفعل.', { status: 404 })
  const { id, token, ip_address, created_at } = session
  if (token === ctx.token)
    throw new Refusal('لا يمكن إنهاء الجلسة الحالية من هنا، يرجى استخدام تسجيل الخروج بدلاً من ذلك.')

  endSessions({ token })
  auditAdministratorAction(ctx, {
    action: 'SUPER_ADMIN_SESSION_REVOKED',
    module: 'SECURITY',
    entityType: 'Session',
    entityId: id,
    oldValues: { sessionId: id, ip_address, created_at },
  })
  return { success: true, message: 'تم إنهاء الجلسة المحددة بنجاح.' }
}

/** Ends all sessions of the administrator except the current one. Expired sessions are counted too. */
export function revokeOtherSessions(ctx: Ctx): { success: true; message: string; revokedCount: number } {
  const { user, token } = ctx
  const others = sessionsOf(user.id).filter((session) => session.token !== token)
  endSessions({ userId: user.id, except: token })
  auditAdministratorAction(ctx, {
    action: 'SUPER_ADMIN_ALL_OTHER_SESSIONS_REVOKED',
    module: 'SECURITY',
    entityType: 'Session',
    entityId: user.id,
    newValues: { revoked_count: others.length },
  })
  return {
    success: true,
    message: `تم إنهاء ${others.length} جلسة نشطة أخرى بنجاح.`,
    revokedCount: others.length,
  }
}
