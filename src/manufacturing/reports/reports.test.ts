/** Reports on orders and materials of a small bakery. The expected figures were calculated by hand. */
import assert from 'node:assert/strict'
import { before, describe, it, mock } from 'node:test'
import { addBusyWorkshop } from '../../../tests/busyWorkshop.ts'
import { COMPANY, ctxOf, OTHER_COMPANY, PLATFORM_ADMIN, startServer } from '../../../tests/harness.ts'
import { addBill, addOrder, BAG, BREAD, FLOUR, SALT, SHOP, STORE, stockUp } from '../../../tests/workshop.ts'
import { db } from '../../db/connections.ts'
import { insertRow, updateRow } from '../../db/rows.ts'
import type { Row } from '../../db/sql.ts'
import { cancelProductionOrder } from '../orders/ending.ts'
import { issueMaterialsToProduction } from '../orders/issue.ts'
import { releaseProductionOrder } from '../orders/lifecycle.ts'
import { receiveFinishedGoods } from '../orders/receipt.ts'
import { returnMaterialsFromProduction } from '../orders/returns.ts'
import { recordScrapAndLoss } from '../orders/scrap.ts'
import { readFilters, resolveDateRange } from './filters.ts'
import { getReport, REPORTS } from './registry.ts'
import { openRun } from './run.ts'

type Query = Record<string, string>
type ReportResult = Record<'summary' | 'filterOptions', Row> & Record<'rows' | 'incidentRows', Row[]>

const report = async (key: string, query: Query = {}, companyId = COMPANY) =>
  (await getReport(
    key,
    openRun(companyId, readFilters({ fiscalYearId: 'ALL', ...query })),
  )) as unknown as ReportResult

const ctx = ctxOf()

/**
 * Ten loaves take 10 bags at 0.5 and 5 kg of flour at 2 plus 10 % scrap, with 4 for labour and 2 for
 * overhead.
 */
const bread = addBill({
  items: [
    { rawMaterialId: BAG, quantity: 10, itemCategory: 'PACKAGING' },
    { rawMaterialId: FLOUR, quantity: 5, scrapPercentage: 10 },
  ],
})
stockUp(FLOUR, 65)
stockUp(BAG, 100)

/** Received 55 kg of flour, returned 5 and lost 3. 60 of 100 loaves are finished, and 2 were rejected. */
const started = releaseProductionOrder(ctx, addOrder(bread, 100).id).id
issueMaterialsToProduction(ctx, started, {})
returnMaterialsFromProduction(ctx, started, { items: [{ productId: FLOUR, quantity: 5 }] })
recordScrapAndLoss(ctx, started, { productId: FLOUR, quantity: 3, reason: 'رطوبة', date: '2026-03-05' })
receiveFinishedGoods(ctx, started, {
  quantity: 60,
  rejectedQuantity: 2,
  lotNumber: 'L-7',
  date: '2026-03-05',
})

const draft = addOrder(bread, 20).id
const cancelled = addOrder(bread, 10).id
cancelProductionOrder(ctx, cancelled, {})

// All rows get a date in the active fiscal year.
for (const [table, column] of [
  ['boms', 'created_at'],
  ['production_orders', 'created_at'],
  ['production_material_issues', 'created_at'],
  ['production_scrap_logs', 'created_at'],
  ['production_finished_goods_receipts', 'received_at'],
  ['production_material_returns', 'returned_at'],
  ['stock_moves', 'created_at'],
] as const)
  db.run(`UPDATE ${table} SET ${column} = '2026-03-05 10:00:00'`)

