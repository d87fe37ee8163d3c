import assert from 'node:assert/strict'
import { describe, it, mock } from 'node:test'
import { addDays } from '../../../core/dates.ts'
import {
  ADMIN,
  CLERK,
  COMPANY,
  ctxOf,
  OTHER_ADMIN,
  OTHER_COMPANY,
  startServer,
} from '../../../tests/harness.ts'
import { companyToday } from '../../company/localization.ts'
import { db } from '../../db/connections.ts'
import { insertRow } from '../../db/rows.ts'
import type { Row } from '../../db/sql.ts'
import { createStockMove } from '../moves/recording.ts'
import { transferStock } from '../warehouses/transfers.ts'
import { getFefoAllocations, type LotDemand } from './fefo.ts'
import { createLot, getLots, type LotFilter, type NewLot, updateLotQcStatus } from './lots.ts'
import {
  getSerial,
  getSerialLifecycleHistory,
  getSerials,
  type NewSerial,
  registerSerial,
  trackSerialEvent,
} from './serials.ts'

const ctx = ctxOf()
const MAIN = 'wh_main'
const SHOP = 'wh_shop'
for (const id of [MAIN, SHOP]) insertRow('warehouses', { id, company_id: COMPANY, code: id, name: id })

/** Records of another company, all with the id "strange". */
const STRANGE = { company_id: OTHER_COMPANY, code: 'x', name: 'x' }
for (const table of ['warehouses', 'suppliers', 'customers']) insertRow(table, { id: 'strange', ...STRANGE })
insertRow('products', { id: 'strange', company_id: OTHER_COMPANY, name: 'x' })
const ordered = { company_id: OTHER_COMPANY, order_number: 'x', product_id: 'strange' }
insertRow('production_orders', { id: 'strange', ...ordered })

let products = 0
/** Creates a product. Each test uses its own. */
function milk(more: Row = {}): string {
  const id = `prd_${++products}`
  insertRow('products', { id, company_id: COMPANY, sku: id, name: 'حليب', unit: 'علبة', ...more })
  return id
}

const inDays = (days: number) => addDays(companyToday(COMPANY), days)

function lot(productId: string, lotNumber: string, days: number | null, quantity = 10, more: NewLot = {}) {
  const expDate = days === null ? null : inDays(days)
  return createLot(ctx, { productId, lotNumber, expDate, initialQuantity: quantity, ...more })
}

const auditsOf = (id: string) =>
  db
    .all<{ event_type: string; action_details: string; user_id: string }>(
      'SELECT event_type, action_details, user_id FROM inventory_audit_log WHERE entity_id = ? ORDER BY rowid',
      id,
    )
    .map(({ event_type, action_details, user_id }) => [event_type, JSON.parse(action_details), user_id])

