import assert from 'node:assert/strict'
import { beforeEach, describe, it } from 'node:test'
import { getLocalDateString } from '../../../core/dates.ts'
import { round } from '../../../core/numbers.ts'
import { assertBooksAgree, assertStockAgrees } from '../../../tests/books.ts'
import { COMPANY, ctxOf, OTHER_COMPANY, startServer } from '../../../tests/harness.ts'
import { addBill, addOrder, BAG, BREAD, FLOUR, SALT, SHOP, STORE, stockUp } from '../../../tests/workshop.ts'
import { settings } from '../../company/settings.ts'
import { db } from '../../db/connections.ts'
import { insertRow, updateRow } from '../../db/rows.ts'
import { Refusal } from '../../http/refusal.ts'
import type { RequestData } from '../../http/requestFields.ts'
import { setProductCost } from '../../stock/cost.ts'
import { createLot, getLot } from '../../stock/lots/lots.ts'
import { getSerials } from '../../stock/lots/serials.ts'
import { createStockMove } from '../../stock/moves/recording.ts'
import { getProduct } from '../../stock/products/products.ts'
import { availableStock } from '../../stock/reading.ts'
import { createBom, updateBom } from '../bills/maintenance.ts'
import { recordDirectLaborAndOverhead, recordPackagingCost, recordProductionCostAllocation } from './costs.ts'
import { cancelProductionOrder, closeProductionOrder } from './ending.ts'
import { recordQcInspection } from './inspection.ts'
import { issueMaterialsToProduction } from './issue.ts'
import { reverseMaterialIssue } from './issueReversal.ts'
import { completeProductionOrder, releaseProductionOrder, startProductionOrder } from './lifecycle.ts'
import { getProductionOrder, getProductionOrders, type ProductionOrderDetails } from './orders.ts'
import { updateProductionOrder } from './planning.ts'
import { receiveFinishedGoods } from './receipt.ts'
import { calculateMaterialRequirements } from './requirements.ts'
import { returnMaterialsFromProduction } from './returns.ts'
import { mentionsRecovery, recordScrapAndLoss } from './scrap.ts'
import { canChangeStatus, updateProductionOrderStatus } from './status.ts'

const ctx = ctxOf()
const bread = addBill()
for (const product of [FLOUR, BAG, SALT]) stockUp(product, 1000)
// Returns at another unit cost change the average cost of flour.
beforeEach(() => db.transaction(() => setProductCost(ctx, FLOUR, 2)))

const refuses = (work: () => unknown, message: string | RegExp) =>
  assert.throws(work, (error) => {
    assert.ok(error instanceof Refusal, String(error))
    assert.match(error.message, typeof message === 'string' ? new RegExp(RegExp.escape(message)) : message)
    return true
  })

/** Creates a released order for bread. Each loaf takes 0.5 kg of flour at 2 and a bag at 0.5. */
const releasedOrder = (quantity = 100, more: RequestData = {}) =>
  releaseProductionOrder(ctx, addOrder(bread, quantity, more).id)
const issue = (id: string, data: RequestData = {}) => issueMaterialsToProduction(ctx, id, data)
const issueFlour = (id: string, quantity: number, more: RequestData = {}) =>
  issue(id, { items: [{ productId: FLOUR, quantity, ...more }] })
const lineOf = ({ materialIssues }: ProductionOrderDetails, productId = FLOUR) =>
  materialIssues.find(({ product_id }) => product_id === productId)
const stockOf = (productId: string, warehouseId = STORE) =>
  availableStock(COMPANY, { productId, warehouseId })
const wip = (id: string) => getProductionOrder(COMPANY, id)?.wip_cost

/** Balance of the journal entries of an order on one account, debit minus credit. */
const bookedAmount = (id: string, code: string): number =>
  db.get<{ amount: number }>(
    `SELECT ROUND(TOTAL(line.debit - line.credit), 2) AS amount FROM journal_lines line
     JOIN journal_entries je ON je.id = line.entry_id JOIN accounts account ON account.id = line.account_id
     WHERE je.reference_id = ? AND account.code = ?`,
    id,
    code,
  )?.amount || 0
const accountOf = (warehouseId: string) =>
  db.get<{ code: string }>(
    'SELECT code FROM accounts WHERE id = (SELECT account_id FROM warehouses WHERE id = ?)',
    warehouseId,
  )?.code ?? ''
const WIP = '1250'
const VARIANCE = '311005'
const ACCRUED = '233000'

const allowNegativeStock = (allowed: boolean) =>
  settings.write(COMPANY, 'allow_negative_stock', String(allowed), 'inventory')

