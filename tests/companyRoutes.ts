import { api as sections } from '../src/api.ts'

export type Route = [method: string, path: string]

/** All that the pages of a company can ask for. Whoever tries them all finds what is added tomorrow, too. */
export const routes = sections
  .filter(({ prefix }) => prefix === '/api/tenant/')
  .flatMap(({ rows }) => rows)
  .flatMap(({ methods, paths }) => methods.flatMap((method) => paths.map((path): Route => [method, path])))

export const nameOf = (route: Route): string => route.join(' ')

/** Routes by their names, one a line. */
export const list = (text: string): string[] => text.trim().split(/\s*\n\s*/)
