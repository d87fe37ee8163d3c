/**
 * Shared by all routes of the back office: the checks of an administrator's rights, the audit entries, and
 * lists that are sent page by page.
 */
import { canAccessCompany, hasPermission, isPrimary } from '../../core/administrators.ts'
import { wholeNumber } from '../../core/numbers.ts'
import { logSuperAdminAudit } from '../audit/backOffice.ts'
import type { AuditRecord } from '../audit/rows.ts'
import { inList, type SqlClause } from '../db/sql.ts'
import type { Ctx } from '../http/context.ts'
import { type EndpointOptions, endpoint } from '../http/endpoint.ts'
import { NO_CACHE } from '../http/files.ts'
import { Refusal } from '../http/refusal.ts'
import { type Route, route } from '../http/routes.ts'
import type { AdminKey } from './keys.ts'

/**
 * One route of the back office. The checks run in this order: `primaryOnly`, `keys`, `check`, `company`. An
 * administrator without the right is therefore refused before the request itself is examined.
 */
export interface OfficeRoute<T> extends Omit<EndpointOptions<T>, 'missing'> {
  /** The administrator needs one of these keys. Without `keys`, every administrator is admitted. */
  keys?: readonly AdminKey[] | ((ctx: Ctx) => readonly AdminKey[])
  /** Admits only the primary administrator. Other administrators are refused even with all keys. */
  primaryOnly?: true
  /** The refusal for administrators without the right. */
  denied?: string
  deniedCode?: string
  /** Runs before the company is checked, for example to limit the number of requests. */
  check?: (ctx: Ctx) => void
  /** Admits only administrators who may access the company that `of` returns. */
  company?: { of: (ctx: Ctx) => string | null | undefined; denied: string; deniedCode?: string }
  run: (ctx: Ctx) => T | Promise<T>
}

export function officeRoute<T>(
  methods: string | readonly string[],
  paths: string | readonly string[],
  { keys, primaryOnly, denied = '', deniedCode, check, company, run, ...options }: OfficeRoute<T>,
): Route {
  const serve = (ctx: Ctx) => {
    const { user } = ctx
    if (primaryOnly && !isPrimary(user)) throw forbidden(denied, deniedCode)
    const required = typeof keys === 'function' ? keys(ctx) : keys
    if (required) assertHasAnyKey(ctx, required, denied, deniedCode)
    check?.(ctx)
    if (company) assertMayAccessCompany(ctx, company.of(ctx), company.denied, company.deniedCode)
    return run(ctx)
  }
  return route(methods, paths, [], endpoint(serve, options as EndpointOptions<T> & { missing: string }))
}

/** One of the keys is enough. */
export function assertHasAnyKey(
  { user }: Ctx,
  keys: readonly AdminKey[],
  denied: string,
  code?: string,
): void {
  if (!keys.some((key) => hasPermission(user, key))) throw forbidden(denied, code)
}

export function assertMayAccessCompany(
  { user }: Ctx,
  companyId: string | null | undefined,
  denied: string,
  code?: string,
): void {
  if (!canAccessCompany(user, companyId)) throw forbidden(denied, code)
}

export function auditAdministratorAction(
  { user, ipAddress, clientTimezone }: Ctx,
  act: Omit<AuditRecord, 'userId' | 'userName'> & { status?: string; details?: unknown },
): string | null {
  return logSuperAdminAudit({
    userId: user.id,
    userName: user.name || user.username,
    ipAddress,
    actorTimezone: clientTimezone,
    ...act,
  })
}

/** A guard that admits every request and only sets headers. */
export function forbidCaching({ res }: Ctx): true {
  res.setHeaders(new Map(Object.entries(NO_CACHE)))
  return true
}

export const forbidden = (message: string, code?: string): Refusal =>
  new Refusal(message, { status: 403, code })

/** Limits rows to the companies that `companiesInScope` returned: null means all, an empty list none. */
export const inScope = (column: string, companies: readonly string[] | null): SqlClause | undefined =>
  companies ? inList(column, companies) : undefined

/** For queries that join the companies row as c. Its id is null if there is no such company. */
export const LIVE_COMPANY = "c.id IS NOT NULL AND COALESCE(c.status, '') <> 'DELETED'"

export interface Page {
  page: number
  limit: number
}

const MAX_ROWS_PER_PAGE = 500
/** Caps the page number, because the row offset must stay an integer that SQLite accepts. */
const MAX_PAGE = 1e9

/** Reads page and limit from the query. Without valid values, they are 1 and `usual`. */
export const readPage = ({ page, limit }: Ctx['query'], usual = 20, most = MAX_ROWS_PER_PAGE): Page => ({
  page: Math.min(MAX_PAGE, Math.max(1, wholeNumber(page) || 1)),
  limit: Math.min(most, Math.max(1, wholeNumber(limit) || usual)),
})

export const pageClause = ({ page, limit }: Page): SqlClause => ({
  sql: 'LIMIT ? OFFSET ?',
  params: [limit, (page - 1) * limit],
})

export const pagination = (total: number, { page, limit }: Page) => ({
  total,
  page,
  limit,
  totalPages: Math.ceil(total / limit),
})
