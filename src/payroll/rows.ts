/**
 * The usual rows of payroll. They let in whoever has signed in, and each service decides on rights itself: the keys
 * of payroll never come with a session.
 */
import type { Ctx } from '../http/context.ts'
import { type EndpointOptions, endpoint } from '../http/endpoint.ts'
import { requireAuth } from '../http/guards.ts'
import { type Row, row } from '../http/routes.ts'

type Service<Result> = (ctx: Ctx, id: string, body: Ctx['body']) => Result

export const read = <Result extends object>(path: string, service: (ctx: Ctx) => Result): Row =>
  row('GET', `payroll/${path}`, requireAuth, endpoint<object>(service))

/** Reads one record, which may not exist. */
export const readOne = <Result extends object>(
  path: string,
  service: (ctx: Ctx, id: string) => Result | undefined,
  missing: string,
): Row =>
  row(
    'GET',
    `payroll/${path}/:id`,
    requireAuth,
    endpoint<object | undefined>((ctx) => service(ctx, ctx.params.id), { missing }),
  )

export const create = <Result extends object>(
  path: string,
  service: (ctx: Ctx, body: Ctx['body']) => Result,
  message: string,
  options?: Pick<EndpointOptions<object>, 'hasDateWords'>,
): Row =>
  row(
    'POST',
    `payroll/${path}`,
    requireAuth,
    endpoint<object>((ctx) => service(ctx, ctx.body), { status: 201, message, ...options }),
  )

export function act<Result extends object>(
  path: string,
  service: Service<Result>,
  message: string | ((result: Result) => string),
  method: 'POST' | 'PUT' | 'DELETE' = 'POST',
): Row {
  const said = typeof message === 'string' ? message : (result: object) => message(result as Result)
  const run = endpoint<object>((ctx) => service(ctx, ctx.params.id, ctx.body), { message: said })
  return row(method, `payroll/${path}`, requireAuth, run)
}

/** Filters may be named in either of two ways, and an empty one demands nothing. */
export const filtersOf = ({ query }: Ctx): Ctx['query'] => ({
  ...query,
  ...Object.fromEntries(
    ['advance_id', 'employee_id', 'department_id', 'component_id', 'date_from', 'date_to'].map((name) => [
      name,
      query[name] || query[name.replace(/_(\w)/g, (_, letter: string) => letter.toUpperCase())] || undefined,
    ]),
  ),
})
