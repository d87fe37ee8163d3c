import assert from 'node:assert/strict'
import { beforeEach, describe, it } from 'node:test'
import { addYear, clearCalendar } from '../../../tests/fiscal.ts'
import { COMPANY, ctxOf, OTHER_COMPANY } from '../../../tests/harness.ts'
import { settings } from '../../company/settings.ts'
import { db } from '../../db/connections.ts'
import { insertRow } from '../../db/rows.ts'
import { getAccount, getAccountByCode } from '../../ledger/chart/accounts.ts'
import { createStockMove } from '../moves/recording.ts'
import {
  createWarehouse,
  deleteWarehouse,
  toggleWarehouseActive,
  updateWarehouse,
  type WarehouseData,
} from './maintenance.ts'
import { getWarehouses, type WarehouseAnswer } from './warehouses.ts'

const ctx = ctxOf()

beforeEach(() => {
  clearCalendar()
  for (const table of ['stock_moves', 'products', 'warehouses', 'deleted_account_codes', 'accounts'])
    db.run(`DELETE FROM ${table}`)
  db.run('DELETE FROM branches WHERE is_main = 0')
  addYear(2026, { is_active: 1 })
  insertRow('products', { id: 'prd_tea', company_id: COMPANY, name: 'شاي', unit: 'piece', cost_price: 3 })
})

const create = (data: WarehouseData = {}): WarehouseAnswer => createWarehouse(ctx, { name: 'مخزن', ...data })
const update = (id: string, data: WarehouseData) => updateWarehouse(ctx, id, { name: 'مخزن', ...data })
const receive = (warehouseId: string, quantity: number, type = 'IN') =>
  createStockMove(ctx, { productId: 'prd_tea', warehouseId, type, quantity, date: '2026-03-01' })
const defaults = () => getWarehouses(COMPANY).flatMap(({ is_default, name }) => (is_default ? [name] : []))

describe('a new warehouse', () => {
  it('gets a code and an account, and becomes the default if it is the first', () => {
    const first = create({ name: ' القاهرة ', location: ' مدينة نصر ', name_en: 'Cairo' })
    assert.deepEqual(
      [first.code, first.name, first.location, first.is_default, first.is_active, first.account_code],
      ['WH-001', 'القاهرة', 'مدينة نصر', 1, 1, '123000'],
    )
    assert.equal(getAccount(COMPANY, first.account_id)?.name_en, 'Cairo')
    const second = create({ name: 'طنطا' })
    assert.deepEqual([second.code, second.is_default, second.account_code], ['WH-002', 0, '123001'])
    create({ name: 'بنها', is_default: true })
    assert.deepEqual(defaults(), ['بنها'])
    assert.deepEqual(
      getWarehouses(COMPANY).map(({ name }) => name),
      ['بنها', 'القاهرة', 'طنطا'],
    )
  })

  it('needs a unique code, regardless of case and spaces', () => {
    const [, second] = [create(), create(), create()]
    deleteWarehouse(ctx, second?.id ?? '')
    assert.equal(create().code, 'WH-004')
    create({ code: ' wh-9 ' })
    assert.throws(() => create({ code: 'WH-9' }), { message: 'كود المستودع (WH-9) مسجل بالفعل.' })
    assert.throws(() => create({ name: ' ' }), { message: 'اسم المستودع مطلوب.' })
  })

  it('belongs to a branch, which is created if the name is new', () => {
    const [first, second] = [create({ branch_name: ' Giza ' }), create({ branch_name: 'giza' })]
    assert.equal(first.branch_name, 'Giza')
    assert.equal(second.branch_id, first.branch_id)
    insertRow('branches', { id: 'br_theirs', company_id: OTHER_COMPANY, name: 'Delta' })
    assert.throws(() => create({ branch_id: 'br_theirs' }), { message: 'الفرع المحدد غير موجود.' })
    assert.equal(getWarehouses(COMPANY).length, 2)
    // The form proposes this name for the main branch, even if the branch has another one.
    const main = create({ branch_name: 'المركز الرئيسي' }).branch_id
    assert.deepEqual(db.all('SELECT id FROM branches WHERE is_main = 1 AND company_id = ?', COMPANY), [
      { id: main },
    ])
  })
})