describe('the reports of a small bakery', () => {
  /** By report key: the expected totals, and the expected figures of the started order and its flour. */
  const EXPECTED: Record<string, { summary: Row; row: Row; rows: number }> = {
    production_order_register: {
      summary: {
        totalOrders: 3,
        cancelledOrdersCount: 1,
        totalTargetQty: 120,
        overallProgress: 50,
        totalPlannedCost: 264,
        totalPlannedScrapCost: 10,
        totalScrapCost: 6,
        totalScrapVariance: -4,
        totalActualCost: 210,
        netVariance: -10,
        variancePercentage: -3.79,
      },
      // 47 kg of flour became bread.
      row: {
        progressPercentage: 60,
        plannedCost: 220,
        materialCost: 94,
        packagingCost: 50,
        scrapCost: 6,
        laborCost: 40,
        overheadCost: 20,
        actualCost: 210,
        varianceCost: -10,
        unitCost: 2.134,
        wipCost: 75.96,
      },
      rows: 3,
    },
    material_requirements_report: {
      summary: {
        distinctMaterialsCount: 2,
        totalBaseRequiredCost: 180,
        totalGrossEstimatedCost: 192,
        totalNetRemainingCost: 42,
      },
      row: { baseRequiredQty: 50, grossRequiredQty: 55, alreadyIssuedQty: 50, remainingRequiredQty: 5 },
      rows: 4,
    },
    actual_material_consumption: {
      summary: { totalPlannedCost: 150, totalActualCost: 144, totalScrapCost: 6, netVariance: -6 },
      row: {
        plannedQuantity: 50,
        grossPlannedQuantity: 55,
        totalDischargedQuantity: 50,
        scrapQuantity: 3,
        goodConsumedQuantity: 47,
        directMaterialCost: 94,
        totalDischargedCost: 100,
      },
      rows: 2,
    },
    // 60 loaves take their share of the 204 in progress. The flour suffices for 91 loaves, so their share of
    // it is 62.04.
    finished_production_quantities: {
      summary: { totalAcceptedQuantity: 60, rejectionRate: 3.23, totalValuation: 128.04 },
      row: { unitCost: 2.134, lotNumber: 'L-7', warehouseId: SHOP },
      rows: 1,
    },
    scrap_and_loss_report: {
      summary: {
        totalOrdersEvaluated: 2,
        // Without the draft, which has issued nothing yet.
        totalPlannedScrapCost: 10,
        totalActualScrapCost: 6,
        netScrapCostVariance: -4,
        scrapCostVariancePercentage: -40,
        withinAllowanceCount: 2,
        totalLossIncidents: 2,
      },
      row: { plannedScrapQuantity: 5, actualScrapQuantity: 3, scrapCostVariance: -4, scrapStatus: 'SAVINGS' },
      rows: 4,
    },
    planned_vs_actual_material_consumption: {
      summary: { itemsEvaluated: 4, totalPlannedCost: 180, netVarianceCost: -6, pendingCount: 2 },
      row: { quantityVariance: -3, variancePercentage: -6, costVariance: -6, efficiencyStatus: 'FAVORABLE' },
      rows: 4,
    },
  }
  for (const [key, { summary, row, rows }] of Object.entries(EXPECTED))
    it(key, async () => {
      const found = await report(key)
      assert.partialDeepStrictEqual(found.summary, summary)
      assert.equal(found.rows.length, rows)
      const own = found.rows.find(
        ({ orderId, rawMaterialId = FLOUR }) => orderId === started && rawMaterialId === FLOUR,
      )
      assert.partialDeepStrictEqual(own, row)
    })

  it('bom_recipe_report', async () => {
    const { summary, rows } = await report('boms')
    assert.partialDeepStrictEqual(summary, { totalBoms: 1, totalComponents: 2, averageBatchCost: 22 })
    const costs = { rawMaterialCost: 10, packagingCost: 5, scrapCost: 1, laborCost: 4, overheadCost: 2 }
    assert.partialDeepStrictEqual(rows[0], { ...costs, totalBatchCost: 22, standardUnitCost: 2.2 })
  })

  it('raw_material_availability_and_shortages', async () => {
    const { summary, rows } = await report('shortages')
    assert.partialDeepStrictEqual(summary, { shortageItemsCount: 2, totalShortageValue: 12 })
    const [bag, flour] = rows
    assert.partialDeepStrictEqual(bag, { shortageQuantity: 20, stockStatus: 'CRITICAL_SHORTAGE' })
    assert.partialDeepStrictEqual(flour, {
      availableWarehouseStock: 15,
      coveragePercentage: 93.75,
      stockStatus: 'PARTIAL',
    })
    assert.equal((await report('4', { warehouseId: SHOP, shortageOnly: 'true' })).rows.length, 2)
    updateRow('warehouses', STORE, { is_active: 0 })
    assert.partialDeepStrictEqual((await report('4')).rows[1], {
      availableWarehouseStock: 0,
      companyWideStock: 15,
    })
    updateRow('warehouses', STORE, { is_active: 1 })
  })

  it('list each single loss', async () => {
    const [scrap, rejected] = (await report('scrap')).incidentRows
    assert.partialDeepStrictEqual(scrap, { lossCategory: 'OPERATIONAL_SCRAP', scrapCost: 6, reason: 'رطوبة' })
    assert.partialDeepStrictEqual(rejected, { quantity: 2, scrapCost: 4.27, wastePercentage: 2 })
  })

  it('contain no data of another company', async () => {
    for (const { key } of REPORTS) {
      const { rows, filterOptions } = await report(key, {}, OTHER_COMPANY)
      assert.deepEqual([rows, filterOptions.products], [[], []], key)
    }
  })
})

