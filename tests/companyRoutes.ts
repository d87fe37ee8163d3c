import { api as sections } from '../src/api.ts'

export type Route = [method: string, path: string]

/** All routes of the tenant API. Tests that loop over them cover new routes too. */
export const companyRoutes = sections
  .filter(({ prefix }) => prefix === '/api/tenant/')
  .flatMap(({ routes }) => routes)
  .flatMap(({ methods, paths }) => methods.flatMap((method) => paths.map((path): Route => [method, path])))

export const routeName = (route: Route): string => route.join(' ')

/** Splits a text with one route a line, such as `GET customers/:id`. */
export const linesOf = (text: string): string[] => text.trim().split(/\s*\n\s*/)

/**
 * The path of a request for a route, with the first alternative in brackets and with `id` for each parameter.
 */
export const pathWithId = (path: string, id: string): string =>
  path.replace(/\(([^|)]+)[^)]*\)/g, '$1').replace(/:\w+/g, id)
