import { sum } from '../../core/aggregates.ts'
import { calculateAgingBuckets, calculateProjectProfitability } from '../../core/costing.ts'
import { parseToUtcDate } from '../../core/dates.ts'
import { POSTED_INVOICE } from '../../core/invoiceStates.ts'
import { round } from '../../core/numbers.ts'
import { bookDecimals } from '../company/localization.ts'
import { db } from '../db/connections.ts'
import { requireOwned } from '../db/owned.ts'
import { and, inList, not, type SqlClause } from '../db/sql.ts'
import { Refusal } from '../http/refusal.ts'
import { paymentAccounts } from '../ledger/chart/paymentAccounts.ts'
import {
  buildDateColumnFyClause,
  buildJournalFyClause,
  type FiscalYear,
  getEffectiveFiscalYear,
} from '../ledger/fiscal/context.ts'
import { accountMovements } from '../ledger/journal/days.ts'
import { dateCondition, type Movement, movementsByAccount } from '../ledger/journal/scope.ts'
import { AFFECTS_BALANCES } from '../ledger/journal/writer.ts'
import { notCancelled } from '../trading/expenses.ts'
import { SIDES, type TradeSide } from '../trading/sides.ts'
import { netDebit } from './amounts.ts'
import { withReversals } from './movements.ts'
import { openInvoices } from './openInvoices.ts'
import type { Project } from './projects.ts'
import { assertInOrder, dayOf } from './window.ts'

const ofCompany = (companyId: string): SqlClause => ({ sql: 'company_id = ?', params: [companyId] })

export const getAccountsReceivableAging = (companyId: string, asOfDate?: string) =>
  agingOf(companyId, SIDES.sales, asOfDate)

export const getAccountsPayableAging = (companyId: string, asOfDate?: string) =>
  agingOf(companyId, SIDES.purchases, asOfDate)

function agingOf(companyId: string, side: TradeSide, asOfDate?: string) {
  const moment = asOfDate ? parseToUtcDate(asOfDate) : undefined
  if (moment === null) throw new Refusal('تاريخ أعمار الديون غير صحيح.')
  const open = openInvoices(companyId, side, moment?.toISOString().slice(0, 10))
  return calculateAgingBuckets(open, asOfDate, bookDecimals(companyId))
}

interface Flow {
  /** The voucher type, or EXPENSE. */
  kind: string
  total: number
  count: number
}

/**
 * Receipts and payments within a range of dates, with the opening and closing balance of cash and bank
 * accounts.
 */
export function getCashFlowStatement(companyId: string, startDate?: string, endDate?: string) {
  const year = getEffectiveFiscalYear(companyId)
  const from = dayOf(startDate) || year?.start_date
  const to = dayOf(endDate) || year?.end_date
  assertInOrder(from, to)
  const within = (date: string) =>
    and(
      buildDateColumnFyClause(year, date),
      from ? { sql: `${date} >= ?`, params: [from] } : undefined,
      to ? { sql: `${date} <= ?`, params: [to] } : undefined,
    )
  const flows = (kind: string, table: string, active: SqlClause) => {
    const { sql, params } = and(ofCompany(companyId), within('date'), active)
    return [
      ...db.all<Flow>(
        `SELECT ${kind} AS kind, TOTAL(amount) AS total, COUNT(*) AS count FROM ${table} WHERE ${sql} GROUP BY kind`,
        ...params,
      ),
      ...cancelledFlows(companyId, { kind, table, active, within }),
    ]
  }
  const found = [
    ...flows('type', 'erp_payments', { sql: "erp_payments.status = 'POSTED'", params: [] }),
    ...flows("'EXPENSE'", 'expenses', notCancelled(companyId)),
  ]
  const flowOf = (kind: string) => {
    const ofKind = found.filter((flow) => flow.kind === kind)
    return { total: sum(ofKind, 'total', 4), count: sum(ofKind, 'count', 0) }
  }
  const receipts = flowOf('CUSTOMER_RECEIPT')
  const payments = flowOf('SUPPLIER_PAYMENT')
  const expenses = flowOf('EXPENSE')

  const decimals = bookDecimals(companyId)
  const inDecimals = (amount: number) => round(amount, decimals)
  const openingBalance = inDecimals(openingCash(companyId, year, from))
  const customerReceipts = inDecimals(receipts.total)
  const supplierPayments = inDecimals(payments.total)
  const operatingExpenses = inDecimals(expenses.total)
  const totalDisbursements = inDecimals(supplierPayments + operatingExpenses)
  const netCashFlow = inDecimals(customerReceipts - totalDisbursements)
  return {
    openingBalance,
    operatingReceipts: customerReceipts,
    customerReceipts,
    supplierPayments,
    operatingExpenses,
    totalDisbursements,
    netCashFlow,
    closingBalance: inDecimals(openingBalance + netCashFlow),
    receiptsCount: receipts.count,
    paymentsCount: payments.count + expenses.count,
  }
}