describe('filters', () => {
  const cases: [key: string, query: Query, rows: number][] = [
    ['1', { status: 'CANCELLED' }, 1],
    ['1', { productId: FLOUR }, 3],
    ['1', { productId: SALT }, 0],
    ['1', { category: 'PACKAGING' }, 3],
    ['1', { category: 'SERVICE' }, 0],
    ['1', { warehouseId: SHOP }, 3],
    ['1', { warehouseId: 'x' }, 0],
    ['1', { search: 'المعرض' }, 3],
    ['1', { bomId: bread }, 3],
    ['1', { bomId: 'x' }, 0],
    // One of the three orders is still open.
    ['1', { dateFrom: '2026-03-02' }, 1],
    ['1', { dateFrom: '2030-01-01', fiscalYearId: 'ALL' }, 1],
    ['1', { dateTo: '2026-03-01' }, 3],
    ['1', { dateTo: '2026-02-28' }, 0],
    // The active fiscal year is 2026.
    ['1', { fiscalYearId: '' }, 3],
    ['1', { fiscalYearId: '2025' }, 0],
    ['2', { status: 'COMPLETED' }, 0],
    ['2', { dateFrom: '2026-03-06' }, 1],
    ['2', { dateTo: '2026-02-28' }, 0],
    ['2', { search: FLOUR }, 1],
    ['3', { orderId: cancelled }, 2],
    ['3', { productId: FLOUR }, 2],
    ['3', { category: 'FINISHED_GOODS' }, 4],
    ['3', { category: 'RAW_MATERIAL' }, 2],
    ['5', { finishedProductId: FLOUR }, 0],
    ['5', { rawMaterialId: FLOUR }, 1],
    ['6', { rawMaterialId: FLOUR }, 1],
    ['6', { dateTo: '2026-03-04' }, 0],
    ['7', { status: 'CANCELLED' }, 2],
    ['7', { productId: BAG }, 2],
    ['8', { productId: BREAD }, 4],
    ['8', { orderId: cancelled }, 2],
  ]
  it('limit the rows of a report', async () => {
    for (const [key, query, rows] of cases)
      assert.equal((await report(key, query)).rows.length, rows, `${key} ${JSON.stringify(query)}`)
  })

  it('derive the date range from year, period and dates', () => {
    const year = { company_id: COMPANY, is_active: 0 }
    insertRow('fiscal_years', {
      id: 'fy_x',
      name: '2024/2025',
      start_date: '2024-07-01',
      end_date: '2025-06-30',
      ...year,
    })
    insertRow('accounting_periods', {
      id: 'ap_x',
      company_id: COMPANY,
      fiscal_year_id: 'fy_x',
      name: 'يوليو',
      start_date: '2024-07-01',
      end_date: '2024-07-31',
    })
    const ranges: [Query, string | null, string | null][] = [
      [{}, '2026-01-01', '2026-12-31'],
      [{ fiscalYearId: 'ALL', periodId: 'ap_x' }, null, null],
      [{ fiscalYearId: '2023', periodId: 'ap_x' }, '2024-07-01', '2024-07-31'],
      [{ periodId: 'x', dateTo: '2026-02-01' }, null, '2026-02-01'],
      [{ fiscalYearId: '2024/2025' }, '2024-07-01', '2025-06-30'],
      [{ fiscalYearId: 'سنة 2023-2024' }, '2023-01-01', '2023-12-31'],
      [{ fiscalYearId: 'x', dateFrom: ' 2026-02-01 ' }, '2026-02-01', null],
      [{ dateFrom: '2025-01-01', dateTo: '2027-01-01' }, '2026-01-01', '2026-12-31'],
      [{ dateFrom: '2027-01-01' }, '2027-01-01', '2026-12-31'],
    ]
    for (const [query, dateFrom, dateTo] of ranges)
      assert.deepEqual(
        resolveDateRange(COMPANY, readFilters(query)),
        { dateFrom, dateTo },
        JSON.stringify(query),
      )
  })

  it('offer only existing values', async () => {
    updateRow('products', SALT, { category: 'Spices', is_active: 0 })
    insertRow('boms', {
      id: 'bom_old',
      company_id: COMPANY,
      code: 'old',
      name: 'old',
      finished_product_id: BREAD,
      created_at: '2019-05-05 10:00:00',
    })
    const made = { reference_type: 'PRODUCTION_ORDER', created_at: '2018-05-05 10:00:00' }
    insertRow('stock_moves', { id: 'old', company_id: COMPANY, ...made })
    const all = (await report('1')).filterOptions as unknown as Record<string, Row[]>
    const codes = (list = 'categories') => all[list]?.map(({ code }) => code)
    assert.deepEqual(codes(), ['FINISHED_GOODS', 'RAW_MATERIAL', 'PACKAGING', 'CAT:Spices'])
    assert.deepEqual(codes('statuses'), [
      'COMPLETED',
      'CANCELLED',
      'PARTIALLY_COMPLETED',
      'DRAFT',
      'IN_PROGRESS',
      'RELEASED',
    ])
    assert.deepEqual(
      all.fiscalYears?.map(({ id, name }) => [id, name]),
      [
        ['fy_2026', 'سنة 2026'],
        ['fy_x', '2024/2025'],
        ['2019', 'السنة المالية 2019'],
        ['2018', 'السنة المالية 2018'],
      ],
    )
    const productsFor = async (query: Query) =>
      ((await report('1', query)).filterOptions.products as unknown as Row[]).map(({ id }) => id)
    assert.deepEqual(await productsFor({}), [BAG, BREAD, FLOUR, SALT])
    assert.deepEqual(await productsFor({ warehouseId: STORE }), [BAG, FLOUR])
    assert.deepEqual(await productsFor({ warehouseId: SHOP, category: 'FINISHED_GOODS' }), [BREAD])
  })
})

