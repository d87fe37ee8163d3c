import type { IncomingMessage } from 'node:http'
import { isCompanyAdmin } from '../../core/permissions.ts'
import { centralDb, db } from '../db/connections.ts'
import { dataConfigService } from '../db/dataLocation.ts'
import type { Ctx } from '../http/context.ts'
import { sendForbidden } from '../http/envelope.ts'
import type { Guard } from '../http/guards.ts'
import { isOwnOrigin } from '../http/origin.ts'
import { REAL_COMPANY, REGISTERED_COMPANY } from './signIn.ts'
import type { Company } from './types.ts'

export interface Installation {
  /** Whether somebody can work here: there is a company, and a user who may sign in. */
  isConfigured: boolean
  hasCompany: boolean
  hasUsers: boolean
  /** Whom the server works for, as anybody learns who asks. Of customers who share one, it names none. */
  company: Pick<Company, 'id' | 'name' | 'legal_name' | 'email' | 'currency' | 'country' | 'status'> | null
}

export function getInstallation(): Installation {
  const count = `SELECT COUNT(*) AS count FROM companies c WHERE ${REAL_COMPANY}`
  const hasCompany = db.get<{ count: number }>(count)?.count !== 0
  const company = db.get<NonNullable<Installation['company']>>(
    `SELECT id, name, legal_name, email, currency, country, status FROM companies c
     WHERE ${REAL_COMPANY} AND (${WAS_SET_UP} OR (NOT ? AND (${count}) = 1)) ORDER BY datetime(created_at) LIMIT 1`,
    isMakers(),
  )
  const hasUsers =
    db.get("SELECT 1 FROM users WHERE is_super_admin = 0 AND status = 'ACTIVE' LIMIT 1") !== undefined
  return { isConfigured: hasCompany && hasUsers, hasCompany, hasUsers, company: company ?? null }
}

/** Whether somebody has been through the setup for a company, and not only signed it up. The companies row is named c. */
export const WAS_SET_UP = `EXISTS (SELECT 1 FROM company_settings
  WHERE company_id = c.id AND setting_key = 'setup_completed' AND setting_value = 'true')`

/**
 * The company that this server belongs to: the one that it was set up for, else its oldest. Others may have signed
 * up here; they are guests, also while the owner is suspended. Where they have all signed up at the maker's, it belongs
 * to none of them.
 */
function ownCompanyId(): string | undefined {
  return db.get<{ id: string }>(
    `SELECT id FROM companies c WHERE ${REGISTERED_COMPANY} AND (${WAS_SET_UP} OR NOT ?)
     ORDER BY id = ? DESC, ${WAS_SET_UP} DESC, datetime(created_at) LIMIT 1`,
    isMakers(),
    dataConfigService.config.activeCompanyId,
  )?.id
}

/**
 * Whether the platform has its administrator here, who looks after the server. Where its file is damaged, he may have been
 * in it: then the server belongs to nobody who has only signed up, but its company goes on, and reaches its backups.
 */
function isMakers(): boolean {
  try {
    return centralDb.get("SELECT 1 FROM users WHERE is_super_admin = 1 AND status = 'ACTIVE'") !== undefined
  } catch {
    return true
  }
}

function isOwnAdmin({ session }: Ctx): boolean {
  if (!session || !isCompanyAdmin(session.user, session.roles)) return false
  return session.user.company_id === ownCompanyId()
}

/** Whether somebody decides on what all companies of this server share. */
export const isInstallationAdmin = (ctx: Ctx): boolean =>
  Boolean(ctx.session?.user.is_super_admin) || isOwnAdmin(ctx)

/** For what touches the data of every company on this server, such as moving or restoring its database. */
export const requireInstallationAdmin: Guard = (ctx) => {
  if (isInstallationAdmin(ctx)) return true
  sendForbidden(ctx.res, 'غير مصرح: هذا الإجراء مقصور على مدير المنشأة المالكة لهذا الخادم.')
  return false
}

/**
 * For the setup, which runs before there is any user. Once the server has a company, or the platform's administrator, a
 * setup could take it away from those who work with it, so only the company's administrator or somebody at the machine
 * itself may start one.
 */
export const allowSetupCaller: Guard = (ctx) => {
  if (maySetUp(ctx)) return true
  sendForbidden(
    ctx.res,
    'تم إعداد هذا الخادم من قبل. يمكن تكرار الإعداد من الجهاز الرئيسي أو بحساب مدير المنشأة فقط.',
  )
  return false
}

/** Pages ask it too: they offer nobody a setup that would be refused. */
export const maySetUp = (ctx: Ctx): boolean =>
  (!ownCompanyId() && !isMakers()) || isOwnAdmin(ctx) || isFromThisMachine(ctx.req)

const LOOPBACK_ADDRESS = /^((::ffff:)?127\.|::1$)/
const LOOPBACK_NAME = /^(localhost|127\.[\d.]+|\[::1\])(:\d+)?$/i
/** Only a proxy sends these, and it speaks for somebody else. */
const OF_PROXIES = /^(x-forwarded-.*|x-real-ip|cf-connecting-ip|forwarded)$/

/** A page from elsewhere could have its own name lead to this machine, so the name has to be right as well. */
export function isFromThisMachine(req: IncomingMessage): boolean {
  const { headers, socket } = req
  return (
    LOOPBACK_ADDRESS.test(socket.remoteAddress ?? '') &&
    LOOPBACK_NAME.test(headers.host ?? '') &&
    !Object.keys(headers).some((name) => OF_PROXIES.test(name)) &&
    isOwnOrigin(req)
  )
}
