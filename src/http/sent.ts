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

export const snakeCase = (name: string): string =>
  name.replace(/[A-Z]/g, (letter) => `_${letter.toLowerCase()}`)

/** The same as text, where an empty field says as little as a missing one. */
export const named = (data: Sent, ...names: string[]): string =>
  names.flatMap((name) => [textOf(data[name]), textOf(data[snakeCase(name)])]).find(Boolean) ?? ''

/** Gives what a service gets of a field, or refuses a value that one of this name must not have. */
export type FieldTest = (field: string, value: unknown) => unknown

/**
 * What a request sends, such that a field is tested when a service reads it: also those of the records in it, such as the
 * lines of a document. What nobody reads may say anything, and so may whatever is kept as it is, as JSON. Whoever reads a
 * list or a record again gets the same one.
 */
export function testedWhenRead<Value>(value: Value, test: FieldTest, known: Known = new WeakMap()): Value {
  if (typeof value !== 'object' || value === null) return value
  const tested =
    known.get(value) ??
    (Array.isArray(value)
      ? value.map((one) => testedWhenRead(one, test, known))
      : testedRecord(value, test, known))
  known.set(value, tested)
  return tested as Value
}

/** What has been read already, by how it was sent. */
type Known = WeakMap<object, object>

const testedRecord = (sent: object, test: FieldTest, known: Known): object =>
  new Proxy(sent, {
    get(record, field) {
      if (field === 'toJSON') return () => record
      const found = Reflect.get(record, field)
      if (typeof field !== 'string' || !Object.hasOwn(record, field)) return found
      return testedWhenRead(test(field, found), test, known)
    },
  })
