/** A stored record, or what a row of the audit trail keeps of one. */
export type Values = Readonly<Record<string, unknown>>

/** The first value that says something, as text. The keys are tried one after the other, each in all records. */
export function firstOf(keys: string | readonly string[], ...records: readonly Values[]): string | undefined {
  for (const key of typeof keys === 'string' ? keys.split(' ') : keys)
    for (const record of records) {
      const value = record[key]
      if (value && (typeof value === 'string' || typeof value === 'number')) return String(value).trim()
    }
  return undefined
}

/** A stored value as a record or list, where it is one or the JSON text of one. */
export function safeParse(value: unknown): unknown {
  if (typeof value !== 'string') return value ?? null
  if (!/^\s*[{[]/.test(value)) return value
  try {
    return JSON.parse(value)
  } catch {
    return value
  }
}

/** Recorded values by their fields; none where there is no record. The positions of a list are fields too. */
export function fieldsOf(stored: unknown): Values | undefined {
  const value = safeParse(stored)
  return value !== null && typeof value === 'object' ? (value as Values) : undefined
}
