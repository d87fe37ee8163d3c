/** A code in the one form in which codes are compared: "SalesInvoice", "sales_invoice" and "SALES INVOICE" are one. */
export const plainCode = (code: unknown): string =>
  String(code ?? '')
    .toLowerCase()
    .replace(/[-_\s]/g, '')

export interface Dictionary {
  /** The word for a code, however the code is written. */
  get(code: string): string | undefined
}

/** Words by their codes. Codes with one meaning share a line, parted by blanks. */
export function dictionary(lines: Readonly<Record<string, string>>): Dictionary {
  const words = new Map(
    Object.entries(lines).flatMap(([codes, word]) =>
      codes.split(' ').map((code) => [plainCode(code), word] as const),
    ),
  )
  return { get: (code) => words.get(plainCode(code)) }
}
