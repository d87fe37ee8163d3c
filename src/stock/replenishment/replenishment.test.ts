import assert from 'node:assert/strict'
import { describe, it } from 'node:test'
import { COMPANY, ctxOf, OTHER_ADMIN, OTHER_COMPANY, startServer } from '../../../tests/harness.ts'
import { db } from '../../db/connections.ts'
import { insertRow } from '../../db/rows.ts'
import type { Row } from '../../db/sql.ts'
import { insertEntry } from '../../ledger/journal/writer.ts'
import { generateReplenishmentPlan } from './planning.ts'
import { convertPlanToPurchaseDraft, getReplenishmentPlans, type PlanAnswer } from './plans.ts'
import { getInventoryValuationReport } from './valuation.ts'

const ctx = ctxOf()
const MAIN = 'wh_main'
const SHOP = 'wh_shop'
for (const id of [MAIN, SHOP]) insertRow('warehouses', { id, company_id: COMPANY, code: id, name: id })

let products = 0
/** Creates a product with the quantities of its warehouses. */
function wood(kept: number[] = [], more: Row = {}): string {
  const id = `prd_${++products}`
  insertRow('products', { id, company_id: COMPANY, name: 'خشب', unit: 'متر', cost_price: 2, ...more })
  for (const [index, quantity] of kept.entries()) keep(id, index === 0 ? MAIN : SHOP, quantity)
  return id
}

function keep(product_id: string, warehouse_id: string, quantity: number) {
  const id = `${warehouse_id} ${product_id}`
  insertRow('warehouse_stock', { id, company_id: COMPANY, product_id, warehouse_id, quantity })
}

let orders = 0
/** Creates a production order that needs a quantity of a product, some of which was already issued. */
function need(productId: string, planned: number, issued: number, status = 'RELEASED') {
  const id = `po_${++orders}`
  insertRow('production_orders', { id, company_id: COMPANY, order_number: id, product_id: productId, status })
  const material = { production_order_id: id, product_id: productId }
  insertRow('production_material_issues', {
    id,
    ...material,
    planned_quantity: planned,
    issued_quantity: issued,
  })
}

const planOf = (productId: string) =>
  getReplenishmentPlans(COMPANY).find(({ product_id }) => product_id === productId)
const plan = (productId: string): PlanAnswer => {
  generateReplenishmentPlan(ctx)
  return planOf(productId) as PlanAnswer
}

describe('the purchase plan', () => {
  const set = { reorder_point: 10, safety_stock: 5 }
  const cases: [what: string, kept: number[], more: Row, suggested: number | undefined][] = [
    ['uses default figures if none are set', [3], {}, 12],
    ['uses the minimum quantity as reorder point', [3, 4], { min_quantity: 20 }, 18],
    ['rounds up to whole units', [7.5], set, 8],
    ['is not affected by rounding errors', [9.9], { reorder_point: 10, safety_stock: 4.9 }, 5],
    ['proposes nothing at the reorder point', [4, 6], set, undefined],
    ['uses the total of the product if warehouses have no stock', [0], { ...set, stock_quantity: 4 }, 11],
    ['treats negative stock as zero', [-5], { ...set, stock_quantity: -5 }, 15],
    ['ignores archived products', [0], { is_active: 0 }, undefined],
  ]
  for (const [what, kept, more, suggested] of cases)
    it(what, () => assert.equal(plan(wood(kept, more))?.suggested_quantity, suggested))

  it('reserves what open production orders still need, and explains it', () => {
    const productId = wood([100], { ...set, lead_time_days: 3 })
    need(productId, 80, 15)
    need(productId, 5, 10, 'IN_PROGRESS')
    need(productId, 500, 0, 'PLANNED')
    need(productId, 500, 0, 'COMPLETED')
    const { current_stock, reserved_stock, available_stock, open_orders_demand, bom_demand, ...rest } =
      plan(productId)
    assert.deepEqual(
      [current_stock, reserved_stock, available_stock, open_orders_demand, bom_demand],
      [100, 60, 40, 60, 60],
    )
    assert.deepEqual([rest.suggested_quantity, rest.estimated_cost, rest.lead_time_days], [25, 50, 3])
    assert.equal(
      rest.calculation_rationale,
      'المخزون المتاح (40 متر) يقل عن نقطة إعادة الطلب (10) مع وجود احتياج أوامر تصنيع مفتوحة (60 متر). الكمية المقترحة (25) لتغطية العجز ومخزون الأمان (5).',
    )
  })

  it('updates an open proposal until the product is no longer short', () => {
    const productId = wood([3])
    const first = generateReplenishmentPlan(ctx)
    const { id } = planOf(productId) as PlanAnswer
    db.run('UPDATE warehouse_stock SET quantity = 5 WHERE product_id = ?', productId)
    const second = generateReplenishmentPlan(ctx)
    assert.equal(second.generatedCount, first.generatedCount)
    assert.deepEqual([planOf(productId)?.id, planOf(productId)?.suggested_quantity], [id, 10])
    db.run('UPDATE warehouse_stock SET quantity = 50 WHERE product_id = ?', productId)
    const { plans, generatedCount } = generateReplenishmentPlan(ctx)
    assert.equal(generatedCount, first.generatedCount - 1)
    assert.ok(!plans.some((written) => written.id === id))
    assert.equal(planOf(productId)?.suggested_quantity, 10)
  })
})

