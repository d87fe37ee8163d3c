import assert from 'node:assert/strict'
import { beforeEach, describe, it } from 'node:test'
import { COMPANY } from '../../tests/company.ts'
import { db } from '../db/connections.ts'
import { insertRow } from '../db/rows.ts'
import type { Row } from '../db/sql.ts'
import { recomputeStockDays } from '../db/stockDays.ts'
import { requireFiscalYear } from '../ledger/fiscal/context.ts'
import { availableStock, foldStock, followStock, MOVE_POSITION, type StockMove } from './reading.ts'
import { computeProductStockMapForFy } from './yearMaps.ts'

const MAIN = 'wh_main'
const SHOP = 'wh_shop'

type Move = [type: string, quantity: number, more?: Row]

/** The columns that refer to the document of a move. */
const by = (reference_type: string, reference_id?: string): Row => ({ reference_type, reference_id })

insertRow('fiscal_years', {
  id: 'fy_2026',
  company_id: COMPANY,
  name: '2026',
  start_date: '2026-01-01',
  end_date: '2026-12-31',
})
for (const id of [MAIN, SHOP]) insertRow('warehouses', { id, company_id: COMPANY, name: id })
for (const id of ['prd_tea', 'prd_salt']) insertRow('products', { id, company_id: COMPANY, name: id })
for (const status of ['POSTED', 'PAID', 'VOID'])
  insertRow('sales_invoices', { id: `inv_${status}`, company_id: COMPANY, status })
for (const doc_type of ['ADJUSTMENT', 'COUNT', 'RECEIPT', 'A_LATER_KIND'])
  insertRow('warehouse_documents', {
    id: `wdoc_${doc_type}`,
    company_id: COMPANY,
    document_number: doc_type,
    doc_type,
    status: doc_type === 'RECEIPT' ? 'DRAFT' : 'POSTED',
  })

/** Stores moves. By default, they are manual moves of tea in the main warehouse. */
function store(moves: readonly Move[]): void {
  moves.forEach(([type, quantity, more], index) => {
    insertRow('stock_moves', {
      id: `sm_${(index * 7919) % 1000}`,
      company_id: COMPANY,
      product_id: 'prd_tea',
      warehouse_id: MAIN,
      type,
      quantity,
      reference_type: 'MANUAL',
      move_date: '2026-03-10',
      ...more,
    })
  })
  recomputeStockDays(db)
}

const readMoves = () => db.all<StockMove>(`SELECT * FROM stock_moves sm ORDER BY ${MOVE_POSITION('sm')}`)

/** Sums up the moves one by one, and checks that the stored balances are the same. */
function leftIn(warehouseId?: string): Map<string, number> {
  const folded = foldStock(readMoves(), { warehouseId })
  const summed = computeProductStockMapForFy(COMPANY, requireFiscalYear(COMPANY, 'fy_2026'), warehouseId)
  assert.deepEqual([...summed].sort(), [...folded].sort())
  for (const productId of ['prd_tea', 'prd_salt'])
    assert.equal(availableStock(COMPANY, { productId, warehouseId }), folded.get(productId) ?? 0)
  return folded
}

