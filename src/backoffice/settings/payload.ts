import type { SessionUser } from '../../access/types.ts'
import type { Ctx } from '../../http/context.ts'
import { type ActiveSession, getActiveSessions } from './sessions.ts'
import { type FailedSignIn, getRecentFailedLogins, type LastSignIn, lastSignInOf } from './signIns.ts'
import { getSystemInfo, type SystemInfo } from './systemInfo.ts'
import { readSettings, type Settings, storedSettings } from './values.ts'

export interface SuperAdminSettingsPayload {
  account: ReturnType<typeof accountOf>
  security: Settings<'security'>
  dashboard: Settings<'dashboard'>
  system: SystemInfo
  sessions: ActiveSession[]
  recentFailedLogins: FailedSignIn[]
  lastSuccessfulLogin: LastSignIn | null
}

export async function getSettings(ctx: Ctx): Promise<SuperAdminSettingsPayload> {
  const { user } = ctx
  const stored = storedSettings(user.id)
  return {
    account: accountOf(user),
    security: readSettings('security', stored),
    dashboard: readSettings('dashboard', stored),
    system: await getSystemInfo(stored),
    sessions: getActiveSessions(ctx),
    recentFailedLogins: getRecentFailedLogins(),
    lastSuccessfulLogin: lastSignInOf(user),
  }
}

const accountOf = ({ id, name, username, email, phone, status, last_login_at, created_at }: SessionUser) => ({
  id,
  name: name || 'QORVELIUM Platform SuperAdmin',
  username,
  email,
  phone: phone ?? '',
  role: 'المسؤول العام الرئيسي للمنصة',
  role_badge: 'SUPER_ADMIN',
  status: status || 'ACTIVE',
  last_login_at,
  created_at,
})
