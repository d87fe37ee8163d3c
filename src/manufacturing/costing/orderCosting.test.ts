import assert from 'node:assert/strict'
import { describe, it } from 'node:test'
import { COMPANY, OTHER_COMPANY } from '../../../tests/harness.ts'
import { insertRow, updateRow } from '../../db/rows.ts'
import type { Row } from '../../db/sql.ts'
import {
  type BillComponent,
  type ClassifiedOrder,
  classifyOrderMaterialIssues,
  isPackagingCheck,
  type Material,
  type MaterialLine,
  type ScrapLog,
} from './classification.ts'
import { calculateProductionOrderCosting } from './orderCosting.ts'
import { planByBill } from './plan.ts'

const flour: Material = {
  id: 'flour',
  name: 'دقيق',
  sku: null,
  unit: 'kg',
  cost_price: 2,
  item_type: null,
  isPackaging: false,
}
const box: Material = { ...flour, id: 'box', cost_price: 0.5, isPackaging: true }

const component = (material: Material, quantity: number, scrap_percentage = 0): BillComponent => ({
  material,
  quantity,
  scrap_percentage,
  unit: material.unit,
  item_category: 'MATERIAL',
  notes: null,
})
const issue = (
  material: Material,
  planned_quantity: number,
  more: Partial<MaterialLine> = {},
): MaterialLine => ({
  id: material.id,
  material,
  item_category: null,
  notes: null,
  planned_quantity,
  planned_base_quantity: planned_quantity,
  planned_scrap_quantity: 0,
  planned_unit_cost: material.cost_price,
  issued_quantity: planned_quantity,
  returned_quantity: 0,
  scrap_quantity: 0,
  unit_cost: material.cost_price,
  ...more,
})
const log = (quantity: number, scrap_cost: number, more: Partial<ScrapLog> = {}): ScrapLog => ({
  product_id: flour.id,
  quantity,
  scrap_cost,
  is_recoverable: 0,
  recoverable_value: 0,
  ...more,
})

interface Case {
  order?: Partial<ClassifiedOrder>
  components?: BillComponent[]
  issues?: MaterialLine[]
  logs?: ScrapLog[]
  allocated?: number
  /** The first three are amounts of money. */
  costs: [material: number, packaging: number, scrap: number, scrapQuantity: number]
  recoverable?: number
}

