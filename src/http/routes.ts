import { announcing } from './announcing.ts'
import type { Ctx } from './context.ts'
import { sendNotFound } from './envelope.ts'
import { type Guard, runGuards } from './guards.ts'
import { Refusal } from './refusal.ts'

export interface Run {
  (ctx: Ctx): void | Promise<void>
  /** Gives what the service gives, for whoever has to compare it. */
  read?(ctx: Ctx): unknown
}

/** One thing that the API does: what reaches it, who may, and what runs. */
export interface Row {
  methods: readonly string[]
  paths: readonly string[]
  guards: readonly Guard[]
  run: Run
  patterns: readonly RegExp[]
}

/** Rows that share the beginning of their paths, and what is answered there when none of them matches. */
export interface Section {
  prefix: string
  rows: readonly Row[]
  /** Guards that stand before every row of the section. */
  guards?: readonly Guard[]
  missing?: string | Run
}

const list = <T>(value: T | readonly T[]): readonly T[] =>
  Array.isArray(value) ? (value as readonly T[]) : [value as T]

/**
 * A path is written without its section's prefix. `:name` stands for one segment, which arrives in `ctx.params`
 * as it was sent; `(open|close)` for either word. The order of rows decides between two that match.
 */
export function row(
  methods: string | readonly string[],
  paths: string | readonly string[],
  guards: Guard | readonly Guard[],
  run: Run,
): Row {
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

/** The id in a path as its page has it: what an address cannot hold is encoded on the way. */
export function decodedId({ params }: Ctx): string {
  try {
    return decodeURIComponent(params.id)
  } catch {
    return params.id
  }
}

export interface Match {
  section: Section
  row?: Row
  params: Record<string, string>
}

/** The row that a method and a path reach, or the section that ends the search without one. */
export function findRow(sections: readonly Section[], method: string, path: string): Match | undefined {
  for (const section of sections) {
    if (!path.startsWith(section.prefix)) continue
    const rest = path.slice(section.prefix.length)
    for (const candidate of section.rows) {
      if (!candidate.methods.includes(method)) continue
      for (const pattern of candidate.patterns) {
        const match = pattern.exec(rest)
        if (match) return { section, row: candidate, params: { ...match.groups } }
      }
    }
    if (section.missing !== undefined) return { section, params: {} }
  }
  return undefined
}

/** Lets the matching row answer. False when no row and no section answers this path. */
export async function dispatch(sections: readonly Section[], ctx: Ctx): Promise<boolean> {
  const match = findRow(sections, ctx.method, ctx.path)
  if (!match) return false
  if (!runGuards(ctx, match.section.guards ?? [])) return true
  if (!match.row) {
    const { missing } = match.section
    if (typeof missing === 'function') await missing(ctx)
    else sendNotFound(ctx.res, missing)
    return true
  }
  ctx.params = { id: '', ...match.params }
  if (ctx.asRead || ctx.isUnchanged) ctx.readRecord = readerFor(sections, ctx)
  const { guards, run } = match.row
  if (runGuards(ctx, guards)) await announcing(ctx, guards, () => run(ctx))
  return true
}

/**
 * How a page reads what a request changes: at its own address or, where that names an act, at the one above it. The guards
 * there are asked first: whoever may not read a record would find out by guesses what it says.
 */
function readerFor(sections: readonly Section[], ctx: Ctx): Ctx['readRecord'] {
  const { path } = ctx
  for (const place of [path, path.slice(0, path.lastIndexOf('/'))]) {
    const { section, row } = findRow(sections, 'GET', place) ?? {}
    const read = row?.run.read
    if (!read) continue
    return () => {
      if (runGuards(ctx, [...(section?.guards ?? []), ...row.guards])) return read(ctx)
      throw new Refusal('لا تملك صلاحية الاطلاع على هذا السجل.', { status: 403, code: 'FORBIDDEN' })
    }
  }
  return undefined
}
