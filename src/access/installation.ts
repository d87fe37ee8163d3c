/** Whether this server is set up, and who may set it up or change what all of its companies share. */
import type { IncomingMessage } from 'node:http'
import { isCompanyAdmin } from '../../core/permissions.ts'
import { db } from '../db/connections.ts'
import { dataConfigService } from '../db/dataLocation.ts'
import type { Ctx } from '../http/context.ts'
import { sendForbidden } from '../http/envelope.ts'
import type { Guard } from '../http/guards.ts'
import { isOwnOrigin } from '../http/origin.ts'
import { isVendorServer } from './accounts.ts'
import { companiesWithBooks, HAS_BOOKS } from './companyCopies.ts'
import { REAL_COMPANY, REGISTERED_COMPANY } from './signIn.ts'
import type { Company } from './types.ts'

export interface Installation {
  /** Whether users can work here: there is a company, and a user who may sign in. */
  isConfigured: boolean
  hasCompany: boolean
  hasUsers: boolean
  /**
   * The company that owns the server, as everyone who asks may see it. Null if several customers share the
   * server.
   */
  company: Pick<Company, 'id' | 'name' | 'legal_name' | 'email' | 'currency' | 'country' | 'status'> | null
}

export function getInstallation(): Installation {
  const count = `SELECT COUNT(*) AS count FROM companies c WHERE ${REAL_COMPANY}`
  const hasCompany = db.get<{ count: number }>(count)?.count !== 0
  const company = db.get<NonNullable<Installation['company']>>(
    `SELECT id, name, legal_name, email, currency, country, status FROM companies c
     WHERE ${REAL_COMPANY} AND (${WAS_SET_UP} OR (NOT ? AND (${count}) = 1)) ORDER BY datetime(created_at) LIMIT 1`,
    isVendorServer(),
  )
  const hasUsers =
    db.get("SELECT 1 FROM users WHERE is_super_admin = 0 AND status = 'ACTIVE' LIMIT 1") !== undefined
  return { isConfigured: hasCompany && hasUsers, hasCompany, hasUsers, company: company ?? null }
}

/**
 * An SQL condition: the company went through the setup, and did not only sign up. It expects the companies
 * row as c.
 */
export const WAS_SET_UP = `EXISTS (SELECT 1 FROM company_settings
  WHERE company_id = c.id AND setting_key = 'setup_completed' AND setting_value = 'true')`

/**
 * The company that owns this server: the one for which it was set up, or else the oldest. Other companies may
 * have signed up here; they do not own the server, even while the owner is suspended. On the vendor's server,
 * a company that has only signed up is never the owner.
 */
function ownCompanyId(): string | undefined {
  return db.get<{ id: string }>(
    `SELECT id FROM companies c WHERE ${REGISTERED_COMPANY} AND (${WAS_SET_UP} OR NOT ?)
     ORDER BY id = ? DESC, ${WAS_SET_UP} DESC, datetime(created_at) LIMIT 1`,
    isVendorServer(),
    dataConfigService.config.activeCompanyId,
  )?.id
}

function isOwnAdmin({ session }: Ctx): boolean {
  if (!session || !isCompanyAdmin(session.user, session.roles)) return false
  return session.user.company_id === ownCompanyId()
}

/** Whether the user may change data that all companies of this server share, such as the system roles. */
export const isInstallationAdmin = (ctx: Ctx): boolean =>
  Boolean(ctx.session?.user.is_super_admin) || isOwnAdmin(ctx)

/** Guards operations on the data of all companies, such as moving or restoring the database. */
export const requireInstallationAdmin: Guard = (ctx) => {
  if (isInstallationAdmin(ctx)) return true
  sendForbidden(ctx.res, 'غير مصرح: هذا الإجراء مقصور على مدير المنشأة المالكة لهذا الخادم.')
  return false
}

/**
 * Guards the setup, which runs before there is any user. Once the server has a company or a platform
 * administrator, another setup could take it away from its users. Then only the company's administrator or a
 * user at the machine itself may start one.
 */
export const allowSetupCaller: Guard = (ctx) => {
  if (maySetUp(ctx)) return true
  if (servesCustomers()) {
    sendForbidden(
      ctx.res,
      'تعمل على هذا الخادم منشآت العملاء، والإعداد يمنعهم جميعاً من الدخول. سجّل منشأتك كما يفعل العملاء من الصفحة /register. ولفتح بيانات في مجلد آخر، حدّده في متغير البيئة QORVELIUM_DATA_DIR وأعد تشغيل البرنامج.',
    )
    return false
  }
  sendForbidden(
    ctx.res,
    'تم إعداد هذا الخادم من قبل. يمكن تكرار الإعداد من الجهاز الرئيسي أو بحساب مدير المنشأة فقط.',
  )
  return false
}

/** Pages also ask this, so that they offer no setup that would be refused. */
export const maySetUp = (ctx: Ctx): boolean =>
  !servesCustomers() &&
  ((!ownCompanyId() && !isVendorServer()) || isOwnAdmin(ctx) || isFromThisMachine(ctx.req))

/**
 * Whether this server only works for customers who have signed up with the vendor. A setup would open another folder
 * and lock all of them out. If a company's books are not here, `config.json` was lost, and only the setup can open them.
 */
const servesCustomers = (): boolean =>
  !ownCompanyId() &&
  isVendorServer() &&
  companiesWithBooks().length > 0 &&
  !db.get(`SELECT 1 FROM companies c WHERE ${REGISTERED_COMPANY} AND NOT ${HAS_BOOKS}`)

const LOOPBACK_ADDRESS = /^((::ffff:)?127\.|::1$)/
const LOOPBACK_NAME = /^(localhost|127\.[\d.]+|\[::1\])(:\d+)?$/i
/** Only proxies send these headers, and they forward requests of other machines. */
const PROXY_HEADERS = /^(x-forwarded-.*|x-real-ip|cf-connecting-ip|forwarded)$/

/** Checks the host name too, because a foreign page could make its own name resolve to this machine. */
export function isFromThisMachine(req: IncomingMessage): boolean {
  const { headers, socket } = req
  return (
    LOOPBACK_ADDRESS.test(socket.remoteAddress ?? '') &&
    LOOPBACK_NAME.test(headers.host ?? '') &&
    !Object.keys(headers).some((name) => PROXY_HEADERS.test(name)) &&
    isOwnOrigin(req)
  )
}
