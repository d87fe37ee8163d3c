import assert from 'node:assert/strict'
import { beforeEach, describe, it } from 'node:test'
import { addYear } from '../../tests/fiscal.ts'
import { COMPANY } from '../../tests/harness.ts'
import { settings } from '../company/settings.ts'
import { recomputeAccountDays } from '../db/accountDays.ts'
import { db } from '../db/connections.ts'
import { insertRow } from '../db/rows.ts'
import type { Row } from '../db/sql.ts'
import { recomputeStockDays } from '../db/stockDays.ts'
import { VIEWED_YEAR } from '../ledger/fiscal/context.ts'
import { type FiscalFigures, fiscalFigures } from './figures.ts'

/** In an order that foreign keys allow for deleting. */
const TABLES = `journal_lines journal_entries stock_moves warehouse_documents production_orders sales_invoices
  expenses erp_payments customers suppliers products company_settings fiscal_years accounts`

beforeEach(() => {
  for (const table of TABLES.split(/\s+/)) db.run(`DELETE FROM ${table}`)
  addYear(2026, { is_active: 1 })
})

const add = (table: string, id: string, row: Row) => insertRow(table, { id, company_id: COMPANY, ...row })

type Figure = Exclude<keyof FiscalFigures, 'companyId' | 'books' | 'count'>

/** Compares figures within the fiscal year, and again without any year, when they cover all dates. */
function assertFigures(expected: Partial<Record<Figure, [ofYear: number, ofAll: number]>>): void {
  const names = Object.keys(expected) as Figure[]
  const read = () => {
    const figures = fiscalFigures(COMPANY)
    return names.map((name) => [name, figures[name]()])
  }
  const ofYear = read()
  db.run('UPDATE journal_entries SET fiscal_year_id = NULL')
  db.run('DELETE FROM fiscal_years')
  assert.deepEqual(
    [ofYear, read()],
    [0, 1].map((which) => names.map((name) => [name, expected[name]?.[which]])),
  )
}

describe('figures of a fiscal year', () => {
  it('count documents from its first to its last day', () => {
    for (const [invoice_date, status, total_amount, remaining_amount] of [
      ['2026-01-01', 'POSTED', 100, 40],
      ['2026-12-31', 'PAID', 50, 5],
      ['2026-06-01', 'PARTIALLY_PAID', 30, 10],
      ['2026-06-01', 'DRAFT', 1000, 1000],
      ['2026-06-01', 'CANCELLED', 1000, 1000],
      ['2027-01-01', 'POSTED', 7, 7],
    ] as const)
      add('sales_invoices', `${invoice_date} ${status}`, {
        invoice_date,
        status,
        total_amount,
        remaining_amount,
      })
    add('expenses', 'rent', { date: '2026-03-01', amount: 12.5 })
    add('expenses', 'older', { date: '2025-12-31', amount: 4 })
    for (const [document_date, status] of [
      ['2026-01-01', 'DRAFT'],
      ['2026-01-01', 'APPROVED'],
      ['2026-01-01', 'POSTED'],
      ['2025-12-31', 'DRAFT'],
    ] as const)
      add('warehouse_documents', `${document_date} ${status}`, {
        document_number: `${document_date} ${status}`,
        doc_type: 'RECEIPT',
        document_date,
        status,
      })
    for (const status of [
      'DRAFT',
      'RELEASED',
      'IN_PROGRESS',
      'PARTIALLY_COMPLETED',
      'COMPLETED',
      'CANCELLED',
    ])
      add('production_orders', status, { status, start_date: '2026-02-01' })
    // Both are counted in both years, like in the list of orders.
    add('production_orders', 'unplanned', {
      status: 'DRAFT',
      start_date: '',
      created_at: '2025-11-01 08:00:00',
    })
    add('production_orders', 'begun before', { status: 'IN_PROGRESS', start_date: '2025-12-20' })

    assertFigures({
      revenue: [180, 187],
      unpaidInvoices: [2, 3],
      salesInvoices: [5, 6],
      expenses: [12.5, 16.5],
      pendingDocuments: [2, 3],
      activeOrders: [6, 6],
      runningOrders: [3, 3],
    })
  })

  it('value the stock of the year, and find products that run low', () => {
    for (const [id, cost_price, stock_quantity, min_quantity, more] of [
      ['rice', 2.0009, 500, 5, {}],
      ['oil', 3.0009, 500, 10, {}],
      ['unmoved', 9, 500, 0, {}],
      ['idle', 1, 0, 0, { is_active: 0 }],
      ['without minimum', 0, 500, null, { reorder_point: 600 }],
    ] as const)
      add('products', id, { name: id, cost_price, stock_quantity, min_quantity, ...more })
    for (const [product_id, quantity, move_date] of [
      ['rice', 6, '2026-02-01'],
      ['rice', 100, '2025-02-01'],
      ['oil', 10, '2026-02-01'],
      ['without minimum', 700, '2026-02-01'],
    ] as const)
      add('stock_moves', `${product_id} ${move_date}`, { product_id, type: 'IN', quantity, move_date })
    const fiscal_year_id = addYear(2025)
    recomputeStockDays(db)
    const own = { company_id: COMPANY, fiscal_year_id, product_id: 'rice', cost_price: 4 }
    insertRow('product_costs', own)
    settings.write(COMPANY, VIEWED_YEAR, fiscal_year_id, 'general')
    assert.equal(fiscalFigures(COMPANY).stockValue(), 100 * 4, 'uses the costs of a viewed year')
    settings.remove(COMPANY, VIEWED_YEAR)
    // Rounded per product: 12.01 and 30.01.
    assertFigures({ stockValue: [42.02, 7000.9], lowProducts: [2, 1] })
  })
})

