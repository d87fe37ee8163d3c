import { textOf } from '../../core/text.ts'
import type { Ctx } from './context.ts'

/** What a page or another program sends, or the filters in an address. */
export type Sent = Readonly<Record<string, unknown>>

/**
 * The first of several fields that a request carries. Each may be written as `warehouseId` or as `warehouse_id`;
 * null has been sent, and counts.
 */
export function sent(data: Sent, ...names: string[]): unknown {
  return names.flatMap((name) => [data[name], data[snakeCase(name)]]).find((value) => value !== undefined)
}

export const snakeCase = (name: string): string =>
  name.replace(/[A-Z]/g, (letter) => `_${letter.toLowerCase()}`)

/** The same as text, where an empty field says as little as a missing one. */
export const named = (data: Sent, ...names: string[]): string =>
  names.flatMap((name) => [textOf(data[name]), textOf(data[snakeCase(name)])]).find(Boolean) ?? ''

/** What a request sends, and the records in its lists, such as the lines of a document. */
export const recordsIn = ({ body, bodyList }: Pick<Ctx, 'body' | 'bodyList'>): Sent[] =>
  [body, ...Object.values(body ?? {}).flat(), ...(bodyList ?? [])].filter(
    (one): one is Sent => typeof one === 'object' && one !== null,
  )
