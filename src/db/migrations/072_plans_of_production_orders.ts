/*
 * Adds columns for the plan of a production order and fills them for orders that are already
 * released. It first saves the plan from the bill of materials and the old material lines, then
 * overwrites the costs of the lines with those of the stock moves. An order whose
 * `planned_labor_cost` is filled counts as copied, so a second run leaves its plan alone.
 */
import type { Connection } from '../connection.ts'
import { AMOUNT, ensureColumns } from '../schema.ts'
import type { Migration } from './registry.ts'

export const v72: Migration = {
  version: 72,
  name: '072_plans_of_production_orders',
  description:
    'Production orders keep their planned quantities and costs when their bill of materials changes',
  up(connection) {
    // Without a default, null tells an order that has no saved plan from one whose planned costs
    // are 0.
    ensureColumns(connection, 'production_orders', {
      planned_labor_cost: 'REAL',
      planned_overhead_cost: 'REAL',
      planned_labor_hours: 'REAL',
      planned_machine_hours: 'REAL',
    })
    ensureColumns(connection, 'production_material_issues', {
      planned_base_quantity: AMOUNT,
      planned_scrap_quantity: AMOUNT,
      planned_unit_cost: AMOUNT,
      item_category: 'TEXT',
    })
    copyPlans(connection)
    // Has to follow `copyPlans`, which reads `unit_cost` as the planned price. Flour planned at 2
    // but issued at 3 would otherwise get 3 as its plan too.
    setActualIssueCosts(connection)
  },
}

/**
 * Copies the planned quantities and costs of released orders from their bills of materials, so that
 * later changes of a bill no longer affect them. Drafts keep following their bill, and so do orders
 * without a list of materials.
 */
function copyPlans(connection: Connection): void {
  // Lines come before orders, because the second statement fills the `planned_labor_cost` that
  // both require to be null. `share` is the scrap percentage averaged by quantity over the bill
  // items of a material, or 0 without such items: at 10 percent, 11 planned units become 10 and 1
  // of scrap. A target or yield of 0 or null counts as 1, so the number of batches is never
  // divided by zero.
  connection.exec(`
    UPDATE production_material_issues AS line SET
      planned_base_quantity = planned_quantity / (1 + share),
      planned_scrap_quantity = planned_quantity - planned_quantity / (1 + share),
      planned_unit_cost = COALESCE(NULLIF(line.unit_cost, 0), cost_price, 0),
      item_category = category
    FROM (
      SELECT line.id, product.cost_price, MAX(item.item_category) AS category,
        COALESCE(SUM(item.quantity * item.scrap_percentage) / NULLIF(SUM(item.quantity), 0), 0) / 100 AS share
      FROM production_material_issues line
      JOIN production_orders own ON own.id = line.production_order_id
        AND own.status <> 'DRAFT' AND own.planned_labor_cost IS NULL
      LEFT JOIN products product ON product.id = line.product_id
      LEFT JOIN bom_items item ON item.bom_id = own.bom_id AND item.raw_material_id = line.product_id
      GROUP BY line.id
    ) known WHERE known.id = line.id;

    UPDATE production_orders AS own SET
      planned_labor_cost = COALESCE(bom.labor_cost, 0) * batches,
      planned_overhead_cost = COALESCE(bom.overhead_cost, 0) * batches,
      planned_labor_hours = COALESCE(bom.standard_labor_hours, 0) * batches,
      planned_machine_hours = COALESCE(bom.standard_machine_hours, 0) * batches
    FROM (
      SELECT planned.id AS order_id, bom.*,
        COALESCE(NULLIF(planned.target_quantity, 0), 1) / COALESCE(NULLIF(bom.yield_quantity, 0), 1) AS batches
      FROM production_orders planned JOIN boms bom ON bom.id = planned.bom_id
    ) bom
    WHERE bom.order_id = own.id AND own.status <> 'DRAFT' AND own.planned_labor_cost IS NULL AND own.id IN (
      SELECT production_order_id FROM production_material_issues WHERE planned_quantity > 0);
  `)
}

/** Replaces the planned costs on material lines with the actual costs from the stock moves. */
function setActualIssueCosts(connection: Connection): void {
  // Issues add and returns subtract, both in quantity and in cost. Lines without moves, or whose
  // material has all come back, keep their old costs, since the net quantity must exceed 0.0001
  // before the cost is divided by it.
  connection.exec(`
    UPDATE production_material_issues AS line SET unit_cost = cost / quantity, total_cost = cost
    FROM (
      SELECT line.id, SUM(CASE move.type WHEN 'OUT' THEN move.quantity ELSE -move.quantity END) AS quantity,
        SUM(CASE move.type WHEN 'OUT' THEN move.quantity ELSE -move.quantity END * move.unit_cost) AS cost
      FROM production_material_issues line
      JOIN production_orders own ON own.id = line.production_order_id
      JOIN stock_moves move ON move.company_id = own.company_id AND move.reference_id = own.id
        AND move.product_id = line.product_id
        AND (move.type = 'OUT' OR move.reference_type IN ('PRODUCTION_RETURN', 'PRODUCTION_REVERSAL'))
      GROUP BY line.id
    ) moved WHERE moved.id = line.id AND moved.quantity > 0.0001 AND moved.cost >= 0;
  `)
}
