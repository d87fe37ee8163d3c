/**
 * A text that begins so would run as a formula in a spreadsheet. Any user can enter one, for instance as a
 * name.
 */
const FORMULA = /^[=+\-@\t\r\n]/

const cell = (text: string): string => `"${(FORMULA.test(text) ? `'${text}` : text).replaceAll('"', '""')}"`

/** A table as a CSV file for spreadsheets. Texts may contain commas, quotes and line breaks. */
export const toCsv = (headers: readonly string[], rows: readonly (readonly string[])[]): string =>
  // The byte order mark tells spreadsheets that the file is UTF-8.
  `\uFEFF${[headers, ...rows].map((line) => `${line.map(cell).join(',')}\r\n`).join('')}`
