import { canAccessCompany, hasPermission, isPrimary } from '../../core/administrators.ts'
import { wholeNumber } from '../../core/numbers.ts'
import { logSuperAdminAudit } from '../audit/backOffice.ts'
import type { AuditRecord } from '../audit/rows.ts'
import { inList, type SqlClause } from '../db/sql.ts'
import type { Ctx } from '../http/context.ts'
import { type EndpointOptions, endpoint } from '../http/endpoint.ts'
import { NO_CACHE } from '../http/files.ts'
import { Refusal } from '../http/refusal.ts'
import { type Row, row } from '../http/routes.ts'
import type { AdminKey } from './keys.ts'

/**
 * One thing that the back office does. Its tests run in the order in which they stand here, so that an administrator
 * learns first what he lacks himself, and only then what is wrong with his request.
 */
export interface OfficeRoute<T> extends Omit<EndpointOptions<T>, 'missing'> {
  /** Any one of them lets an administrator in. Without keys all administrators may. */
  keys?: readonly AdminKey[] | ((ctx: Ctx) => readonly AdminKey[])
  /** Only the primary administrator may, whatever keys the others hold. */
  primaryOnly?: true
  /** What the others are told. */
  denied?: string
  deniedCode?: string
  /** Whatever has to hold before the thing itself is looked for, such as a limit of requests. */
  check?: (ctx: Ctx) => void
  /** The company that the thing belongs to, and what is told to those who do not reach it. */
  company?: { of: (ctx: Ctx) => string | null | undefined; denied: string; deniedCode?: string }
  run: (ctx: Ctx) => T | Promise<T>
}

export function officeRow<T>(
  methods: string | readonly string[],
  paths: string | readonly string[],
  { keys, primaryOnly, denied = '', deniedCode, check, company, run, ...options }: OfficeRoute<T>,
): Row {
  const serve = (ctx: Ctx) => {
    const { user } = ctx
    if (primaryOnly && !isPrimary(user)) throw forbidden(denied, deniedCode)
    const required = typeof keys === 'function' ? keys(ctx) : keys
    if (required) assertHolds(ctx, required, denied, deniedCode)
    check?.(ctx)
    if (company) assertReached(ctx, company.of(ctx), company.denied, company.deniedCode)
    return run(ctx)
  }
  return row(methods, paths, [], endpoint(serve, options as EndpointOptions<T> & { missing: string }))
}

/** Refuses an administrator who has been granted none of the keys. */
export function assertHolds({ user }: Ctx, keys: readonly AdminKey[], denied: string, code?: string): void {
  if (!keys.some((key) => hasPermission(user, key))) throw forbidden(denied, code)
}

/** Refuses an administrator whose companies this one is not among. */
export function assertReached(
  { user }: Ctx,
  companyId: string | null | undefined,
  denied: string,
  code?: string,
): void {
  if (!canAccessCompany(user, companyId)) throw forbidden(denied, code)
}

/** Notes what an administrator of the platform has done. */
export function auditOfOffice(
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

/** Nothing of the back office is kept by browsers. */
export function forbidCaching({ res }: Ctx): true {
  res.setHeaders(new Map(Object.entries(NO_CACHE)))
  return true
}

export const forbidden = (message: string, code?: string): Refusal =>
  new Refusal(message, { status: 403, code })

/** Limits rows to some companies, as `companyScope` names them: null means all, and an empty list none. */
export const inScope = (column: string, companies: readonly string[] | null): SqlClause | undefined =>
  companies ? inList(column, companies) : undefined

/** Companies that are there and have not been deleted. The companies row is named c. */
export const LIVE_COMPANY = "c.id IS NOT NULL AND COALESCE(c.status, '') <> 'DELETED'"

/** One page of a list, as the address asks for it. */
export interface Page {
  page: number
  limit: number
}

const MOST_ROWS = 500
/** No list is longer, and the database counts no further. */
const LAST_PAGE = 1e9

/** The page that is asked for: the first, and as long as usual, where nothing sensible is said. */
export const pageOf = ({ page, limit }: Ctx['query'], usual = 20, most = MOST_ROWS): Page => ({
  page: Math.min(LAST_PAGE, Math.max(1, wholeNumber(page) || 1)),
  limit: Math.min(most, Math.max(1, wholeNumber(limit) || usual)),
})

export const onPage = ({ page, limit }: Page): SqlClause => ({
  sql: 'LIMIT ? OFFSET ?',
  params: [limit, (page - 1) * limit],
})

/** What a list tells of its pages. */
export const pagination = (total: number, { page, limit }: Page) => ({
  total,
  page,
  limit,
  totalPages: Math.ceil(total / limit),
})
