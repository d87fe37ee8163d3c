import assert from 'node:assert/strict'
import { it } from 'node:test'
import { COMPANY } from '../../../tests/company.ts'
import { addYear } from '../../../tests/fiscal.ts'
import { db } from '../../db/connections.ts'
import { insertRow } from '../../db/rows.ts'
import type { Row } from '../../db/sql.ts'
import { recomputeStockDays } from '../../db/stockDays.ts'
import { computeWarehouseStatsMapForFy } from '../../stock/yearMaps.ts'
import { insertAccount } from '../chart/accounts.ts'
import { insertEntry, type JournalEntry, writeReversal } from '../journal/writer.ts'
import { requireFiscalYear } from './context.ts'
import { computeAccountMovementsMapForFy, computePartnerBalancesForFy } from './maps.ts'

for (const year of [2025, 2026]) addYear(year)
const [y2025, y2026] = ['fy_2025', 'fy_2026'].map((id) => requireFiscalYear(COMPANY, id))
assert.ok(y2025 && y2026)

const account = (code: string, type: 'ASSET' | 'LIABILITY') =>
  insertAccount(COMPANY, { code, name_ar: code, type, category: null }).id
const cash = account('901', 'ASSET')
const ofCustomer = account('902', 'ASSET')
const ofSupplier = account('903', 'LIABILITY')
insertRow('customers', { id: 'cust_1', company_id: COMPANY, name: 'عميل', account_id: ofCustomer })
insertRow('customers', { id: 'cust_2', company_id: COMPANY, name: 'بلا حساب' })
insertRow('suppliers', { id: 'sup_1', company_id: COMPANY, name: 'مورد', account_id: ofSupplier })

/** An entry that moves an amount from one account to another. */
const entry = (date: string, debit: string, credit: string, amount: number) =>
  insertEntry(
    {
      company_id: COMPANY,
      entry_number: date,
      date,
      description: '',
      reference_type: 'SALES',
      created_by: null,
    },
    [
      { account_id: debit, debit: amount },
      { account_id: credit, credit: amount },
    ],
  )

let vouchers = 0
const voucher = (type: string, amount: number, more: Row = {}) =>
  insertRow('erp_payments', {
    id: `pay_${++vouchers}`,
    company_id: COMPANY,
    voucher_number: String(vouchers),
    type,
    party_id: 'cust_1',
    party_name: 'عميل',
    account_id: cash,
    amount,
    date: '2026-05-01',
    ...more,
  })

/** The movement of an account in a year, or over all years, up to a day. */
const moved = (id: string, ...scope: [typeof y2025?, string?]) => {
  const { debit, credit } = computeAccountMovementsMapForFy(COMPANY, scope[0], scope[1]).get(id) ?? {}
  return [debit, credit]
}

it('balances contain the movements of the year', () => {
  entry('2025-06-01', ofCustomer, cash, 40)
  const sale = entry('2026-03-01', ofCustomer, ofSupplier, 100)
  voucher('CUSTOMER_RECEIPT', 30)
  voucher('SUPPLIER_PAYMENT', 5, { party_id: 'sup_1' })
  voucher('CUSTOMER_RECEIPT', 2, { party_id: 'sup_1', party_type: 'SUPPLIER' })
  voucher('SUPPLIER_PAYMENT', 1, { party_type: 'CUSTOMER' })
  for (const more of [
    { status: 'VOID' },
    { journal_entry_id: sale },
    { date: '2025-05-01' },
    { party_id: 'none' },
  ])
    voucher('CUSTOMER_RECEIPT', 0.5, more)

  assert.deepEqual(moved(ofCustomer, y2026), [101, 30])
  assert.deepEqual(moved(ofSupplier, y2026), [5, 102])
  assert.deepEqual(moved(cash, y2026), [32.5, 6])
  assert.deepEqual(moved(ofCustomer, y2026, '2026-04-30'), [100, 0])
  assert.deepEqual(moved(ofCustomer), [141, 30.5])
  const balances = computePartnerBalancesForFy(COMPANY, y2026)
  assert.deepEqual(Object.fromEntries(balances.customerBalanceMap), { cust_1: 71, cust_2: 0 })
  assert.deepEqual(Object.fromEntries(balances.supplierBalanceMap), { sup_1: 97 })

  // A reversed entry still counts in its year, and its reversal in the year of its own date.
  const written = db.get<JournalEntry>("SELECT * FROM journal_entries WHERE date = '2025-06-01'")
  assert.ok(written)
  writeReversal(written, { date: '2026-07-01', reason: 'خطأ', authorizedBy: 'سلمى' })
  assert.deepEqual(moved(ofCustomer, y2025), [40, 0.5])
  assert.deepEqual(moved(ofCustomer, y2026), [101, 70])
})

it('values warehouses by all moves of the year at current cost', () => {
  for (const id of ['wh_1', 'wh_2']) insertRow('warehouses', { id, company_id: COMPANY, name: id })
  insertRow('products', { id: 'prd_1', company_id: COMPANY, name: 'شاي', cost_price: 2.5 })
  insertRow('products', { id: 'prd_2', company_id: COMPANY, name: 'ملح' })
  const moves: Row[] = [
    { type: 'IN', quantity: 10 },
    { type: 'OUT', quantity: 4, reference_type: 'SALES_INVOICE', reference_id: 'voided' },
    { type: 'IN', quantity: 4, reference_type: 'SALES_INVOICE_CANCEL', reference_id: 'voided' },
    { type: 'TRANSFER', quantity: 3, destination_warehouse_id: 'wh_2' },
    { type: 'OUT', quantity: 1, product_id: 'prd_2' },
    { type: 'IN', quantity: 9, move_date: '2025-03-01' },
  ]
  moves.forEach((move, index) => {
    const usual = { product_id: 'prd_1', warehouse_id: 'wh_1', move_date: '2026-03-01' }
    insertRow('stock_moves', { id: `sm_${index}`, company_id: COMPANY, ...usual, ...move })
  })
  recomputeStockDays(db)
  assert.deepEqual(Object.fromEntries(computeWarehouseStatsMapForFy(COMPANY, y2026)), {
    wh_1: { products_count: 1, total_stock_quantity: 6, stock_valuation: 17.5 },
    wh_2: { products_count: 1, total_stock_quantity: 3, stock_valuation: 7.5 },
  })
})