interface CancelledDocuments {
  kind: string
  table: string
  /** Condition for documents that have not been cancelled. */
  active: SqlClause
  /** Condition for a date column within the report's range. */
  within(date: string): SqlClause
}

/**
 * Vouchers and expenses that were cancelled. Their money moved on the original date, and back on the date of
 * the cancellation.
 */
function cancelledFlows(companyId: string, { kind, table, active, within }: CancelledDocuments): Flow[] {
  const moved = within(`${table}.date`)
  const movedBack = within('undoing.date')
  const undone = not(active)
  return db.all<Flow>(
    `WITH undone AS (
       SELECT ${kind} AS kind, amount, ${moved.sql} AS moved, ${movedBack.sql} AS moved_back
       FROM journal_entries je JOIN journal_entries undoing ON undoing.id = je.reversal_entry_id
         JOIN ${table} ON ${table}.id = je.reference_id
       WHERE je.reversal_entry_id > '' AND +je.company_id = ? AND ${undone.sql})
     SELECT kind, TOTAL(amount * (moved - moved_back)) AS total, TOTAL(moved > moved_back) AS count
     FROM undone GROUP BY kind`,
    ...moved.params,
    ...movedBack.params,
    companyId,
    ...undone.params,
  )
}

/** Cash before the first day. Within a fiscal year, opening entries count whatever their date. */
function openingCash(companyId: string, year: FiscalYear | undefined, from: string | undefined): number {
  if (!from) return 0
  const accountIds = moneyAccounts(companyId)
  const moved = [accountMovements(companyId, { year, before: from, accountIds })]
  if (year) {
    const types = { only: ['OPENING'] }
    moved.push(accountMovements(companyId, { year, from, types, accountIds }))
    moved.push(openedByNumber(companyId, year, from, accountIds))
  }
  const movements = moved.flatMap((byAccount) => [...byAccount.values()])
  return movements.reduce((total, movement) => total + netDebit(movement), 0)
}

function moneyAccounts(companyId: string): string[] {
  const { sql, params } = inList(
    'id',
    paymentAccounts(companyId).map(({ id }) => id),
  )
  const accounts = db.all<{ id: string }>(
    `SELECT id FROM accounts
     WHERE company_id = ? AND is_posting = 1 AND is_active = 1 AND (category IN ('CASH', 'BANK') OR ${sql})`,
    companyId,
    ...params,
  )
  return accounts.map(({ id }) => id)
}

/** Opening entries of old files that are recognisable only by their number. */
function openedByNumber(companyId: string, year: FiscalYear, from: string, accountIds: readonly string[]) {
  const numbered = and(buildJournalFyClause(year, 'journal_entries'), {
    sql: "reference_type IS NOT 'OPENING' AND entry_number >= 'OP-' AND entry_number < 'OP.'",
    params: [],
  })
  const { sql, params } = and(ofCompany(companyId), numbered)
  // Searching for their reversals means reading the whole year, so this is skipped if there are none.
  if (!db.get(`SELECT 1 FROM journal_entries WHERE ${sql}`, ...params)) return new Map<string, Movement>()
  return movementsByAccount(
    { sql: `je.company_id = ? AND ${AFFECTS_BALANCES('je')}`, params: [companyId] },
    withReversals(companyId, numbered),
    dateCondition('>=', from),
    inList('line.account_id', accountIds),
  )
}

export function getProjectProfitability(companyId: string, projectId: string) {
  const project = requireOwned<Project>('projects', companyId, projectId, 'كود المشروع غير مسجل')
  const year = getEffectiveFiscalYear(companyId)
  const sold = and(
    ofCompany(companyId),
    { sql: 'customer_id = ?', params: [project.customer_id] },
    inList('status', POSTED_INVOICE),
    buildDateColumnFyClause(year, 'invoice_date'),
  )
  // Without tax, which is also deducted from payments.
  const invoices = db.all<{ earned: number; collected: number }>(
    `SELECT total_amount - tax_amount AS earned,
       paid_amount * COALESCE((total_amount - tax_amount) / NULLIF(total_amount, 0), 1) AS collected
     FROM sales_invoices WHERE ${sold.sql}`,
    ...sold.params,
  )
  const spent = and(
    ofCompany(companyId),
    { sql: 'project_id = ?', params: [project.id] },
    notCancelled(companyId),
    buildDateColumnFyClause(year, 'date'),
  )
  const expenses = db.all<{ amount: number }>(
    `SELECT amount FROM expenses WHERE ${spent.sql}`,
    ...spent.params,
  )
  const decimals = bookDecimals(companyId)
  return {
    project,
    ...calculateProjectProfitability(
      {
        contractBudget: project.budget,
        invoicedRevenue: sum(invoices, 'earned', decimals),
        actualExpenses: sum(expenses, 'amount', decimals) || project.spent,
        collectedRevenue: sum(invoices, 'collected', decimals),
      },
      decimals,
    ),
  }
}
