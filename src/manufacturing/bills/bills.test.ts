import assert from 'node:assert/strict'
import { describe, it } from 'node:test'
import { addYear } from '../../../tests/fiscal.ts'
import { COMPANY, ctxOf, OTHER_COMPANY } from '../../../tests/harness.ts'
import { db } from '../../db/connections.ts'
import { insertRow, updateRow } from '../../db/rows.ts'
import type { Row } from '../../db/sql.ts'
import type { RequestData } from '../../http/requestFields.ts'
import { updateBillsUsing } from '../../stock/products/billCosting.ts'
import { getProduct } from '../../stock/products/products.ts'
import { writeStockMove } from '../../stock/writer.ts'
import { getBom, getBoms } from './bills.ts'
import { createBom, deleteBom, toggleBomActive, updateBom } from './maintenance.ts'
import { calculateRequirements } from './scaling.ts'
import { calculateBomAuthoritativeCosting } from './standardCost.ts'

const ctx = ctxOf()
addYear(2026, { is_active: 1 })

let products = 0
function product(more: Row = {}): string {
  const id = `prd_${++products}`
  insertRow('products', {
    id,
    company_id: COMPANY,
    name: id,
    unit: 'piece',
    item_type: 'RAW_MATERIAL',
    ...more,
  })
  return id
}

const costCenter = (id: string, more: Row = {}) =>
  insertRow('cost_centers', { id, company_id: COMPANY, code: id, name: id, ...more })

const createBill = (more: RequestData = {}) => {
  const finishedProductId = product({ item_type: 'FINISHED_GOODS', cost_price: 99 })
  return createBom(ctx, {
    name: 'وصفة',
    finishedProductId,
    items: [{ rawMaterialId: product({ cost_price: 5 }), quantity: 2 }],
    ...more,
  })
}

const costOf = (id: string) => getProduct(COMPANY, id)?.cost_price
const isActive = (id: string) => getBom(COMPANY, id)?.is_active

describe('the standard cost of a bill', () => {
  const items = [
    { quantity: 2, standard_cost: 5, scrap_percentage: 10, item_type: 'RAW_MATERIAL' },
    { quantity: 1, standard_cost: 1, itemCategory: 'packaging', item_type: 'RAW_MATERIAL' },
  ]
  const hours = { yield_quantity: 10, standard_labor_hours: 1.5, standard_machine_hours: 0.5, items }
  const rates = { hourly_labor_rate: 20, hourly_machine_rate: 10, overhead_rate_per_hour: 4 }

  it('adds materials, packaging, scrap, labour, machines and overhead', () => {
    const cost = calculateBomAuthoritativeCosting(COMPANY, { ...hours, ...rates })
    const { rawMaterialCost, packagingCost, scrapQuantity, scrapCost, directLaborCost } = cost
    assert.deepEqual(
      [rawMaterialCost, packagingCost, scrapQuantity, scrapCost, directLaborCost],
      [10, 1, 0.2, 1, 30],
    )
    const { manufacturingOverheadCost, totalCost, unitCost, warning } = cost
    assert.deepEqual([manufacturingOverheadCost, totalCost, unitCost, warning], [11, 53, 5.3, null])
  })

  const cases: [string, RequestData, RequestData][] = [
    ['overhead by units produced', { allocation_basis: 'units_produced' }, { manufacturingOverheadCost: 45 }],
    ['overhead by machine hours', { allocation_basis: 'MACHINE_HOURS' }, { manufacturingOverheadCost: 7 }],
    ['an unknown allocation basis', { allocation_basis: 'UNITS' }, { manufacturingOverheadCost: 5 }],
    ['an explicit overhead cost', { overhead_cost: 3 }, { manufacturingOverheadCost: 3 }],
    ['an explicit labour cost', { labor_cost: 40 }, { directLaborCost: 40 }],
    ['an invalid yield', { yield_quantity: -2 }, { yieldQuantity: 1, unitCost: 53 }],
    [
      'scrap worth more than all costs',
      { recoverable_scrap: 60 },
      { totalCost: -7, unitCost: -0.7, warning: 'إجمالي تكلفة التصنيع المحتسبة تساوي 0.00.' },
    ],
    ['no components', { items: [] }, { warning: 'قائمة المواد فارغة ولا تحتوي على أي مكونات.' }],
    [
      'materials without a cost',
      { items: [{ quantity: 1, standard_cost: 0, item_type: 'X' }] },
      { warning: 'توجد مواد خام في قائمة المواد بسعر تكلفة 0.00 بالمخازن.' },
    ],
  ]
  for (const [what, bill, expected] of cases)
    it(`computes costs with ${what}`, () => {
      const cost: RequestData = calculateBomAuthoritativeCosting(COMPANY, { ...hours, ...rates, ...bill })
      assert.deepEqual(Object.fromEntries(Object.keys(expected).map((name) => [name, cost[name]])), expected)
    })

  it('takes rates from the cost centre, and costs and item types from the products', () => {
    costCenter('cc_rates', { ...rates })
    const carton = product({ cost_price: 2, item_type: 'PACKAGING' })
    const bill = createBill({
      costCenterId: 'cc_rates',
      standard_labor_hours: 2,
      items: [{ productId: carton, quantity: 3 }],
    })
    const { packagingCost, laborCost, overheadCost, unitCost } = bill
    assert.deepEqual([packagingCost, laborCost, overheadCost, unitCost], [6, 40, 8, 54])
    assert.throws(() => calculateBomAuthoritativeCosting(OTHER_COMPANY, bill.id), /غير موجودة/)
  })
})