describe('a material on two lines of a bill', () => {
  let orderId = ''
  before(() => {
    const items = [
      { rawMaterialId: SALT, quantity: 6, scrapPercentage: 10 },
      { rawMaterialId: SALT, quantity: 4 },
    ]
    stockUp(SALT, 100)
    orderId = releaseProductionOrder(ctx, addOrder(addBill({ items }), 10).id).id
    issueMaterialsToProduction(ctx, orderId, { items: [{ productId: SALT, quantity: 6.6 }] })
    // Only one bill of a product can be active, so the previous one is activated again.
    updateRow('boms', bread, { is_active: 1 })
  })

  it('counts once in requirements, consumption and scrap', async () => {
    for (const [key, expected] of [
      ['3', { alreadyIssuedQty: 6.6, remainingRequiredQty: 4 }],
      ['5', { issuedQuantity: 6.6, plannedQuantity: 10 }],
      ['7', { plannedScrapQuantity: 0.6, plannedScrapPercentage: 6 }],
      ['8', { issuedQuantity: 6.6, grossPlannedQuantity: 10.6 }],
    ] as const) {
      const { rows } = await report(key, { orderId })
      assert.equal(rows.length, 1, key)
      assert.partialDeepStrictEqual(rows[0], expected)
    }
  })
})