describe('an existing warehouse', () => {
  it('is edited together with its account, keeping fields that are missing from the form', () => {
    const { id, account_id, branch_id } = create({ code: 'wh-1', location: 'طنطا', branch_name: 'الدلتا' })
    const edited = update(id, { name: 'الجديد', code: 'WH-1' })
    assert.deepEqual(
      [edited.code, edited.location, edited.branch_id, edited.account_id, edited.account_name],
      ['WH-1', 'طنطا', branch_id, account_id, 'الجديد'],
    )
    assert.equal(update(id, { branch_id: null }).branch_id, null)
    update(id, { name: 'الجديد', name_en: 'New' })
    assert.equal(getAccount(COMPANY, account_id)?.name_en, 'New')

    const other = create({ code: 'WH-2' })
    for (const [data, message] of [
      [{ name: '' }, 'اسم المستودع مطلوب ولا يمكن تركه فارغاً.'],
      [{ code: ' ' }, 'كود المستودع مطلوب ولا يمكن تركه فارغاً.'],
      [{ code: 'wh-1' }, 'كود المستودع (wh-1) مستخدم لمستودع آخر.'],
    ] as const)
      assert.throws(() => update(other.id, data), { message })
    assert.throws(() => update('wh_none', {}), { message: 'المستودع غير موجود.' })
  })

  it('can be deactivated unless it is the default one', () => {
    const [main, shop] = [create(), create()]
    const message = 'لا يمكن تعطيل المستودع الافتراضي للنظام.'
    assert.throws(() => toggleWarehouseActive(ctx, main.id, false), { message })
    assert.throws(() => update(main.id, { is_active: false }), { message })
    assert.throws(() => update(shop.id, { is_active: false, is_default: true }), { message })
    assert.equal(toggleWarehouseActive(ctx, shop.id, false).is_active, 0)
    assert.throws(() => update(shop.id, { is_default: true }), /المستودع المعطل لا يكون المستودع الافتراضي/)
    assert.equal(toggleWarehouseActive(ctx, shop.id, true).is_active, 1)
  })

  it("can be changed only with a manager's password if the company requires it", () => {
    const { id } = create()
    settings.write(COMPANY, 'tx_protection_enabled', 'true', 'security')
    const acts = [
      () => update(id, {}),
      () => toggleWarehouseActive(ctx, id, true),
      () => deleteWarehouse(ctx, id),
    ]
    for (const act of acts) assert.throws(act, /محمي بكلمة مرور المدير/)
    settings.remove(COMPANY, 'tx_protection_enabled')
  })

  it('can be deleted until it has a history; its account is deleted too, and the code is not reused', () => {
    const [main, shop, store] = [create({ name: 'أ' }), create({ name: 'ب' }), create({ name: 'ج' })]
    receive(store.id, 5)
    assert.throws(() => deleteWarehouse(ctx, store.id), /إجمالي الكميات: 5\).*بل يمكن تعطيله فقط/)
    receive(store.id, 5, 'OUT')
    assert.throws(() => deleteWarehouse(ctx, store.id), /لوجود حركات وسجلات تاريخية/)

    const { message } = deleteWarehouse(ctx, main.id)
    assert.equal(message, 'تم حذف المستودع وحسابه الفرعي المرتبط بأمان.')
    assert.deepEqual(defaults(), ['ب'])
    deleteWarehouse(ctx, shop.id)
    assert.equal(getAccountByCode(COMPANY, '123001'), undefined)
    assert.equal(create().account_code, '123003')
  })

  it('shows its quantities in the active fiscal year', () => {
    const { id } = create()
    receive(id, 8)
    const held = () =>
      getWarehouses(COMPANY).map(({ products_count, total_stock_quantity }) => [
        products_count,
        total_stock_quantity,
      ])
    assert.deepEqual(held(), [[1, 8]])
    db.run('UPDATE fiscal_years SET is_active = 0')
    addYear(2027, { is_active: 1 })
    assert.deepEqual(held(), [[0, 0]])
    clearCalendar()
    assert.deepEqual(held(), [[1, 8]])
  })
})
