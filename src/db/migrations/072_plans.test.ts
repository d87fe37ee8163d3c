/*
 * Sets up one bill of materials with three orders, runs migration 72 on them twice and compares
 * the resulting rows. One order is completed and has material lines and stock moves, one is a
 * draft with the same lines, and one is completed without lines. Together they show which orders
 * get a plan, and that the planned price is kept apart from the actual cost.
 */
import assert from 'node:assert/strict'
import { it } from 'node:test'
import { COMPANY } from '../../../tests/company.ts'
import { db } from '../connections.ts'
import { insertRow } from '../rows.ts'
import type { Row } from '../sql.ts'
import { v72 } from './072_plans_of_production_orders.ts'

const owned = (table: string, id: string, row: Row = {}) =>
  insertRow(table, { id, company_id: COMPANY, ...row })

it('migration 72 saves the plans of released orders and computes their actual material costs', () => {
  owned('warehouses', 'wh', { code: 'wh', name: 'wh' })
  for (const id of ['flour', 'salt', 'bread']) owned('products', id, { name: id, sku: id, cost_price: 7 })
  // The orders make 20 and the bill yields 10, so a plan covers 2 batches: 8 for labor, 4 for
  // overhead and 2 hours.
  owned('boms', 'bom', { yield_quantity: 10, labor_cost: 4, overhead_cost: 2, standard_labor_hours: 1 })
  // Only flour is on the bill. Its planned 11 split into 11 / 1.1 = 10 and 1 of scrap.
  const component = { id: 'bi', bom_id: 'bom', raw_material_id: 'flour', quantity: 50, scrap_percentage: 10 }
  insertRow('bom_items', component)
  const states = { done: 'COMPLETED', draft: 'DRAFT', bare: 'COMPLETED' }
  for (const [id, status] of Object.entries(states))
    owned('production_orders', id, { bom_id: 'bom', product_id: 'bread', target_quantity: 20, status })

  // Earlier versions wrote the planned price, and costs that were based on it.
  for (const order of ['done', 'draft'])
    for (const [product_id, planned_quantity, total_cost] of [
      ['flour', 11, 22 + 33],
      ['salt', 0, 4],
    ] as const) {
      const issued = order === 'done' ? { issued_quantity: 11, returned_quantity: 1 } : {}
      const line = { product_id, planned_quantity, unit_cost: 2, total_cost, ...issued }
      insertRow('production_material_issues', { id: order + product_id, production_order_id: order, ...line })
    }
  // Net 11 - 1 = 10 units at 3 each make an actual cost of 30, in place of the old 55.
  for (const [id, type, quantity, reference_type] of [
    ['out', 'OUT', 11, 'PRODUCTION_ORDER'],
    ['back', 'IN', 1, 'PRODUCTION_RETURN'],
  ] as const)
    owned('stock_moves', id, {
      type,
      quantity,
      reference_type,
      reference_id: 'done',
      unit_cost: 3,
      product_id: 'flour',
      warehouse_id: 'wh',
      move_number: id,
    })

  // The second run must change nothing.
  for (const _ of [1, 2]) db.transaction(() => v72.up(db.getDatabase()))
  // Salt has no moves, so its costs stay as they were. The lines of the draft get no plan.
  assert.deepEqual(
    db.all(`SELECT id, ROUND(planned_base_quantity, 4) AS base, ROUND(planned_scrap_quantity, 4) AS scrap,
      planned_unit_cost AS planned, unit_cost AS cost, total_cost AS total FROM production_material_issues ORDER BY id`),
    [
      { id: 'doneflour', base: 10, scrap: 1, planned: 2, cost: 3, total: 30 },
      { id: 'donesalt', base: 0, scrap: 0, planned: 2, cost: 2, total: 4 },
      { id: 'draftflour', base: 0, scrap: 0, planned: 0, cost: 2, total: 55 },
      { id: 'draftsalt', base: 0, scrap: 0, planned: 0, cost: 2, total: 4 },
    ],
  )
  // `bare` is completed, but has no material line with a planned quantity, so its plan stays null.
  assert.deepEqual(
    db.all(`SELECT id, planned_labor_cost AS labor, planned_overhead_cost AS overhead, planned_labor_hours AS hours
      FROM production_orders ORDER BY id`),
    [
      { id: 'bare', labor: null, overhead: null, hours: null },
      { id: 'done', labor: 8, overhead: 4, hours: 2 },
      { id: 'draft', labor: null, overhead: null, hours: null },
    ],
  )
})
