/** Validates numbers in requests. */
import { translateField } from '../../core/audit/vocabulary.ts'
import { readNumber } from '../../core/numbers.ts'
import type { Connection } from '../db/connection.ts'
import { getDatabase } from '../db/connections.ts'
import { Refusal } from './refusal.ts'
import { snakeCase } from './requestFields.ts'

/** The names of all numeric and all text columns in a database. */
interface Columns {
  numbers: ReadonlySet<string>
  texts: ReadonlySet<string>
}

const columnsOfFiles = new WeakMap<Connection, Columns>()

/** Integer columns with these endings are quantities. Others hold flags, positions or months. */
const QUANTITY_COLUMN = /_(minutes|days|count)$/

function columnsOf(file: Connection): Columns {
  const known = columnsOfFiles.get(file)
  if (known) return known
  const columns = file.all<{ name: string; type: string }>(
    `SELECT DISTINCT column.name, column.type FROM sqlite_schema
     JOIN pragma_table_info(sqlite_schema.name) AS column WHERE sqlite_schema.type = 'table'`,
  )
  const isNumber = ({ name, type }: { name: string; type: string }) =>
    type === 'REAL' || (type === 'INTEGER' && QUANTITY_COLUMN.test(name))
  const read = {
    numbers: new Set(columns.filter(isNumber).map(({ name }) => name)),
    texts: new Set(columns.filter(({ type }) => type === 'TEXT').map(({ name }) => name)),
  }
  columnsOfFiles.set(file, read)
  return read
}

/** Longer names are no columns. Each word of a name requires another lookup, so long names would be slow. */
const MAX_COLUMN_LENGTH = 100

/**
 * Whether a field belongs to a numeric column: by its name, such as `basic_salary`, or by its ending,
 * such as `openingQuantity`.
 */
function isNumber(field: string): boolean {
  if (field.length > MAX_COLUMN_LENGTH) return false
  const { numbers, texts } = columnsOf(getDatabase())
  const name = snakeCase(field)
  return !texts.has(name) && name.split('_').some((_, i, words) => numbers.has(words.slice(i).join('_')))
}

/** Throws if a numeric field holds a text that is not a number. "12,5" must not be read as 12 or 0. */
export function assertValidNumber(field: string, value: unknown): void {
  if (typeof value === 'string' && Number.isNaN(readNumber(value)) && isNumber(field))
    throw new Refusal(`قيمة الحقل (${translateField(field)}) غير صحيحة: ${value.trim().slice(0, 50)}`)
}
