/*
 * Reads the advances of one company, as a filtered list or as detailed records with their history.
 * Both paths use the same select list and joins, so employee and account names come out alike. The
 * list works out its two instalment figures inside the SQL, while the detailed path loads the
 * advances first and then attaches instalments and transactions in memory. The permission check
 * sits in the functions that take a context; requireAdvance has just a company id and makes none.
 */
import { textOf } from '../../../core/text.ts'
import { db } from '../../db/connections.ts'
import { and, containing, equal, inList } from '../../db/sql.ts'
import { checkHrPermission } from '../../hr/access.ts'
import { EMPLOYEE_COLUMNS, type EmployeeColumns, employeeJoins } from '../../hr/people.ts'
import { unlessAll } from '../../hr/requests.ts'
import type { Ctx } from '../../http/context.ts'
import { Refusal } from '../../http/refusal.ts'
import type { AdvanceInstallment, AdvanceRow, AdvanceTransaction } from './book.ts'

export const MISSING_ADVANCE = 'سجل السلفة غير موجود.'

/**
 * The account fields are null when the advance names no such account, because the accounts come in
 * through left joins.
 */
interface NamedAdvance extends AdvanceRow, EmployeeColumns {
  employee_account_code: string | null
  employee_account_name: string | null
  treasury_account_code: string | null
  treasury_account_name: string | null
}

/**
 * Without an open instalment the date is null, as MIN over no rows gives null, while the count is
 * then a plain number, 0 if nothing is paid.
 */
export interface ListedAdvance extends NamedAdvance {
  next_installment_date: string | null
  paid_installments_count: number
}

/** An advance with its instalments and transactions. */
export interface EmployeeAdvance extends NamedAdvance {
  advance_code: string
  employee_basic_salary: number
  installments: AdvanceInstallment[]
  transactions: AdvanceTransaction[]
}

const COLUMNS = `advance.*, ${EMPLOYEE_COLUMNS},
  employee_account.code AS employee_account_code, employee_account.name_ar AS employee_account_name,
  treasury.code AS treasury_account_code, treasury.name_ar AS treasury_account_name`

/**
 * The aliases set here are used by the select list, the sort order and the search columns, so
 * renaming one means changing them too.
 */
const SOURCE = `employee_advances advance ${employeeJoins('advance.employee_id')}
  LEFT JOIN accounts employee_account ON employee_account.id = advance.employee_account_id
  LEFT JOIN accounts treasury ON treasury.id = advance.treasury_account_id`

/**
 * Advances requested on the same day fall back to creation time and then to rowid, which keeps the
 * order stable.
 */
const LATEST_FIRST = 'ORDER BY advance.request_date DESC, advance.created_at DESC, advance.rowid DESC'

const SEARCHED = [
  'employee.name',
  'employee.name_en',
  'employee.code',
  'advance.code',
  'advance.reason',
  'advance.notes',
  'employee_account.code',
]

export function getEmployeeAdvances(ctx: Ctx, filters: Ctx['query']): ListedAdvance[] {
  checkHrPermission(ctx, 'getEmployeeAdvances')
  const { employee_id, department_id, status, advance_type, date_from, date_to, search } = filters
  // Only the exact text 1 in include_reversed lifts the is_active condition. Both date bounds are
  // inclusive: from 2026-01-01 to 2026-01-31 keeps requests made on either day.
  const { sql, params } = and(
    equal('advance.company_id', ctx.companyId),
    filters.include_reversed === '1' ? undefined : { sql: 'advance.is_active = 1', params: [] },
    equal('advance.employee_id', employee_id),
    equal('employee.department_id', department_id),
    equal('advance.status', unlessAll(status)),
    equal('advance.advance_type', unlessAll(advance_type)),
    date_from ? { sql: 'advance.request_date >= ?', params: [date_from] } : undefined,
    date_to ? { sql: 'advance.request_date <= ?', params: [date_to] } : undefined,
    containing(SEARCHED, textOf(search)),
  )
  // A partly paid instalment still counts as open. With March DEDUCTED, April PARTIALLY_PAID and
  // May SCHEDULED, the next date is April's and the paid count is 1.
  return db.all<ListedAdvance>(
    `SELECT ${COLUMNS},
       (SELECT MIN(due_date) FROM employee_advance_installments WHERE advance_id = advance.id
         AND status NOT IN ('DEDUCTED', 'PAID_DIRECT', 'REVERSED')) AS next_installment_date,
       (SELECT COUNT(*) FROM employee_advance_installments WHERE advance_id = advance.id
         AND status IN ('DEDUCTED', 'PAID_DIRECT')) AS paid_installments_count
     FROM ${SOURCE} WHERE ${sql} ${LATEST_FIRST}`,
    ...params,
  )
}

export const getEmployeeAdvance = (ctx: Ctx, id: string): EmployeeAdvance | undefined =>
  getAdvancesWithHistory(ctx, [id])[0]

/** Advances with their instalments and transactions, the latest first. */
export function getAdvancesWithHistory(ctx: Ctx, ids: readonly string[]): EmployeeAdvance[] {
  checkHrPermission(ctx, 'getEmployeeAdvances')
  return readAdvances(ctx.companyId, ids)
}

/**
 * An id that belongs to another company gets the same refusal as an unknown one, since the read is
 * limited to the company.
 */
export function requireAdvance(companyId: string, id: string): EmployeeAdvance {
  const [advance] = readAdvances(companyId, [id])
  if (!advance) throw new Refusal(MISSING_ADVANCE)
  return advance
}

/**
 * The result follows the latest-first order, not the order of ids, and leaves out ids that were
 * not found.
 */
function readAdvances(companyId: string, ids: readonly string[]): EmployeeAdvance[] {
  const wanted = inList('advance.id', ids)
  // The plus keeps the database from reading all advances of the company.
  const advances = db.all<Omit<EmployeeAdvance, 'installments' | 'transactions'>>(
    `SELECT ${COLUMNS}, advance.code AS advance_code, employee.basic_salary AS employee_basic_salary
     FROM ${SOURCE} WHERE ${wanted.sql} AND +advance.company_id = ? ${LATEST_FIRST}`,
    ...wanted.params,
    companyId,
  )
  // Built from the advances found, not from the ids asked for. The instalment query has no company
  // condition of its own and relies on this.
  const ofThese = inList(
    'advance_id',
    advances.map(({ id }) => id),
  )
  const installments = db.all<AdvanceInstallment>(
    `SELECT * FROM employee_advance_installments WHERE ${ofThese.sql} ORDER BY installment_number`,
    ...ofThese.params,
  )
  const transactions = db.all<AdvanceTransaction>(
    `SELECT * FROM employee_advance_transactions WHERE company_id = ? AND ${ofThese.sql} ORDER BY created_at, rowid`,
    companyId,
    ...ofThese.params,
  )
  // Grouping keeps the row order of the queries within a group. An advance without rows gets no
  // group, hence the empty lists below.
  const installmentsOf = Map.groupBy(installments, ({ advance_id }) => advance_id)
  const transactionsOf = Map.groupBy(transactions, ({ advance_id }) => advance_id)
  return advances.map((advance) => ({
    ...advance,
    installments: installmentsOf.get(advance.id) ?? [],
    transactions: transactionsOf.get(advance.id) ?? [],
  }))
}
