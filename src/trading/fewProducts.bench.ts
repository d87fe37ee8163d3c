/** Checks that everyday work stays fast in a company with many moves of only 40 products. */
import { reportTime } from '../../tests/bench.ts'
import { COMPANY } from '../../tests/company.ts'
import { ctxOf } from '../../tests/users.ts'
import { db } from '../db/connections.ts'
import { insertRow } from '../db/rows.ts'
import { recomputeStockDays } from '../db/stockDays.ts'
import { createFiscalYear } from '../ledger/fiscal/years.ts'
import { createDocument } from '../stock/documents/drafts.ts'
import { postDocument } from '../stock/documents/posting.ts'
import { getWarehouseMovementReport } from '../stock/moves/movementReport.ts'
import { getProducts } from '../stock/products/products.ts'
import { getWarehouses } from '../stock/warehouses/warehouses.ts'
import { createInvoice } from './invoices/creation.ts'
import { SIDES } from './sides.ts'

const PRODUCTS = 40
const MOVES = 250_000

const ctx = ctxOf()
const productIds = Array.from({ length: PRODUCTS }, (_, index) => `prd_${index}`)

const year = createFiscalYear(ctx, { name: '2026', start_date: '2026-01-01', end_date: '2026-12-31' })
insertRow('warehouses', { id: 'wh', company_id: COMPANY, code: 'W1', name: 'المخزن', is_default: 1 })
for (const id of productIds)
  insertRow('products', { id, company_id: COMPANY, sku: id, name: id, cost_price: 6 })

let sold = 0
const sell = () =>
  createInvoice(ctx, SIDES.sales, {
    auto_post: true,
    items: Array.from({ length: 5 }, () => ({
      product_id: productIds[sold++ % PRODUCTS],
      quantity: 1,
      unit_price: 10,
    })),
  })

function count(): void {
  const items = productIds.map((productId) => ({ productId, quantity: 1_000_000 }))
  const data = { docType: 'COUNT', documentDate: ctx.clientLocalDate, sourceWarehouseId: 'wh', items }
  postDocument(ctx, createDocument(ctx, data).id)
}

const DAILY = {
  'A stock count of 40 products': count,
  'A sale of five products': sell,
  'The product list': () => getProducts(COMPANY),
  'The list of warehouses': () => getWarehouses(COMPANY),
  'The movement report of one day': () =>
    getWarehouseMovementReport(COMPANY, { dateFrom: '2026-06-30', dateTo: '2026-06-30' }),
}

async function timesOf(act: () => unknown): Promise<number[]> {
  const times: number[] = []
  for (let round = 0; round < 20; round++) {
    const start = performance.now()
    await act()
    times.push(performance.now() - start)
  }
  return times
}

const median = (times: number[]): number => times.toSorted((a, b) => a - b)[times.length >> 1] as number

const before: number[] = []
for (const act of Object.values(DAILY)) before.push(median(await timesOf(act)))
db.transaction(() => {
  db.run(
    `WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < ${MOVES})
     INSERT INTO stock_moves (id, company_id, move_number, product_id, warehouse_id, type, quantity, reference_type,
       move_date, fiscal_year_id)
     SELECT 'old_' || i, ?, 'SM-0' || i, 'prd_' || (i % ${PRODUCTS}), 'wh', IIF(i % 3, 'IN', 'OUT'), 1 + i % 9,
       IIF(i % 3, 'PURCHASE_INVOICE', 'SALES_INVOICE'),
       DATE('2026-01-01', (i * 60 / ${MOVES}) || ' days'), ? FROM n`,
    COMPANY,
    year.id,
  )
  recomputeStockDays(db)
})
// The limit is twice the time in the small database, plus 0.2 ms.
for (const [index, [name, act]] of Object.entries(DAILY).entries())
  reportTime(`${name} after 250,000 moves`, await timesOf(act), 2 * (before[index] as number) + 0.2)
