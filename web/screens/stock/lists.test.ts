import assert from 'node:assert/strict'
import { it } from 'node:test'
import type { ProductAnswer } from '../../../src/stock/products/products.ts'
import { columnTotal } from '../../engines/columns.ts'
import { moneyText } from '../../engines/index.ts'
import { moduleConfigs } from '../../frame/lists/definition.ts'
import { unitOptions } from '../trade/editors/units.ts'
import { packsText } from './lists.ts'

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

it('gives packs and their content in the unit of the product', () => {
  const rice = {
    unit: 'kg',
    stock_quantity: 120.5,
    pack_unit: 'شيكارة',
    pieces_per_pack: 50,
  } as ProductAnswer
  assert.equal(packsText(rice), '≈ 2 شيكارة + 20.5 كيلو جرام')
  assert.deepEqual(
    unitOptions('sales', rice).map(({ label }) => label),
    ['كيلو جرام', 'شيكارة (50 كيلو جرام)'],
  )
})
