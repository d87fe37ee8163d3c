/** Numbers as requests name them. */
import { translateField } from '../../core/audit/vocabulary.ts'
import { readNumber } from '../../core/numbers.ts'
import type { Connection } from '../db/connection.ts'
import { getDatabase } from '../db/connections.ts'
import { Refusal } from './refusal.ts'
import { snakeCase } from './sent.ts'

/** The columns of a file that hold numbers, and those that hold texts, by their names. */
interface Columns {
  numbers: ReadonlySet<string>
  texts: ReadonlySet<string>
}

const columnsOfFiles = new WeakMap<Connection, Columns>()

/** Of whole numbers those that people count or measure. The others are marks, positions and months. */
const MEASURED = /_(minutes|days|count)$/

function columnsOf(file: Connection): Columns {
  const known = columnsOfFiles.get(file)
  if (known) return known
  const columns = file.all<{ name: string; type: string }>(
    `SELECT DISTINCT column.name, column.type FROM sqlite_schema
     JOIN pragma_table_info(sqlite_schema.name) AS column WHERE sqlite_schema.type = 'table'`,
  )
  const isNumber = ({ name, type }: { name: string; type: string }) =>
    type === 'REAL' || (type === 'INTEGER' && MEASURED.test(name))
  const read = {
    numbers: new Set(columns.filter(isNumber).map(({ name }) => name)),
    texts: new Set(columns.filter(({ type }) => type === 'TEXT').map(({ name }) => name)),
  }
  columnsOfFiles.set(file, read)
  return read
}

/** No column is called at such length, and each word of a name is another end of it that has to be looked up. */
const LONGEST_FIELD = 100

/** Whether a field is called as a column for numbers, such as `basic_salary`, or ends like one: `openingQuantity`. */
function isNumber(field: string): boolean {
  if (field.length > LONGEST_FIELD) return false
  const { numbers, texts } = columnsOf(getDatabase())
  const name = snakeCase(field)
  return !texts.has(name) && name.split('_').some((_, i, words) => numbers.has(words.slice(i).join('_')))
}

/** Refuses a text in place of a number: what cannot be read whole, as "12,5", must become neither 12 nor nothing. */
export function assertNumberRead(field: string, value: unknown): void {
  if (typeof value === 'string' && Number.isNaN(readNumber(value)) && isNumber(field))
    throw new Refusal(`قيمة الحقل (${translateField(field)}) غير صحيحة: ${value.trim().slice(0, 50)}`)
}