describe('the material costs of an order', () => {
  const wasteful = [component(flour, 10, 10)]
  const withScrap = { planned_base_quantity: 10, planned_scrap_quantity: 1 }
  const exact = [component(flour, 100)]
  const cases: Record<string, Case> = {
    'issued as planned, including scrap': {
      components: wasteful,
      issues: [issue(flour, 11, withScrap)],
      costs: [20, 0, 2, 1],
    },
    'partly returned': {
      components: wasteful,
      issues: [issue(flour, 11, { ...withScrap, returned_quantity: 2 })],
      costs: [16.36, 0, 1.64, 0.82],
    },
    'less scrap recorded than planned': {
      components: wasteful,
      issues: [issue(flour, 11, withScrap)],
      logs: [log(0.5, 1)],
      costs: [21, 0, 1, 0.5],
    },
    'scrap recorded, but only the net requirement issued': {
      components: wasteful,
      issues: [issue(flour, 11, { ...withScrap, issued_quantity: 10 })],
      logs: [log(0.5, 1)],
      costs: [20, 0, 1, 0.5],
    },
    'scrap allocated, but only the net requirement issued': {
      components: wasteful,
      issues: [issue(flour, 11, { ...withScrap, issued_quantity: 10 })],
      allocated: 3,
      costs: [20, 0, 3, 0],
    },
    'stored scrap cost equal to the computed one': {
      order: { actual_scrap_cost: 1.82, scrap_cost: 1.82 },
      components: wasteful,
      issues: [issue(flour, 11, { ...withScrap, issued_quantity: 10 })],
      costs: [18.18, 0, 1.82, 0.91],
    },
    'surplus issued and allocated as scrap': {
      components: exact,
      issues: [issue(flour, 100, { issued_quantity: 110, unit_cost: 2 })],
      allocated: 20,
      costs: [200, 0, 20, 10],
    },
    'planned scrap also allocated': {
      components: wasteful,
      issues: [issue(flour, 11, withScrap)],
      allocated: 2,
      costs: [20, 0, 2, 1],
    },
    'only recovered scrap': { allocated: -30, costs: [0, 0, 30, 0], recoverable: 30 },
    'recoverable scrap recorded': {
      logs: [log(1, 6, { is_recoverable: 1, recoverable_value: 4 }), log(1, 4)],
      costs: [0, 0, 8, 2],
      recoverable: 4,
    },
    'packaging, which has no scrap': {
      components: [component(box, 100, 10)],
      issues: [issue(box, 100)],
      costs: [0, 50, 0, 0],
    },
    'one material on two lines of the bill': {
      components: [component(flour, 3, 10), component(flour, 2)],
      issues: [issue(flour, 5.3, { planned_base_quantity: 5, planned_scrap_quantity: 0.3 })],
      costs: [10, 0, 0.6, 0.3],
    },
    'material missing from the bill': {
      components: wasteful,
      issues: [issue({ ...flour, id: 'x' }, 4)],
      costs: [8, 0, 0, 0],
    },
    'only a stored material cost': { order: { material_cost: 500 }, costs: [500, 0, 0, 0] },
    'a stored material cost that includes scrap': {
      order: { material_cost: 220, scrap_cost: 20 },
      components: exact,
      costs: [200, 0, 20, 0],
    },
  }
  for (const [what, { order, components, issues, logs, allocated, costs, recoverable = 0 }] of Object.entries(
    cases,
  ))
    it(`are divided: ${what}`, () => {
      const nothing = { actual_scrap_cost: 0, scrap_cost: 0, actual_material_cost: 0, material_cost: 0 }
      const own = { ...nothing, ...order }
      const split = classifyOrderMaterialIssues(own, planByBill(components ?? [], 1), issues, logs, allocated)
      const { actualDirectMaterialCost, actualPackagingIssuesCost, actualScrapCost, actualScrapQuantity } =
        split
      const found = [
        actualDirectMaterialCost,
        actualPackagingIssuesCost,
        actualScrapCost,
        actualScrapQuantity,
      ]
      assert.deepEqual(
        found.map((value) => Number(value.toFixed(2))),
        costs,
      )
      assert.equal(split.recoverableScrap, recoverable)
    })

  it('count as packaging by item type or, without one, by category', () => {
    const isPackaging = (item_type: string, category: string) => isPackagingCheck({ item_type, category })
    assert.deepEqual(
      [
        isPackaging('PACKAGING', ''),
        isPackaging('', 'كرتون مضلع'),
        isPackaging('RAW_MATERIAL', 'كرتون مضلع'),
        isPackaging('', 'سكر'),
      ],
      [true, true, false, false],
    )
  })
})