describe('planning an order', () => {
  const plans: [string, RequestData, Partial<ProductionOrderDetails>][] = [
    ['in pieces', { quantity: 30 }, { target_quantity: 30, pack_quantity: 2.5, production_unit: 'piece' }],
    [
      'in packs',
      { quantity: 3, unit: 'PACK' },
      { target_quantity: 36, pack_quantity: 3, production_unit: 'كرتونة' },
    ],
    ['in pieces and packs', { quantity: 36, packQuantity: 3 }, { target_quantity: 36, pack_quantity: 3 }],
    [
      'in an unknown unit, which counts as pieces',
      { quantity: 5, unit: 'box' },
      { target_quantity: 5, production_unit: 'piece' },
    ],
  ]
  for (const [how, { quantity, ...data }, expected] of plans)
    it(how, () => assert.partialDeepStrictEqual(addOrder(bread, quantity as number, data), expected))

  const refused: [string, RequestData, string][] = [
    [
      'an empty target quantity, even if another field has one',
      { targetQuantity: '', quantity: 5 },
      'رقماً أكبر من الصفر',
    ],
    ['a barcode entered as quantity', { quantity: '6223001234567' }, 'أكبر من أن يحفظها المخزون'],
    ['kilograms for a product in pieces', { unit: 'KG ' }, 'وحدة أمر الإنتاج (كيلوجرام) غير متوافقة'],
    [
      'an end date before the start date',
      { startDate: '2026-03-10', endDate: '2026-03-09' },
      'لا يمكن أن يسبق تاريخ بدء التشغيل',
    ],
    ['a warehouse of another company', { sourceWarehouseId: 'wh_other' }, 'المستودع المحدد غير موجود'],
  ]
  insertRow('warehouses', { id: 'wh_other', company_id: OTHER_COMPANY, code: 'W', name: 'W' })
  for (const [what, data, message] of refused)
    it(`refuses ${what}`, () => refuses(() => addOrder(bread, 5, data), message))

  it('adds up the lines of the bill that name the same material', () => {
    const twice = addBill({
      items: [
        { rawMaterialId: FLOUR, quantity: 2, scrapPercentage: 5 },
        { rawMaterialId: FLOUR, quantity: 4 },
      ],
    })
    const { id, materialIssues } = addOrder(twice, 25)
    assert.deepEqual(
      materialIssues.map(({ planned_quantity }) => planned_quantity),
      [15.25],
    )
    const { components } = calculateMaterialRequirements(COMPANY, { orderId: id })
    assert.deepEqual(
      components.map(({ required_quantity }) => required_quantity),
      [15.25],
    )
    createBom(ctx, { name: 'غيرها', finishedProductId: BREAD, items: [{ rawMaterialId: SALT, quantity: 1 }] })
    refuses(() => addOrder(twice, 1), 'معطلة حالياً')
    updateRow('boms', bread, { is_active: 1 })
  })

  it('numbers the orders of each day consecutively', () => {
    const { id, order_number } = addOrder(bread, 1)
    const today = getLocalDateString(undefined, 'Africa/Cairo').replaceAll('-', '')
    assert.match(order_number, new RegExp(`^PRD-${today}-\\d{4}$`))
    updateRow('production_orders', id, { order_number: `PRD-${today}-0041` })
    assert.equal(addOrder(bread, 1).order_number, `PRD-${today}-0042`)
  })

  it('recalculates an edited draft, and refuses changes after the release', () => {
    const { id } = addOrder(bread, 3, { unit: 'PACK', notes: 'أولى' })
    const edited = updateProductionOrder(ctx, id, { quantity: 60 })
    assert.partialDeepStrictEqual(edited, {
      target_quantity: 60,
      pack_quantity: 5,
      production_unit: 'piece',
      notes: 'أولى',
    })
    assert.equal(lineOf(edited)?.planned_quantity, 30)
    releaseProductionOrder(ctx, id)
    refuses(() => updateProductionOrder(ctx, id, {}), 'لا يمكن تعديل أمر إنتاج بحالة (RELEASED)')
  })
})

