import { leadingNumber } from '../../core/numbers.ts'

/** A column of a printed or exported list. */
export interface ColumnDescriptor<Row extends object = Record<string, unknown>> {
  /** The field of the row. `getValue` and `getRawValue` override it. */
  key: string
  label: string
  /** Workbooks store the first two types as numbers. Printed lists use texts only. */
  type?: 'number' | 'currency' | 'date' | 'text'
  align?: 'right' | 'center' | 'left'
  /** The number format in workbooks. Defaults to the company's. */
  numFmt?: string
  total?: boolean
  /** Whether the total does not depend on the fiscal year. */
  isSameInAllYears?: boolean
  /** The displayed text. */
  getValue?(row: Row): unknown
  /** The value for totals and workbooks. Needed if `key` is a formatted text. */
  getRawValue?(row: Row): unknown
  /** The text of the printed total. By default it has as many decimals as money. */
  formatTotal?(sum: number): string
}

export function fieldOf(row: object, key: string): unknown {
  return (row as Record<string, unknown>)[key]
}

/** The displayed text of a cell. */
export function shownValue<Row extends object>(column: ColumnDescriptor<Row>, row: Row): unknown {
  return column.getValue ? column.getValue(row) : fieldOf(row, column.key)
}

/** The sum of a column, computed from raw values, not from displayed texts. */
export function columnTotal<Row extends object>(column: ColumnDescriptor<Row>, rows: readonly Row[]): number {
  const { key, getRawValue = (row: Row) => fieldOf(row, key) } = column
  return rows.reduce((sum, row) => sum + (leadingNumber(getRawValue(row)) ?? 0), 0)
}

export function hasTotals(columns: readonly { total?: boolean }[], rows: readonly unknown[]): boolean {
  return rows.length > 0 && columns.some(({ total }) => total)
}