const CASES: Readonly<Record<string, { moves: Move[]; main: number; shop?: number }>> = {
  'add and subtract quantities': {
    moves: [
      ['IN', 10],
      ['RECEIPT', 5],
      ['OUT', 4],
      ['ISSUE', 1],
    ],
    main: 10,
  },
  'set the quantity by a count': {
    moves: [
      ['IN', 10],
      ['ADJUSTMENT', 7],
      ['OUT', 2],
    ],
    main: 5,
  },
  'add the quantity of adjustment documents, and set that of counts': {
    moves: [
      ['IN', 10],
      ['ADJUSTMENT', 1, by('WAREHOUSE_DOCUMENT', 'wdoc_A_LATER_KIND')],
      ['ADJUSTMENT', 3, by('WAREHOUSE_DOCUMENT', 'wdoc_ADJUSTMENT')],
      ['ADJUSTMENT', 8, by('WAREHOUSE_DOCUMENT', 'wdoc_COUNT')],
      ['ADJUSTMENT', 2, by('WAREHOUSE_DOCUMENT', 'wdoc_A_LATER_KIND')],
      ['ADJUSTMENT', -2],
    ],
    main: 8,
  },
  'count each warehouse separately': {
    moves: [
      ['IN', 10],
      ['TRANSFER', 4, { destination_warehouse_id: SHOP }],
      ['ADJUSTMENT', 5],
      ['TRANSFER', 1, { warehouse_id: SHOP, destination_warehouse_id: MAIN }],
    ],
    main: 6,
    shop: 3,
  },
  'keep the result of a count if an earlier date is entered later': {
    moves: [
      ['ADJUSTMENT', 7],
      ['OUT', 3, { move_date: '2026-03-09' }],
      ['IN', 1, { move_date: '2026-03-11' }],
    ],
    main: 8,
  },
  'all count, regardless of the status of their document': {
    moves: [
      ['IN', 20],
      ['OUT', 1, by('SALES_INVOICE', 'inv_POSTED')],
      ['OUT', 2, by('SALES_INVOICE_EDIT', 'inv_PAID')],
      ['OUT', 4, by('SALES_INVOICE', 'inv_VOID')],
      ['IN', 4, by('SALES_INVOICE_CANCEL', 'inv_VOID')],
      ['IN', 8, by('WAREHOUSE_DOCUMENT', 'wdoc_RECEIPT')],
      ['OUT', 8, by('SALES_INVOICE', 'inv_unknown')],
      ['IN', 8, by('SOMETHING_ELSE')],
    ],
    main: 25,
  },
  'add goods of a sale voided after a count': {
    moves: [
      ['IN', 10],
      ['OUT', 3, by('SALES_INVOICE', 'inv_VOID')],
      ['ADJUSTMENT', 7],
      ['IN', 3, by('SALES_INVOICE_EDIT', 'inv_VOID')],
      ['OUT', 5, by('SALES_INVOICE', 'inv_VOID')],
      ['IN', 5, by('SALES_INVOICE_CANCEL', 'inv_VOID')],
    ],
    main: 10,
  },
  'cancel out if a sale after a count is voided': {
    moves: [
      ['ADJUSTMENT', 7],
      ['OUT', 3, by('SALES_INVOICE', 'inv_VOID')],
      ['IN', 3, by('SALES_INVOICE_CANCEL', 'inv_VOID')],
    ],
    main: 7,
  },
}

describe('stock moves', () => {
  beforeEach(() => db.run('DELETE FROM stock_moves'))

  for (const [name, { moves, main, shop = 0 }] of Object.entries(CASES)) {
    it(name, () => {
      store(moves)
      assert.equal(leftIn(MAIN).get('prd_tea'), main)
      assert.equal(leftIn(SHOP).get('prd_tea') ?? 0, shop)
      assert.equal(leftIn().get('prd_tea'), main + shop)
    })
  }

  it('give the same balances in TypeScript and SQL for random moves', () => {
    let seed = 7
    const below = (limit: number) => {
      seed = (seed * 48271) % 2147483647
      return seed % limit
    }
    const one = <T>(...values: T[]) => values[below(values.length)] as T
    const random = (): Move => [
      one('IN', 'IN', 'OUT', 'TRANSFER', 'ADJUSTMENT', 'UNKNOWN'),
      (below(2000) - 200) / 8,
      {
        product_id: one('prd_tea', 'prd_salt'),
        warehouse_id: one(MAIN, SHOP, null),
        destination_warehouse_id: one(MAIN, SHOP, null),
        move_date: `2026-03-${10 + below(20)}`,
        ...one(by('MANUAL'), by('SALES_INVOICE', 'inv_VOID'), by('WAREHOUSE_DOCUMENT', 'wdoc_ADJUSTMENT')),
      },
    ]
    store(Array.from({ length: 400 }, random))
    const [main, shop] = [leftIn(MAIN), leftIn(SHOP)]
    assert.equal(leftIn().size, 2)
    assert.ok(main.size === 2 && shop.size === 2)
  })

  it('can be followed one by one with change and balance', () => {
    store([
      ['IN', 10],
      ['TRANSFER', 4, { destination_warehouse_id: SHOP }],
      ['ADJUSTMENT', 5],
    ])
    const steps = (warehouseId?: string) =>
      [...followStock(readMoves(), { warehouseId })].map(({ change, balance }) => [change, balance])
    assert.deepEqual(steps(MAIN), [
      [10, 10],
      [-4, 6],
      [-1, 5],
    ])
    assert.deepEqual(steps(SHOP), [[4, 4]])
    assert.deepEqual(steps(), [
      [10, 10],
      [0, 10],
      [-1, 9],
    ])
  })

  it('of another fiscal year are ignored, and companies without fiscal years use stored totals', () => {
    store([
      ['IN', 10, { move_date: '2025-12-31' }],
      ['IN', 3],
    ])
    assert.equal(availableStock(COMPANY, { productId: 'prd_tea', dateInYear: '2026-07-01' }), 3)
    db.run('UPDATE products SET stock_quantity = 13 WHERE id = ?', 'prd_tea')
    assert.equal(availableStock(COMPANY, { productId: 'prd_tea', fiscalYearId: 'ALL' }), 13)
  })
})
