/**
 * Every route refuses a date whose fiscal year has not been set up yet. All routes are tried, so new ones are
 * covered too.
 */
import assert from 'node:assert/strict'
import { it } from 'node:test'
import { api } from '../src/api.ts'
import { settings } from '../src/company/settings.ts'
import { db } from '../src/db/connections.ts'
import { insertRow } from '../src/db/rows.ts'
import { Refusal } from '../src/http/refusal.ts'
import type { Handler } from '../src/http/routes.ts'
import { getAccountByCode } from '../src/ledger/chart/accounts.ts'
import { generateFiscalYearPeriods } from '../src/ledger/fiscal/generation.ts'
import { createJournalEntry } from '../src/ledger/journal/entries.ts'
import { issueMaterialsToProduction } from '../src/manufacturing/orders/issue.ts'
import { releaseProductionOrder } from '../src/manufacturing/orders/lifecycle.ts'
import { receiveFinishedGoods } from '../src/manufacturing/orders/receipt.ts'
import { createEmployeeAdvance } from '../src/payroll/advances/requests.ts'
import { ensureDefaultSalaryComponents } from '../src/payroll/components/components.ts'
import { createPayrollRun } from '../src/payroll/runs/creation.ts'
import { approvePayrollRun } from '../src/payroll/runs/posting.ts'
import { createPayrollRecord } from '../src/payroll/runs/single.ts'
import { createInvoice } from '../src/trading/invoices/creation.ts'
import { SIDES } from '../src/trading/sides.ts'
import { COMPANY, ctxOf } from './harness.ts'
import { addBill, addOrder, FLOUR, SHOP, STORE, stockUp } from './workshop.ts'

const ctx = ctxOf()
generateFiscalYearPeriods(ctx, 'fy_2026')
settings.write(COMPANY, 'allow_negative_stock', 'true', 'inventory')
const [cash, capital] = ['121000', '211000'].map((code) => getAccountByCode(COMPANY, code)?.id)
const entry = [
  { account_id: cash, debit: 5 },
  { account_id: capital, credit: 5 },
]
insertRow('employees', {
  id: 'mona',
  company_id: COMPANY,
  code: 'E1',
  name: 'منى',
  basic_salary: 6000,
  is_active: 1,
})
ensureDefaultSalaryComponents(COMPANY)

/** Valid values for all fields except dates. Each service reads those that it knows. */
const goods = { product_id: FLOUR, productId: FLOUR, quantity: 1, unit_price: 5, unitCost: 5 }
const body = {
  ...goods,
  name: 'جديد',
  description: 'قيد',
  reason: 'خطأ',
  status: 'POSTED',
  auto_post: true,
  post_now: true,
  warehouse_id: STORE,
  warehouseId: STORE,
  sourceWarehouseId: STORE,
  fromWarehouseId: STORE,
  destinationWarehouseId: SHOP,
  toWarehouseId: SHOP,
  customer_id: 'customers',
  supplier_id: 'suppliers',
  amount: 5,
  account_id: cash,
  party_id: 'customers',
  employee_id: 'mona',
  basic_salary: 5,
  treasury_account_id: cash,
  payment_account_id: cash,
  principal_amount: 5,
  stock_quantity: 5,
  cost_price: 5,
  type: 'IN',
  laborHours: 1,
  hourlyRate: 5,
  costType: 'LABOR',
  docType: 'RECEIPT',
  recoverableValue: 1,
}

const invoices = Object.values(SIDES).map((side) => {
  insertRow(side.parties, { id: side.parties, company_id: COMPANY, code: side.parties, name: side.parties })
  const invoice = { ...body, invoice_date: '2026-03-01', items: [{ ...goods, quantity: 9 }] }
  createInvoice(ctx, side, { ...invoice, auto_post: false, post_now: false, status: 'DRAFT' })
  return createInvoice(ctx, side, invoice)
})
stockUp(FLOUR, 1000)
createJournalEntry(ctx, { date: '2026-03-01', lines: entry as never })
createJournalEntry(ctx, { date: '2026-03-01', lines: entry as never, status: 'POSTED' })
const productionOrder = releaseProductionOrder(ctx, addOrder(addBill(), 20).id)
issueMaterialsToProduction(ctx, productionOrder.id, {})
receiveFinishedGoods(ctx, productionOrder.id, { quantity: 10 })
createEmployeeAdvance(ctx, body)
createPayrollRecord(ctx, { ...body, status: 'DRAFT', auto_post: false })
approvePayrollRun(ctx, createPayrollRun(ctx, { month: 3, year: 2026 }).id, {})