describe('a new bill', () => {
  it('sets the cost of its product and deactivates the earlier bill', () => {
    const earlier = createBill()
    assert.deepEqual(
      [costOf(earlier.finished_product_id), earlier.costSync?.message.includes('10.00 EGP')],
      [10, true],
    )
    updateRow('products', earlier.finished_product_id, { pack_unit: 'box', pieces_per_pack: 6 })
    const rest = { name: 'أخرى', finished_product_id: earlier.finished_product_id }
    const items = [{ raw_material_id: product({ cost_price: 12.3456 }), quantity: 1 }]
    const idle = createBom(ctx, { ...rest, items, is_active: 0 })
    assert.deepEqual([idle.costSync, costOf(earlier.finished_product_id)], [null, 10])
    const { id } = createBom(ctx, { ...rest, items })
    assert.deepEqual([isActive(earlier.id), isActive(id)], [0, 1])
    const { cost_price, pack_cost_price } = getProduct(COMPANY, earlier.finished_product_id) ?? {}
    assert.deepEqual([cost_price, pack_cost_price], [12.3456, 74.07])
  })

  it('takes the next code, with a random suffix if that code is taken', () => {
    const next = () => `BOM-${String(getBoms(COMPANY).length + 1).padStart(4, '0')}`
    const expected = next()
    assert.equal(createBill().code, expected)
    const taken = `BOM-${String(getBoms(COMPANY).length + 2).padStart(4, '0')}`
    createBill({ code: ` ${taken} ` })
    assert.match(createBill().code, new RegExp(`^${taken}-[0-9A-F]{4}$`))
    assert.throws(() => createBill({ code: taken }), /مستخدم بالفعل/)
  })

  const units: [string, RequestData, Row, string | RegExp][] = [
    ['KG with a leading space', { unit: ' KG' }, { unit: 'kg' }, 'kg'],
    ['pieces in Arabic', { output_unit: 'حبة' }, {}, 'piece'],
    ['no unit', {}, {}, 'piece'],
    ['no unit and a product in litres', {}, { unit: 'liter' }, 'kg'],
    ['boxes', { yieldUnit: 'box' }, {}, /كيلوجرام \(kg\) أو قطعة/],
    ['kilograms and a product in pieces', { outputUnit: 'kg' }, {}, /لعدم وجود قاعدة تحويل/],
    ['kilograms and a product in packs', { outputUnit: 'kg' }, { pack_unit: 'box' }, 'kg'],
  ]
  for (const [what, said, row, expected] of units)
    it(`stores ${expected instanceof RegExp ? 'no unit' : expected} for ${what}`, () => {
      const create = () => createBill({ ...said, finishedProductId: product(row) }).output_unit
      if (expected instanceof RegExp) assert.throws(create, expected)
      else assert.equal(create(), expected)
    })

  it('reads numbers from text, and uses defaults for invalid values', () => {
    const component = product({ unit: 'kg' })
    const items = [
      { rawMaterialId: component, quantity: '2', scrapPercentage: 150, category: 'packaging' },
      { raw_material_id: component, quantity: 1, category: 'LABOR' },
    ]
    const bill = createBill({ items, yield_quantity: 'x', labor_cost: 'x', standard_machine_hours: '3' })
    assert.deepEqual([bill.yield_quantity, bill.labor_cost, bill.standard_machine_hours], [1, 0, 3])
    assert.deepEqual(
      bill.items.map(({ quantity, unit, scrap_percentage, item_category }) => [
        quantity,
        unit,
        scrap_percentage,
        item_category,
      ]),
      [
        [1, 'kg', 0, 'MATERIAL'],
        [2, 'kg', 150, 'PACKAGING'],
      ],
    )
  })

  const component = product()
  insertRow('products', { id: 'prd_strange', company_id: OTHER_COMPANY, name: 'x' })
  insertRow('cost_centers', { id: 'cc_strange', company_id: OTHER_COMPANY, code: 'x', name: 'x' })
  const refused: [string, RequestData, RegExp][] = [
    ['a product', { finishedProductId: '' }, /المنتج التام مطلوب/],
    ['a product of its company', { finishedProductId: 'prd_strange' }, /غير موجود في النظام/],
    ['a name', { name: ' ' }, /اسم شجرة المنتج مطلوب/],
    ['components', { items: 'x' }, /مكون واحد على الأقل/],
    ['a non-negative yield', { yieldQuantity: -2 }, /أكبر من الصفر/],
    ['a yield above zero', { yieldQuantity: '0' }, /أكبر من الصفر/],
    ['a product on each line', { items: [null] }, /بدون تحديد الصنف/],
    ['components of its company', { items: [{ productId: 'prd_strange', quantity: 1 }] }, /prd_strange/],
    ['numeric quantities', { items: [{ productId: component, quantity: 'x' }] }, /رقماً أكبر من الصفر/],
    [
      'quantities small enough for stock',
      { items: [{ productId: component, quantity: '6223001234567' }] },
      /أكبر من أن يحفظها المخزون/,
    ],
    [
      'a non-negative scrap percentage',
      { items: [{ productId: component, quantity: 1, scrapPercentage: -1 }] },
      /سالبة/,
    ],
    ['a cost centre of its company', { costCenterId: 'cc_strange' }, /مركز التكلفة/],
  ]
  for (const [what, data, refusal] of refused)
    it(`is refused without ${what}`, () => assert.throws(() => createBill(data), refusal))

  it('is refused if it contains its own product, directly or through other bills', () => {
    const [a, b] = [product({ name: 'خبز' }), product({ name: 'عجين' })]
    const createFor = (finishedProductId: string, productId: string, more: RequestData = {}) =>
      createBill({ finishedProductId, items: [{ productId, quantity: 1 }], ...more })
    assert.throws(() => createFor(a, a), /على نفسه/)
    const bill = createFor(b, a, { is_active: false })
    assert.throws(() => createFor(a, b), /خبز -> عجين -> خبز/)
    updateBom(ctx, bill.id, { name: 'لا تعد نفسها' })
  })
})

