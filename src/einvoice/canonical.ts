/** Text forms of a document, among them the one that is signed. */

/**
 * Serialises a document by the tax authority's rules for signatures: names in upper case, simple values in
 * quotes, members in the order of the document. The name of a list stands before the list and again before
 * each item.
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

/**
 * Serialises any value with sorted names, so that equal records give equal texts. List items have no
 * separator, so `[1, 23]` and `[12, 3]` give the same text.
 */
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

/** The form that is signed. If the authority changes its rules, replace the function here. */
export const canonicalText: (document: object) => string = serializeForAuthority

const isRecord = (value: unknown): value is Record<string, unknown> =>
  typeof value === 'object' && value !== null
