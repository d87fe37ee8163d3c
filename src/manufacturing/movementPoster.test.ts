import assert from 'node:assert/strict'
import { beforeEach, describe, it } from 'node:test'
import { addYear } from '../../tests/fiscal.ts'
import { ADMIN, COMPANY, ctxOf } from '../../tests/harness.ts'
import { db } from '../db/connections.ts'
import { findOwned } from '../db/owned.ts'
import { insertRow, updateRow } from '../db/rows.ts'
import { Refusal } from '../http/refusal.ts'
import type { RequestData } from '../http/requestFields.ts'
import { createMovementPoster, type OrderMovement } from './movementPoster.ts'
import type { ProductionOrder } from './records.ts'

const openYear = addYear(2026, { is_active: 1 })
addYear(2025, { is_closed: 1 })
const [march, april] = ['03', '04'].map((month) => {
  const id = `period_${month}`
  const days = { start_date: `2026-${month}-01`, end_date: `2026-${month}-30` }
  const period = { company_id: COMPANY, fiscal_year_id: openYear, name: month, period_number: Number(month) }
  insertRow('accounting_periods', { id, ...period, ...days, status: 'OPEN' })
  return id
}) as [string, string]

const synced: string[] = []
const post = createMovementPoster<ProductionOrder>({
  getProductionOrder: (companyId, id) => findOwned('production_orders', companyId, id),
  syncProductionOrderCosts: (_ctx, id, date) => synced.push(`${id} ${date}`),
})

/** Adds an amount to the cost of an order, and completes the order when the cost reaches 10. */
const allocateCost: OrderMovement<ProductionOrder, number, number> = {
  operation: 'COST_ALLOCATION',
  statuses: ['IN_PROGRESS'],
  wrongStatus: ({ status }) => `حالة ${status}`,
  dateFields: ['loadDate'],
  read: (_ctx, _order, { amount }) => Number(amount),
  write(_ctx, { id, wip_cost }, amount) {
    const wip = wip_cost + amount
    updateRow('production_orders', id, { wip_cost: wip, status: wip >= 10 ? 'COMPLETED' : 'IN_PROGRESS' })
    if (amount < 0) throw new Refusal('سالب')
    return wip
  },
  event: 'PROD_COST_ALLOCATION',
  details(wip) {
    assert.ok(db.getDatabase().inTransaction, 'The audit record is written outside the transaction.')
    return { wip }
  },
  changesCosts: true,
}

const postMovement = (id: string, body: RequestData) => post(ctxOf(ADMIN, body), id, allocateCost)
const wipOf = (id: string) => findOwned<ProductionOrder>('production_orders', COMPANY, id)?.wip_cost

describe('a movement of an order', () => {
  beforeEach(() => {
    db.run('DELETE FROM production_orders')
    db.run('DELETE FROM manufacturing_idempotency_keys')
    synced.length = 0
    for (const id of ['one', 'other'])
      insertRow('production_orders', {
        id,
        company_id: COMPANY,
        status: 'IN_PROGRESS',
        start_date: '2026-03-05',
      })
  })

  it('is saved with an audit record, and updates the costs on its date', () => {
    assert.equal(postMovement('one', { amount: 4 }).wip_cost, 4)
    postMovement('one', { amount: 1, load_date: '2026-04-02T10:00:00Z' })
    assert.deepEqual(synced, ['one 2026-03-05', 'one 2026-04-02'])
    const logged = db.all(
      "SELECT 1 FROM audit_logs WHERE action = 'PROD_COST_ALLOCATION' AND entity_id = 'one'",
    )
    assert.equal(logged.length, 2)
  })

  it('is booked once for each idempotency key, even if it completed the order', () => {
    const body = { amount: 10, idempotencyKey: ' k1 ' }
    const first = postMovement('one', body)
    assert.equal(first.status, 'COMPLETED')
    updateRow('production_orders', 'one', { notes: 'لاحقاً' })
    assert.deepEqual(postMovement('one', body), first)
    assert.throws(() => postMovement('other', body), /لأمر إنتاج آخر/)
    assert.deepEqual([wipOf('one'), wipOf('other')], [10, 0])
  })

  it('is not booked again if the stored response is unreadable', () => {
    const body = { amount: 4, idempotency_key: 'k2' }
    postMovement('one', body)
    db.run("UPDATE manufacturing_idempotency_keys SET result_payload = '{broken'")
    assert.equal(postMovement('one', body).wip_cost, 4)
  })

  it('is rolled back with its idempotency key if it is refused', () => {
    assert.throws(() => postMovement('one', { amount: -1, idempotencyKey: 'k3' }), /سالب/)
    assert.equal(wipOf('one'), 0)
    assert.equal(postMovement('one', { amount: 1, idempotencyKey: 'k3' }).wip_cost, 1)
  })

  it('is refused for missing orders and orders in the wrong status', () => {
    assert.throws(() => postMovement('x', { amount: 1 }), /أمر الإنتاج غير موجود/)
    updateRow('production_orders', 'one', { status: 'DRAFT' })
    assert.throws(() => postMovement('one', { amount: 1 }), /حالة DRAFT/)
  })

  it('is refused in closed periods, even for administrators', () => {
    updateRow('accounting_periods', march, { status: 'CLOSED' })
    updateRow('accounting_periods', april, { status: 'LOCKED' })
    assert.throws(() => postMovement('one', { amount: 1 }), /مغلقة \(CLOSED\)/)
    assert.throws(() => postMovement('one', { amount: 1, date: '2026-04-01' }), /مقفلة نهائياً \(LOCKED\)/)
    assert.throws(() => postMovement('one', { amount: 1, date: '2025-04-01' }), /مغلقة بالكامل/)
    assert.throws(() => postMovement('one', { amount: 1, date: '2026-02-30' }), /غير صحيح/)
    assert.throws(() => postMovement('one', { amount: 1, date: '2030-01-01' }), { code: 'NO_FISCAL_YEAR' })
  })
})
