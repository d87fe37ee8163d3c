/** What 10,000 orders with 20 materials each have cost, and their list, which shows it. */
import { report } from '../../../tests/bench.ts'
import { COMPANY } from '../../../tests/company.ts'
import { db } from '../../db/connections.ts'
import { insertRow } from '../../db/rows.ts'
import { getProductionOrders } from './orders.ts'
import { loadOrderCostingInputs } from '../costing/inputs.ts'
import { costOrder } from '../costing/orderCosting.ts'

const ORDERS = 10_000
const MATERIALS = 20
const BILLS = 50

const numbers = (count: number) =>
  `WITH RECURSIVE n(i) AS (SELECT 0 UNION ALL SELECT i + 1 FROM n WHERE i < ${count - 1})`

db.transaction(() => {
  db.run(
    `${numbers(BILLS * (MATERIALS + 1))} INSERT INTO products (id, company_id, sku, name, category, cost_price)
     SELECT 'prd_' || i, ?, 'P-' || i, 'صنف ' || i, 'خامات', 3 FROM n`,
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
      finished_product_id: `prd_${bill}`,
      ...amounts,
    })
  }
  db.run(
    `${numbers(BILLS * MATERIALS)} INSERT INTO bom_items (id, bom_id, raw_material_id, quantity, scrap_percentage)
     SELECT 'bi_' || i, 'bom_' || (i / ${MATERIALS}), 'prd_' || (i + ${BILLS}), 2, 5 FROM n`,
  )
  db.run(
    `${numbers(ORDERS)} INSERT INTO production_orders (id, company_id, order_number, bom_id, product_id,
       target_quantity, status, start_date)
     SELECT 'pord_' || i, ?, 'PRD-' || i, 'bom_' || (i % ${BILLS}), 'prd_' || (i % ${BILLS}), 100, 'IN_PROGRESS',
       '2026-03-01' FROM n`,
    COMPANY,
  )
  db.run(
    `${numbers(ORDERS * MATERIALS)} INSERT INTO production_material_issues (id, production_order_id, product_id,
       planned_quantity, issued_quantity, unit_cost, status)
     SELECT 'pmi_' || i, 'pord_' || (i / ${MATERIALS}),
       'prd_' || ((i / ${MATERIALS}) % ${BILLS} * ${MATERIALS} + i % ${MATERIALS} + ${BILLS}), 21, 21, 3, 'COMPLETED'
     FROM n`,
  )
})


import { Session } from 'node:inspector/promises'
const session = new Session(); session.connect()
getProductionOrders(COMPANY)
await session.post('Profiler.enable'); await session.post('Profiler.start')
for (let i=0;i<6;i++) getProductionOrders(COMPANY)
const { profile } = await session.post('Profiler.stop') as any
const self = new Map<string, number>()
const byId = new Map(profile.nodes.map((n: any) => [n.id, n]))
profile.samples.forEach((id: number, k: number) => { const n: any = byId.get(id); const f = n.callFrame; const key = f.functionName + ' ' + f.url.split('/').pop() + ':' + f.lineNumber; self.set(key, (self.get(key) ?? 0) + profile.timeDeltas[k]) })
console.log([...self].sort((a,b)=>b[1]-a[1]).slice(0,22).map(([k,v]) => (v/6000).toFixed(0)+' ms '+k).join('\n'))
