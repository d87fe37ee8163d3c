/**
 * Access rights in the back office, for every route. A new route must be added to `ROUTES`, so that it is not
 * open to all by accident.
 */
import assert from 'node:assert/strict'
import { describe, it } from 'node:test'
import { logSuperAdminAudit } from '../src/audit/backOffice.ts'
import type { AdministratorDetails } from '../src/backoffice/people/administrators.ts'
import { backOfficeSections } from '../src/backoffice/routes.ts'
import { queuePasswordResetCommand } from '../src/platform/commands/commands.ts'
import { pathWithId } from './companyRoutes.ts'
import {
  ADMIN,
  CLERK,
  COMPANY,
  ctxOf,
  OTHER_ADMIN,
  OTHER_COMPANY,
  PASSWORD,
  PLATFORM_ADMIN,
  startServer,
} from './harness.ts'

const { api } = await startServer()

const queueCommandFor = (companyId: string, targetUserId: string) =>
  queuePasswordResetCommand({
    companyId,
    targetUserId,
    newPassword: 'كلمة-1234',
    actorUser: ctxOf(PLATFORM_ADMIN).user,
  }).commandId
const addAuditLogFor = (companyId: string) =>
  logSuperAdminAudit({ action: 'COMPANY_UPDATED', companyId }) ?? ''

/** Records of each kind, in the caller's company and in another one. */
const OWN_RECORDS = {
  company: COMPANY,
  user: CLERK,
  command: queueCommandFor(COMPANY, CLERK),
  auditLog: addAuditLogFor(COMPANY),
}
const OTHER_RECORDS = {
  company: OTHER_COMPANY,
  user: OTHER_ADMIN,
  command: queueCommandFor(OTHER_COMPANY, OTHER_ADMIN),
  auditLog: addAuditLogFor(OTHER_COMPANY),
}
type RecordKind = keyof typeof OWN_RECORDS

/**
 * Who may call each route: only the primary administrator, every administrator, or holders of one of the
 * keys; and the kind of record that it acts on.
 */
const ROUTES: Record<string, 'primary' | 'all' | { keys?: string; of?: RecordKind }> = {
  'GET me': 'all',
  'GET stats': 'all',

  'GET permission-catalog': 'all',
  'GET admins': 'primary',
  'POST admins': 'primary',
  'PUT admins/:id/permissions': 'primary',
  'PUT admins/:id/status': 'primary',
  'POST admins/:id/status': 'primary',
  'POST admins/:id/change-password': 'primary',
  'POST admins/:id/password': 'primary',
  'GET admins/:id': 'primary',
  'PUT admins/:id': 'primary',
  'DELETE admins/:id': 'primary',

  'GET settings': 'primary',
  'PUT settings/profile': 'primary',
  'POST settings/change-password': 'primary',
  'PUT settings/security': 'primary',
  'PUT settings/preferences': 'primary',
  'PUT settings/system': 'primary',
  'GET settings/sessions': 'primary',
  'POST settings/sessions/revoke-others': 'primary',
  'DELETE settings/sessions/:id': 'primary',
  'GET settings/backups': 'primary',
  'POST settings/backup': 'primary',
  'GET settings/backup/download/:id': 'primary',
  'POST settings/restore': 'primary',

  'GET companies': { keys: 'companies:view_all companies:view_assigned' },
  'POST companies': { keys: 'companies:create' },
  'GET companies/tombstones/?': { keys: 'companies:delete audit:view_logs' },
  'GET companies/:id/(deletion-preview|check-deletion|deletion-check|preflight|deletion-preflight)/?': {
    keys: 'companies:delete',
    of: 'company',
  },
  'GET companies/:id/delete/?': { keys: 'companies:delete', of: 'company' },
  'POST companies/:id/delete/?': { keys: 'companies:delete', of: 'company' },
  'DELETE companies/:id/delete/?': { keys: 'companies:delete', of: 'company' },
  'DELETE companies/:id/?': { keys: 'companies:delete', of: 'company' },
  'GET companies/:id/?': { keys: 'companies:view_details', of: 'company' },
  'PUT companies/:id/?': { keys: 'companies:edit', of: 'company' },
  'PUT companies/:id/status': { keys: 'companies:reactivate', of: 'company' },
  'POST companies/:id/status': { keys: 'companies:reactivate', of: 'company' },
  'GET companies/:id/remote-commands': { of: 'company' },

  'GET users': { keys: 'companies:view_users' },
  'POST users': { keys: 'companies:edit companies:manage_users', of: 'company' },
  'GET users/:id': { keys: 'companies:view_users', of: 'user' },
  'PUT users/:id': { keys: 'companies:edit companies:manage_users', of: 'user' },
  'GET users/:id/permissions': { keys: 'companies:view_users', of: 'user' },
  'PUT users/:id/status': { keys: 'companies:edit', of: 'user' },
  'POST users/:id/reset-password': { keys: 'companies:edit users:reset_password', of: 'user' },
  'GET users/:id/credentials': { keys: 'companies:view_users', of: 'user' },
  'POST users/:id/generate-temp-password': {
    keys: 'companies:edit users:reset_password users:manage',
    of: 'user',
  },
  'POST users/:id/remote-password-reset': {
    keys: 'users:reset_password companies:manage_users',
    of: 'company',
  },
  'GET remote-commands/:id': { of: 'command' },

  'GET audit-logs/:id': { keys: 'audit:view_logs', of: 'auditLog' },
  'POST audit-logs/reset': 'primary',
  'GET audit-logs': { keys: 'audit:view_logs' },

  'GET inquiries': { keys: 'inquiries:view' },
  'GET inquiries/stats': { keys: 'inquiries:view' },
  'GET inquiries/:id': { keys: 'inquiries:view' },
  'PUT inquiries/:id/status': { keys: 'inquiries:update_status' },
  'DELETE inquiries/:id': { keys: 'inquiries:delete' },
}

