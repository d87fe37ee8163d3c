import { textOf } from '../../core/text.ts'

/** The fields of a request, not validated yet. */
export type RequestData = Readonly<Record<string, unknown>>

/** The first of several fields that the request contains, in camel or snake case. A null counts as sent. */
export function readField(data: RequestData, ...names: string[]): unknown {
  return names.flatMap((name) => [data[name], data[snakeCase(name)]]).find((value) => value !== undefined)
}

export const snakeCase = (name: string): string =>
  name.replace(/[A-Z]/g, (letter) => `_${letter.toLowerCase()}`)

/** Like `readField`, but returns a text, and skips empty fields. */
export const readTextField = (data: RequestData, ...names: string[]): string =>
  names.flatMap((name) => [textOf(data[name]), textOf(data[snakeCase(name)])]).find(Boolean) ?? ''

/** Returns the value that the service gets, or throws if the value is invalid for a field with this name. */
export type FieldTest = (field: string, value: unknown) => unknown

/**
 * Wraps a request so that each field is tested when a service reads it, also in nested objects such as
 * document lines. Fields that no service reads are not tested, and neither are those that are stored as JSON.
 * Repeated reads return the same object.
 */
export function checkedOnRead<Value>(value: Value, test: FieldTest, known: Known = new WeakMap()): Value {
  if (typeof value !== 'object' || value === null) return value
  const tested =
    known.get(value) ??
    (Array.isArray(value)
      ? value.map((one) => checkedOnRead(one, test, known))
      : checkedRecord(value, test, known))
  known.set(value, tested)
  return tested as Value
}

/** The wrappers created so far, by the original object. */
type Known = WeakMap<object, object>

const checkedRecord = (sent: object, test: FieldTest, known: Known): object =>
  new Proxy(sent, {
    get(record, field) {
      if (field === 'toJSON') return () => record
      const found = Reflect.get(record, field)
      if (typeof field !== 'string' || !Object.hasOwn(record, field)) return found
      return checkedOnRead(test(field, found), test, known)
    },
  })