const account = (code: string, more: Row = {}) =>
  add('accounts', `acc_${code}`, { code, name_ar: code, type: 'ASSET', balance: 1000, ...more })

/** Posts an entry with debit lines only, because the figures do not check its balance. */
function move(date: string, amounts: Record<string, number>): void {
  add('journal_entries', date, { entry_number: date, date, status: 'POSTED', reference_type: 'MANUAL' })
  for (const [code, debit] of Object.entries(amounts))
    insertRow('journal_lines', { id: date + code, entry_id: date, account_id: `acc_${code}`, debit })
  recomputeAccountDays(db)
}

describe('balances', () => {
  it('count each money account as either cash or bank', () => {
    account('121', { is_parent: 1, is_posting: 0 })
    const below = { parent_id: 'acc_121' }
    account('121000', { ...below, category: 'CASH' })
    account('121004', { ...below, category: 'BANK' })
    // Its kind was not stated.
    account('121009', { ...below, name_ar: 'بنك مصر' })
    account('121010', { ...below, is_active: 0 })
    account('121011', { ...below, is_parent: 1 })
    account('1211', { parent_id: 'acc_121011' })
    account('1010')
    move('2026-05-01', { 121000: 0.1, 121004: 2, 121009: 3, 121010: 90, 1211: 0.2, 1010: 90 })
    move('2025-05-01', { 121000: 5000 })
    assertFigures({ cash: [0.3, 2000], bank: [5, 2000] })
  })

  it('recognise money accounts by category if the chart has no group for them', () => {
    account('1015', { category: 'BANK' })
    account('900', { category: 'CASH' })
    account('121400', { name_ar: 'بنك مصر' })
    move('2026-05-01', { 1015: 10, 900: 8, 121400: 500 })
    assertFigures({ cash: [8, 1000], bank: [10, 1000] })
  })

  it('sum what customers owe and what suppliers are owed, without netting advances', () => {
    for (const [table, id, balance] of [
      ['customers', 'nour', 70],
      ['customers', 'amal', -20],
      ['suppliers', 'delta', 80],
    ] as const) {
      account(id, { type: table === 'customers' ? 'ASSET' : 'LIABILITY' })
      add(table, id, { name: id, balance, account_id: `acc_${id}` })
    }
    account('1250')
    move('2026-05-01', { nour: 30.5, amal: -10, delta: -8, 1250: 6 })
    assertFigures({ receivables: [30.5, 70], payables: [8, 80], workInProgress: [6, 1000] })
  })
})

describe('entries of users', () => {
  it('are manual entries and vouchers', () => {
    const entry = (entry_number: string, reference_type: string | null, more: Row = {}) =>
      add('journal_entries', entry_number, {
        entry_number,
        reference_type,
        date: '2026-02-01',
        status: 'POSTED',
        ...more,
      })
    add('sales_invoices', 'inv', { invoice_date: '2026-02-01' })
    add('products', 'rice', { name: 'أرز' })
    entry('JE-1', 'MANUAL', { status: 'DRAFT' })
    entry('JE-2', null)
    entry('OP-1', 'OPENING')
    entry('ADJ-1', 'OTHER')
    // The program describes its own entries for products like this.
    entry('JE-8', 'OPENING', { description: 'رصيد مخزني افتتاحي - صنف: أرز (RICE)' })
    const written = 5

    entry('JE-3', 'SALES_INVOICE')
    entry('JE-4', 'REVERSAL')
    entry('JE-5', 'PAYROLL_RUN')
    entry('JE-SALES-9', 'MANUAL')
    entry('JE-6', 'MANUAL', { reference_id: 'inv' })
    entry('JE-7', 'MANUAL', { notes: 'AUTOMATED_PRODUCT_OPENING' })
    entry('JE-9', 'MANUAL')
    add('stock_moves', 'sm', { product_id: 'rice', type: 'IN', reference_id: 'JE-9' })
    entry('JE-10', 'MANUAL', { date: '2025-02-01' })

    account('121000')
    const voucher = {
      voucher_number: 'V-1',
      type: 'CUSTOMER_RECEIPT',
      party_name: 'نور',
      account_id: 'acc_121000',
    }
    add('erp_payments', 'v', { ...voucher, amount: 5, date: '2026-02-01', status: 'VOID' })
    assertFigures({ enteredByUsers: [written + 1, written + 2], draftEntries: [1, 1], allEntries: [12, 13] })
  })
})