describe('an existing bill', () => {
  it('keeps fields that a change omits, and replaces the component rows', () => {
    const bill = createBill({ effectiveFrom: '2026-01-01', notes: 'ملاحظة', version: '2' })
    const changed = updateBom(ctx, bill.id, {
      code: null,
      name: null,
      version: null,
      effectiveFrom: null,
      laborCost: 5,
    })
    const { code, name, version, notes, effective_from } = changed
    assert.deepEqual([code, name, version, notes, effective_from], [bill.code, 'وصفة', '2', 'ملاحظة', null])
    assert.equal(changed.items.length, 1)
    assert.notEqual(changed.items[0]?.id, bill.items[0]?.id)
    assert.equal(costOf(bill.finished_product_id), 15)
    assert.throws(() => updateBom(ctx, bill.id, { items: [] }), /مكون واحد على الأقل/)
    assert.throws(() => updateBom(ctx, bill.id, { code: createBill().code }), /مستخدم بالفعل/)
  })

  it('can be deactivated and activated again, and says which other bill that deactivates', () => {
    const bill = createBill({ name: 'قطيفة' })
    ctx.hints.clear()
    const sameProduct = { finishedProductId: bill.finished_product_id }
    const other = createBill({ ...sameProduct, name: 'كتان', laborCost: 7 })
    const toggled = toggleBomActive(ctx, bill.id)
    assert.deepEqual(
      [...ctx.hints].map((hint) => /"(.*)"/.exec(hint)?.[1]),
      ['قطيفة', 'كتان'],
    )
    assert.deepEqual([toggled.is_active, isActive(other.id), costOf(bill.finished_product_id)], [1, 0, 10])
    const { costSync, message } = toggleBomActive(ctx, bill.id)
    assert.deepEqual([costSync, message], [null, 'تم تعطيل قائمة المواد بنجاح.'])
    assert.deepEqual([isActive(bill.id), costOf(bill.finished_product_id)], [0, 10])
    const synced = updateBom(ctx, other.id, { is_active: 1 }).costSync
    assert.deepEqual([synced?.synchronized, costOf(bill.finished_product_id)], [true, 17])
  })

  it('updates the cost of its product when a component cost changes, if it is active', () => {
    const component = product({ cost_price: 1 })
    const items = [{ productId: component, quantity: 1 }]
    const one = createBill({ items })
    const other = createBill({ items })
    const idle = createBill({ items, isActive: false })
    updateRow('products', component, { cost_price: 3 })
    updateBillsUsing(ctx, component)
    const costs = [one, other, idle].map(({ finished_product_id }) => costOf(finished_product_id))
    assert.deepEqual(costs, [3, 3, 99])
  })

  it('is found by status, product and text', () => {
    const bill = createBill({ name: 'حلوى الشتاء', isActive: false })
    const found = (filters: Parameters<typeof getBoms>[1]) =>
      getBoms(COMPANY, filters).some(({ id }) => id === bill.id)
    const { finished_product_id: productId } = bill
    assert.ok(found({ search: 'الشتاء', status: 'inactive', productId, isActive: false }))
    assert.ok(!found({ status: 'ACTIVE' }) && !found({ search: 'الصيف' }) && found({ status: 'APPROVED' }))
    assert.deepEqual(getBoms(OTHER_COMPANY), [])
  })

  it('shows the stock of each component, even if two lines name the same one', () => {
    const productId = product()
    const line = { productId, quantity: 1 }
    const { id } = createBill({ items: [line, line] })
    const move = { productId, unitCost: 5, warehouseId: null, referenceType: 'MANUAL' }
    writeStockMove(ctx, { ...move, type: 'IN', quantity: 4, date: '2026-03-01' })
    assert.deepEqual(
      getBom(COMPANY, id)?.items.map(({ current_stock }) => current_stock),
      [4, 4],
    )
  })

  it('can be deleted unless a production order uses it', () => {
    const [bill, used] = [createBill(), createBill()]
    insertRow('production_orders', { id: 'pord_1', company_id: COMPANY, bom_id: used.id })
    assert.throws(() => deleteBom(ctx, used.id), /أوامر إنتاج/)
    deleteBom(ctx, bill.id)
    assert.equal(getBom(COMPANY, bill.id), undefined)
  })

  it('has an audit record for each change', () => {
    const { id, finished_product_id } = createBill()
    toggleBomActive(ctx, id)
    const events = (entityId: string) =>
      db
        .all<{ event_type: string }>(
          'SELECT event_type FROM inventory_audit_log WHERE entity_id = ? ORDER BY rowid',
          entityId,
        )
        .map(({ event_type }) => event_type)
    assert.deepEqual(events(id), ['BOM_CREATE', 'BOM_STATUS_CHANGE'])
    assert.deepEqual(events(finished_product_id), ['BOM_COST_SYNCHRONIZED', 'BOM_COST_SYNC'])
  })
})

