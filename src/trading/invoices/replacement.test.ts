/** Corrects posted purchases and returns whose goods were counted since, and checks that the counted quantity stays. */
import assert from 'node:assert/strict'
import { it } from 'node:test'
import { assertBooksAgree, assertStockAgrees } from '../../../tests/books.ts'
import { addYear } from '../../../tests/fiscal.ts'
import { COMPANY, ctxOf } from '../../../tests/harness.ts'
import { db } from '../../db/connections.ts'
import { insertRow } from '../../db/rows.ts'
import { seedDefaultAccounts } from '../../ledger/chart/template.ts'
import { generateFiscalYearPeriods } from '../../ledger/fiscal/generation.ts'
import { createDocument } from '../../stock/documents/drafts.ts'
import { postDocument } from '../../stock/documents/posting.ts'
import { createManualMove } from '../../stock/moves/recording.ts'
import { getProduct } from '../../stock/products/products.ts'
import { createWarehouse } from '../../stock/warehouses/maintenance.ts'
import { createReturn } from '../returns/creation.ts'
import { replaceReturn } from '../returns/replacing.ts'
import { SIDES } from '../sides.ts'
import { createInvoice } from './creation.ts'
import { updateInvoice } from './editing.ts'

const ctx = ctxOf()
const { purchases } = SIDES
generateFiscalYearPeriods(ctx, addYear(2026, { is_active: 1 }))
seedDefaultAccounts(COMPANY)
const store = createWarehouse(ctx, { name: 'المخزن' }).id

let products = 0
function newProduct(): string {
  const id = `prd_${++products}`
  insertRow('products', { id, company_id: COMPANY, name: id, cost_price: 0 })
  return id
}

const purchase = (product_id: string, [day, quantity, unit_cost]: readonly [string, number, number]) => ({
  warehouse_id: store,
  invoice_date: `2026-03-${day}`,
  auto_post: true,
  items: [{ product_id, quantity, unit_cost, tax_rate: 0 }],
})

const COUNTS = {
  document(productId: string, date: string, quantity: number) {
    const items = [{ productId, quantity }]
    const document = { docType: 'COUNT', documentDate: date, sourceWarehouseId: store, items }
    postDocument(ctx, createDocument(ctx, document).id)
  },
  'by hand'(productId: string, date: string, quantity: number) {
    createManualMove(ctx, { type: 'ADJUSTMENT', productId, warehouseId: store, quantity, date })
  },
}

const profit = () =>
  db.get<{ profit: number }>(
    "SELECT TOTAL(CASE type WHEN 'REVENUE' THEN balance WHEN 'EXPENSE' THEN -balance END) AS profit FROM accounts",
  )?.profit ?? 0

for (const [how, count] of Object.entries(COUNTS))
  it(`a purchase corrected after a count (${how})`, () => {
    for (const day of ['05', '09', '15'])
      for (const right of [
        ['05', 20, 100],
        ['05', 10, 100],
        ['02', 20, 100],
        ['15', 20, 100],
      ] as const) {
        const before = profit()
        const id = newProduct()
        const wrong = createInvoice(ctx, purchases, purchase(id, ['05', 20, 1000]))
        count(id, `2026-03-${day}`, 18)
        const better = updateInvoice(ctx, purchases, wrong.id, purchase(id, [right[0], right[1], 300]))
        updateInvoice(ctx, purchases, better.id, purchase(id, right))
        const { stock_quantity, cost_price } = getProduct(COMPANY, id) ?? {}
        assert.deepEqual([stock_quantity, cost_price], [18, 100], `${day} ${right}`)
        // The count found 18 pieces, so the difference to the purchased quantity is the loss.
        if (how === 'document') assert.equal(profit() - before, (18 - right[1]) * 100, `${day} ${right}`)
        assertBooksAgree()
        assertStockAgrees()
      }
  })

it('a return corrected after a count', () => {
  const id = newProduct()
  const { id: original_invoice_id, lines } = createInvoice(ctx, purchases, purchase(id, ['01', 20, 100]))
  const returned = (loose_quantity: number) => ({
    original_invoice_id,
    return_date: '2026-03-05',
    post_now: true,
    lines: [{ original_line_id: lines[0]?.id, loose_quantity }],
  })
  const wrong = createReturn(ctx, purchases, returned(4))
  COUNTS.document(id, '2026-03-09', 16)
  replaceReturn(ctx, purchases, wrong.id, returned(5))
  assert.equal(getProduct(COMPANY, id)?.stock_quantity, 16)
})
