/** A database record, or the values that an audit row has recorded of one. */
export type Values = Readonly<Record<string, unknown>>

/**
 * Returns the first value that is neither empty nor 0, as text. The keys are tried in order, each in all
 * records.
 */
export function firstOf(keys: string | readonly string[], ...records: readonly Values[]): string | undefined {
  for (const key of typeof keys === 'string' ? keys.split(' ') : keys)
    for (const record of records) {
      const value = record[key]
      if (value && (typeof value === 'string' || typeof value === 'number')) return String(value).trim()
    }
  return undefined
}

/** Parses the JSON text of an object or list. Every other value is returned as it is. */
export function safeParse(value: unknown): unknown {
  if (typeof value !== 'string') return value ?? null
  if (!/^\s*[{[]/.test(value)) return value
  try {
    return JSON.parse(value)
  } catch {
    return value
  }
}

/** Recorded values as an object, or undefined if there are none. A list has its positions as keys. */
export function fieldsOf(stored: unknown): Values | undefined {
  const value = safeParse(stored)
  return value !== null && typeof value === 'object' ? (value as Values) : undefined
}
