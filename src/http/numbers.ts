/** Numbers as requests name them. */
import { translateField } from '../../core/audit/vocabulary.ts'
import { readNumber } from '../../core/numbers.ts'
import type { Connection } from '../db/connection.ts'
import { getDatabase } from '../db/connections.ts'
import type { Ctx } from './context.ts'
import { Refusal } from './refusal.ts'
import { recordsIn, snakeCase } from './sent.ts'

/** The columns of a file that hold numbers, and those that hold texts, by their names. */
interface Columns {
  numbers: readonly string[]
  texts: readonly string[]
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
    numbers: columns.filter(isNumber).map(({ name }) => name),
    texts: columns.filter(({ type }) => type === 'TEXT').map(({ name }) => name),
  }
  columnsOfFiles.set(file, read)
  return read
}

/** Whether a field is called as a column for numbers, such as `basic_salary`, or ends like one: `openingQuantity`. */
function isNumber(field: string): boolean {
  const { numbers, texts } = columnsOf(getDatabase())
  const name = snakeCase(field)
  return !texts.includes(name) && numbers.some((number) => `_${name}`.endsWith(`_${number}`))
}

/**
 * Refuses a request that sends a text in place of a number, itself or in one of its lines: what cannot be read whole, such
 * as "12,5", must become neither 12 nor nothing.
 */
export function assertNumbersRead(
  ctx: Pick<Ctx, 'body' | 'bodyList'>,
  refusedLater: readonly string[] = [],
): void {
  for (const record of recordsIn(ctx))
    for (const [field, value] of Object.entries(record))
      if (
        typeof value === 'string' &&
        Number.isNaN(readNumber(value)) &&
        !refusedLater.includes(field) &&
        isNumber(field)
      )
        throw new Refusal(`قيمة الحقل (${translateField(field)}) غير صحيحة: ${value.trim().slice(0, 50)}`)
}