describe('the status of an order', () => {
  it('changes to released only if all materials are in stock or shortage is allowed', async () => {
    const { id } = addOrder(bread, 5000)
    refuses(
      () => releaseProductionOrder(ctx, id),
      /\(prd_bag\|?.*المتاح: \d+، المطلوب: 2500|prd_flour.*المطلوب: 2500/,
    )
    const server = await startServer()
    const change = (body: RequestData) => server.api('PUT', `tenant/production-orders/${id}/status`, body)
    assert.equal((await change({ status: 'RELEASED', allowShortage: false })).status, 400)
    for (const name of ['allowShortage', 'ignore_shortage']) {
      assert.equal((await change({ status: 'RELEASED', [name]: true })).status, 200)
      assert.equal(updateProductionOrderStatus(ctx, id, 'DRAFT').released_at, null)
    }
    await server.stop()
  })

  it('changes to released despite a shortage caused by rounding', () => {
    insertRow('products', { id: 'prd_seed', company_id: COMPANY, name: 'سمسم', unit: 'kg' })
    stockUp('prd_seed', 0.3)
    const seeded = addBill({ yieldQuantity: 1, items: [{ rawMaterialId: 'prd_seed', quantity: 0.1 }] })
    const { id } = releaseProductionOrder(ctx, addOrder(seeded, 3).id)
    assert.equal(issue(id).status, 'IN_PROGRESS')
    updateRow('boms', bread, { is_active: 1 })
  })

  it('changes from draft to completed in fixed steps', () => {
    const { id } = addOrder(bread, 10)
    refuses(() => startProductionOrder(ctx, id), 'يجب إطلاق أمر الإنتاج')
    releaseProductionOrder(ctx, id)
    refuses(() => releaseProductionOrder(ctx, id), 'بحالة (RELEASED)')
    assert.equal(startProductionOrder(ctx, id).status, 'IN_PROGRESS')
    refuses(() => completeProductionOrder(ctx, id), 'قبل استلام أي كمية')
    refuses(() => closeProductionOrder(ctx, id), 'قبل استلام أي كمية')
    issue(id)
    receiveFinishedGoods(ctx, id, { quantity: 4 })
    assert.equal(completeProductionOrder(ctx, id).status, 'COMPLETED')
    refuses(() => updateProductionOrderStatus(ctx, id, 'DRAFT'), 'مكتمل نهائياً')
    refuses(() => cancelProductionOrder(ctx, id, {}), 'لا يمكن إلغاء أمر إنتاج مكتمل')
  })

  it('changes only with the permission for the new status', () => {
    const passes = (status: string, permissions: string[]) => {
      const clerk = ctxOf('user_nile_clerk', { status })
      clerk.permissions.splice(0, Number.POSITIVE_INFINITY, ...permissions)
      return canChangeStatus(clerk)
    }
    const edit = 'manufacturing.order.edit'
    assert.deepEqual(
      ['DRAFT', 'RELEASED', 'COMPLETED', 'CANCELLED'].map((status) => passes(status, [edit])),
      [true, false, false, false],
    )
    assert.ok(passes('CANCELLED', [edit, 'manufacturing.order.cancel']))
  })
})

describe('issuing materials', () => {
  beforeEach(() => allowNegativeStock(false))

  it('moves planned materials, labour and overhead to work in progress', () => {
    const { id } = releasedOrder()
    const before = stockOf(FLOUR)
    const issued = issue(id)
    assert.equal(issued.status, 'IN_PROGRESS')
    assert.equal(stockOf(FLOUR), before - 50)
    assert.partialDeepStrictEqual(lineOf(issued), {
      issued_quantity: 50,
      status: 'COMPLETED',
      remaining_to_issue: 0,
    })
    const stored = db.get(
      'SELECT total_cost FROM production_material_issues WHERE id = ?',
      lineOf(issued)?.id,
    )
    assert.deepEqual({ ...(stored as object) }, { total_cost: 100 })
    // 50 kg of flour at 2, 100 bags at 0.5, and for each of ten batches 4 for labour and 2 for overhead.
    assert.equal(issued.wip_cost, 210)
    assert.deepEqual(
      [WIP, accountOf(STORE), ACCRUED].map((code) => bookedAmount(id, code)),
      [210, -150, -60],
    )
    assert.deepEqual(
      issued.costAllocations.map(({ cost_type, amount, quantity }) => [cost_type, amount, quantity]),
      [
        ['LABOR', 40, 1],
        ['OVERHEAD', 20, 1],
      ],
    )
  })

  it('refuses the whole request if one item is short', () => {
    const { id } = releasedOrder()
    const items = [
      { productId: SALT, quantity: 600 },
      { productId: SALT, quantity: 600 },
    ]
    refuses(() => issue(id, { items }), 'الرصيد الحالي: 400 كيلو جرام، الكمية المطلوب صرفها: 600 كيلو جرام')
    refuses(() => issue(id, { items: [{ productId: SALT, quantity: -1 }] }), 'أرقاماً موجبة')
    refuses(() => issueFlour(id, 1, { unitCost: 'abc' }), 'لا تقل عن الصفر')
    assert.equal(stockOf(SALT), 1000)
    allowNegativeStock(true)
    assert.partialDeepStrictEqual(lineOf(issue(id, { items }), SALT), {
      planned_quantity: 0,
      issued_quantity: 1200,
      status: 'COMPLETED',
    })
    assert.equal(stockOf(SALT), -200)
    cancelProductionOrder(ctx, id, {})
    assert.equal(stockOf(SALT), 1000)
  })

  it('checks an issue dated before a stock count against the stock of its date', () => {
    insertRow('products', { id: 'prd_yeast', company_id: COMPANY, name: 'خميرة', unit: 'kg' })
    const move = (type: string, quantity: number, date: string) =>
      createStockMove(ctx, { type, productId: 'prd_yeast', warehouseId: STORE, quantity, date })
    move('IN', 5, '2026-03-02')
    move('ADJUSTMENT', 0, '2026-03-10')
    const { id } = releasedOrder(1)
    const issueYeast = (quantity: number) =>
      issue(id, { date: '2026-03-05', items: [{ productId: 'prd_yeast', quantity }] })
    refuses(() => issueYeast(6), 'الرصيد الحالي: 5')
    issueYeast(2)
    const available = (date?: string) =>
      lineOf(getProductionOrder(COMPANY, id, date) as ProductionOrderDetails, 'prd_yeast')
        ?.warehouse_available_quantity
    assert.deepEqual([available('2026-03-05'), available()], [3, 0])
    issueYeast(3)
    assert.equal(stockOf('prd_yeast'), 0)
  })

  it('books a repeated request once, even if the order is completed by then', () => {
    const { id } = releasedOrder(10)
    const issueKey = { idempotencyKey: `i_${id}` }
    const receiptKey = { idempotencyKey: `r_${id}`, quantity: 10 }
    assert.deepEqual(JSON.parse(JSON.stringify(issue(id, issueKey))), issue(id, issueKey))
    receiveFinishedGoods(ctx, id, receiptKey)
    assert.equal(receiveFinishedGoods(ctx, id, receiptKey).status, 'COMPLETED')
    assert.equal(getProductionOrder(COMPANY, id)?.receipts.length, 1)
    refuses(() => issue(releasedOrder(10).id, issueKey), 'لأمر إنتاج آخر')
  })

  it('takes materials from lots and returns them to the same lots', () => {
    const lot = createLot(ctx, { productId: FLOUR, lotNumber: 'F1', initialQuantity: 10 }).id
    const left = () => getLot(COMPANY, lot)?.quantity_available
    const { id } = releasedOrder()
    refuses(() => issueFlour(id, 11, { lotId: lot }), 'التشغيلة (F1)')
    refuses(() => issue(id, { items: [{ productId: BAG, quantity: 1, lotId: lot }] }), 'لا تخص الصنف')
    issueFlour(id, 8, { lotId: lot })
    assert.equal(left(), 2)
    returnMaterialsFromProduction(ctx, id, { productId: FLOUR, quantity: 3 })
    assert.equal(left(), 5)
    cancelProductionOrder(ctx, id, {})
    assert.equal(left(), 10)
  })
})

describe('receiving finished goods', () => {
  it('refuses more than the issued materials cover, and moves a share of the cost', () => {
    const { id } = releasedOrder()
    refuses(() => receiveFinishedGoods(ctx, id, { quantity: 1 }), 'قبل صرف المواد الخام')
    issue(id, {
      items: [
        { productId: FLOUR, quantity: 25 },
        { productId: BAG, quantity: 100 },
      ],
    })
    const first = receiveFinishedGoods(ctx, id, { quantity: 30, rejectedQuantity: 3 })
    assert.equal(first.receipts[0]?.total_cost, 63)
    assert.equal(bookedAmount(id, accountOf(SHOP)), 63)
    assert.partialDeepStrictEqual(first.inspections[0], {
      inspected_quantity: 33,
      accepted_quantity: 30,
      status: 'PARTIAL',
    })
    assert.equal(first.max_receivable_quantity, 20)
    refuses(
      () => receiveFinishedGoods(ctx, id, { quantity: 25 }),
      '(25) تتجاوز الكمية المغطاة بالمواد الخام المنصرفة حالياً (20.00)',
    )
    issueFlour(id, 25)
    const last = receiveFinishedGoods(ctx, id, { quantity: 70, warehouseId: STORE })
    assert.deepEqual([last.status, last.wip_cost, bookedAmount(id, WIP)], ['COMPLETED', 0, 0])
    assert.equal(last.unit_cost, 2.1)
  })

  it('accepts the quantity that a refusal names, even if it was rounded up', () => {
    const { id } = releasedOrder(3)
    issueFlour(id, 0.9998)
    issue(id, { items: [{ productId: BAG, quantity: 2 }] })
    refuses(() => receiveFinishedGoods(ctx, id, { quantity: 2.01 }), 'حالياً (2.00)')
    assert.equal(receiveFinishedGoods(ctx, id, { quantity: 2 }).produced_quantity, 2)
    refuses(() => receiveFinishedGoods(ctx, id, { quantity: 0.001 }), 'حالياً (0.00)')
  })

  it('moves the whole cost with half a unit if that completes the order', () => {
    const { id } = releasedOrder(0.5)
    issue(id)
    assert.equal(receiveFinishedGoods(ctx, id, { quantity: 0.5 }).wip_cost, 0)
  })

  it('averages the cost of the product over its stock, and creates lot and serial numbers', () => {
    const { id } = releasedOrder(10)
    issue(id)
    db.transaction(() => setProductCost(ctx, BREAD, 5))
    const held = getProduct(COMPANY, BREAD)?.raw_stock_quantity ?? 0
    receiveFinishedGoods(ctx, id, {
      quantity: 10,
      lotNumber: ' b1 ',
      expDate: '2026-05-01',
      serialNumbers: ['S1', 'S2'],
    })
    const expected = (held * 5 + 21) / (held + 10)
    assert.ok(Math.abs((getProduct(COMPANY, BREAD)?.cost_price ?? 0) - expected) < 0.0001)
    assert.deepEqual(
      getSerials(COMPANY, { productId: BREAD }).map(({ serial_number, lot_number }) => [
        serial_number,
        lot_number,
      ]),
      [
        ['S2', 'B1'],
        ['S1', 'B1'],
      ],
    )
  })
})

describe('returning materials', () => {
  const giveBack = (id: string, data: RequestData) =>
    returnMaterialsFromProduction(ctx, id, { productId: FLOUR, ...data })

  it('uses the unit cost of the issue, and excludes scrapped materials', () => {
    const { id } = releasedOrder()
    issueFlour(id, 10, { unitCost: 12 })
    const before = wip(id) as number
    assert.equal(giveBack(id, { quantity: 2 }).wip_cost, before - 24)
    recordScrapAndLoss(ctx, id, { productId: FLOUR, quantity: 3 })
    refuses(
      () => giveBack(id, { quantity: 5.01 }),
      'لا يمكن إرجاع كمية (5.01) أكبر من صافي الكمية المنصرفة (5)',
    )
    refuses(() => giveBack(id, { quantity: 'عشرة' }), 'لا توجد مواد أو كميات محددة للإرجاع')
    const left = giveBack(id, { quantity: 5, warehouseId: SHOP })
    assert.equal(stockOf(FLOUR, SHOP), 5)
    assert.equal(bookedAmount(id, accountOf(SHOP)), 60)
    assert.equal(left.max_receivable_quantity, 0)
  })

  it('books a return value above the cost of the order as variance', () => {
    const { id } = releasedOrder()
    issueFlour(id, 10)
    const held = wip(id) as number
    assert.equal(giveBack(id, { quantity: 10, unitCost: 50 }).wip_cost, 0)
    assert.deepEqual(
      [WIP, VARIANCE].map((code) => bookedAmount(id, code)),
      [0, held - 500],
    )
  })

  it('reverses the latest issue not yet reversed, even if a reason mentions another one', () => {
    const { id } = releasedOrder()
    for (const quantity of [6, 4, 2]) issueFlour(id, quantity)
    const [oldest] = db.all<{ id: string; move_number: string }>(
      "SELECT id, move_number FROM stock_moves WHERE reference_id = ? AND type = 'OUT' ORDER BY rowid",
      id,
    )
    const reverse = (data: RequestData) => reverseMaterialIssue(ctx, id, { productId: FLOUR, ...data })
    assert.equal(
      lineOf(reverse({ reason: `بدلاً من ${oldest?.move_number} لأمر الإنتاج` }))?.issued_quantity,
      10,
    )
    assert.equal(lineOf(reverse({ quantity: 1 }))?.issued_quantity, 9)
    refuses(() => reverse({ quantity: 7 }), 'كمية العكس (7) غير صالحة')
    assert.equal(lineOf(reverse({ moveId: oldest?.id }))?.issued_quantity, 3)
    refuses(() => reverse({ moveId: oldest?.id }), 'تم عكسها بالفعل مسبقاً')
    refuses(() => reverse({}), 'غير موجودة أو تم عكسها مسبقاً')
  })

  it('refuses a reversal dated before the issue, and defaults to the date of the issue', () => {
    const { id } = releasedOrder()
    issueMaterialsToProduction(ctx, id, {
      items: [{ productId: FLOUR, quantity: 6 }],
      date: '2026-03-12',
    })
    const reverse = (data: RequestData) => reverseMaterialIssue(ctx, id, { productId: FLOUR, ...data })
    refuses(() => reverse({ date: '2026-03-11' }), 'لا يمكن أن يسبق تاريخ الصرف (2026-03-12)')
    assert.equal(lineOf(reverse({}))?.issued_quantity, 0)
    const reversal = db.get(
      `SELECT move_date FROM stock_moves WHERE reference_id = ? AND reference_type = 'PRODUCTION_REVERSAL'`,
      id,
    )
    assert.deepEqual(reversal, { move_date: '2026-03-12' })
  })
})

describe('other costs of an order', () => {
  it('uses the default hourly rates without a cost centre', () => {
    const { id } = releasedOrder()
    refuses(
      () => recordDirectLaborAndOverhead(ctx, addOrder(bread, 1).id, { laborHours: 1 }),
      'بحالة (DRAFT)',
    )
    refuses(() => recordDirectLaborAndOverhead(ctx, id, { laborHours: -2 }), 'لا تقل عن الصفر')
    refuses(() => recordDirectLaborAndOverhead(ctx, id, { laborHours: 1, costCenterId: 'x' }), 'مركز التكلفة')
    const loaded = recordDirectLaborAndOverhead(ctx, id, {
      laborHours: 8,
      machineHours: 2,
      date: '2026-04-02',
    })
    assert.deepEqual(
      loaded.costAllocations.map(({ amount }) => amount),
      [400, 60, 160],
    )
    assert.deepEqual(
      [WIP, ACCRUED].map((code) => bookedAmount(id, code)),
      [620, -620],
    )
    // Hours entered by hand replace the standard labour and overhead.
    assert.equal(issue(id).costAllocations.length, 3)
  })

  it('adds allocated costs to work in progress, and expenses scrap', () => {
    const { id } = releasedOrder()
    const load = (data: RequestData) => recordProductionCostAllocation(ctx, id, data)
    assert.equal(load({ costType: ' labor ', quantity: 2, rate: 7.5 }).wip_cost, 15)
    refuses(() => load({ costType: 'LABOR' }), 'مبلغ التكلفة المحملة')
    refuses(() => load({ costType: 'LABOR', quantity: '6223001234567', amount: 5 }), 'أكبر من أن يحفظها')
    refuses(() => load({ costType: 'RENT', amount: 1 }), 'نوع التكلفة المحدد (RENT) غير صالح')
    assert.equal(recordPackagingCost(ctx, id, { costType: 'LABOR', amount: 5 }).wip_cost, 20)
    assert.equal(load({ costType: 'SCRAP', amount: 12 }).wip_cost, 8)
    assert.deepEqual(
      [WIP, VARIANCE].map((code) => bookedAmount(id, code)),
      [8, 12],
    )
  })

  it('divides the cost of scrap into recoverable value and loss', () => {
    const { id } = releasedOrder()
    const before = issueFlour(id, 10).wip_cost
    const scrap = { productId: FLOUR, quantity: 5, scrapCost: 50, recoverableValue: 15 }
    const scrapped = recordScrapAndLoss(ctx, id, scrap)
    assert.equal(scrapped.wip_cost, before - 50)
    assert.deepEqual(
      [WIP, VARIANCE].map((code) => bookedAmount(id, code)),
      [before - 50, 35],
    )
    refuses(
      () => recordScrapAndLoss(ctx, id, { ...scrap, quantity: 6 }),
      '(6) أكبر من صافي الكمية المتاحة بالتشغيل (5)',
    )
    refuses(() => recordScrapAndLoss(ctx, id, { ...scrap, scrapCost: 'abc' }), 'لا تقل عن الصفر')
    const { scrapLogs } = recordScrapAndLoss(ctx, id, { ...scrap, isRecoverable: false, quantity: 1 })
    assert.deepEqual(scrapLogs.map(({ recoverable_value }) => recoverable_value).toSorted(), [0, 15])
    const noted = recordScrapAndLoss(ctx, id, { productId: FLOUR, quantity: 1, scrapCost: 2, notes: 'مسترد' })
    assert.equal(noted.costing.recoverableScrapCost, 17)
  })

  const reasons: [string, boolean, notes?: string][] = [
    ['هالك مسترد', true],
    ['هالك غير مسترد', false],
    ['هالك غير قابل مسترد', false],
    ['Recoverable', true],
    ['unrecoverable', false],
    ['non-recoverable', false],
    ['Salvage value', true],
    ['no salvage value', false],
    ['تلف', false],
    ['تلف', true, 'بيع كمسترد'],
    ['تلف', false, 'غير مسترد'],
  ]
  it('detects recoverable scrap from reason and notes', () => {
    for (const [reason, isRecoverable, notes] of reasons)
      assert.equal(mentionsRecovery(reason, notes), isRecoverable, `${reason}: ${notes}`)
  })

  it('derives the quality status from accepted and rejected quantities', () => {
    const { id } = releasedOrder()
    const inspect = (acceptedQuantity: unknown, rejectedQuantity: unknown) =>
      recordQcInspection(ctx, id, { acceptedQuantity, rejectedQuantity }).qc_status
    assert.deepEqual([inspect(7, 3), inspect(0, 3), inspect(0, 0)], ['PARTIAL', 'REJECTED', 'PASSED'])
    refuses(() => inspect(1, 'abc'), 'لا تقل عن الصفر')
  })
})

it('a changed bill applies to drafts, but not to orders already released', () => {
  const own = addBill({ laborCost: 0, overheadCost: 0, items: [{ rawMaterialId: FLOUR, quantity: 5 }] })
  const change = (more: RequestData) =>
    updateBom(ctx, own, {
      name: 'خبز',
      finishedProductId: BREAD,
      yieldQuantity: 10,
      outputUnit: 'piece',
      ...more,
    })
  const planOf = (id: string) => {
    const { costing, materialIssues } = getProductionOrder(COMPANY, id) as ProductionOrderDetails
    return [costing.plannedTotalCost, materialIssues.map(({ planned_quantity }) => planned_quantity)]
  }
  const begun = addOrder(own, 60).id
  const draft = addOrder(own, 60).id
  releaseProductionOrder(ctx, begun)
  issue(begun)
  change({
    laborCost: 3,
    items: [
      { rawMaterialId: FLOUR, quantity: 8 },
      { rawMaterialId: SALT, quantity: 1, scrapPercentage: 10 },
    ],
  })
  // First 30 kg of flour at 2. After the change 48 kg of flour, 6.6 kg of salt at 1.25 and wages of 18.
  assert.deepEqual(planOf(begun), [60, [30]])
  assert.deepEqual(planOf(draft), [122.25, [48, 6.6]])
  assert.equal(receiveFinishedGoods(ctx, begun, { quantity: 60 }).status, 'COMPLETED')
  change({ items: [{ rawMaterialId: BAG, quantity: 10 }] })
  assert.deepEqual(planOf(begun), [60, [30]])
  assert.equal(calculateMaterialRequirements(COMPANY, { orderId: begun }).total_material_cost, 60)

  releaseProductionOrder(ctx, draft)
  change({ items: [{ rawMaterialId: FLOUR, quantity: 5 }] })
  assert.deepEqual(planOf(draft), [48, [60]])
  updateProductionOrderStatus(ctx, draft, 'DRAFT')
  assert.deepEqual(planOf(draft), [78, [30]])
  updateRow('boms', bread, { is_active: 1 })
})

describe('ending an order', () => {
  it('returns the remaining materials of a cancelled order, and clears work in progress', () => {
    const { id } = releasedOrder()
    const before = stockOf(FLOUR)
    issueFlour(id, 10)
    issueFlour(id, 6)
    reverseMaterialIssue(ctx, id, { productId: FLOUR, quantity: 2 })
    returnMaterialsFromProduction(ctx, id, { productId: FLOUR, quantity: 3 })
    recordScrapAndLoss(ctx, id, { productId: FLOUR, quantity: 1 })
    recordProductionCostAllocation(ctx, id, { costType: 'OTHER_DIRECT', amount: 9, description: 'محمل آلياً' })
    const cancelled = cancelProductionOrder(ctx, id, { reason: 'تأجيل' })
    assert.partialDeepStrictEqual(cancelled, {
      status: 'CANCELLED',
      wip_cost: 0,
      cancellation_reason: 'تأجيل',
    })
    assert.equal(stockOf(FLOUR), before - 1)
    assert.deepEqual(
      cancelled.costAllocations.map(({ amount }) => amount),
      [9],
    )
    // The scrapped flour and the cost entered by hand are lost. Automatic wages are reversed.
    assert.deepEqual(
      [WIP, VARIANCE, ACCRUED].map((code) => bookedAmount(id, code)),
      [0, 11, -9],
    )
    assert.equal(cancelProductionOrder(ctx, id, {}).cancelled_at, cancelled.cancelled_at)
  })

  it('expenses the remaining work in progress of a closed order', () => {
    const { id } = releasedOrder()
    issue(id)
    receiveFinishedGoods(ctx, id, { quantity: 50 })
    const closed = closeProductionOrder(ctx, id, { date: '2026-06-30' })
    assert.deepEqual([closed.wip_cost, closed.variances.length], [0, 1])
    assert.deepEqual(
      [WIP, VARIANCE].map((code) => bookedAmount(id, code)),
      [0, 105],
    )
    refuses(() => closeProductionOrder(ctx, addOrder(bread, 1).id), 'بحالة (DRAFT)')
  })

  it('completes the order with a receipt marked as the last, even below the planned quantity', () => {
    const { id } = releasedOrder(4)
    issue(id)
    const first = receiveFinishedGoods(ctx, id, { quantity: 1 })
    const last = receiveFinishedGoods(ctx, id, { quantity: 1, markAsCompleted: true, date: '2026-03-09' })
    assert.deepEqual([last.status, last.wip_cost, last.variances.length], ['COMPLETED', 0, 1])
    // Each loaf takes 2.10 of the 8.40. The cost of the two missing loaves is lost, which doubles the cost
    // per good loaf.
    assert.deepEqual(
      [first, last].map(({ costing }) => [costing.costPerGoodFinishedUnit, costing.lostCost]),
      [
        [2.1, 0],
        [4.2, 4.2],
      ],
    )
    assert.deepEqual(
      [WIP, VARIANCE, accountOf(SHOP)].map((code) => bookedAmount(id, code)),
      [0, 4.2, 4.2],
    )
  })

  it('removes labour and overhead from a cancelled order', () => {
    const { id } = releasedOrder()
    issue(id)
    const { costing, ...cancelled } = cancelProductionOrder(ctx, id, {})
    assert.deepEqual(
      [costing.actualLaborCost, costing.actualTotalOverheadCost, costing.totalActualProductionCost],
      [0, 0, 0],
    )
    assert.deepEqual([cancelled.direct_labor_cost, cancelled.total_cost], [0, 0])
  })
})

it('movements are refused in a closed month and accepted in the next one', () => {
  const period = {
    id: 'p_7',
    company_id: COMPANY,
    fiscal_year_id: 'fy_2026',
    name: 'يوليو',
    period_number: 7,
  }
  insertRow('accounting_periods', {
    ...period,
    start_date: '2026-07-01',
    end_date: '2026-07-31',
    status: 'CLOSED',
  })
  const { id } = releasedOrder()
  refuses(() => issue(id, { date: '2026-07-05' }), 'يوليو) مغلقة (CLOSED)')
  assert.equal(issue(id, { date: '2026-08-01' }).costAllocations.length, 2)
})

it('orders have costs without journal entries if manufacturing is kept out of the ledger', () => {
  settings.write(COMPANY, 'manufacturing_gl_posting_enabled', 'TRUE', 'manufacturing')
  const { id } = releasedOrder(10)
  const { wip_cost, costAllocations } = issue(id)
  assert.deepEqual([wip_cost, bookedAmount(id, WIP)], [21, 0])
  assert.deepEqual(
    costAllocations.map(({ journal_entry_id }) => journal_entry_id),
    [null, null],
  )
  settings.write(COMPANY, 'manufacturing_gl_posting_enabled', 'true', 'manufacturing')
})

it('the order list contains orders of the year and unfinished ones of earlier years', () => {
  const { id } = releasedOrder(10)
  const listed = getProductionOrders(COMPANY, { status: 'RELEASED', warehouseId: SHOP })
  assert.partialDeepStrictEqual(
    listed.find((one) => one.id === id),
    { total_cost: 21, materials_count: 2, remaining_quantity: 10, has_issued_materials: false },
  )
  updateRow('production_orders', id, { start_date: '2025-03-01' })
  assert.ok(getProductionOrders(COMPANY).some((one) => one.id === id))
  updateRow('production_orders', id, { status: 'COMPLETED' })
  assert.ok(!getProductionOrders(COMPANY).some((one) => one.id === id))
  assert.ok(getProductionOrders(COMPANY, { fiscalYearId: 'ALL' }).some((one) => one.id === id))
})

it('services are issued without a change of stock', () => {
  const baking = 'prd_baking'
  const service = { item_type: 'SERVICE', unit: 'piece', cost_price: 30 }
  insertRow('products', { id: baking, company_id: COMPANY, sku: baking, name: baking, ...service })
  const items = [
    { rawMaterialId: FLOUR, quantity: 5 },
    { rawMaterialId: baking, quantity: 1 },
  ]
  const { id } = releaseProductionOrder(ctx, addOrder(addBill({ items }), 100).id)
  const inventory = () =>
    round(
      db.get<{ balance: number }>('SELECT balance FROM accounts WHERE code = ?', accountOf(STORE))?.balance,
    )
  const before = inventory()
  assert.equal(issue(id).material_cost, 400)
  assert.equal(inventory(), before - 100)
  returnMaterialsFromProduction(ctx, id, { productId: baking, quantity: 4 })
  assert.equal(wip(id), 340)
  assert.deepEqual([inventory(), stockOf(baking)], [before - 100, 0])
})

it('stock and ledger agree after all tests above', () => {
  assertStockAgrees()
  assertBooksAgree()
})

it('a shortage caused by rounded invoice quantities does not prevent the release', () => {
  const board = { unit: 'meter', cost_price: 30, pack_unit: 'لوح', pieces_per_pack: 2.9768 }
  insertRow('products', { id: 'prd_board', company_id: COMPANY, name: 'خشب', sku: 'BOARD', ...board })
  stockUp('prd_board', 8.93)
  const items = [{ rawMaterialId: 'prd_board', quantity: 8.9304 }]
  const door = addBill({ yieldQuantity: 1, items })
  const { id } = releaseProductionOrder(ctx, addOrder(door, 1).id)
  assert.equal(lineOf(issue(id), 'prd_board')?.status, 'COMPLETED')
  assert.equal(stockOf('prd_board'), 0)
  assertBooksAgree('a door of three boards')
  refuses(() => releaseProductionOrder(ctx, addOrder(door, 1).id), 'لعدم توفر رصيد كافٍ')
})