describe('a lot', () => {
  it('has a number that is unique for its product, regardless of case and spaces', () => {
    const [productId, other] = [milk(), milk()]
    const made = lot(productId, ' b-17 ', 40, 12, { warehouseId: MAIN, mfgDate: '2026-01-05T00:00:00Z' })
    assert.deepEqual(
      [made.lot_number, made.quantity_received, made.quantity_available, made.quantity_reserved],
      ['B-17', 12, 12, 0],
    )
    assert.deepEqual([made.mfg_date, made.qc_status, made.warehouse_name], ['2026-01-05', 'RELEASED', MAIN])
    const quantity = 12
    const details = { lotNumber: 'B-17', productId, quantity, expDate: inDays(40), qcStatus: 'RELEASED' }
    assert.deepEqual(auditsOf(made.id), [['LOT_CREATE', details, ADMIN]])
    assert.throws(() => lot(productId, 'B-17', null), {
      name: 'Refusal',
      message: 'رقم التشغيلة (B-17) مسجل مسبقاً لهذا المنتج.',
    })
    assert.equal(lot(other, 'b-17', null).lot_number, 'B-17')
  })

  const productId = milk()
  const refused: [what: string, data: NewLot, message: RegExp][] = [
    ['without a product', { productId: '' }, /^معرف المنتج مطلوب/],
    ['without a number', { lotNumber: '  ' }, /^رقم التشغيلة\/الدفعة مطلوب/],
    ['with an invalid expiry date', { expDate: '10/05/2026' }, /غير صحيح/],
    ["of another company's product", { productId: 'strange' }, /^المنتج غير موجود/],
    ["in another company's warehouse", { warehouseId: 'strange' }, /^المستودع المحدد غير موجود/],
    ["from another company's supplier", { supplierId: 'strange' }, /^المورد المحدد غير موجود/],
    ["from another company's production", { productionOrderId: 'strange' }, /^أمر الإنتاج المحدد غير موجود/],
  ]
  for (const [what, data, message] of refused) {
    it(`is refused ${what}`, () =>
      assert.throws(() => createLot(ctx, { productId, lotNumber: 'L', ...data }), {
        name: 'Refusal',
        message,
      }))
  }

  it('expires after its last day and is announced as early as its product says', () => {
    const flags = (id: string, days: number) => {
      const { is_expired, is_expiring_soon } = lot(id, `L${days}`, days)
      return [is_expired, is_expiring_soon]
    }
    const [usual, strict] = [milk(), milk({ expiry_warning_days: 0 })]
    const days = [-1, 0, 30, 31]
    assert.deepEqual(
      days.map((day) => flags(usual, day)),
      [
        [1, 0],
        [0, 1],
        [0, 1],
        [0, 0],
      ],
    )
    assert.deepEqual(
      [flags(strict, 0), flags(strict, 1)],
      [
        [0, 1],
        [0, 0],
      ],
    )
    db.run("UPDATE product_lots SET exp_date = 'soon' WHERE product_id = ? AND lot_number = 'L0'", strict)
    const unreadable = getLots(COMPANY, { productId: strict }).find(({ exp_date }) => exp_date === 'soon')
    assert.deepEqual([unreadable?.is_expired, unreadable?.is_expiring_soon], [0, 0])
  })

  it('expires at midnight in the time zone of the company', () => {
    const productId = milk()
    const made = createLot(ctx, { productId, lotNumber: 'L', expDate: '2026-01-14', initialQuantity: 1 })
    const expiredAt = (now: string) => {
      mock.timers.setTime(Date.parse(now))
      return getLots(COMPANY, { productId }).find(({ id }) => id === made.id)?.is_expired
    }
    mock.timers.enable({ apis: ['Date'] })
    try {
      const inCairo = [expiredAt('2026-01-14T21:59:00Z'), expiredAt('2026-01-14T22:01:00Z')]
      assert.deepEqual(inCairo, [0, 1])
    } finally {
      mock.timers.reset()
    }
  })

  it('is found by each filter, the earliest expiry date first', () => {
    const id = milk()
    lot(id, 'endless', null, 5, { warehouseId: SHOP })
    lot(id, 'later', 50)
    lot(id, 'soon', 5, 0)
    lot(id, 'also-soon', 5)
    lot(id, 'gone', -5, 3, { qcStatus: 'QUARANTINE' })
    const found = (filter: LotFilter) =>
      getLots(COMPANY, { productId: id, ...filter }).map(({ lot_number }) => lot_number.toLowerCase())
    assert.deepEqual(found({}), ['gone', 'soon', 'also-soon', 'later', 'endless'])
    assert.deepEqual(found({ onlyAvailable: true }), ['gone', 'also-soon', 'later', 'endless'])
    assert.deepEqual(found({ onlyExpired: true }), ['gone'])
    assert.deepEqual(found({ onlyExpiringSoon: true }), ['soon', 'also-soon'])
    assert.deepEqual(found({ qcStatus: 'QUARANTINE' }), ['gone'])
    assert.deepEqual(found({ warehouseId: SHOP }), ['endless'])
    assert.deepEqual(getLots(OTHER_COMPANY, { productId: id }), [])
  })
})

