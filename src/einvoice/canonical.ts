/** The forms in which a document can be written as one text, and the one that is signed. */

/**
 * Writes a document as the tax authority's rules for signatures say it: names in capitals and every simple value in
 * quotes, in the order of the document; the name of a list comes before the list and again before each of its items.
 */
export function serializeForAuthority(value: unknown): string {
  if (!isRecord(value)) return `"${value ?? ''}"`
  return Object.entries(value)
    .map(([member, content]) => {
      const name = `"${member.toUpperCase()}"`
      const items = Array.isArray(content)
        ? ['', ...content.map(serializeForAuthority)]
        : [serializeForAuthority(content)]
      return items.map((item) => name + item).join('')
    })
    .join('')
}

/** Writes any value with sorted names, so that two records which say the same give the same text. */
export function serializeCanonicalJson(value: unknown): string {
  if (value === undefined || value === null) return '""'
  if (typeof value === 'string') return JSON.stringify(value.trim())
  if (Array.isArray(value)) return `[${value.map(serializeCanonicalJson).join('')}]`
  if (!isRecord(value)) return String(value)
  return Object.keys(value)
    .sort()
    .map((name) => `"${name}"${serializeCanonicalJson(value[name])}`)
    .join('')
}

/** The form that is signed. The authority decides about it: when it changes its rules, exchange it here. */
export const canonicalText: (document: object) => string = serializeForAuthority

const isRecord = (value: unknown): value is Record<string, unknown> =>
  typeof value === 'object' && value !== null
