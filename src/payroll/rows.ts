/**
 * Builds the routes of payroll. Their guard only requires a signed-in user. Each service checks the rights
 * itself (`checkHrPermission`), because the permissions of payroll are not among those of a session.
 */
import type { Ctx } from '../http/context.ts'
import { type EndpointOptions, endpoint } from '../http/endpoint.ts'
import { requireAuth } from '../http/guards.ts'
import { type Route, route } from '../http/routes.ts'

type Service<Result> = (ctx: Ctx, id: string, body: Ctx['body']) => Result

export const readingRoute = <Result extends object>(path: string, service: (ctx: Ctx) => Result): Route =>
  route('GET', `payroll/${path}`, requireAuth, endpoint<object>(service))

export const recordRoute = <Result extends object>(
  path: string,
  service: (ctx: Ctx, id: string) => Result | undefined,
  missing: string,
): Route =>
  route(
    'GET',
    `payroll/${path}/:id`,
    requireAuth,
    endpoint<object | undefined>((ctx) => service(ctx, ctx.params.id), { missing }),
  )

export const creationRoute = <Result extends object>(
  path: string,
  service: (ctx: Ctx, body: Ctx['body']) => Result,
  message: string,
  options?: Pick<EndpointOptions<object>, 'hasOwnDateMessage'>,
): Route =>
  route(
    'POST',
    `payroll/${path}`,
    requireAuth,
    endpoint<object>((ctx) => service(ctx, ctx.body), { status: 201, message, ...options }),
  )

export function actionRoute<Result extends object>(
  path: string,
  service: Service<Result>,
  message: string | ((result: Result) => string),
  method: 'POST' | 'PUT' | 'DELETE' = 'POST',
): Route {
  const messageOf = typeof message === 'string' ? message : (result: object) => message(result as Result)
  const run = endpoint<object>((ctx) => service(ctx, ctx.params.id, ctx.body), { message: messageOf })
  return route(method, `payroll/${path}`, requireAuth, run)
}

/** Accepts filter names in snake case and in camel case. Empty filters are ignored. */
export const filtersOf = ({ query }: Ctx): Ctx['query'] => ({
  ...query,
  ...Object.fromEntries(
    ['advance_id', 'employee_id', 'department_id', 'component_id', 'date_from', 'date_to'].map((name) => [
      name,
      query[name] || query[name.replace(/_(\w)/g, (_, letter: string) => letter.toUpperCase())] || undefined,
    ]),
  ),
})