describe('the costing of an order', () => {
  const company_id = COMPANY
  const product = (id: string, more: Row) => insertRow('products', { id, company_id, name: id, ...more })
  product('prd_cake', { item_type: 'FINISHED_GOODS' })
  product('prd_a', { cost_price: 2, item_type: 'RAW_MATERIAL' })
  product('prd_b', { cost_price: 0.5, item_type: 'RAW_MATERIAL' })
  insertRow('cost_centers', {
    id: 'cc',
    company_id,
    code: 'cc',
    name: 'الفرن',
    hourly_labor_rate: 25,
    overhead_rate_per_hour: 3,
    allocation_basis: 'units_produced',
  })

  let made = 0
  function order(more: Row = {}, bill: Row = {}): string {
    const id = `pord_${++made}`
    const bom_id = `bom_${made}`
    const costs = { yield_quantity: 10, labor_cost: 20, overhead_cost: 10 }
    insertRow('boms', {
      id: bom_id,
      company_id,
      code: bom_id,
      name: bom_id,
      finished_product_id: 'prd_cake',
      ...costs,
      ...bill,
    })
    const lines: Row[] = [
      { raw_material_id: 'prd_a', quantity: 5, scrap_percentage: 10 },
      { raw_material_id: 'prd_b', quantity: 10, item_category: 'PACKAGING' },
    ]
    for (const [i, line] of lines.entries()) insertRow('bom_items', { id: `${bom_id}_${i}`, bom_id, ...line })
    insertRow('production_orders', {
      id,
      company_id,
      order_number: id,
      bom_id,
      product_id: 'prd_cake',
      target_quantity: 20,
      status: 'IN_PROGRESS',
      ...more,
    })
    return id
  }

  function issued(production_order_id: string): void {
    const lines = { prd_a: [11, 2], prd_b: [20, 0.5] }
    for (const [product_id, [quantity = 0, unit_cost]] of Object.entries(lines)) {
      const quantities = { planned_quantity: quantity, issued_quantity: quantity, unit_cost }
      insertRow('production_material_issues', {
        id: production_order_id + product_id,
        production_order_id,
        product_id,
        ...quantities,
      })
    }
  }

  let allocations = 0
  const allocate = (production_order_id: string, cost_type: string, amount: number) =>
    insertRow('production_cost_allocations', {
      id: `pca_${++allocations}`,
      company_id,
      production_order_id,
      cost_type,
      amount,
    })

  const costOf = (id: string) => calculateProductionOrderCosting(COMPANY, id)

  it('shows no variance if materials were issued as planned', () => {
    const id = order()
    issued(id)
    const cost = costOf(id)
    // Some of these names are used only by readers of answers.
    assert.partialDeepStrictEqual(cost, {
      direct_materials_cost: 20,
      packaging_cost: 10,
      scrap_cost: 2,
      direct_labor_cost: 40,
      manufacturing_overhead_cost: 20,
      plannedTotalCost: 92,
      actualTotalCost: 92,
      totalVariance: 0,
      plannedUnitCost: 4.6,
      actualUnitCost: 0,
    })
    assert.deepEqual(
      [cost.costStatus, cost.laborStatus, cost.overheadStatus, cost.packagingStatus],
      ['IN_PROGRESS', 'RECORDED', 'ALLOCATED', 'RECORDED'],
    )
    assert.equal(cost.materialComponents[0]?.goodConsumedQty, 10)
    updateRow('production_orders', id, { produced_quantity: 18 })
    assert.equal(costOf(id).costPerGoodFinishedUnit, 5.1111)
  })

  const cases: [string, Row, Row, number, number][] = [
    ['no actual labour or overhead for a draft', { status: 'DRAFT' }, {}, 0, 0],
    ['the standard costs of the bill after the release', { status: 'RELEASED' }, {}, 40, 20],
    [
      'actual hours at the rates of the cost centre',
      { actual_labor_hours: 6, cost_center_id: 'cc' },
      {},
      150,
      60,
    ],
    [
      'actual hours at the labour rate of the bill',
      { actual_labor_hours: 6 },
      { labor_cost: 40, standard_labor_hours: 4 },
      60,
      20,
    ],
    ['overhead per produced unit', { produced_quantity: 40, cost_center_id: 'cc' }, {}, 40, 120],
    ['stored costs if there are no others', { status: 'DRAFT', labor_cost: 7, overhead_cost: 8 }, {}, 7, 8],
  ]
  for (const [what, row, bill, labor, overhead] of cases)
    it(`uses ${what}`, () => {
      const { actualLaborCost, actualTotalOverheadCost } = costOf(order(row, bill))
      assert.deepEqual([actualLaborCost, actualTotalOverheadCost], [labor, overhead])
    })

  it('uses allocated costs instead of the standard costs of the bill', () => {
    const id = order()
    for (const [type, amount] of [
      ['labor', 100],
      ['LABOR', 5],
      ['MACHINE', 7],
      ['RENT', 900],
    ] as const)
      allocate(id, type, amount)
    const { actualLaborCost, actualMachineCost, actualTotalOverheadCost, costAllocations } = costOf(id)
    assert.deepEqual(
      [actualLaborCost, actualMachineCost, actualTotalOverheadCost, costAllocations.length],
      [105, 7, 7, 4],
    )
    allocate(id, 'LABOR', -105)
    assert.equal(costOf(id).actualLaborCost, 40)
  })

  it('keeps the total unchanged by recovered scrap', () => {
    const id = order()
    const before = costOf(id).totalActualProductionCost
    allocate(id, 'SCRAP', -30)
    const { recoverableScrapCost, actualScrapCost, totalActualProductionCost } = costOf(id)
    assert.deepEqual([recoverableScrapCost, actualScrapCost, totalActualProductionCost], [30, 30, before])
  })

  it('refuses orders that are missing or belong to another company', () => {
    const id = order()
    for (const [company, name] of [
      [OTHER_COMPANY, id],
      [COMPANY, 'x'],
    ] as const)
      assert.throws(() => calculateProductionOrderCosting(company, name), /أمر التصنيع غير موجود/)
  })
})
