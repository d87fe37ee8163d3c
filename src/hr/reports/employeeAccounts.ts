import { round } from '../../../core/numbers.ts'
import { bookDecimals } from '../../company/localization.ts'
import { db } from '../../db/connections.ts'
import { and, equal, inList, not, type SqlClause } from '../../db/sql.ts'
import { KNOWN_CODE } from '../../ledger/chart/accounts.ts'
import { repeatedOpenings } from '../../ledger/journal/repeatedOpenings.ts'
import { dateCondition, type Movement, movementsIn } from '../../ledger/journal/scope.ts'
import { AFFECTS_BALANCES } from '../../ledger/journal/writer.ts'
import type { Actor } from '../access.ts'
import { buildReport, type ReportFilters, totalOf } from './report.ts'

interface StaffAccount {
  employee_id: string
  employee_code: string
  employee_name: string
  account_id: string
  account_code: string
  account_name: string
}

interface LedgerLine extends Movement {
  account_id: string
  line_id: string
  memo: string | null
  entry_id: string
  entry_number: string
  entry_date: string
  reference_type: string | null
  reference_id: string | null
  entry_desc: string | null
}

/** Movements and balances of the employees' ledger accounts. */
export function getEmployeeLedgerActivityReport(
  companyId: string,
  filters: ReportFilters = {},
  actor?: Actor,
) {
  return buildReport(companyId, 'getEmployeeLedgerActivityReport', actor, () => {
    const { date_from, date_to } = filters
    const staff = staffAccounts(companyId, filters.employee_id)
    const decimals = bookDecimals(companyId)
    const accountIds = staff.map(({ account_id }) => account_id)
    const repeated = repeatedOpenings(companyId)
    const entries = and(
      { sql: `je.company_id = ? AND ${AFFECTS_BALANCES('je')}`, params: [companyId] },
      inList('line.account_id', accountIds),
      repeated && not(repeated),
    )
    const before = { before: date_from, accountIds }
    const openings = date_from ? movementsIn(companyId, { repeated }, before) : undefined
    const lines = linesByAccount(and(entries, dateCondition('>=', date_from), dateCondition('<=', date_to)))
    const accounts = staff.map((account) =>
      activityOf(account, openings?.get(account.account_id), lines.get(account.account_id) ?? [], decimals),
    )
    return { accounts, rows: accounts, summary: summaryOf(accounts, decimals), filters }
  })
}

const staffAccounts = (companyId: string, employeeId: string | null | undefined): StaffAccount[] => {
  const { sql, params } = and(
    { sql: `employee.company_id = ? AND ${KNOWN_CODE('account')} LIKE '235%'`, params: [companyId] },
    equal('employee.id', employeeId),
  )
  return db.all<StaffAccount>(
    `SELECT employee.id AS employee_id, employee.code AS employee_code, employee.name AS employee_name,
       account.id AS account_id, account.code AS account_code, account.name_ar AS account_name
     FROM employees employee
     JOIN accounts account ON account.id = employee.account_id AND account.company_id = employee.company_id
     WHERE ${sql} ORDER BY account.code`,
    ...params,
  )
}

function linesByAccount({ sql, params }: SqlClause): Map<string, LedgerLine[]> {
  const lines = db.all<LedgerLine>(
    `SELECT line.account_id, line.id AS line_id, line.debit, line.credit, line.memo, je.id AS entry_id,
       je.entry_number, je.date AS entry_date, je.reference_type, je.reference_id, je.description AS entry_desc
     FROM journal_lines line JOIN journal_entries je ON je.id = line.entry_id
     WHERE ${sql} ORDER BY je.date, je.entry_number, line.id`,
    ...params,
  )
  return Map.groupBy(lines, ({ account_id }) => account_id)
}

function activityOf(
  account: StaffAccount,
  before: Movement | undefined,
  lines: readonly LedgerLine[],
  decimals: number,
) {
  const inDecimals = (amount: number) => round(amount, decimals)
  const opening_balance = before ? inDecimals(before.credit - before.debit) : 0
  let balance = opening_balance
  const transactions = lines.map(({ account_id, debit, credit, ...line }) => {
    balance = inDecimals(balance + credit - debit)
    return { ...line, debit: inDecimals(debit), credit: inDecimals(credit), running_balance: balance }
  })
  const debits = totalOf(lines, 'debit', decimals)
  const credits = totalOf(lines, 'credit', decimals)
  return {
    ...account,
    opening_balance,
    total_debits: debits,
    total_debit: debits,
    total_credits: credits,
    total_credit: credits,
    closing_balance: balance,
    transactions,
  }
}

function summaryOf(accounts: readonly ReturnType<typeof activityOf>[], decimals: number) {
  const total = (column: 'total_debit' | 'total_credit' | 'closing_balance') =>
    totalOf(accounts, column, decimals)
  const debits = total('total_debit')
  const credits = total('total_credit')
  const balance = total('closing_balance')
  return {
    total_accounts: accounts.length,
    total_debits: debits,
    total_debit: debits,
    total_credits: credits,
    total_credit: credits,
    net_liability_balance: balance,
    total_net_balance: balance,
  }
}