describe('material requirements', () => {
  const component = product({ cost_price: 2 })
  const carton = product({ cost_price: 1 })
  const bill = createBill({
    yieldQuantity: 10,
    laborCost: 20,
    items: [
      { productId: component, quantity: 4, scrapPercentage: 10 },
      { productId: carton, quantity: 1, category: 'packaging' },
    ],
  })

  it('scale with the planned quantity', () => {
    const { scale_ratio, components, ...costs } = calculateRequirements(COMPANY, {
      bomId: bill.id,
      plannedQuantity: 25,
    })
    const [first] = components
    const quantities = [
      first?.base_required_quantity,
      first?.planned_scrap_quantity,
      first?.total_required_quantity,
    ]
    assert.deepEqual([scale_ratio, ...quantities], [2.5, 10, 1, 11])
    const { total_material_cost, total_packaging_cost, total_scrap_cost, total_labor_cost, cost_per_unit } =
      costs
    const sums = [
      total_material_cost,
      total_packaging_cost,
      total_scrap_cost,
      total_labor_cost,
      cost_per_unit,
    ]
    assert.deepEqual(sums, [20, 2.5, 2, 50, 74.5 / 25])
  })

  it('use defaults for missing quantities, and accept components without a bill', () => {
    const ratioOf = (params: RequestData) => calculateRequirements(COMPANY, params).scale_ratio
    assert.deepEqual([ratioOf({ bomId: bill.id }), ratioOf({ bomId: bill.id, plannedQuantity: 0 })], [1, 0.1])
    assert.throws(() => ratioOf({ plannedQuantity: -1 }), /المخططة للإنتاج/)
    assert.throws(() => ratioOf({ bomId: 'x' }), /غير موجودة/)
    const items = [
      { name: 'سكر', cost_price: 3, quantity: 2 },
      { product_id: component, itemCategory: 'Packaging' },
    ]
    const { components, total_packaging_cost } = calculateRequirements(COMPANY, { items, targetQuantity: 2 })
    assert.deepEqual([components[0]?.name, components[0]?.total_cost, total_packaging_cost], ['سكر', 12, 4])
  })
})
