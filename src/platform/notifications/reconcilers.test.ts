import assert from 'node:assert/strict'
import { beforeEach, describe, it } from 'node:test'
import { addDays, getLocalDateString } from '../../../core/dates.ts'
import { addEntry } from '../../../tests/fiscal.ts'
import { COMPANY, OTHER_COMPANY } from '../../../tests/harness.ts'
import { db } from '../../db/connections.ts'
import { insertRow } from '../../db/rows.ts'
import { msSinceLastChange } from '../../http/events.ts'
import { runStartupStep } from '../../startup.ts'
import { reconcileAll } from './runs.ts'

const TODAY = getLocalDateString(new Date(), 'Africa/Cairo')

/** The messages of a company's notifications, by dedup key. */
function notices(companyId = COMPANY): Record<string, string> {
  const rows = db.all<{ dedup_key: string; message: string }>(
    'SELECT dedup_key, message FROM notifications WHERE company_id = ? ORDER BY dedup_key',
    companyId,
  )
  return Object.fromEntries(rows.map(({ dedup_key, message }) => [dedup_key, message]))
}
/** Another company must not be notified of the records, which all belong to the first one. */
function reconcileBoth(): void {
  for (const id of [COMPANY, OTHER_COMPANY]) reconcileAll(id, true)
  assert.deepEqual(notices(OTHER_COMPANY), {})
}
/** The dedup keys of the notifications after another run. */
function alerts(): string[] {
  reconcileBoth()
  return Object.keys(notices())
}

const add = (table: string, id: string, more: object) =>
  insertRow(table, { id, company_id: COMPANY, ...more })
const change = (table: string, id: string, column: string, value: string | number | null) =>
  db.run(`UPDATE ${table} SET ${column} = ? WHERE id = ?`, value, id)

beforeEach(() => {
  for (const table of 'notifications products sales_invoices purchase_invoices journal_entries leave_requests employees'.split(
    ' ',
  ))
    db.run(`DELETE FROM ${table}`)
})

describe('a product', () => {
  it('is reported when it is out of stock or down to the larger of its two minimums', () => {
    for (const [id, stock_quantity, min_quantity, reorder_point] of [
      ['none_left', 0, null, 0],
      ['at_minimum', 5, 5, 0],
      ['above', 5.5, 5, 0],
      ['at_reorder', 8, 2, 8],
      ['below_zero', -2.5, -9, 0],
    ] as const)
      add('products', id, { name: 'أرز', sku: 'R-1', stock_quantity, min_quantity, reorder_point })
    add('products', 'idle', { name: 'قديم', stock_quantity: 0, is_active: 0 })

    reconcileBoth()
    assert.deepEqual(notices(), {
      LOW_STOCK_at_minimum:
        'وصل رصيد الصنف "أرز" (كود: R-1) إلى 5 وهو ما يقل عن أو يساوي حد الطلب الأدنى (5).',
      LOW_STOCK_at_reorder:
        'وصل رصيد الصنف "أرز" (كود: R-1) إلى 8 وهو ما يقل عن أو يساوي حد الطلب الأدنى (8).',
      LOW_STOCK_below_zero:
        'وصل رصيد الصنف "أرز" (كود: R-1) إلى -2.5 وهو ما يقل عن أو يساوي الرصيد الصفري (0).',
      LOW_STOCK_none_left: 'وصل رصيد الصنف "أرز" (كود: R-1) إلى 0 وهو ما يقل عن أو يساوي الرصيد الصفري (0).',
    })

    change('products', 'at_minimum', 'stock_quantity', 6)
    change('products', 'none_left', 'is_active', 0)
    db.run("DELETE FROM products WHERE id = 'below_zero'")
    assert.deepEqual(alerts(), ['LOW_STOCK_at_reorder'])
  })
})

describe('an invoice', () => {
  it('is announced three days before its due date and then reported as overdue, until it is paid', () => {
    const owed = { invoice_number: 'INV-7', status: 'POSTED', remaining_amount: 1250.75 }
    const dues = { late: -1, today: 0, third: 3, fourth: 4 }
    for (const [id, days] of Object.entries(dues))
      add('sales_invoices', id, { ...owed, customer_name: 'مكتبة النور', due_date: addDays(TODAY, days) })
    add('purchase_invoices', 'bought', { ...owed, status: 'PARTIAL', due_date: addDays(TODAY, -1) })
    for (const [id, more] of Object.entries({
      draft: { status: 'DRAFT' },
      paid: { status: 'PAID' },
      settled: { remaining_amount: 0 },
      undated: { due_date: null },
    }))
      add('sales_invoices', id, { ...owed, due_date: addDays(TODAY, -1), ...more })

    const yesterday = addDays(TODAY, -1)
    const third = addDays(TODAY, 3)
    reconcileBoth()
    assert.deepEqual(notices(), {
      AP_OVERDUE_bought: `فاتورة المورد "مورد" رقم INV-7 بمبلغ متبقي 1250.75 EGP تجاوزت موعد السداد المحدد (${yesterday}).`,
      AR_DUE_SOON_third: `فاتورة العميل "مكتبة النور" رقم INV-7 بمبلغ 1250.75 EGP تستحق خلال 3 أيام بتاريخ (${third}).`,
      AR_DUE_SOON_today: `فاتورة العميل "مكتبة النور" رقم INV-7 بمبلغ 1250.75 EGP تستحق خلال 3 أيام بتاريخ (${TODAY}).`,
      AR_OVERDUE_late: `فاتورة العميل "مكتبة النور" رقم INV-7 بمبلغ متبقي 1250.75 EGP تجاوزت تاريخ الاستحقاق (${yesterday}).`,
    })

    change('sales_invoices', 'today', 'due_date', yesterday)
    change('sales_invoices', 'late', 'status', 'PAID')
    change('purchase_invoices', 'bought', 'due_date', third)
    assert.deepEqual(alerts(), ['AP_DUE_SOON_bought', 'AR_DUE_SOON_third', 'AR_OVERDUE_today'])
  })
})

