/**
 * The form in which codes are compared: "SalesInvoice", "sales_invoice" and "SALES INVOICE" are the same
 * code.
 */
export const plainCode = (code: unknown): string =>
  String(code ?? '')
    .toLowerCase()
    .replace(/[-_\s]/g, '')

export interface Dictionary {
  /** Finds the text for a code in any spelling. */
  get(code: string): string | undefined
}

/** Codes with the same text share a key, separated by blanks. */
export function dictionary(lines: Readonly<Record<string, string>>): Dictionary {
  const words = new Map(
    Object.entries(lines).flatMap(([codes, word]) =>
      codes.split(' ').map((code) => [plainCode(code), word] as const),
    ),
  )
  return { get: (code) => words.get(plainCode(code)) }
}
