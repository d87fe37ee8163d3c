/** Defines routes, and finds and runs the one for a request. */
import { announceChanges } from './announcing.ts'
import type { Ctx } from './context.ts'
import { sendNotFound } from './envelope.ts'
import { type Guard, runGuards } from './guards.ts'
import { Refusal } from './refusal.ts'

export interface Handler {
  (ctx: Ctx): void | Promise<void>
  /** Returns the service's result without sending it, so that it can be compared. */
  read?(ctx: Ctx): unknown
}

/** A route: methods and paths, guards and handler. */
export interface Route {
  methods: readonly string[]
  paths: readonly string[]
  guards: readonly Guard[]
  run: Handler
  patterns: readonly RegExp[]
}

/** Routes with a common path prefix, and the response if none of them matches. */
export interface Section {
  prefix: string
  routes: readonly Route[]
  /** Guards for all routes of the section. */
  guards?: readonly Guard[]
  missing?: string | Handler
}

const list = <T>(value: T | readonly T[]): readonly T[] =>
  Array.isArray(value) ? (value as readonly T[]) : [value as T]

/**
 * Defines a route. Paths are relative to the section's prefix. `:name` matches one segment, which is
 * passed undecoded in `ctx.params`, and `(open|close)` matches either word. If several routes match,
 * the first one is used.
 */
export function route(
  methods: string | readonly string[],
  paths: string | readonly string[],
  guards: Guard | readonly Guard[],
  run: Handler,
): Route {
  return {
    methods: list(methods),
    paths: list(paths),
    guards: list(guards),
    run,
    patterns: list(paths).map(
      (path) => new RegExp(`^${path.replace(/[.+]/g, '\\$&').replace(/:(\w+)/g, '(?<$1>[^/]+)')}$`),
    ),
  }
}

/** The id from the path, URL-decoded. */
export function decodedId({ params }: Ctx): string {
  try {
    return decodeURIComponent(params.id)
  } catch {
    return params.id
  }
}

export interface Match {
  section: Section
  route?: Route
  params: Record<string, string>
}

/**
 * Finds the first route that matches. If a section with this prefix defines `missing`, the search
 * ends there without a route.
 */
export function findRoute(sections: readonly Section[], method: string, path: string): Match | undefined {
  for (const section of sections) {
    if (!path.startsWith(section.prefix)) continue
    const rest = path.slice(section.prefix.length)
    for (const candidate of section.routes) {
      if (!candidate.methods.includes(method)) continue
      for (const pattern of candidate.patterns) {
        const match = pattern.exec(rest)
        if (match) return { section, route: candidate, params: { ...match.groups } }
      }
    }
    if (section.missing !== undefined) return { section, params: {} }
  }
  return undefined
}

/** Runs the matching route. Returns false if there is none. */
export async function dispatch(sections: readonly Section[], ctx: Ctx): Promise<boolean> {
  const match = findRoute(sections, ctx.method, ctx.path)
  if (!match) return false
  if (!runGuards(ctx, match.section.guards ?? [])) return true
  if (!match.route) {
    const { missing } = match.section
    if (typeof missing === 'function') await missing(ctx)
    else sendNotFound(ctx.res, missing)
    return true
  }
  ctx.params = { id: '', ...match.params }
  if (ctx.asRead || ctx.isUnchanged) ctx.readRecord = readerFor(sections, ctx)
  const { guards, run } = match.route
  if (runGuards(ctx, guards)) await announceChanges(ctx, guards, () => run(ctx))
  return true
}

/**
 * Returns a function that reads the record a request changes, as GET does at the same address or, for actions
 * such as `/post`, at the parent address. It checks the guards of GET, because a user without read access
 * could otherwise find out values by guessing them in `asRead`.
 */
function readerFor(sections: readonly Section[], ctx: Ctx): Ctx['readRecord'] {
  const { path } = ctx
  for (const address of [path, path.slice(0, path.lastIndexOf('/'))]) {
    const { section, route } = findRoute(sections, 'GET', address) ?? {}
    const read = route?.run.read
    if (!read) continue
    return () => {
      if (runGuards(ctx, [...(section?.guards ?? []), ...route.guards])) return read(ctx)
      throw new Refusal('لا تملك صلاحية الاطلاع على هذا السجل.', { status: 403, code: 'FORBIDDEN' })
    }
  }
  return undefined
}
