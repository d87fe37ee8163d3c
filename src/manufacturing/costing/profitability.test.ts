import assert from 'node:assert/strict'
import { beforeEach, describe, it } from 'node:test'
import { addYear } from '../../../tests/fiscal.ts'
import { COMPANY, ctxOf } from '../../../tests/harness.ts'
import { settings } from '../../company/settings.ts'
import { db } from '../../db/connections.ts'
import { v181 } from '../../db/migrations/181_costs_of_sold_goods.ts'
import { insertRow } from '../../db/rows.ts'
import type { Row } from '../../db/sql.ts'
import { generateFiscalYearPeriods } from '../../ledger/fiscal/generation.ts'
import { createDocument } from '../../stock/documents/drafts.ts'
import { postDocument } from '../../stock/documents/posting.ts'
import { updateProduct } from '../../stock/products/maintenance.ts'
import { writeStockMove } from '../../stock/writer.ts'
import { createInvoice } from '../../trading/invoices/creation.ts'
import { updateInvoice } from '../../trading/invoices/editing.ts'
import { createReturn } from '../../trading/returns/creation.ts'
import { SIDES } from '../../trading/sides.ts'
import { calculateProductProfitability, resolveLineNormalizedQuantity } from './profitability.ts'

const company_id = COMPANY
addYear(2025)
generateFiscalYearPeriods(ctxOf(), addYear(2026, { is_active: 1 }))
for (const id of ['wh_1', 'wh_2']) insertRow('warehouses', { id, company_id, code: id, name: id })
for (const id of ['tea', 'salt', 'rice'])
  insertRow('products', { id, company_id, name: id, cost_price: 6, category: id === 'rice' ? 'حبوب' : null })

let written = 0
function sell(lines: Row[], more: Row = {}): string {
  const id = `doc_${++written}`
  insertRow('sales_invoices', {
    id,
    company_id,
    invoice_number: id,
    status: 'POSTED',
    invoice_date: '2026-03-01',
    warehouse_id: 'wh_1',
    ...more,
  })
  for (const [i, line] of lines.entries())
    insertRow('sales_invoice_lines', { id: `${id}_${i}`, invoice_id: id, unit_price: 10, ...line })
  return id
}

function returnGoods(lines: Row[], restocked: number, more: Row = {}): void {
  const id = `doc_${++written}`
  const invoice = sell([], { status: 'DRAFT' })
  const original = { original_invoice_id: invoice, original_invoice_number: invoice }
  insertRow('sales_returns', {
    id,
    company_id,
    return_number: id,
    status: 'POSTED',
    return_date: '2026-03-02',
    ...original,
    ...more,
  })
  for (const [i, line] of lines.entries())
    insertRow('sales_return_lines', { id: `${id}_${i}`, return_id: id, unit_price: 10, ...line })
  const move = { productId: 'tea', unitCost: 6, warehouseId: 'wh_1', date: '2026-03-02' }
  if (restocked)
    writeStockMove(ctxOf(), {
      ...move,
      type: 'IN',
      quantity: restocked,
      referenceType: 'SALES_RETURN',
      referenceId: id,
    })
}

const profitByProduct = async (filters?: Parameters<typeof calculateProductProfitability>[1]) =>
  new Map((await calculateProductProfitability(COMPANY, filters)).map((row) => [row.productId, row]))

