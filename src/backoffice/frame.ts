import { canAccessCompany, hasPermission, isPrimary } from '../../core/administrators.ts'
import { inList, type SqlClause } from '../db/sql.ts'
import type { Ctx } from '../http/context.ts'
import { type EndpointOptions, endpoint } from '../http/endpoint.ts'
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
    if (required && !required.some((key) => hasPermission(user, key))) throw forbidden(denied, deniedCode)
    check?.(ctx)
    if (company) assertReached(ctx, company.of(ctx), company.denied, company.deniedCode)
    return run(ctx)
  }
  return row(methods, paths, [], endpoint(serve, options as EndpointOptions<T> & { missing: string }))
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

export const forbidden = (message: string, code?: string): Refusal =>
  new Refusal(message, { status: 403, code })

/** Limits rows to some companies, as `companyScope` names them: null means all, and an empty list none. */
export const inScope = (column: string, companies: readonly string[] | null): SqlClause | undefined =>
  companies ? inList(column, companies) : undefined

/** Companies that are there and have not been deleted. The companies row is named c. */
export const LIVE_COMPANY = "c.id IS NOT NULL AND COALESCE(c.status, '') <> 'DELETED'"