describe('a proposal', () => {
  it('can be converted once; later a new one is created', () => {
    const { id, product_id } = plan(wood([3], { name: 'لوح' }))
    assert.throws(() => convertPlanToPurchaseDraft(ctxOf(OTHER_ADMIN), id), {
      message: 'خطة التوريد غير موجودة.',
    })
    assert.deepEqual(convertPlanToPurchaseDraft(ctx, id), {
      success: true,
      planId: id,
      suggestedQuantity: 12,
      productId: product_id,
      productName: 'لوح',
      estimatedCost: 24,
      supplierId: null,
      warehouseId: null,
      message: 'تم تحويل اقتراح الشراء للمنتج (لوح) بكمية (12) إلى طلب توريد مسودة بنجاح.',
    })
    assert.throws(() => convertPlanToPurchaseDraft(ctx, id), { message: 'الخطة محولة أو مغلقة مسبقاً.' })
    const converted = getReplenishmentPlans(COMPANY, { status: 'ORDER_CREATED' })
    assert.deepEqual(
      converted.map((taken) => taken.id),
      [id],
    )
    assert.equal(planOf(product_id), undefined)
    assert.notEqual(plan(product_id).id, id)
  })

  it('accepts only a supplier and warehouse of the company', () => {
    const { id } = plan(wood([3]))
    for (const table of ['suppliers', 'warehouses'])
      insertRow(table, { id: 'strange', company_id: OTHER_COMPANY, code: 'x', name: 'x' })
    assert.throws(() => convertPlanToPurchaseDraft(ctx, id, { supplierId: 'strange' }), { name: 'Refusal' })
    assert.throws(() => convertPlanToPurchaseDraft(ctx, id, { warehouseId: 'strange' }), { name: 'Refusal' })
    insertRow('suppliers', { id: 'sup', company_id: COMPANY, code: 's', name: 'س' })
    const { supplierId, warehouseId } = convertPlanToPurchaseDraft(ctx, id, { warehouseId: SHOP })
    assert.deepEqual([supplierId, warehouseId], ['sup', SHOP])
  })

  it('proposes the supplier who delivered the product last, and otherwise none of several', () => {
    for (const id of ['first', 'second'])
      insertRow('suppliers', { id, company_id: COMPANY, code: id, name: id })
    const proposed = (product: string) => convertPlanToPurchaseDraft(ctx, plan(product).id).supplierId
    const known = wood([3])
    const invoices = [
      ['second', 'POSTED', '2026-02-01'],
      ['first', 'POSTED', '2026-01-01'],
      ['first', 'VOID', '2026-03-01'],
    ]
    for (const [supplier_id, status, invoice_date] of invoices) {
      const id = `${supplier_id}-${invoice_date}`
      insertRow('purchase_invoices', { id, company_id: COMPANY, supplier_id, status, invoice_date })
      insertRow('purchase_invoice_lines', { id, invoice_id: id, product_id: known })
    }
    assert.deepEqual([proposed(known), proposed(wood([3]))], ['second', null])
  })
})