/** The fields in which requests of different kinds contradict each other. */
const LINES = [
  { items: [goods] },
  { type: 'CUSTOMER_RECEIPT' },
  { lines: entry },
  ...invoices.map(({ id, lines }) => ({
    original_invoice_id: id,
    party_id: undefined,
    items: [{ original_line_id: lines[0]?.id, quantity: 1 }],
  })),
]

/** A request body in which every date field has the value `day`. */
const withDate = (lines: object, day: string): Record<string, unknown> =>
  new Proxy({ ...body, ...lines, date: day } as Record<string, unknown>, {
    get: (record, field: string) => (/(^|_)date$|Date$/.test(field) ? day : record[field]),
  })

/** The ids of one record for each kind and status. */
const records = db
  .all<{ name: string }>(
    `SELECT name FROM sqlite_schema WHERE name IN ('sales_invoices', 'purchase_invoices', 'journal_entries',
       'production_orders', 'employee_advances', 'payroll_records', 'payroll_runs')`,
  )
  .flatMap(({ name }) => db.all<{ id: string }>(`SELECT id FROM ${name} GROUP BY status`))
  .map(({ id }) => id)

/** The columns in which a stored document has its date. */
const DATE_COLUMNS = {
  journal_entries: 'date',
  stock_moves: 'move_date',
  warehouse_documents: 'document_date',
  sales_returns: 'return_date',
  purchase_invoices: 'invoice_date',
}

const isStored = (day: string): boolean =>
  Object.entries(DATE_COLUMNS).some(([table, column]) =>
    db.get(`SELECT 1 FROM ${table} WHERE ${column} = ?`, day),
  )

const ROLLBACK = new Error('Only tried.')

/**
 * Runs a service with a date and rolls its changes back. Returns "KEPT" if it stored a record with that date,
 * or the code of its refusal.
 */
function tryDate(read: Handler['read'], id: string, lines: object, day: string): string | undefined {
  let outcome: string | undefined
  try {
    db.transaction(() => {
      const answer = read?.(Object.assign(ctxOf(undefined, {}, { id }), { body: withDate(lines, day) }))
      if (answer instanceof Promise) answer.catch(() => {})
      if (isStored(day)) outcome = 'KEPT'
      throw ROLLBACK
    })
  } catch (error) {
    if (error instanceof Refusal) return error.code
    if (error !== ROLLBACK) throw error
  }
  return outcome
}

/** Routes that must accept a date. Others that turn out to accept one are tested as well. */
const DATED_ROUTES = `
  POST products
  POST stock-moves
  POST stock-transfers
  POST warehouse-documents
  POST sales-invoices/?
  PUT sales-invoices/:id/?
  POST sales-returns/?
  POST purchase-invoices/?
  PUT purchase-invoices/:id/?
  POST purchase-returns/?
  POST payments
  POST expenses
  POST payroll/advances/:id/disburse
  POST payroll/runs/:id/post
  POST payroll/runs/:id/settle
  POST payroll/single
  POST payroll/single/:id/post
  POST opening-entries
  POST adjustment-entries
  POST journal-entries
  PUT journal-entries/:id
  POST production-orders/:id/issue-materials
  POST production-orders/:id/return-materials
  POST production-orders/:id/reverse-issue
  POST production-orders/:id/conversion-cost
  POST production-orders/:id/scrap
  POST production-orders/:id/receive-fg
  POST production-orders/:id/close
  POST production-orders/:id/cost-allocation
`

it('every route refuses a document whose date is in no fiscal year', () => {
  const found = new Set<string>()
  for (const { prefix, routes } of api)
    for (const { methods, paths, run } of prefix === '/api/tenant/' ? routes : []) {
      const name = `${methods[0]} ${paths[0]}`
      // A reset works on the whole database file, and `eta` routes call the tax authority.
      if (methods.includes('GET') || /^\w+ (reset|eta)/.test(name)) continue
      for (const id of paths[0]?.includes(':id') ? records : [''])
        for (const lines of LINES) {
          if (tryDate(run.read, id, lines, '2026-06-17') !== 'KEPT') continue
          found.add(name)
          assert.equal(tryDate(run.read, id, lines, '2027-01-05'), 'NO_FISCAL_YEAR', name)
        }
    }
  const missing = DATED_ROUTES.trim()
    .split(/\s*\n\s*/)
    .filter((name) => !found.has(name))
  assert.deepEqual(missing, [], 'These routes have stored no document with a date.')
})
