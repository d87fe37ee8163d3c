import assert from 'node:assert/strict'
import { it } from 'node:test'
import type { ProductAnswer } from '../../../src/stock/products/products.ts'
import { columnTotal } from '../../engines/columns.ts'
import { moneyText } from '../../engines/index.ts'
import { moduleConfigs } from '../../frame/lists/definition.ts'
import './lists.ts'

it('shows the same stock value above the product list as in its total row', () => {
  // Each row is worth 0.125 and shown as 0.13.
  const rows = Array.from({ length: 3 }, () => ({ stock_quantity: 0.5, cost_price: 0.25 }) as ProductAnswer)
  const { getSummaryCards, printColumns = [] } = moduleConfigs.products ?? {}
  const worth = printColumns.find(({ key }) => key === 'valuation')
  assert.ok(worth)
  assert.equal(getSummaryCards?.(rows, rows).at(-1)?.value, moneyText(columnTotal(worth, rows)))
  assert.equal(columnTotal(worth, rows), 0.39)
})

it('shows sale prices with all their decimals', () => {
  const price = moduleConfigs.products?.printColumns.find(({ key }) => key === 'sale_price')
  const texts = [0.045, 12].map((sale_price) => price?.getValue?.({ sale_price }))
  assert.deepEqual(texts, [moneyText(0.045, undefined, 3), moneyText(12)])
})
