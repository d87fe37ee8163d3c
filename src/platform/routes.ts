import { checkClockDrift, nowUnix, nowUtc } from '../../core/dates.ts'
import { textOf } from '../../core/text.ts'
import type { Ctx } from '../http/context.ts'
import { endpoint } from '../http/endpoint.ts'
import { requireAuth, requireCompanyAdmin } from '../http/guards.ts'
import { SERVICE } from '../http/otherServers.ts'
import { route } from '../http/routes.ts'
import { getAuthoritativeContact, getPublicContact, updateContactSettings } from './contact.ts'
import { getSanitizedDiagnostics } from './diagnostics.ts'
import { FAQ } from './faq.ts'
import { createInquiry } from './inquiries/intake.ts'
import { applyUpdate, CURRENT_VERSION, checkUpdate } from './updates.ts'

/** Routes that require no session. */
export const publicRoutes = [
  route(
    'GET',
    'public/faq',
    [],
    endpoint(() => FAQ),
  ),
  route('GET', 'health', [], endpoint(getHealth)),
  route(
    'GET',
    'public/time',
    [],
    endpoint(getTime, { message: 'Server authoritative time retrieved successfully' }),
  ),
  route('GET', 'public/contact', [], endpoint(getPublicContact)),
  route(
    'POST',
    ['public/inquiries', 'public/contact'],
    [],
    endpoint(
      ({ req, body, ipAddress }) =>
        createInquiry(body, { ip: ipAddress, userAgent: req.headers['user-agent'] ?? '' }),
      { status: 201, message: ({ message }) => message },
    ),
  ),
  route(
    'GET',
    'updates/check',
    [],
    endpoint((ctx) => checkUpdate(versionOf(ctx, ctx.query.version))),
  ),
  route(
    'POST',
    'updates/apply',
    [],
    endpoint((ctx) => applyUpdate(versionOf(ctx, ctx.body.currentVersion)), {
      message: ({ message }) => message,
    }),
  ),
]

export const supportRoutes = [
  route(
    'GET',
    'contact-settings',
    requireAuth,
    endpoint(({ user }) => (user.company_id ? getAuthoritativeContact(user.company_id) : getPublicContact())),
  ),
  route(
    'PUT',
    'contact-settings',
    requireCompanyAdmin,
    endpoint((ctx) => updateContactSettings(ctx, ctx.body), {
      message: 'تم تحديث بيانات التواصل والدعم الفني للشركة بنجاح.',
    }),
  ),
  route(
    'GET',
    'support/diagnostics',
    requireCompanyAdmin,
    endpoint(({ user }) => getSanitizedDiagnostics(user)),
  ),
]

function getHealth() {
  return {
    status: 'HEALTHY',
    timestamp: nowUtc(),
    service: SERVICE,
    version: '1.0.0-phase1',
  }
}

/** The version of the client, from the request or else from its header. */
const versionOf = ({ req }: Ctx, named: unknown): string =>
  textOf(named) || textOf(req.headers['x-app-version']) || CURRENT_VERSION

function getTime({ clientTimezone, clientDeviceTime }: Ctx) {
  const utc = nowUtc()
  return {
    utc,
    unix: nowUnix(),
    serverTimezone: 'UTC',
    clientTimezone,
    drift: clientDeviceTime ? checkClockDrift(clientDeviceTime, utc) : null,
  }
}
