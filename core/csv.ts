/** What a spreadsheet would run as a formula, whoever has written it: a user's name will do. */
const FORMULA = /^[=+\-@\t\r\n]/

const cell = (text: string): string => `"${(FORMULA.test(text) ? `'${text}` : text).replaceAll('"', '""')}"`

/** A table as spreadsheets read it, also where its texts hold commas, quotes and line breaks. */
export const toCsv = (headers: readonly string[], rows: readonly (readonly string[])[]): string =>
  // The first character tells spreadsheets that the rest is UTF-8.
  `\uFEFF${[headers, ...rows].map((line) => `${line.map(cell).join(',')}\r\n`).join('')}`
