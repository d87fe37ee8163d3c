import assert from 'node:assert/strict'
import { it } from 'node:test'
import { assertBooksAgree } from '../../tests/books.ts'
import { COMPANY, ctxOf } from '../../tests/harness.ts'
import { db } from '../db/connections.ts'
import { insertRow } from '../db/rows.ts'
import { fiscalYears, makeActive } from '../ledger/fiscal/context.ts'
import { createFiscalYear } from '../ledger/fiscal/years.ts'
import { CUSTOMERS, SUPPLIERS } from '../parties/kinds.ts'
import { getParties } from '../parties/parties.ts'
import { createStockMove } from '../stock/moves/recording.ts'
import { getProduct } from '../stock/products/products.ts'
import { getProductWarehouseStock } from '../stock/warehouses/stock.ts'
import { createInvoice } from './invoices/creation.ts'
import { updateInvoice } from './invoices/editing.ts'
import { voidInvoice } from './invoices/voiding.ts'
import { cancelReturn } from './returns/cancelling.ts'
import { createReturn } from './returns/creation.ts'
import { SIDES } from './sides.ts'
import { createPayment, voidPayment } from './vouchers/vouchers.ts'

const { sales, purchases } = SIDES

it('a company that still works on its old year undoes the documents of that year in it', () => {
  const ctx = ctxOf()
  // The first one is worked in.
  for (const year of ['2025', '2026'])
    createFiscalYear(ctx, { name: year, start_date: `${year}-01-01`, end_date: `${year}-12-31` })
  insertRow('warehouses', { id: 'wh', company_id: COMPANY, code: 'W1', name: 'المخزن', is_default: 1 })
  insertRow('products', { id: 'prd', company_id: COMPANY, sku: 'P1', name: 'دفتر', unit: 'piece' })
  insertRow('customers', { id: 'cust', company_id: COMPANY, code: 'C1', name: 'مكتبة الأمل' })
  insertRow('suppliers', { id: 'sup', company_id: COMPANY, code: 'S1', name: 'مطابع الشروق' })
  const terms = { auto_post: true, invoice_date: '2025-12-20' }
  const items = (quantity: number) => [{ product_id: 'prd', quantity, unit_price: 10 }]

  const bought = createInvoice(ctx, purchases, { ...terms, supplier_id: 'sup', items: items(10) })
  const { id } = createInvoice(ctx, sales, { ...terms, customer_id: 'cust', items: items(5) })
  const { lines } = updateInvoice(ctx, sales, id, { items: items(8) })
  const returned = createReturn(ctx, sales, {
    ...{ original_invoice_id: id, return_date: '2025-12-21', post_now: true, refund_method: 'CASH' },
    lines: [{ original_line_id: lines[0]?.id, quantity: 1 }],
  })
  const receipt = createPayment(ctx, {
    ...{ type: 'CUSTOMER_RECEIPT', party_id: 'cust', amount: 5, date: '2025-12-22' },
  })
  createStockMove(ctx, { type: 'ADJUSTMENT', productId: 'prd', quantity: 5, date: '2025-12-31' })

  voidPayment(ctx, receipt.id, '')
  cancelReturn(ctx, sales, returned.id, '')
  voidInvoice(ctx, sales, id, '')
  voidInvoice(ctx, purchases, bought.id, '')
  assertBooksAgree()
  // Two more than the books had were counted.
  assert.equal(getProductWarehouseStock(COMPANY, 'wh', 'prd'), 2)
  assert.equal(getProduct(COMPANY, 'prd')?.stock_quantity, 2)
  for (const kind of [CUSTOMERS, SUPPLIERS])
    assert.deepEqual(
      getParties(COMPANY, kind).map(({ balance }) => balance),
      [0],
    )
  for (const [table, date] of [
    ['journal_entries', 'date'],
    ['stock_moves', 'move_date'],
  ])
    assert.equal(db.get(`SELECT 1 FROM ${table} WHERE ${date} > '2025-12-31'`), undefined)
})

it('while the new year is missing, documents of every year are undone in the last one that there is', () => {
  const ctx = ctxOf()
  const [year] = fiscalYears(COMPANY)
  makeActive(COMPANY, year?.id as string)
  ctx.clientLocalDate = '2027-01-05'
  const receive = (date: string) =>
    createPayment(ctx, { type: 'CUSTOMER_RECEIPT', party_id: 'cust', amount: 5, date })
  assert.throws(() => receive('2027-01-05'), { code: 'NO_FISCAL_YEAR' })
  for (const date of ['2025-12-22', '2026-12-30']) voidPayment(ctx, receive(date).id, '')
  assert.deepEqual(
    db.all("SELECT date FROM journal_entries WHERE reference_type = 'REVERSAL' AND date > '2026-01-01'"),
    [{ date: '2026-12-31' }, { date: '2026-12-31' }],
  )
  assertBooksAgree()
})