describe('the inventory valuation', () => {
  it('warns about unreliable figures', () => {
    const itemsOf = (productId: string) => getInventoryValuationReport(COMPANY, { productId })
    const { items, ...report } = itemsOf(wood([5, -2], { cost_price: 0 }))
    assert.deepEqual(
      items.map(({ warehouseId, quantityOnHand, warning }) => [warehouseId, quantityOnHand, warning]),
      [
        [MAIN, 5, 'تكلفة الصنف صفرية أو غير محددة (Cannot be valued reliably)'],
        [SHOP, -2, 'رصيد الصنف بالسالب بالمستودع'],
      ],
    )
    assert.deepEqual(
      [report.totalProductsCount, report.reliableProductsCount, report.unreliableProductsCount],
      [1, 0, 2],
    )
    const empty = itemsOf(wood([], { cost_price: 0 }))
    assert.deepEqual([empty.hasUnreliableValuations, empty.items.length], [false, 2])
  })

  it('compares with the balance of all inventory accounts, regardless of its filters', () => {
    const productId = wood([4, 3], { cost_price: 2.5 })
    const account = (code: string, more: Row = { is_posting: 1 }) =>
      insertRow('accounts', { id: code, company_id: COMPANY, code, name_ar: code, type: 'ASSET', ...more })
    const enter = (account_id: string, debit: number) => {
      const facts = { date: '2026-03-01', description: '', reference_type: 'ADJUSTMENT', created_by: null }
      insertEntry({ company_id: COMPANY, entry_number: `${account_id} ${debit}`, ...facts }, [
        { account_id, debit },
        { account_id: '1250', credit: debit },
      ])
    }
    account('123', { is_posting: 0 })
    account('123900')
    account('9', { is_posting: 1, parent_id: '123' })
    account('1250')
    enter('123900', 17)
    enter('9', 0.46)
    // The stored balances may belong to another fiscal year, so the report must not use them.
    db.run('UPDATE accounts SET balance = 99')
    const report = (warehouseId?: string) => getInventoryValuationReport(COMPANY, { productId, warehouseId })
    const { totalInventoryValuation, glAccount123Balance, reconciliationDiscrepancy, isReconciled } = report()
    assert.deepEqual(
      [totalInventoryValuation, glAccount123Balance, reconciliationDiscrepancy, isReconciled],
      [17.5, 17.46, 0.04, true],
    )
    enter('9', -0.01)
    assert.equal(report().isReconciled, false)
    assert.deepEqual([report(MAIN).totalInventoryValuation, report(MAIN).glAccount123Balance], [10, 17.45])
  })
})

it('checks the rights of each replenishment route', async () => {
  wood([3])
  const { api } = await startServer()
  const generated = await api<{ generatedCount: number; plans: PlanAnswer[] }>(
    'POST',
    'tenant/replenishment/generate',
  )
  const { generatedCount, plans } = generated.data
  assert.equal(generated.message, `تم توليد خطة الشراء التلقائية (${generatedCount} مقترح).`)
  const listed = await api<PlanAnswer[]>('GET', 'tenant/replenishment/plans?status=')
  const quantities = listed.data.map(({ suggested_quantity }) => suggested_quantity)
  assert.deepEqual(
    quantities,
    quantities.toSorted((a, b) => b - a),
  )
  const convert = (planId?: string) => api('POST', 'tenant/replenishment/convert', { planId })
  assert.match((await convert(plans[0]?.id)).message, /^تم تحويل اقتراح الشراء/)
  assert.deepEqual([(await convert()).status, (await convert()).message], [400, 'خطة التوريد غير موجودة.'])
  const valuation = await api<{ items: unknown[] }>(
    'GET',
    `tenant/costing/inventory-valuation?warehouseId=${MAIN}`,
  )
  assert.equal(valuation.data.items.length, products)
})
