/*
 * Puts one small production run in place when the module loads, then checks the report views
 * against reports computed from it. The first tests ask the registry for a summary and rows and
 * pass them to the figures of the matching view, with strict turning an unknown field name into a
 * failure. A second check compares the numeric fields of a row with what its sheet holds. The last
 * test uses fixed values of its own to check number formats and tones.
 */
import assert from 'node:assert/strict'
import { describe, it } from 'node:test'
import { issueMaterialsToProduction } from '../../../../src/manufacturing/orders/issue.ts'
import { releaseProductionOrder } from '../../../../src/manufacturing/orders/lifecycle.ts'
import { receiveFinishedGoods } from '../../../../src/manufacturing/orders/receipt.ts'
import { readFilters } from '../../../../src/manufacturing/reports/filters.ts'
import { getReport, REPORTS } from '../../../../src/manufacturing/reports/registry.ts'
import { openRun } from '../../../../src/manufacturing/reports/run.ts'
import { COMPANY, ctxOf } from '../../../../tests/harness.ts'
import { addBill, addOrder, BAG, FLOUR, stockUp } from '../../../../tests/workshop.ts'
import { renderSummaryKpis } from './drawing.ts'
import { money, percent, quantity, toneOf, type Values, variance } from './figures.ts'
import { type ReportKey, VIEWS } from './views/index.ts'

const ctx = ctxOf()
for (const product of [FLOUR, BAG]) stockUp(product, 100)
/**
 * The steps build on each other: stock and a bill come first, and the id of the released order is
 * what the issue and the receipt work on.
 */
const { id } = releaseProductionOrder(ctx, addOrder(addBill(), 100).id)
issueMaterialsToProduction(ctx, id, {})
// Receiving 40 of the 100 ordered leaves finished goods in stock while the order still has 60 to
// go.
receiveFinishedGoods(ctx, id, { quantity: 40 })

/** Fails if a field is read that does not exist. */
const strict = (values: object): Values =>
  new Proxy(values as Values, {
    get(target, name) {
      assert.ok(name in target, `Unknown field: ${String(name)}`)
      return target[name as string]
    },
  })

describe('each view reads only fields of its report', () => {
  // deepEqual on arrays also compares order, so moving a view without moving its report in REPORTS
  // fails here.
  assert.deepEqual(
    Object.keys(VIEWS),
    REPORTS.map(({ key }) => key),
  )
  for (const [key, { cards, columns, sheet }] of Object.entries(VIEWS))
    it(key, async () => {
      const status = key === 'finished_goods_inventory_valuation' ? 'PARTIALLY_COMPLETED' : ''
      const { summary, rows } = await getReport(key as ReportKey, openRun(COMPANY, readFilters({ status })))
      const totals = strict(summary)
      const row = strict(rows[0] ?? assert.fail('No rows.'))
      // A card may put its content in show, in pill or in both; together they must give some
      // visible text.
      for (const { show, pill } of cards) assert.ok([show(totals), pill?.(totals)].join('').trim())
      for (const { show } of columns) show(row)
      for (const { label, field, inSheet } of sheet) {
        // A sheet cell is the result of inSheet where the figure has one, and otherwise the raw
        // field.
        const value = inSheet ? inSheet(row) : row[field]
        assert.notEqual(value, undefined)
        // Sheets show local times without seconds, not UTC timestamps.
        assert.doesNotMatch(String(value), /:\d\d:/, label)
        assert.match(label, /[\u0600-\u06FF]/)
        assert.doesNotMatch(field, /^id$|Id$/)
      }
    })
})

it('workbooks contain all amounts of reports whose tables omit some', async () => {
  const keys = [
    'material_requirements_report',
    'raw_material_availability_and_shortages',
    'finished_production_quantities',
    'cost_per_finished_unit',
    'wip_report',
    'manufacturing_warehouse_movements',
  ] as const
  for (const key of keys) {
    const { rows } = await getReport(key, openRun(COMPANY, readFilters({})))
    // The sheet is compared by field name, so plannedDirectMaterialCost counts as held when the
    // sheet has plannedMaterialCost.
    const held = new Set(VIEWS[key].sheet.map(({ field }) => field))
    const amounts = Object.entries(rows[0] ?? {}).filter(([, value]) => typeof value === 'number')
    // The sheet uses a shorter name for direct material.
    const missing = amounts.filter(([field]) => !held.has(field.replace('DirectMaterial', 'Material')))
    assert.deepEqual([key, missing], [key, []])
  }
})

it('figures follow the number format of the company, and colours depend on their meaning', () => {
  // There is no field called none here, which makes the figures below show what a missing value
  // becomes: 0.00 or 0%.
  const values = { cost: 0.5, loss: -1234.5, rate: 12.5 }
  const written = [
    money('', 'loss'),
    money('', 'none'),
    quantity('', 'loss'),
    percent('', 'rate'),
    percent('', 'none'),
  ]
  assert.deepEqual(
    written.map(({ show }) => show(values)),
    ['-1,234.50', '0.00', '-1,234.50', '12.5%', '0%'],
  )
  // Only the cards show the currency, not the table.
  const card = renderSummaryKpis({ title: '', cards: [money('', 'loss')], columns: [], sheet: [] }, values)
  assert.match(String(card), /-1,234\.50\u00a0EGP/)
  // A cost above plan (0.5) is red and one below it (-1,234.50) green, while the same negative
  // amount read as profit is red.
  const coloured = [variance('', 'cost', 'rate'), variance('', 'loss', 'rate'), money('', 'loss', 'profit')]
  assert.deepEqual(
    coloured.map((figure) => toneOf(figure, values)),
    ['red', 'green', 'red'],
  )
})