describe('the proposed lots', () => {
  const advised = (demand: LotDemand) => {
    const { allocations, ...totals } = getFefoAllocations(COMPANY, demand)
    const taken = allocations.map(({ lotNumber, allocatedQuantity }) => `${lotNumber} ${allocatedQuantity}`)
    return { ...totals, taken: taken.join(', ') }
  }

  it('are those that expire first, without expired or blocked ones', () => {
    const productId = milk()
    lot(productId, 'C', null, 100, { warehouseId: SHOP })
    lot(productId, 'A', 10, 20)
    lot(productId, 'B', 5, 15)
    lot(productId, 'HELD', 1, 50, { qcStatus: 'QUARANTINE' })
    lot(productId, 'OLD', -1, 50)
    const answer = { productId, warehouseId: null, isFullyAllocated: true, shortageQuantity: 0 }
    assert.deepEqual(advised({ productId, quantity: 30 }), {
      ...answer,
      requestedQuantity: 30,
      totalAllocated: 30,
      taken: 'B 15, A 15',
    })
    assert.deepEqual(advised({ productId, quantity: 140.5 }), {
      ...answer,
      requestedQuantity: 140.5,
      totalAllocated: 135,
      isFullyAllocated: false,
      shortageQuantity: 5.5,
      taken: 'B 15, A 20, C 100',
    })
    assert.equal(advised({ productId, quantity: 1, warehouseId: SHOP }).taken, 'C 1')
    assert.equal(advised({ productId, quantity: 51, allowExpired: true }).taken, 'OLD 50, B 1')
  })

  it('start with the older of two lots with the same expiry date, and add up fractions exactly', () => {
    const productId = milk()
    lot(productId, 'Z', 9, 0.1)
    lot(productId, 'A', 9, 0.2)
    const { taken, isFullyAllocated } = advised({ productId, quantity: 0.3 })
    assert.deepEqual([taken, isFullyAllocated], ['Z 0.1, A 0.2', true])
  })

  it('move to the other warehouse with a transfer only if the whole lot is transferred', () => {
    const productId = milk()
    const [first, second] = [1, 2].map(
      (days) => lot(productId, `${days}`, days, 10, { warehouseId: MAIN }).id,
    )
    createStockMove(ctx, { productId, warehouseId: MAIN, type: 'IN', quantity: 20 })
    transferStock(ctx, { fromWarehouseId: MAIN, toWarehouseId: SHOP, productId, quantity: 15 })
    const found = (warehouseId: string) =>
      getFefoAllocations(COMPANY, { productId, warehouseId, quantity: 20 }).allocations.map(
        ({ lotId }) => lotId,
      )
    assert.deepEqual([found(SHOP), found(MAIN)], [[first], [second]])
  })

  it('leave out lots rejected by quality control', () => {
    const productId = milk()
    const { id } = lot(productId, 'A', 9)
    const taken = () => advised({ productId, quantity: 1 }).taken
    assert.throws(() => updateLotQcStatus(ctx, id, 'HOLD'), {
      message: 'حالة الجودة غير صالحة. الحالات المقبولة: RELEASED, QUARANTINE, REJECTED',
    })
    assert.equal(updateLotQcStatus(ctx, id, 'REJECTED', 'تلف').qc_status, 'REJECTED')
    assert.equal(taken(), '')
    updateLotQcStatus(ctx, id, 'RELEASED')
    assert.equal(taken(), 'A 1')
    assert.deepEqual(auditsOf(id).slice(1), [
      ['LOT_QC_STATUS', { previousStatus: 'RELEASED', newStatus: 'REJECTED', reason: 'تلف' }, ADMIN],
      ['LOT_QC_STATUS', { previousStatus: 'REJECTED', newStatus: 'RELEASED' }, ADMIN],
    ])
    assert.throws(() => updateLotQcStatus(ctxOf(OTHER_ADMIN), id, 'REJECTED'), {
      message: 'التشغيلة غير موجودة.',
    })
  })
})