describe('the profit of products', () => {
  beforeEach(() => {
    for (const table of ['sales_return_lines', 'sales_returns', 'sales_invoice_lines', 'sales_invoices'])
      db.run(`DELETE FROM ${table}`)
  })

  it('is net revenue minus cost', async () => {
    for (const status of ['POSTED', 'PAID', 'PARTIAL', 'PARTIALLY_PAID'])
      sell([{ product_id: 'tea', quantity: 25 }], { status })
    sell([{ product_id: 'salt', quantity: 9 }], { status: 'DRAFT' })
    const rows = await calculateProductProfitability(COMPANY)
    assert.deepEqual(
      rows.map(({ productId }) => productId),
      ['tea', 'rice', 'salt'],
    )
    const { netRevenue, costOfGoodsSold, grossProfit, grossMarginPercentage, markupPercentage } =
      rows[0] ?? {}
    assert.deepEqual(
      [netRevenue, costOfGoodsSold, grossProfit, grossMarginPercentage, markupPercentage],
      [1000, 600, 400, 40, 66.67],
    )
    assert.deepEqual([rows[2]?.netRevenue, rows[2]?.isProfitable], [0, true])
  })

  it('includes a share of the invoice discount, regardless of filters', async () => {
    const lines = ['tea', 'salt', 'rice'].map((product_id, i) => ({
      product_id,
      quantity: 10,
      warehouse_id: i === 0 ? 'wh_2' : null,
    }))
    sell(lines, { discount_amount: 10 })
    const discounts = [...(await profitByProduct()).values()]
      .map(({ productId, discounts }) => [productId, discounts])
      .sort()
    assert.deepEqual(discounts, [
      ['rice', 3.33],
      ['salt', 3.33],
      ['tea', 3.34],
    ])
    assert.deepEqual(
      [
        (await profitByProduct({ warehouseId: 'wh_2' })).get('tea')?.discounts,
        (await profitByProduct({ warehouseId: 'wh_2' })).get('salt')?.discounts,
      ],
      [3.34, 0],
    )
    assert.equal((await profitByProduct({ productId: 'salt' })).get('salt')?.discounts, 3.33)
  })

  it('includes an invoice discount only once if the lines already contain it', async () => {
    sell(
      [
        { product_id: 'tea', quantity: 10, discount_amount: 20 },
        { product_id: 'salt', quantity: 1 },
      ],
      { discount_amount: 20 },
    )
    assert.deepEqual(
      [(await profitByProduct()).get('tea')?.discounts, (await profitByProduct()).get('salt')?.discounts],
      [20, 0],
    )
  })

  it('keeps the cost of returned goods that were not restocked', async () => {
    sell([{ product_id: 'tea', quantity: 10 }])
    returnGoods(
      [
        { product_id: 'tea', quantity: 3 },
        { product_id: 'tea', quantity: 3 },
      ],
      3,
    )
    returnGoods([{ product_id: 'tea', quantity: 1 }], 1, { status: 'CANCELLED' })
    const { unitsSold, costOfGoodsSold, netRevenue } = (await profitByProduct()).get('tea') ?? {}
    assert.deepEqual([unitsSold, costOfGoodsSold, netRevenue], [4, 42, 40])
  })

  it('excludes tax, and is zero after a full return', async () => {
    writeStockMove(ctxOf(), {
      productId: 'tea',
      warehouseId: 'wh_1',
      type: 'IN',
      quantity: 30,
      unitCost: 6,
      date: '2026-03-01',
      referenceType: 'PURCHASE_INVOICE',
      referenceId: 'none',
    })
    for (const tax_inclusive of [true, false]) {
      const { id, lines } = createInvoice(ctxOf(), SIDES.sales, {
        invoice_date: '2026-03-01',
        warehouse_id: 'wh_1',
        auto_post: true,
        tax_inclusive,
        discount_amount: tax_inclusive ? 57 : 50,
        items: [{ product_id: 'tea', quantity: 10, unit_price: tax_inclusive ? 114 : 100, tax_rate: 14 }],
      })
      assert.equal((await profitByProduct()).get('tea')?.netRevenue, 950, `tax_inclusive: ${tax_inclusive}`)
      createReturn(ctxOf(), SIDES.sales, {
        original_invoice_id: id,
        return_date: '2026-03-02',
        post_now: true,
        lines: [{ original_line_id: lines[0]?.id, quantity: 10 }],
      })
      const { netRevenue, grossProfit } = (await profitByProduct()).get('tea') ?? {}
      assert.deepEqual([netRevenue, grossProfit], [0, 0], `tax_inclusive: ${tax_inclusive}`)
    }
  })

  it('uses the cost at the time of sale, and returns goods at the same cost', async () => {
    insertRow('products', { id: 'oil', company_id, name: 'oil', cost_price: 0 })
    const date = { invoice_date: '2026-01-10', warehouse_id: 'wh_1', auto_post: true }
    const buy = (unit_cost: number, invoice_date: string) =>
      createInvoice(ctxOf(), SIDES.purchases, {
        ...date,
        invoice_date,
        items: [{ product_id: 'oil', quantity: 10, unit_cost, tax_rate: 0 }],
      })
    buy(100, '2026-01-05')
    const { id, lines } = createInvoice(ctxOf(), SIDES.sales, {
      ...date,
      items: [{ product_id: 'oil', quantity: 10, unit_price: 150, tax_rate: 0 }],
    })
    createReturn(ctxOf(), SIDES.sales, {
      original_invoice_id: id,
      return_date: '2026-01-12',
      post_now: true,
      lines: [{ original_line_id: lines[0]?.id, quantity: 4 }],
    })
    buy(200, '2026-02-05')
    for (const days of [{}, { fromDate: '2026-01-01', toDate: '2026-01-31' }])
      assert.equal((await profitByProduct(days)).get('oil')?.grossProfit, 300)
  })

  it('matches the ledger after late and corrected purchases', async () => {
    const invoice = (productId: string, quantity: number, rate: Row, more: Row = {}) => ({
      invoice_date: '2026-01-05',
      warehouse_id: 'wh_1',
      auto_post: true,
      ...more,
      items: [{ product_id: productId, quantity, tax_rate: 0, ...rate }],
    })
    const newProduct = (id: string) => insertRow('products', { id, company_id, name: id, cost_price: 0 })
    const late = { invoice_date: '2026-01-04' }
    const february = { invoice_date: '2026-02-10' }

    newProduct('typed wrongly')
    const wrong = createInvoice(ctxOf(), SIDES.purchases, invoice('typed wrongly', 10, { unit_cost: 1000 }))
    createInvoice(ctxOf(), SIDES.sales, invoice('typed wrongly', 5, { unit_price: 150 }))
    updateInvoice(ctxOf(), SIDES.purchases, wrong.id, invoice('typed wrongly', 10, { unit_cost: 100 }))
    assert.equal((await profitByProduct()).get('typed wrongly')?.grossProfit, 250)

    newProduct('bought late')
    createInvoice(ctxOf(), SIDES.purchases, invoice('bought late', 10, { unit_cost: 100 }))
    createInvoice(ctxOf(), SIDES.sales, invoice('bought late', 6, { unit_price: 250 }, february))
    const elsewhere = { ...february, warehouse_id: 'wh_2' }
    settings.write(COMPANY, 'allow_negative_stock', 'true', 'inventory')
    createInvoice(ctxOf(), SIDES.sales, invoice('bought late', 3, { unit_price: 250 }, elsewhere))
    createInvoice(ctxOf(), SIDES.purchases, invoice('bought late', 10, { unit_cost: 200 }, late))
    createInvoice(ctxOf(), SIDES.purchases, invoice('bought late', 10, { unit_cost: 900 }, february))
    const profits = [{}, { warehouseId: 'wh_1' }, { warehouseId: 'wh_2' }].map(
      async (filters) => (await profitByProduct(filters)).get('bought late')?.grossProfit,
    )
    assert.deepEqual(await Promise.all(profits), [900, 600, 300])
    // The ledger books the difference on the date of the late purchase.
    const january = (await profitByProduct({ toDate: '2026-01-31' })).get('bought late')
    assert.deepEqual([january?.grossProfit, january?.isTraded], [-450, true])

    newProduct('used up')
    const used = createInvoice(ctxOf(), SIDES.purchases, invoice('used up', 10, { unit_cost: 1000 }))
    const items = [{ productId: 'used up', quantity: 5 }]
    const issue = { docType: 'ISSUE', documentDate: '2026-01-06', sourceWarehouseId: 'wh_1', items }
    postDocument(ctxOf(), createDocument(ctxOf(), issue).id)
    updateInvoice(ctxOf(), SIDES.purchases, used.id, invoice('used up', 10, { unit_cost: 100 }))
    assert.equal((await profitByProduct()).get('used up')?.grossProfit, 0, 'issued without a sale')

    newProduct('said to cost less')
    createInvoice(ctxOf(), SIDES.purchases, invoice('said to cost less', 10, { unit_cost: 100 }))
    const some = [{ productId: 'said to cost less', quantity: 4 }]
    postDocument(ctxOf(), createDocument(ctxOf(), { ...issue, items: some }).id)
    updateProduct(ctxOf(), 'said to cost less', { cost_price: 90 })
    assert.equal((await profitByProduct()).get('said to cost less')?.grossProfit, -60)

    const known = await calculateProductProfitability(COMPANY)
    db.exec('DELETE FROM sale_cost_changes; UPDATE product_costs SET saved_on_unsold = NULL')
    assert.notDeepEqual(await calculateProductProfitability(COMPANY), known)
    db.transaction(() => v181.up(db.getDatabase()))
    assert.deepEqual(
      await calculateProductProfitability(COMPANY),
      known,
      'after the migration of earlier books',
    )
  })

  it('includes the same cost for many small sales as for one large sale', async () => {
    insertRow('products', { id: 'screw', company_id, name: 'screw', cost_price: 0 })
    const invoice = (quantity: number, rate: Row) => ({
      invoice_date: '2026-01-05',
      warehouse_id: 'wh_1',
      auto_post: true,
      items: [{ product_id: 'screw', quantity, tax_rate: 0, ...rate }],
    })
    createInvoice(ctxOf(), SIDES.purchases, invoice(1000, { unit_cost: 0.006 }))
    for (let sale = 0; sale < 50; sale++) createInvoice(ctxOf(), SIDES.sales, invoice(1, { unit_price: 1 }))
    assert.equal((await profitByProduct()).get('screw')?.costOfGoodsSold, 0.3)
  })

  it('covers a fiscal year, a date range or all years', async () => {
    sell([{ product_id: 'tea', quantity: 1 }], { invoice_date: '2025-05-01' })
    sell([{ product_id: 'tea', quantity: 2 }])
    const units = async (filters?: Parameters<typeof profitByProduct>[0]) =>
      (await profitByProduct(filters)).get('tea')?.unitsSold
    assert.deepEqual(
      [await units(), await units({ fiscalYearId: 'fy_2025' }), await units({ fiscalYearId: 'ALL' })],
      [2, 1, 3],
    )
    assert.deepEqual(
      [await units({ fromDate: '2026-03-02' }), await units({ fromDate: '2025-01-01' })],
      [0, 3],
    )
    assert.deepEqual([...(await profitByProduct({ category: 'حبوب' })).keys()], ['rice'])
  })
})

describe('the base quantity of an invoice line', () => {
  const line = { quantity: 2, unit: 'Box', conversion_factor: null, base_quantity: null }
  const product = { unit: 'piece', pack_unit: null, pieces_per_pack: 12 }
  const cases = [
    ['uses the pieces per pack for a common pack name', {}, {}, 24],
    ['uses the stored base quantity', { base_quantity: 30 }, {}, 30],
    [
      'uses the pack of the product instead of a stored factor of 1',
      { conversion_factor: 1 },
      { pack_unit: 'box', pieces_per_pack: 6 },
      12,
    ],
    ['uses the stored conversion factor', { conversion_factor: 5 }, {}, 10],
    ['equals the quantity of single pieces', { unit: 'PIECE' }, {}, 2],
  ] as const
  for (const [how, more, packing, expected] of cases)
    it(how, () =>
      assert.equal(
        resolveLineNormalizedQuantity({ ...line, ...more }, { ...product, ...packing }).normalizedQty,
        expected,
      ),
    )
})