it('a notification that has been read names the present amount and stays read', () => {
  add('products', 'rice', { name: 'أرز', sku: 'R-1', stock_quantity: 4, min_quantity: 5 })
  const invoice = { invoice_number: 'INV-7', status: 'POSTED', due_date: addDays(TODAY, -1) }
  add('sales_invoices', 'school', { ...invoice, remaining_amount: 11400 })
  reconcileBoth()
  db.run("UPDATE notifications SET read_at = '2026-01-01'")
  change('products', 'rice', 'stock_quantity', 1)
  change('sales_invoices', 'school', 'remaining_amount', 6000)
  reconcileBoth()
  assert.match(notices().LOW_STOCK_rice ?? '', / إلى 1 /)
  assert.match(notices().AR_OVERDUE_school ?? '', / 6000 EGP /)
  assert.deepEqual(db.all('SELECT DISTINCT read_at FROM notifications'), [{ read_at: '2026-01-01' }])
})

describe('a draft entry or a leave request', () => {
  it('is reported until it is decided', () => {
    addEntry(TODAY, { id: 'je_draft', status: 'DRAFT', description: 'إيجار' })
    addEntry(TODAY, { id: 'je_posted' })
    add('employees', 'emp', { first_name: 'منى', last_name: null })
    add('leave_types', 'annual', { code: 'A', name: 'سنوية' })
    const leave = {
      employee_id: 'emp',
      leave_type_id: 'annual',
      start_date: '2026-05-01',
      end_date: '2026-05-03',
    }
    for (const [status, days_count] of [
      ['PENDING', 2.5],
      ['SUBMITTED', 0],
      ['APPROVED', 1],
    ] as const)
      add('leave_requests', status, { ...leave, code: status, status, days_count })

    reconcileBoth()
    assert.deepEqual(notices(), {
      GL_DRAFT_je_draft: 'القيد المحاسبي (إيجار) مسجل كمسودة ويحتاج إلى مراجعة واعتماد وترحيل للحسابات.',
      LEAVE_PENDING_PENDING: 'قدم الموظف (منى) طلب إجازة سنوية لمدة 2.5 يوم تبدأ من 2026-05-01.',
      LEAVE_PENDING_SUBMITTED: 'قدم الموظف (منى) طلب إجازة سنوية لمدة 1 يوم تبدأ من 2026-05-01.',
    })

    change('journal_entries', 'je_draft', 'status', 'POSTED')
    change('leave_requests', 'PENDING', 'status', 'REJECTED')
    assert.deepEqual(alerts(), ['LEAVE_PENDING_SUBMITTED'])
  })
})

describe('a run', () => {
  it('is postponed to the end of the pause unless it is forced, and then notifies open pages', (t) => {
    t.mock.timers.enable({ apis: ['setTimeout'] })
    reconcileAll(COMPANY, true)
    add('products', 'rice', { name: 'أرز', stock_quantity: 0 })
    for (let times = 0; times < 2; times++) reconcileAll(COMPANY)
    const quiet = msSinceLastChange(COMPANY)
    assert.deepEqual(notices(), {})
    t.mock.timers.tick(15_000)
    assert.deepEqual(Object.keys(notices()), ['LOW_STOCK_rice'])
    assert.ok(msSinceLastChange(COMPANY) < quiet)
    change('products', 'rice', 'stock_quantity', 9)
    assert.deepEqual(alerts(), [])
  })

  it('creates at most 500 notifications and leaves the others to the next run', () => {
    for (let i = 0; i < 501; i++) add('products', `p_${i}`, { name: 'أرز', stock_quantity: 0 })
    assert.deepEqual([alerts().length, alerts().length], [500, 501])
  })

  it('includes all active companies when the server starts', (t) => {
    t.after(() => db.run("UPDATE companies SET status = 'ACTIVE'"))
    const runAll = () => runStartupStep('notifications', (error) => assert.fail(error))
    for (const company_id of [COMPANY, OTHER_COMPANY])
      insertRow('products', { id: `p_${company_id}`, company_id, name: 'أرز', stock_quantity: 0 })
    change('companies', OTHER_COMPANY, 'status', 'SUSPENDED')
    runAll()
    assert.deepEqual(
      [notices(), notices(OTHER_COMPANY)].map((found) => Object.keys(found).length),
      [1, 0],
    )
    change('companies', OTHER_COMPANY, 'status', null)
    runAll()
    assert.equal(Object.keys(notices(OTHER_COMPANY)).length, 1)
  })
})