describe('a serial number', () => {
  const unit = (productId: string, serialNumber: string, more: NewSerial = {}) =>
    registerSerial(ctx, { productId, serialNumber, warehouseId: MAIN, ...more })

  it('has its registration as first event', () => {
    const productId = milk()
    const lotId = lot(productId, 'A', 9).id
    const made = unit(productId, ' sn-1 ', { lotId })
    assert.deepEqual(
      [made.serial_number, made.status, made.warehouse_name, made.lot_number, made.exp_date],
      ['sn-1', 'IN_STOCK', MAIN, 'A', inDays(9)],
    )
    assert.throws(() => unit(productId, 'sn-1'), {
      message: 'الرقم التسلسلي (sn-1) مسجل مسبقاً لهذا المنتج بحالة (IN_STOCK).',
    })
    assert.equal(unit(productId, 'SN-1').serial_number, 'SN-1')
    assert.deepEqual(auditsOf(made.id), [
      ['SERIAL_REGISTER', { serialNumber: 'sn-1', productId, warehouseId: MAIN }, ADMIN],
    ])
    const { serial, events } = getSerialLifecycleHistory(COMPANY, made.id)
    assert.deepEqual(serial, made)
    assert.equal(events.length, 1)
    const [event] = events
    assert.deepEqual(
      [event?.event_type, event?.reference_type, event?.reference_id, event?.notes],
      ['RECEIPT', 'REGISTRATION', null, 'تسجيل رقم تسلسلي جديد'],
    )
    assert.deepEqual(
      [event?.from_warehouse_id, event?.to_warehouse_name, event?.user_name],
      [null, MAIN, ctx.user.name],
    )
  })

  const productId = milk()
  const refused: [what: string, data: NewSerial, message: RegExp][] = [
    ['without a product', { productId: null }, /^معرف المنتج مطلوب/],
    ['without a number', { serialNumber: ' ' }, /^الرقم التسلسلي مطلوب/],
    ["of another company's product", { productId: 'strange' }, /^المنتج غير موجود/],
    ["of another company's customer", { customerId: 'strange' }, /^العميل المحدد غير موجود/],
    [
      "in another product's lot",
      { lotId: lot(milk(), 'A', 9).id },
      /^التشغيلة المحددة لهذا المنتج غير موجودة/,
    ],
  ]
  for (const [what, data, message] of refused) {
    it(`is refused ${what}`, () =>
      assert.throws(() => unit(productId, 'X', data), { name: 'Refusal', message }))
  }

  it('has the right status and warehouse after each event', () => {
    insertRow('customers', { id: 'cust', company_id: COMPANY, code: 'c', name: 'منى' })
    const { id } = unit(milk(), 'X')
    const steps: [type: string, to: string | undefined, status: string, warehouseId: string | null][] = [
      ['TRANSFER', SHOP, 'IN_STOCK', SHOP],
      ['RETURN', undefined, 'IN_STOCK', SHOP],
      ['ISSUE', undefined, 'ISSUED', null],
      ['RETURN', undefined, 'IN_STOCK', null],
      ['RECEIPT', MAIN, 'IN_STOCK', MAIN],
      ['SALE', undefined, 'SOLD', null],
      ['constructor', SHOP, 'SOLD', null],
      ['RETURN', SHOP, 'IN_STOCK', SHOP],
      ['SCRAP', undefined, 'SCRAPPED', null],
    ]
    for (const [type, toWarehouseId, status, warehouseId] of steps) {
      const customerId = type === 'SALE' ? 'cust' : undefined
      const now = trackSerialEvent(ctx, id, type, { toWarehouseId, customerId })
      assert.deepEqual([now.status, now.warehouse_id], [status, warehouseId], type)
    }
    assert.equal(getSerial(COMPANY, id)?.customer_id, 'cust')
    const events = () => getSerialLifecycleHistory(COMPANY, id).events
    assert.deepEqual(
      events().map(({ event_type, to_warehouse_id }) => [event_type, to_warehouse_id]),
      [['RECEIPT', MAIN], ...steps.map(([type, to = null]) => [type, to])],
    )
    assert.throws(() => trackSerialEvent(ctx, id, 'TRANSFER'), { message: /^مستودع الوجهة مطلوب/ })
    assert.throws(() => trackSerialEvent(ctx, id, 'RECEIPT', { toWarehouseId: 'strange' }))
    assert.equal(events().length, steps.length + 1)
    assert.deepEqual(auditsOf(id)[1], [
      'SERIAL_STATUS_CHANGE',
      { eventType: 'TRANSFER', previousStatus: 'IN_STOCK', newStatus: 'IN_STOCK', fromWh: MAIN, toWh: SHOP },
      ADMIN,
    ])
  })

  it('is found by each filter, the latest first', () => {
    const id = milk()
    for (const number of ['AB-1', 'AB-2', 'CD-1']) unit(id, number)
    trackSerialEvent(ctx, getSerials(COMPANY, { search: 'AB-1' })[0]?.id ?? '', 'SALE')
    const found = (filter: object) =>
      getSerials(COMPANY, { productId: id, ...filter }).map(({ serial_number }) => serial_number)
    assert.deepEqual(found({}), ['CD-1', 'AB-2', 'AB-1'])
    assert.deepEqual(found({ search: 'ab' }), ['AB-2', 'AB-1'])
    assert.deepEqual(found({ status: 'SOLD' }), ['AB-1'])
    assert.deepEqual(found({ warehouseId: SHOP }), [])
  })
})

