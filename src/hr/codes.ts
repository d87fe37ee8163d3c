/** The ids and running codes of staff and payroll records. */
import { newRowId, nextFreeCode } from '../db/codes.ts'
import { db } from '../db/connections.ts'
import { insertRow } from '../db/rows.ts'
import type { Row } from '../db/sql.ts'
import { Refusal } from '../http/refusal.ts'

interface CodeRule {
  /** Prefix of the ids. */
  id: string
  /** Prefix and minimum number of digits of the running codes. */
  prefix: string
  digits: number
  /** With `count`, the next number is also above the number of rows. */
  floor: 'highest' | 'count'
  /** Users cannot enter these codes, so that the last one can be found by an index. */
  isGenerated?: true
}

const CODE_RULES = {
  departments: { id: 'dept_', prefix: 'DEP-', digits: 3, floor: 'highest' },
  positions: { id: 'pos_', prefix: 'POS-', digits: 3, floor: 'highest' },
  employees: { id: 'emp_', prefix: 'EMP-', digits: 4, floor: 'highest' },
  work_shifts: { id: 'shf_', prefix: 'SHF-', digits: 3, floor: 'count' },
  attendance_records: { id: 'att_', prefix: 'ATT-', digits: 4, floor: 'count', isGenerated: true },
  leave_types: { id: 'lvt_', prefix: 'LVT-', digits: 3, floor: 'count' },
  leave_requests: { id: 'lvr_', prefix: 'LVR-', digits: 4, floor: 'count', isGenerated: true },
  salary_components: { id: 'cmp_', prefix: 'CMP-', digits: 3, floor: 'count' },
  employee_advances: { id: 'adv_', prefix: 'ADV-', digits: 4, floor: 'count', isGenerated: true },
} as const satisfies Record<string, CodeRule>

export type CodedTable = keyof typeof CODE_RULES

export function isCodeTaken(companyId: string, table: CodedTable, code: string): boolean {
  return db.get(`SELECT 1 FROM ${table} WHERE company_id = ? AND code = ?`, companyId, code) !== undefined
}

/** The code after the highest running one, which may have been entered in lower case. */
export function nextCode(companyId: string, table: CodedTable): string {
  const { prefix, digits, floor, isGenerated }: CodeRule = CODE_RULES[table]
  if (isGenerated) {
    const first = hasOtherCodes(companyId, table) ? rowsOf(companyId, table) + 1 : 1
    return nextFreeCode({ table, companyId, prefix, digits, first })
  }
  const codes = db.all<{ code: string }>(`SELECT code FROM ${table} WHERE company_id = ?`, companyId)
  const numbers = codes.map(({ code }) => runningNumber(code, prefix) ?? 0)
  let number = Math.max(floor === 'count' ? codes.length : 0, ...numbers)
  let code: string
  do code = prefix + String(++number).padStart(digits, '0')
  while (isCodeTaken(companyId, table, code))
  return code
}

/**
 * Whether there are other codes than running ones. If not, the highest number is at least the number of rows,
 * which then need not be counted.
 */
function hasOtherCodes(companyId: string, table: CodedTable): boolean {
  const { prefix } = CODE_RULES[table]
  const exists = (condition: string) =>
    `EXISTS (SELECT 1 FROM ${table} WHERE company_id = ? AND code ${condition} ?)`
  const found = db.get<{ others: number }>(
    `SELECT ${exists('<')} OR ${exists('>=')} AS others`,
    companyId,
    `${prefix}0`,
    companyId,
    `${prefix}:`,
  )
  return Boolean(found?.others)
}

const rowsOf = (companyId: string, table: CodedTable): number =>
  db.get<{ count: number }>(`SELECT COUNT(*) AS count FROM ${table} WHERE company_id = ?`, companyId)
    ?.count ?? 0

/** Reads at most 15 digits, because longer numbers are not exact. */
function runningNumber(code: string | null, prefix: string): number | undefined {
  const [, number] = new RegExp(`^${prefix}(\\d{1,15})$`, 'i').exec(code?.trim() ?? '') ?? []
  return number === undefined ? undefined : Number(number)
}

/**
 * The code for a new row. If the running code that the form offered was taken meanwhile, the next free one is
 * used. Any other code that is taken is refused.
 */
export function codeFor(
  companyId: string,
  table: CodedTable,
  typed: string,
  taken: (code: string) => string,
): string {
  if (!typed) return nextCode(companyId, table)
  if (!isCodeTaken(companyId, table, typed)) return typed
  if (runningNumber(typed, CODE_RULES[table].prefix) === undefined) throw new Refusal(taken(typed))
  return nextCode(companyId, table)
}

/** Inserts a row and returns its new id. */
export function insertWithNewId(table: CodedTable, row: Row): string {
  const id = newRowId(CODE_RULES[table].id, table, 8)
  insertRow(table, { id, ...row })
  return id
}
