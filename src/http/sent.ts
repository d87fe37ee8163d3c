import { textOf } from '../../core/text.ts'

/** What a page or another program sends, or the filters in an address. */
export type Sent = Readonly<Record<string, unknown>>

/**
 * The first of several fields that a request carries. Each may be written as `warehouseId` or as `warehouse_id`;
 * null has been sent, and counts.
 */
export function sent(data: Sent, ...names: string[]): unknown {
  return names.flatMap((name) => [data[name], data[snakeCase(name)]]).find((value) => value !== undefined)
}

const snakeCase = (name: string): string => name.replace(/[A-Z]/g, (letter) => `_${letter.toLowerCase()}`)

/** The same as text, where an empty field says as little as a missing one. */
export const named = (data: Sent, ...names: string[]): string =>
  names.flatMap((name) => [textOf(data[name]), textOf(data[snakeCase(name)])]).find(Boolean) ?? ''
