/**
 * Documents of the previous year that are corrected into this one, while the quantities do not tell whether this year has
 * opened with them.
 */
import assert from 'node:assert/strict'
import { it } from 'node:test'
import { assertBooksAgree } from '../../tests/books.ts'
import { addYear } from '../../tests/fiscal.ts'
import { COMPANY, ctxOf, TODAY } from '../../tests/harness.ts'
import { insertRow } from '../db/rows.ts'
import { seedDefaultAccounts } from '../ledger/chart/template.ts'
import { makeActive } from '../ledger/fiscal/context.ts'
import { generateFiscalYearPeriods } from '../ledger/fiscal/generation.ts'
import { createDocument } from '../stock/documents/drafts.ts'
import { postDocument } from '../stock/documents/posting.ts'
import { availableStock } from '../stock/reading.ts'
import { createInvoice } from './invoices/creation.ts'
import { updateInvoice } from './invoices/editing.ts'
import { createReturn } from './returns/creation.ts'
import { replaceReturn } from './returns/replacing.ts'
import { SIDES, type TradeSide } from './sides.ts'

const { sales, purchases } = SIDES
const ctx = ctxOf()
for (const year of [2025, 2026]) generateFiscalYearPeriods(ctx, addYear(year))
seedDefaultAccounts(COMPANY)
insertRow('warehouses', { id: 'wh', company_id: COMPANY, code: 'W1', name: 'المخزن', is_default: 1 })

const trade = (side: TradeSide, product_id: string, invoice_date: string, quantity: number) =>
  createInvoice(ctx, side, {
    auto_post: true,
    invoice_date,
    warehouse_id: 'wh',
    items: [{ product_id, quantity, [side.priceColumn]: 10, tax_rate: 0 }],
  })

type Correct = (cancellation_date?: string) => unknown

/** Each writes a document of 20 pieces into the previous year, and returns the function that moves it into this one. */
const DOCUMENTS: Readonly<Record<string, (productId: string) => Correct>> = {
  purchase(product_id) {
    const { id } = trade(purchases, product_id, '2025-12-20', 20)
    const items = [{ product_id, quantity: 20, unit_cost: 10, tax_rate: 0 }]
    return (cancellation_date) =>
      updateInvoice(ctx, purchases, id, { invoice_date: '2026-01-10', items, cancellation_date })
  },
  return(product_id) {
    const { id, lines } = trade(sales, product_id, '2025-12-15', 20)
    const terms = {
      original_invoice_id: id,
      post_now: true,
      refund_method: 'CASH',
      lines: [{ original_line_id: lines[0]?.id, loose_quantity: 20 }],
    }
    const wrong = createReturn(ctx, sales, { ...terms, return_date: '2025-12-20' })
    return (cancellation_date) =>
      replaceReturn(ctx, sales, wrong.id, { ...terms, return_date: '2026-01-10', cancellation_date })
  },
}

for (const [name, write] of Object.entries(DOCUMENTS))
  it(`the wrong ${name} is undone in the years that contain it, by the answer of the user`, () => {
    for (const [answer, isContained] of [
      ['2025-12-31', false],
      [TODAY, true],
    ] as const) {
      const productId = `${name} ${answer}`
      insertRow('products', { id: productId, company_id: COMPANY, name: productId, unit: 'piece' })
      makeActive(COMPANY, 'fy_2025')
      trade(purchases, productId, '2025-12-10', 50)
      const correct = write(productId)
      makeActive(COMPANY, 'fy_2026')
      const held = () =>
        ['fy_2025', 'fy_2026'].map((fiscalYearId) => availableStock(COMPANY, { productId, fiscalYearId }))
      const [left = 0] = held()
      const items = [{ productId, quantity: left - 10, unitCost: 10 }]
      const opening = { docType: 'RECEIPT', documentDate: '2026-01-01', destinationWarehouseId: 'wh', items }
      postDocument(ctx, createDocument(ctx, opening).id)

      assert.throws(() => correct(), { code: 'CANCELLATION_DAY' })
      correct(answer)
      // The corrected document has brought 20 pieces into the new year.
      assert.deepEqual(held(), isContained ? [left, left - 10] : [left - 20, left + 10], answer)
      assertBooksAgree()
    }
  })
