import { leadingNumber } from '../../core/numbers.ts'

/** A column of a list on paper and in a workbook. */
export interface ColumnDescriptor<Row extends object = Record<string, unknown>> {
  /** The field of the row that is shown, unless a function below gives something else. */
  key: string
  label: string
  /** In a workbook the first two are numbers; on paper all are texts. */
  type?: 'number' | 'currency' | 'date' | 'text'
  align?: 'right' | 'center' | 'left'
  /** How a workbook shows the numbers; without it, as the company does. */
  numFmt?: string
  /** Whether the column is summed. */
  total?: boolean
  /** What readers see. */
  getValue?(row: Row): unknown
  /** What is summed and what a workbook holds. Needed where `key` leads to a formatted text. */
  getRawValue?(row: Row): unknown
  /** How the printed total is written. Without it there are as many decimals as amounts have. */
  formatTotal?(sum: number): string
}

export function fieldOf(row: object, key: string): unknown {
  return (row as Record<string, unknown>)[key]
}

/** What readers see of a row. */
export function shownValue<Row extends object>(column: ColumnDescriptor<Row>, row: Row): unknown {
  return column.getValue ? column.getValue(row) : fieldOf(row, column.key)
}

/** The sum of a column, never taken from what is shown. */
export function columnTotal<Row extends object>(column: ColumnDescriptor<Row>, rows: readonly Row[]): number {
  const { key, getRawValue = (row: Row) => fieldOf(row, key) } = column
  return rows.reduce((sum, row) => sum + (leadingNumber(getRawValue(row)) ?? 0), 0)
}

/** Only a list with rows ends with sums. */
export function hasTotals(columns: readonly { total?: boolean }[], rows: readonly unknown[]): boolean {
  return rows.length > 0 && columns.some(({ total }) => total)
}
