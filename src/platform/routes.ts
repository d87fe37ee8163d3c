import { checkClockDrift, nowUnix, nowUtc } from '../../core/dates.ts'
import type { Ctx } from '../http/context.ts'
import { endpoint } from '../http/endpoint.ts'
import { requireAuth, requireCompanyAdmin } from '../http/guards.ts'
import { row } from '../http/routes.ts'
import { getAuthoritativeContact, getPublicContact, updateContactSettings } from './contact.ts'
import { getSanitizedDiagnostics } from './diagnostics.ts'

/** What anybody may ask, signed in or not. */
export const publicRows = [
  row('GET', 'health', [], endpoint(getHealth)),
  row(
    'GET',
    'public/time',
    [],
    endpoint(getTime, { message: 'Server authoritative time retrieved successfully' }),
  ),
]

/** Whom a company's users reach for help, and what they may tell there. */
export const supportRows = [
  row(
    'GET',
    'contact-settings',
    requireAuth,
    endpoint(({ user }) => (user.company_id ? getAuthoritativeContact(user.company_id) : getPublicContact())),
  ),
  row(
    'PUT',
    'contact-settings',
    requireCompanyAdmin,
    endpoint((ctx) => updateContactSettings(ctx, ctx.body), {
      message: 'تم تحديث بيانات التواصل والدعم الفني للشركة بنجاح.',
    }),
  ),
  row(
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
    service: 'VUVIDAZUR AZE Local Engine',
    version: '1.0.0-phase1',
  }
}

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
