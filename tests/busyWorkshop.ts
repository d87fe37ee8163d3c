/** Production data for benchmarks. */
import { db } from '../src/db/connections.ts'
import { insertRow } from '../src/db/rows.ts'
import { COMPANY } from './company.ts'

const BILLS = 50

const numbers = (count: number) =>
  `WITH RECURSIVE n(i) AS (SELECT 0 UNION ALL SELECT i + 1 FROM n WHERE i < ${count - 1})`

/** Adds orders in progress: each has its materials issued, some scrap, and half of its goods received. */
export function addBusyWorkshop(orders: number, materials: number): void {
  db.transaction(() => {
    insertRow('warehouses', { id: 'wh_main', company_id: COMPANY, code: 'W', name: 'المخزن' })
    db.run(
      `${numbers(BILLS * (materials + 1))} INSERT INTO products (id, company_id, sku, name, category, cost_price)
       SELECT 'made_' || i, ?, 'M-' || i, 'صنف ' || i, 'خامات', 3 FROM n`,
      COMPANY,
    )
    for (let bill = 0; bill < BILLS; bill++) {
      const id = `bom_${bill}`
      const amounts = { yield_quantity: 10, labor_cost: 20, overhead_cost: 10 }
      insertRow('boms', {
        id,
        company_id: COMPANY,
        code: id,
        name: id,
        finished_product_id: `made_${bill}`,
        ...amounts,
      })
    }
    db.run(
      `${numbers(BILLS * materials)} INSERT INTO bom_items (id, bom_id, raw_material_id, quantity, scrap_percentage)
       SELECT 'bi_' || i, 'bom_' || (i / ${materials}), 'made_' || (i + ${BILLS}), 2, 5 FROM n`,
    )
    db.run(
      `${numbers(orders)} INSERT INTO production_orders (id, company_id, order_number, bom_id, product_id,
         target_quantity, status, start_date, planned_labor_cost, planned_overhead_cost)
       SELECT 'pord_' || i, ?, 'PRD-' || i, 'bom_' || (i % ${BILLS}), 'made_' || (i % ${BILLS}), 100, 'IN_PROGRESS',
         '2026-03-01', 200, 100 FROM n`,
      COMPANY,
    )
    db.run(
      `${numbers(orders * materials)} INSERT INTO production_material_issues (id, production_order_id, product_id,
         planned_quantity, planned_base_quantity, planned_scrap_quantity, planned_unit_cost, issued_quantity, unit_cost,
         status)
       SELECT 'pmi_' || i, 'pord_' || (i / ${materials}),
         'made_' || ((i / ${materials}) % ${BILLS} * ${materials} + i % ${materials} + ${BILLS}), 21, 20, 1, 3, 21, 3, 'COMPLETED'
       FROM n`,
    )
    db.run(
      `INSERT INTO production_finished_goods_receipts (id, company_id, production_order_id, warehouse_id, product_id,
         quantity, rejected_quantity, unit_cost, total_cost)
       SELECT 'pfr_' || id, company_id, id, 'wh_main', product_id, 50, 1, 10, 500 FROM production_orders`,
    )
    db.run(
      `INSERT INTO production_scrap_logs (id, company_id, production_order_id, product_id, quantity, scrap_cost)
       SELECT 'psl_' || id, company_id, id, product_id, 1, 3 FROM production_orders`,
    )
    db.run(
      `INSERT INTO stock_moves (id, company_id, move_number, product_id, warehouse_id, type, quantity, unit_cost,
         reference_type, reference_id)
       SELECT 'sm_' || line.id, ?, 'SM-' || line.id, product_id, 'wh_main', 'OUT', issued_quantity, unit_cost,
         'PRODUCTION_ORDER', production_order_id FROM production_material_issues line`,
      COMPANY,
    )
  })
}