const routes = backOfficeSections
  .filter(({ guards }) => guards)
  .flatMap(({ routes }) => routes)
  .flatMap(({ methods, paths }) => methods.flatMap((method) => paths.map((path) => `${method} ${path}`)))

/** Calls a route with the records of one of the two companies. */
async function attempt(
  route: string,
  userId: string,
  things: typeof OWN_RECORDS,
): Promise<[number, string?]> {
  const [method = '', path = ''] = route.split(' ')
  const right = ROUTES[route]
  const thing = typeof right === 'object' && right.of ? things[right.of] : 'none'
  const { company } = things
  const body =
    method === 'GET' ? undefined : { company_id: company, companyId: company, newPassword: PASSWORD }
  const { status, code } = await api(method, `superadmin/${pathWithId(path, thing)}`, body, userId)
  return [status, code]
}

async function findOpenRoutes(userId: string, things: typeof OWN_RECORDS): Promise<string[]> {
  const found: string[] = []
  for (const route of Object.keys(ROUTES)) {
    const [status] = await attempt(route, userId, things)
    assert.notEqual(status, 401, route)
    if (status !== 403) found.push(route)
  }
  return found
}

describe('back office access', () => {
  it('is declared here for every route', () => {
    assert.deepEqual(routes.sort(), Object.keys(ROUTES).sort())
  })

  it("is denied to a company's own administrator", async () => {
    for (const route of Object.keys(ROUTES))
      assert.deepEqual(await attempt(route, ADMIN, OWN_RECORDS), [403, 'INSUFFICIENT_PERMISSIONS'], route)
  })

  it('is limited to the keys and companies of a delegated administrator', async () => {
    const held = ['companies:view_users', 'companies:edit']
    const { data } = await api<AdministratorDetails>(
      'POST',
      'superadmin/admins',
      {
        name: 'منى',
        email: 'mona@example.com',
        username: 'mona',
        password: PASSWORD,
        permissions: held,
        companyAccessScope: 'SELECTED',
        assignedCompanyIds: [COMPANY],
      },
      PLATFORM_ADMIN,
    )
    const opened = Object.entries(ROUTES).filter(([, right]) => {
      if (typeof right === 'string') return right === 'all'
      return !right.keys || right.keys.split(' ').some((key) => held.includes(key))
    })
    const everywhere = opened.filter(([, right]) => typeof right === 'string' || !right.of)
    const names = (entries: typeof opened) => entries.map(([route]) => route)
    assert.deepEqual(await findOpenRoutes(data.admin.id, OWN_RECORDS), names(opened))
    assert.deepEqual(await findOpenRoutes(data.admin.id, OTHER_RECORDS), names(everywhere))
  })

  it('is complete for the primary administrator', async () => {
    assert.deepEqual(await findOpenRoutes(PLATFORM_ADMIN, OTHER_RECORDS), Object.keys(ROUTES))
  })
})