it('checks the rights of each lot route', async () => {
  const productId = milk()
  const { api } = await startServer()
  const body = { productId, lotNumber: 'A', initialQuantity: '2.5', expDate: inDays(3) }
  const made = await api<{ id: string; quantity_available: number }>('POST', 'tenant/lots', body)
  assert.deepEqual(
    [made.status, made.message, made.data.quantity_available],
    [201, 'تم تسجيل التشغيلة بنجاح.', 2.5],
  )
  assert.equal((await api('POST', 'tenant/lots', body, CLERK)).status, 403)

  const advice = (query: string) => api<{ shortageQuantity: number }>('GET', `tenant/lots/fefo?${query}`)
  const refusals = {
    '': 'معرف المنتج والكمية مطلوبان.',
    [`productId=${productId}&quantity=0`]: 'معرف المنتج والكمية مطلوبان.',
    [`productId=${productId}&quantity=-3`]: 'الكمية المطلوبة للتخصيص يجب أن تكون أكبر من الصفر.',
  }
  for (const [query, message] of Object.entries(refusals)) {
    const answer = await advice(query)
    assert.deepEqual([answer.status, answer.message], [400, message])
  }
  assert.equal((await advice(`productId=${productId}&quantity=4`)).data.shortageQuantity, 1.5)

  const listed = async (query: string) =>
    (await api<unknown[]>('GET', `tenant/lots?productId=${productId}&${query}`)).data.length
  assert.deepEqual([await listed('onlyExpired=true'), await listed('onlyExpired=1&qcStatus=')], [0, 1])

  const checked = await api('PATCH', `tenant/lots/${made.data.id}/qc`, { status: 'REJECTED' })
  assert.equal(checked.message, 'تم تحديث حالة فحص الجودة للتشغيلة بنجاح.')
  const unit = await api<{ id: string }>('POST', 'tenant/serials', { productId, serialNumber: 'S' })
  assert.equal(unit.status, 201)
  const history = (id: string) => api<{ events: unknown[] }>('GET', `tenant/serials/${id}/history`)
  assert.equal((await history(unit.data.id)).data.events.length, 1)
  const missing = await history('none')
  assert.deepEqual([missing.status, missing.message], [404, 'الرقم التسلسلي غير موجود.'])
})