it('scrap without a material has a row of its own', async () => {
  insertRow('production_cost_allocations', {
    id: 'pca_scrap',
    company_id: COMPANY,
    production_order_id: draft,
    cost_type: 'SCRAP',
    amount: 500,
  })
  const ownLine = async (query: Query) =>
    (await report('7', query)).rows.find(({ rawMaterialId }) => rawMaterialId === null)
  const expected = {
    actualScrapQuantity: 1,
    actualScrapCost: 500,
    scrapVariancePercentage: 100,
    unitCost: 500,
  }
  assert.partialDeepStrictEqual(await ownLine({ orderId: draft }), expected)
  // Scrap of a material that the filters hide must not appear as scrap without a material.
  assert.equal(await ownLine({ orderId: started, productId: BAG }), undefined)
})

it('rows of an order without a bill show its remaining data', async () => {
  const { id: orderId } = addOrder(bread, 10)
  updateRow('production_orders', orderId, { bom_id: null })
  const flour = (await report('8', { orderId, rawMaterialId: FLOUR })).rows[0]
  assert.partialDeepStrictEqual(flour, { plannedQuantity: 5.5, plannedScrapQuantity: 0, plannedCost: 11 })
  assert.deepEqual((await report('1', { orderId })).rows, [])
})

it('the number of queries does not grow with the number of orders', async () => {
  const all = mock.method(db, 'all')
  const get = mock.method(db, 'get')
  const queries = async () => {
    const counts: Record<string, number> = {}
    for (const { key } of REPORTS) {
      const before = all.mock.callCount() + get.mock.callCount()
      await report(key, { category: 'RAW_MATERIAL', warehouseId: STORE, search: 'prd' })
      counts[key] = all.mock.callCount() + get.mock.callCount() - before
    }
    return counts
  }
  const before = await queries()
  for (let i = 0; i < 5; i++) addOrder(bread, 10)
  assert.deepEqual(await queries(), before)
  mock.restoreAll()
})

it('hundreds of orders are read in batches, and each keeps its own figures', async () => {
  addBusyWorkshop(450, 2)
  for (const [key, count, cost] of [
    ['1', 450, 'actualCost'],
    ['5', 900, 'actualCost'],
    ['7', 900, 'actualScrapCost'],
    ['8', 900, 'plannedCost'],
  ] as const) {
    const { rows } = await report(key, { search: 'صنف' })
    assert.equal(rows.length, count, key)
    assert.equal(new Set(rows.map((row) => row[cost])).size, 1, key)
  }
  const numbers = (await report('8', { search: 'صنف' })).rows.map(({ orderNumber }) => orderNumber)
  assert.deepEqual(numbers, numbers.toSorted())
})

it('reports are available by key, alias and number, but only with a company', async () => {
  const server = await startServer()
  const path = 'tenant/manufacturing-reports/'
  for (const name of ['7', 'scrap', 'scrap_and_loss_report'])
    assert.equal(
      (await server.api<{ reportKey: string }>('GET', path + name)).data.reportKey,
      'scrap_and_loss_report',
    )
  assert.partialDeepStrictEqual(await server.api('GET', `${path}07`), {
    status: 400,
    message: 'تقرير التصنيع غير معروف: 07',
  })
  const catalog = await server.api<{ num: number }[]>('GET', `${path}catalog`, undefined, PLATFORM_ADMIN)
  assert.deepEqual(
    catalog.data.map(({ num }) => num),
    Array.from({ length: 15 }, (_, i) => i + 1),
  )
  assert.partialDeepStrictEqual(await server.api('GET', `${path}lookups`, undefined, PLATFORM_ADMIN), {
    status: 400,
    message: 'معرف الشركة مطلوب.',
  })
})
