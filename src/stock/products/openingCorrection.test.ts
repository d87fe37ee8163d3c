import assert from 'node:assert/strict'
import { beforeEach, describe, it } from 'node:test'
import { assertBooksAgree, assertStockAgrees } from '../../../tests/books.ts'
import { COMPANY } from '../../../tests/company.ts'
import '../../../tests/documentKinds.ts'
import { ctxOf } from '../../../tests/users.ts'
import { getKnownAccount } from '../../ledger/chart/accounts.ts'
import { seedDefaultAccounts } from '../../ledger/chart/template.ts'
import { createFiscalYear } from '../../ledger/fiscal/years.ts'
import { accountMovements } from '../../ledger/journal/days.ts'
import { createDocument } from '../documents/drafts.ts'
import { postDocument } from '../documents/posting.ts'
import { createManualMove } from '../moves/recording.ts'
import { createWarehouse } from '../warehouses/maintenance.ts'
import { createProduct } from './creation.ts'
import { correctOpeningGoods } from './openingCorrection.ts'
import { openingGoods } from './openingGoods.ts'
import { getProduct } from './products.ts'

const ctx = ctxOf()
seedDefaultAccounts(COMPANY)
createFiscalYear(ctx, { name: '2026', start_date: '2026-01-01', end_date: '2026-12-31' })
const [main, shop] = ['المخزن الرئيسي', 'المعرض'].map((name) => createWarehouse(ctx, { name }).id) as [
  string,
  string,
]

const DAY = '2026-02-01'
const CAPITAL = '211000'
const COST_OF_SALES = '311006'
const OWED = '2310000'

const balances = (to?: string) =>
  [CAPITAL, COST_OF_SALES, OWED].map((code) => {
    const id = getKnownAccount(COMPANY, code)?.id ?? ''
    const { debit = 0, credit = 0 } = accountMovements(COMPANY, { accountIds: [id], to }).get(id) ?? {}
    return code === COST_OF_SALES ? debit - credit : credit - debit
  })
let before: number[]
beforeEach(() => {
  before = balances()
})
const since = (to?: string) =>
  balances(to).map((amount, i) => Math.round((amount - (before[i] ?? 0)) * 100) / 100)

const document = (
  docType: string,
  productId: string,
  warehouseId: string,
  more: object,
  documentDate = DAY,
) =>
  postDocument(
    ctx,
    createDocument(ctx, {
      docType,
      documentDate,
      sourceWarehouseId: docType === 'RECEIPT' ? undefined : warehouseId,
      destinationWarehouseId: docType === 'RECEIPT' ? warehouseId : undefined,
      items: [{ productId, ...more }],
    }).id,
  )

/** The two ways to enter opening stock. */
const WAYS: Record<string, (quantity: number, cost_price: number) => string> = {
  'with the product': (stock_quantity, cost_price) =>
    createProduct(ctx, { name: 'شاي', cost_price, stock_quantity, warehouse_id: main, opening_date: DAY }).id,
  'by a receipt': (quantity, unitCost) => {
    const { id } = createProduct(ctx, { name: 'بن', cost_price: 0, warehouse_id: main })
    document('RECEIPT', id, main, { quantity, unitCost })
    return id
  },
}

for (const [way, open] of Object.entries(WAYS))
  describe(`opening stock entered ${way}`, () => {
    const cases = [
      ['by too large a quantity', [1000, 10], [100, 10]],
      ['by too small a quantity', [10, 10], [100, 10]],
      ['without a cost', [100, 0], [100, 10]],
      ['by another cost', [100, 25], [100, 10]],
      ['in quantity and cost', [50, 3], [100, 10]],
    ] as const satisfies [string, [number, number], [number, number]][]
    for (const [what, wrong, [quantity, unit_cost]] of cases)
      it(`is corrected if it was wrong ${what}, including the cost of goods sold since`, () => {
        const id = open(wrong[0], wrong[1])
        document('ISSUE', id, main, { quantity: 8 }, '2026-03-01')
        const [goods] = openingGoods(COMPANY, { productId: id })
        correctOpeningGoods(ctx, { productId: id }, [{ id: goods?.id, quantity, unit_cost }])
        const product = getProduct(COMPANY, id)
        assert.deepEqual([product?.stock_quantity, product?.cost_price], [92, 10])
        assert.deepEqual(since(), [1000, 80, 0])
        assert.equal(since(DAY)[0], 1000)
        assert.deepEqual(
          openingGoods(COMPANY, { productId: id }).map((one) => [one.quantity, one.unit_cost]),
          [[100, 10]],
        )
        assertBooksAgree()
        assertStockAgrees()
      })

    it('is corrected without changing a count on the same day', () => {
      const id = open(100, 10)
      document('COUNT', id, main, { quantity: 98 })
      correctOpeningGoods(ctx, { productId: id }, [
        { id: openingGoods(COMPANY, { productId: id })[0]?.id, quantity: 90 },
      ])
      assert.equal(getProduct(COMPANY, id)?.stock_quantity, 98)
      assert.equal(since()[0], 900)
      assertBooksAgree()
      assertStockAgrees()
    })

    it('cannot be reduced below the quantity issued since, but can be removed completely', () => {
      const id = open(100, 10)
      const correct = (quantity: number) =>
        correctOpeningGoods(ctx, { productId: id }, [
          { id: openingGoods(COMPANY, { productId: id })[0]?.id, quantity },
        ])
      document('ISSUE', id, main, { quantity: 8 }, '2026-03-01')
      assert.throws(() => correct(5), /أكثر منها بمقدار \(3\)/)
      document('RECEIPT', id, main, { quantity: 8, unitCost: 10 }, '2026-03-02')
      before = balances()
      assert.deepEqual(correct(0), [])
      assert.deepEqual(since(), [-1000, 0, 0])
      assertBooksAgree()
    })
  })

it('a corrected receipt of opening stock is still credited to capital, whatever was received before it', () => {
  const { id } = createProduct(ctx, { name: 'ملح', cost_price: 0, warehouse_id: main })
  document('RECEIPT', id, main, { quantity: 100, unitCost: 0 })
  createManualMove(ctx, { productId: id, type: 'IN', quantity: 5, warehouseId: main, date: DAY })
  const correct = (unit_cost: number) => {
    const [goods] = openingGoods(COMPANY, { productId: id })
    correctOpeningGoods(ctx, { productId: id }, [{ id: goods?.id, unit_cost }])
    const [capital, , owed] = since()
    return [capital, owed]
  }
  assert.deepEqual(correct(10), [1000, 0])
  createManualMove(ctx, { productId: id, type: 'IN', quantity: 5, warehouseId: main, date: '2026-01-10' })
  assert.deepEqual(correct(12), [1200, 0])
})

it('receipts on the first day or dated before all others are opening stock too, in every warehouse', () => {
  const { id } = createProduct(ctx, { name: 'سكر', cost_price: 0, warehouse_id: main })
  document('RECEIPT', id, main, { quantity: 10, unitCost: 5 })
  document('RECEIPT', id, shop, { quantity: 20, unitCost: 5 })
  document('RECEIPT', id, shop, { quantity: 30, unitCost: 5 }, '2026-01-15')
  assert.deepEqual(since(), [300, 0, 0])
  document('RECEIPT', id, shop, { quantity: 1, unitCost: 5 }, '2026-02-02')
  assert.deepEqual(since(), [300, 0, 5])
})
