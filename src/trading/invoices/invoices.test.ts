import assert from 'node:assert/strict'
import { beforeEach, describe, it } from 'node:test'
import { assertBooksAgree } from '../../../tests/books.ts'
import { addYear, clearCalendar } from '../../../tests/fiscal.ts'
import { COMPANY, ctxOf, OTHER_COMPANY } from '../../../tests/harness.ts'
import { settings } from '../../company/settings.ts'
import type { SqlValue } from '../../db/connection.ts'
import { db } from '../../db/connections.ts'
import { insertRow } from '../../db/rows.ts'
import type { RequestData } from '../../http/requestFields.ts'
import { insertPeriods } from '../../ledger/fiscal/generation.ts'
import { createDocument } from '../../stock/documents/drafts.ts'
import { postDocument } from '../../stock/documents/posting.ts'
import { getFefoAllocations } from '../../stock/lots/fefo.ts'
import { createLot } from '../../stock/lots/lots.ts'
import type { Filters } from '../requests.ts'
import { cancelReturn } from '../returns/cancelling.ts'
import { createReturn } from '../returns/creation.ts'
import { SIDES, type TradeSide } from '../sides.ts'
import { createInvoice } from './creation.ts'
import { updateInvoice } from './editing.ts'
import { registerSubmissions } from './einvoicing.ts'
import { postInvoice } from './posting.ts'
import { getInvoice, getInvoices, type InvoiceAnswer } from './reading.ts'
import { voidInvoice } from './voiding.ts'

const { sales, purchases } = SIDES
const ctx = ctxOf()

beforeEach(() => {
  const tables = `sales_returns purchase_returns warehouse_documents stock_moves journal_lines journal_entries
    sales_invoices purchase_invoices products warehouses customers suppliers accounts company_settings`
  for (const table of tables.split(/\s+/)) db.run(`DELETE FROM ${table}`)
  clearCalendar()
  addCalendar()
  for (const company_id of [COMPANY, OTHER_COMPANY]) {
    const id = (prefix: string) => (company_id === COMPANY ? prefix : `${prefix}_delta`)
    insertRow('customers', { id: id('cust'), company_id, code: 'CUST-0001', name: 'مكتبة الأمل' })
    insertRow('suppliers', { id: id('sup'), company_id, code: 'SUP-0001', name: 'مطابع الشروق' })
    insertRow('warehouses', { id: id('wh'), company_id, code: 'W1', name: 'المخزن', is_default: 1 })
    insertRow('products', {
      id: id('prd'),
      company_id,
      sku: 'P1',
      name: 'دفتر',
      unit: 'piece',
      cost_price: 6,
    })
  }
})

/** Adds an open fiscal year with a single period. */
function addCalendar(): void {
  const id = addYear(2026, { is_active: 1 })
  insertPeriods({ id, company_id: COMPANY }, [
    { name: 'السنة', period_number: 1, start_date: '2026-01-01', end_date: '2026-12-31', status: 'OPEN' },
  ])
}

const NOTEBOOK = { product_id: 'prd', quantity: 3, unit_price: 10 }
const SERVICE = { description: 'توصيل', quantity: 1, unit_price: 5 }

const sell = (data: RequestData = {}) =>
  createInvoice(ctx, sales, { customer_id: 'cust', items: [NOTEBOOK, SERVICE], ...data })
const buy = (data: RequestData = {}) =>
  createInvoice(ctx, purchases, { supplier_id: 'sup', items: [{ product_id: 'prd', unit_cost: 6 }], ...data })

const stock = (quantity: number, unit_cost = 6) =>
  buy({ auto_post: true, items: [{ product_id: 'prd', quantity, unit_cost, tax_rate: 0 }] })

const valueIn = (sql: string, ...params: SqlValue[]) =>
  Object.values(db.get<Record<string, unknown>>(sql, ...params) ?? {})[0]

/** The lines of an invoice's entry: account, debit, credit. */
const entryOf = ({ journal_entry_id }: InvoiceAnswer) =>
  db
    .all<{ code: string; debit: number; credit: number }>(
      `SELECT code, debit, credit FROM journal_lines JOIN accounts ON accounts.id = account_id
       WHERE entry_id = ? ORDER BY journal_lines.rowid`,
      journal_entry_id,
    )
    .map(({ code, debit, credit }) => [code, debit, credit])

describe('archived products and deactivated warehouses', () => {
  const archive = (is_active: number) => db.run('UPDATE products SET is_active = ?', is_active)
  const close = (is_active: number) =>
    db.run("UPDATE warehouses SET is_active = ? WHERE id = 'shop'", is_active)
  beforeEach(() => {
    insertRow('warehouses', { id: 'shop', company_id: COMPANY, code: 'W2', name: 'المعرض' })
  })

  it('cannot be used in new or posted invoices', () => {
    const drafts = [sell({ warehouse_id: 'shop' }), sell()].map(({ id }) => id)
    close(0)
    for (const trade of [sell, buy]) assert.throws(() => trade({ warehouse_id: 'shop' }), /المعرض\) غير مفعّل/)
    assert.throws(() => postInvoice(ctx, sales, drafts[0] as string), /المعرض\) غير مفعّل/)
    archive(0)
    for (const trade of [sell, buy]) assert.throws(() => trade(), /دفتر\) مؤرشف/)
    assert.throws(() => postInvoice(ctx, sales, drafts[1] as string), /دفتر\) مؤرشف/)
  })

  it('can stay in an invoice that already has them, and accept its returns', () => {
    buy({ auto_post: true, warehouse_id: 'shop', items: [{ product_id: 'prd', quantity: 9, unit_cost: 6 }] })
    const { id, lines } = sell({ auto_post: true, warehouse_id: 'shop' })
    close(0)
    archive(0)
    const edited = updateInvoice(ctx, sales, id, { warehouse_id: 'shop', notes: 'عاجل', items: lines })
    assert.equal(edited.notes, 'عاجل')
    const [line] = lines
    createReturn(ctx, sales, { invoice_id: id, post_now: true, lines: [{ line_id: line?.id, quantity: 1 }] })
    assertBooksAgree()
  })
})

describe('a sale', () => {
  it('moves goods and books amounts when posted, and reverses both when voided', () => {
    stock(10)
    const { id, status } = sell({ discount_amount: 1 })
    assert.equal(status, 'DRAFT')
    assert.equal(valueIn("SELECT balance FROM customers WHERE id = 'cust'"), 0)

    const posted = postInvoice(ctx, sales, id)
    assert.equal(posted.status, 'POSTED')
    assert.deepEqual(
      [
        posted.subtotal,
        posted.discount_amount,
        posted.tax_amount,
        posted.total_amount,
        posted.customer_balance,
      ],
      [34, 1, 4.76, 38.76, 38.76],
    )
    assert.deepEqual(entryOf(posted), [
      ['1220001', 38.76, 0],
      ['411002', 1, 0],
      ['411000', 0, 35],
      ['233002', 0, 4.76],
      ['311006', 18, 0],
      ['123000', 0, 18],
    ])
    assert.equal(valueIn("SELECT stock_quantity FROM products WHERE id = 'prd'"), 7)
    assertBooksAgree('posting')
    assert.throws(() => postInvoice(ctx, sales, id), { message: 'الفاتورة مرحلة بالفعل.' })

    const voided = voidInvoice(ctx, sales, posted.invoice_number, ' خطأ ')
    assert.deepEqual(
      [voided.status, voided.notes, voided.customer_balance],
      ['VOID', ' [تم الإلغاء: خطأ]', 0],
    )
    assert.equal(voided.journal_entry?.status, 'CANCELLED')
    assert.equal(valueIn("SELECT stock_quantity FROM products WHERE id = 'prd'"), 10)
    assertBooksAgree('voiding')
    assert.throws(() => voidInvoice(ctx, sales, id, ''), { message: 'فاتورة المبيعات ملغاة بالفعل.' })
    assert.throws(() => postInvoice(ctx, sales, id), /ملغاة/)
  })

  it('with prices that include tax books only the rest as revenue', () => {
    const posted = sell({ auto_post: true, tax_inclusive: true, items: [{ ...SERVICE, unit_price: 114 }] })
    assert.deepEqual([posted.total_amount, posted.tax_amount], [114, 14])
    assert.deepEqual(entryOf(posted), [
      ['1220001', 114, 0],
      ['411000', 0, 100],
      ['233002', 0, 14],
    ])
    // An edit without `tax_inclusive` keeps the setting.
    const items = [{ ...SERVICE, unit_price: 228 }]
    const edited = updateInvoice(ctx, sales, posted.id, { items })
    assert.deepEqual([edited.tax_inclusive, edited.total_amount, edited.tax_amount], [true, 228, 28])
    const onTop = updateInvoice(ctx, sales, posted.id, { items, tax_inclusive: false })
    assert.deepEqual([onTop.tax_inclusive, onTop.total_amount], [false, 259.92])
  })

  it('keeps prices that include tax, even if its first goods are untaxed', () => {
    const items = [{ ...SERVICE, unit_price: 114, tax_rate: 0 }]
    const { id, tax_inclusive } = sell({ tax_inclusive: true, items })
    const edited = updateInvoice(ctx, sales, id, { items: [...items, { ...SERVICE, unit_price: 114 }] })
    assert.deepEqual([tax_inclusive, edited.total_amount, edited.tax_amount], [true, 228, 14])
  })

  it('keeps a discount in per cent when its lines change, unless the edit has another discount', () => {
    const line = (quantity: number) => ({ items: [{ ...SERVICE, quantity, unit_price: 100, tax_rate: 0 }] })
    const { id, total_amount } = sell({ discount_type: 'PERCENT', discount_rate: 30, ...line(2) })
    const totals = [{}, { discount_amount: 20 }, { discount_amount: 20, discount_type: 'FIXED' }].map(
      (discount) => updateInvoice(ctx, sales, id, { ...line(1), ...discount }).total_amount,
    )
    assert.deepEqual([total_amount, ...totals], [140, 70, 80, 80])
  })

  it('without a customer is booked on the shared customer account', () => {
    const posted = sell({ auto_post: true, customer_id: '', items: [SERVICE] })
    assert.equal(posted.customer_name, 'عميل نقدي')
    assert.equal(entryOf(posted)[0]?.[0], '122000')
    assertBooksAgree()
  })

  it('is refused if it exceeds the stock, unless negative stock is allowed', () => {
    stock(5)
    const pack = { product_id: 'prd', quantity: 2, unit: 'كرتونة', conversion_factor: 3, unit_price: 30 }
    const before = valueIn('SELECT COUNT(*) FROM sales_invoices')
    for (const items of [[pack], [NOTEBOOK, NOTEBOOK]])
      assert.throws(() => sell({ auto_post: true, items }), /الرصيد المتاح من الصنف \(دفتر\) في \(المخزن\)/)
    assert.equal(valueIn('SELECT COUNT(*) FROM sales_invoices'), before)

    settings.write(COMPANY, 'allow_negative_stock', 'true', 'stock')
    const { id } = sell({ auto_post: true, items: [pack] })
    assert.equal(valueIn("SELECT stock_quantity FROM products WHERE id = 'prd'"), -1)
    assert.match(
      String(valueIn('SELECT notes FROM stock_moves WHERE reference_id = ?', id)),
      / \(2 كرتونة = 6 قطعة\)$/,
    )
  })
})

it('a sale takes goods from the lot that expires first, and undoing it returns them to that lot', () => {
  stock(30)
  const lot = (lotNumber: string, expDate: string) =>
    createLot(ctx, { productId: 'prd', lotNumber, expDate, warehouseId: 'wh', initialQuantity: 10 })
  lot('B', '2099-02-01')
  lot('A', '2099-01-01')
  const offered = () =>
    getFefoAllocations(COMPANY, { productId: 'prd', warehouseId: 'wh', quantity: 30 }).allocations.map(
      ({ lotNumber, allocatedQuantity }) => `${lotNumber} ${allocatedQuantity}`,
    )
  const items = (quantity: number) => [{ ...NOTEBOOK, quantity }]
  const sold = sell({ auto_post: true, items: items(12) })
  assert.deepEqual(offered(), ['B 8'])
  const edited = updateInvoice(ctx, sales, sold.id, { items: items(25) })
  assert.deepEqual(offered(), [])
  const send = (loose_quantity: number) =>
    createReturn(ctx, sales, {
      original_invoice_id: sold.id,
      post_now: true,
      lines: [{ original_line_id: edited.lines[0]?.id, loose_quantity }],
    })
  const returned = [send(12), send(9)]
  assert.deepEqual(offered(), ['A 10', 'B 10'])
  for (const { id } of returned) cancelReturn(ctx, sales, id, '')
  assert.deepEqual(offered(), [])
  // The goods that left last had no lot. They are the first to come back.
  updateInvoice(ctx, sales, sold.id, { items: items(21) })
  assert.deepEqual(offered(), [])
  updateInvoice(ctx, sales, sold.id, { items: items(18) })
  assert.deepEqual(offered(), ['B 2'])
  voidInvoice(ctx, sales, sold.id, '')
  assert.deepEqual(offered(), ['A 10', 'B 10'])
})

describe('a purchase', () => {
  it('values goods including discount, freight and customs', () => {
    stock(10, 100)
    const line = { product_id: 'prd', quantity: 1, unit_cost: 100 }
    const charges = { freight_amount: 25, customs_amount: 10, discount_amount: 10 }
    const posted = buy({ ...charges, items: [line, line, line], auto_post: true })
    assert.deepEqual([posted.subtotal, posted.tax_amount, posted.total_amount], [290, 40.59, 365.59])
    assert.deepEqual(entryOf(posted), [
      ['123000', 335, 0],
      ['125000', 40.59, 0],
      ['422001', 0, 10],
      ['2310001', 0, 365.59],
    ])
    const costs = db.all('SELECT DISTINCT unit_cost FROM stock_moves WHERE reference_id = ?', posted.id)
    assert.deepEqual(costs, [{ unit_cost: 108.34 }])
    // 10 at 100, then 3 at 108.34.
    assert.equal(valueIn("SELECT cost_price FROM products WHERE id = 'prd'"), 101.92461538)
    assertBooksAgree()
  })

  it('averages several lines of the same product', () => {
    const items = [10, 20].map((unit_cost) => ({ product_id: 'prd', quantity: 10, unit_cost }))
    buy({ items, auto_post: true })
    assert.equal(valueIn("SELECT cost_price FROM products WHERE id = 'prd'"), 15)
  })

  it('restores the average cost when voided', () => {
    const cost = () => valueIn("SELECT cost_price FROM products WHERE id = 'prd'")
    stock(100, 10)
    const mistyped = stock(100, 100)
    assert.equal(cost(), 55)
    voidInvoice(ctx, purchases, mistyped.id, '')
    assert.equal(cost(), 10)
    sell({ auto_post: true, items: [{ ...NOTEBOOK, quantity: 100 }] })
    const goods = "SELECT balance FROM accounts WHERE code = '123000'"
    assert.equal(valueIn(goods), 0)
    assertBooksAgree()
  })

  it('averages with the stock of its own fiscal year, including goods received from the previous one', () => {
    addYear(2025)
    const cost = () => valueIn("SELECT cost_price FROM products WHERE id = 'prd'")
    const item = { product_id: 'prd', quantity: 8, tax_rate: 0 }
    buy({ auto_post: true, invoice_date: '2025-12-01', items: [{ ...item, unit_cost: 10 }] })
    const broughtOver = createDocument(ctx, {
      docType: 'RECEIPT',
      documentDate: '2026-01-01',
      destinationWarehouseId: 'wh',
      items: [{ productId: 'prd', quantity: 8, unitCost: 10 }],
    })
    postDocument(ctx, broughtOver.id)
    const owners = `SELECT credit FROM journal_lines JOIN accounts ON accounts.id = account_id
      JOIN journal_entries je ON je.id = entry_id WHERE je.reference_id = ? AND code = '211000'`
    assert.equal(valueIn(owners, broughtOver.id), 80)
    const { id } = buy({
      auto_post: true,
      invoice_date: '2026-01-02',
      items: [{ ...item, unit_cost: 20 }],
    })
    assert.equal(cost(), 15)
    voidInvoice(ctx, purchases, id, '')
    assert.equal(cost(), 10)
  })

  it('can be voided only while its goods are in stock', () => {
    const bought = buy({
      auto_post: true,
      items: [6, 6].map((unit_cost) => ({ product_id: 'prd', quantity: 5, unit_cost })),
    })
    const sale = sell({ auto_post: true })
    // Each line could be returned on its own, but not both.
    assert.throws(() => voidInvoice(ctx, purchases, bought.id, ''), /غير كافٍ/)
    assert.equal(getInvoice(COMPANY, purchases, bought.id)?.status, 'POSTED')
    assertBooksAgree('a refused void')
    voidInvoice(ctx, sales, sale.id, '')
    voidInvoice(ctx, purchases, bought.id, '')
    assert.equal(valueIn("SELECT balance FROM suppliers WHERE id = 'sup'"), 0)
  })

  it('is refused with a negative quantity', () => {
    assert.throws(
      () => buy({ auto_post: true, items: [{ product_id: 'prd', quantity: -2 }] }),
      /أكبر من الصفر/,
    )
  })
})

describe('editing an invoice', () => {
  it('updates stock, entry and balance of a posted sale', () => {
    stock(10)
    const { id, lines } = sell({
      auto_post: true,
      discount_amount: 1,
      items: [{ ...NOTEBOOK, discount_rate: 10 }],
    })
    const [line] = lines
    const items = [{ id: line?.id, ...NOTEBOOK, quantity: 5 }, SERVICE]
    const edited = updateInvoice(ctx, sales, id, { items: [...items, items[0]], warehouse_id: '' })
    assert.deepEqual(
      edited.lines.map((kept) => kept.id === line?.id),
      [true, false, false],
    )
    // 100 and 5, less the invoice's own discount of 1. The discount of the line was removed.
    assert.deepEqual([edited.subtotal, edited.discount_amount], [104, 1])
    assert.deepEqual([edited.customer_balance, edited.warehouse_id], [edited.total_amount, 'wh'])
    assert.equal(edited.journal_entry_number, `JE-SALES-${edited.invoice_number}-1`)
    assert.equal(valueIn("SELECT stock_quantity FROM products WHERE id = 'prd'"), 0)
    assertBooksAgree()
  })

  it('writes no entries for unchanged amounts, and moves only changed quantities', () => {
    insertRow('warehouses', { id: 'shop', company_id: COMPANY, code: 'W2', name: 'المعرض' })
    const goods = () =>
      db
        .all<{ unit_cost: number; moved: number }>(
          `SELECT unit_cost, SUM(IIF(type = 'IN', quantity, -quantity)) AS moved FROM stock_moves
           WHERE reference_id = ? GROUP BY unit_cost HAVING moved <> 0 ORDER BY unit_cost`,
          id,
        )
        .map(({ unit_cost, moved }) => [unit_cost, moved])
    const written = () =>
      db.get(
        'SELECT (SELECT COUNT(*) FROM stock_moves) AS moves, (SELECT COUNT(*) FROM journal_entries) AS entries',
      )
    const cost = (invoice: InvoiceAnswer) => entryOf(invoice).find(([code]) => code === '311006')?.[1]

    stock(100, 5)
    const items = [{ ...NOTEBOOK, quantity: 50 }]
    const { id, lines } = sell({ auto_post: true, invoice_date: '2026-02-01', items, discount_amount: 3 })
    stock(50, 15)
    const before = written()
    const edit = (data: RequestData) => updateInvoice(ctx, sales, id, { items, ...data })
    // First without the ids of the lines, as the page sends them, then with an id but without the product.
    const described = { ...items[0], description: 'دفتر مسطر' }
    const noted = edit({ notes: 'عاجل', due_date: '2026-05-01', items: [described] })
    assert.deepEqual([noted.notes, noted.due_date, noted.total_amount], ['عاجل', '2026-05-01', 566.58])
    const { product_id, ...unsaid } = described
    const [line] = edit({ items: [{ ...unsaid, id: lines[0]?.id }] }).lines
    assert.deepEqual([line?.id, line?.product_id, line?.description], [lines[0]?.id, product_id, 'دفتر مسطر'])
    assert.deepEqual(written(), before)

    // Changing the price does not change the cost.
    const repriced = edit({ items: [{ ...NOTEBOOK, quantity: 50, unit_price: 11 }] })
    assert.deepEqual([cost(repriced), goods()], [250, [[5, -50]]])
    // The 10 additional pieces get today's cost, and are the first to come back.
    assert.equal(cost(edit({ items: [{ ...NOTEBOOK, quantity: 60 }] })), 350)
    assert.deepEqual(goods(), [
      [5, -50],
      [10, -10],
    ])
    assert.equal(
      cost(
        edit({
          items: [
            { ...NOTEBOOK, quantity: 20 },
            { ...NOTEBOOK, quantity: 20 },
          ],
        }),
      ),
      200,
    )
    assert.deepEqual(goods(), [[5, -40]])
    // Goods that leave another warehouse instead keep their cost.
    const moved = createDocument(ctx, {
      docType: 'TRANSFER',
      sourceWarehouseId: 'wh',
      destinationWarehouseId: 'shop',
      items: [{ productId: 'prd', quantity: 40 }],
    })
    postDocument(ctx, moved.id)
    assert.equal(cost(edit({ warehouse_id: 'shop', items: [{ ...NOTEBOOK, quantity: 40 }] })), 200)
    assert.deepEqual(goods(), [[5, -40]])
    assert.equal(cost(edit({ items: [SERVICE] })), undefined)
    assert.deepEqual(goods(), [])
    assertBooksAgree()
  })

  it('keeps a discount amount although its rate is rounded', () => {
    const line = { description: 'توريد', quantity: 7, unit_price: 1999.99, tax_rate: 14 }
    const sold = sell({ auto_post: true, items: [{ ...line, discount_amount: 333.33 }] })
    assert.equal(sold.total_amount, 15579.92)
    db.run("UPDATE sales_invoices SET paid_amount = total_amount, remaining_amount = 0, status = 'PAID'")
    const [{ id, discount_rate } = { id: '', discount_rate: 0 }] = sold.lines
    const edit = (quantity: number) =>
      updateInvoice(ctx, sales, sold.id, { notes: 'عاجل', items: [{ ...line, id, discount_rate, quantity }] })
    const noted = edit(7)
    assert.deepEqual([noted.notes, noted.total_amount, noted.status], ['عاجل', 15579.92, 'PAID'])
    assert.equal(edit(8).lines[0]?.discount_amount, 380.8)
  })

  it('changes nothing if the invoice is sent back as read, and otherwise only the changed fields', () => {
    stock(100)
    const discounted = { ...NOTEBOOK, quantity: 10, discount_amount: 10 }
    const sold = sell({
      auto_post: true,
      discount_amount: 15,
      items: [discounted, { ...SERVICE, discount_rate: 20 }],
    })
    const bought = buy({ freight_amount: 4, discount_amount: 2, items: [{ ...discounted, unit_cost: 6 }] })
    for (const [side, invoice] of [
      [sales, sold],
      [purchases, bought],
    ] as const) {
      const edit = (data: object) => updateInvoice(ctx, side, invoice.id, { ...invoice, ...data })
      const sentBack = edit({})
      for (const column of ['subtotal', 'discount_amount', 'tax_amount', 'total_amount'] as const)
        assert.equal(sentBack[column], invoice[column], `${side.name}: ${column}`)
      // The old `base_quantity` for 10 pieces is sent back with a quantity of 20.
      const [first, ...others] = invoice.lines
      const doubled = edit({ items: [{ ...first, quantity: 20 }, ...others] })
      assert.deepEqual([doubled.lines[0]?.quantity, doubled.lines[0]?.base_quantity], [20, 20])
    }
    assert.equal(valueIn("SELECT stock_quantity FROM products WHERE id = 'prd'"), 80)
    assertBooksAgree()
  })

  it('corrects the month of its date, and is refused if that is closed', () => {
    const { id } = sell({ auto_post: true, invoice_date: '2026-01-10', items: [SERVICE] })
    updateInvoice(ctx, sales, id, { items: [{ ...SERVICE, unit_price: 4 }] })
    const earned = `SELECT SUM(credit - debit) FROM journal_lines JOIN journal_entries entry ON entry.id = entry_id
      JOIN accounts ON accounts.id = account_id WHERE code = '411000' AND date <= '2026-01-31'`
    assert.equal(valueIn(earned), 4)

    db.run("UPDATE accounting_periods SET end_date = '2026-01-31', status = 'CLOSED'")
    insertPeriods({ id: 'fy_2026', company_id: COMPANY }, [
      { name: 'بعدها', period_number: 2, start_date: '2026-02-01', end_date: '2026-12-31', status: 'OPEN' },
    ])
    const later = { items: [SERVICE], invoice_date: '2026-02-01' }
    assert.throws(() => updateInvoice(ctx, sales, id, later), /الفترة المحاسبية/)
    const noted = updateInvoice(ctx, sales, id, { items: [{ ...SERVICE, unit_price: 4 }], notes: 'سُلّمت' })
    assert.equal(noted.notes, 'سُلّمت')
  })

  it('keeps fields that are missing from the request, except the due date', () => {
    const { id, warehouse_id } = sell({ notes: 'عاجل', due_date: '2026-04-01' })
    const edited = updateInvoice(ctx, sales, id, { items: [SERVICE] })
    assert.deepEqual(
      [edited.customer_id, edited.warehouse_id, edited.notes, edited.due_date, edited.status],
      ['cust', warehouse_id, 'عاجل', null, 'DRAFT'],
    )
    const emptied = updateInvoice(ctx, sales, id, { items: [SERVICE], customer_id: '', warehouse_id: '' })
    assert.deepEqual([emptied.customer_id, emptied.warehouse_id], [null, null])
    assert.equal(emptied.customer_name, 'عميل نقدي')
    const named = updateInvoice(ctx, sales, id, { items: [SERVICE], customer_name: 'الحاج سالم' })
    assert.equal(named.customer_name, 'الحاج سالم')
    // The invoice as read, only without its customer.
    const read = updateInvoice(ctx, sales, id, { items: [SERVICE], customer_id: 'cust' })
    assert.equal(updateInvoice(ctx, sales, id, { ...read, customer_id: null }).customer_name, 'عميل نقدي')
  })

  it('is refused if it conflicts with payments, returns or the tax authority', () => {
    const { id, invoice_number } = sell({ auto_post: true, items: [SERVICE] })
    const edit = (data: RequestData = {}) => updateInvoice(ctx, sales, id, { items: [SERVICE], ...data })
    assert.throws(() => edit({ items: [] }), { message: 'يجب أن تحتوي الفاتورة على بند واحد على الأقل.' })

    db.run('UPDATE sales_invoices SET paid_amount = 5.5 WHERE id = ?', id)
    assert.throws(() => edit({ customer_id: '' }), /لا يمكن تغيير/)
    assert.throws(() => edit({ items: [{ ...SERVICE, unit_price: 1 }] }), /\(1\.14 EGP\).*\(5\.5 EGP\)/)
    assert.equal(edit().remaining_amount, 0.2)
    assert.equal(edit({ items: [{ ...SERVICE, tax_rate: 10 }] }).status, 'PAID')

    registerSubmissions(() => [{ status: 'REJECTED' }, { status: 'SUBMITTED' }])
    assert.throws(() => edit(), /الفاتورة الإلكترونية/)
    registerSubmissions(() => [])

    const found = { company_id: COMPANY, return_date: '2026-03-01', original_invoice_number: invoice_number }
    insertRow('sales_returns', { id: 'sret', return_number: 'SR-1', original_invoice_id: id, ...found })
    assert.throws(() => edit(), /مردود/)
    // A draft return does not prevent voiding, but a posted one does.
    db.run("UPDATE sales_returns SET status = 'POSTED'")
    assert.throws(() => voidInvoice(ctx, sales, id, ''), /مردود/)
  })

  it('updates a purchase in place unless booked values of a posted one change', () => {
    const { id } = buy({ freight_amount: 25, customs_amount: 10 })
    const edit = (data: RequestData) =>
      updateInvoice(ctx, purchases, id, { items: [{ unit_cost: 50 }], ...data })
    assert.equal(edit({}).total_amount, 92)
    assert.equal(edit({ freight_amount: 0 }).total_amount, 67)
    postInvoice(ctx, purchases, id)
    assert.equal(edit({ notes: 'عاجل' }).id, id)
    const { id: other, notes, total_amount } = edit({ freight_amount: 5 })
    assert.deepEqual([other === id, notes, total_amount], [false, 'عاجل', 72])
    assert.throws(() => edit({}), /ملغاة/)
  })
})

describe('closed books', () => {
  const close = () => db.run("UPDATE fiscal_years SET is_closed = 1 WHERE id = 'fy_2025'")

  it('refuse new invoices and changes in a closed fiscal year', () => {
    addYear(2025)
    const old = sell({ invoice_date: '2025-12-01', items: [SERVICE] })
    const { id } = sell({ items: [SERVICE] })
    close()
    for (const write of [
      () => sell({ invoice_date: '2025-12-01' }),
      () => buy({ invoice_date: '2025-12-01' }),
      () => updateInvoice(ctx, sales, old.id, { items: [SERVICE], invoice_date: '2026-02-01' }),
      () => updateInvoice(ctx, sales, id, { items: [SERVICE], invoice_date: '2025-12-01' }),
    ])
      assert.throws(write, /السنة المالية المغلقة/)
  })

  it('refuse posting sales in a closed period, but not purchases', () => {
    db.run("UPDATE accounting_periods SET status = 'CLOSED'")
    const { id } = sell({ items: [SERVICE] })
    assert.throws(() => postInvoice(ctx, sales, id), /الفترة المحاسبية/)
    assert.equal(stock(1).status, 'POSTED')
    db.run("UPDATE accounting_periods SET status = 'OPEN'")
    assert.equal(postInvoice(ctx, sales, id).status, 'POSTED')
  })
})

describe('an invoice of either side', () => {
  const sides: readonly [
    TradeSide,
    (data?: RequestData) => InvoiceAnswer,
    prefix: string,
    setting: string,
  ][] = [
    [sales, sell, 'INV', 'invoice_prefix'],
    [purchases, buy, 'PO', 'purchase_prefix'],
  ]
  for (const [side, create, prefix, setting] of sides) {
    it(`of ${side.name} gets a unique number in the series of its year`, () => {
      const number = (data?: RequestData) => create(data).invoice_number
      addYear(2025)
      assert.equal(number(), `${prefix}-2026-0001`)
      assert.equal(number({ invoice_date: '2025-05-05' }), `${prefix}-2025-0001`)
      assert.equal(number({ invoice_number: `${prefix}-2026-0009` }), `${prefix}-2026-0009`)
      assert.equal(number(), `${prefix}-2026-0010`)
      assert.throws(() => number({ invoice_number: `${prefix}-2026-0010` }), /مستخدم بالفعل/)
      settings.write(COMPANY, setting, 'X/', 'general')
      assert.equal(number(), 'X/2026-0001')
    })

    it(`of ${side.name} cannot refer to records of another company`, () => {
      const ofOtherCompany: RequestData[] = [
        { [side.partyId]: `${side.party === 'customer' ? 'cust' : 'sup'}_delta` },
        { warehouse_id: 'wh_delta' },
        { items: [{ product_id: 'prd_delta' }] },
      ]
      for (const data of ofOtherCompany) assert.throws(() => create(data), /غير موجود/)
      const { id } = create()
      assert.throws(() => postInvoice(ctx, side, id, { warehouse_id: 'wh_delta' }), /غير موجود/)
      assert.equal(getInvoice(OTHER_COMPANY, side, id), undefined)
    })

    it(`of ${side.name} is refused with invalid quantities, prices, discounts or products`, () => {
      const line = { description: 'سلك محذوف', quantity: 1, [side.priceColumn]: 9 }
      const refused: [RequestData, RegExp][] = [
        [{ ...line, quantity: -1 }, /الكمية في البند رقم 2/],
        [{ ...line, [side.priceColumn]: -9 }, /السعر في البند رقم 2/],
        [{ ...line, discount_rate: 150 }, /نسبة الخصم في البند رقم 2/],
        [{ ...line, product_id: 'prd_gone' }, /\(سلك محذوف\) في البند رقم 2 غير موجود/],
      ]
      for (const [wrong, message] of refused) assert.throws(() => create({ items: [line, wrong] }), message)
      const { lines } = create({ items: [{ ...line, discount_rate: 100 }] })
      assert.equal(lines[0]?.total_amount, 0)
    })

    it(`of ${side.name} needs lines, and a warehouse if it has goods`, () => {
      assert.throws(() => create({ items: [] }), {
        message: `يجب إضافة بند واحد على الأقل في فاتورة ال${side.word}.`,
      })
      db.run('UPDATE warehouses SET is_active = 0')
      assert.throws(() => create({ auto_post: true }), /^Refusal: يرجى اختيار مخزن/)
      const { id } = create()
      assert.throws(() => postInvoice(ctx, side, id), /^Refusal: يرجى تحديد مخزن/)
    })
  }

  it('is found in lists by year, text, status and party', () => {
    addYear(2025)
    const old = sell({ invoice_date: '2025-06-01', notes: 'طلب قديم' })
    const first = sell({ invoice_date: '2026-01-05' })
    const last = sell({ auto_post: true, customer_id: '', customer_name: 'عابر', items: [SERVICE] })
    const found: [Filters, InvoiceAnswer[]][] = [
      [{}, [last, first]],
      [{ fiscalYearId: 'fy_2025' }, [old]],
      [{ fiscalYearId: 'all' }, [last, first, old]],
      [{ dateFrom: '2026-01-01' }, [last, first, old]],
      [{ q: 'قديم', fiscalYearId: 'ALL' }, [old]],
      [{ search: 'cust-0001' }, [first]],
      [{ status: 'POSTED, PAID' }, [last]],
      [{ customer_id: 'cust' }, [first]],
      [{ limit: '1' }, [last]],
      [{ limit: 'x', offset: '1' }, [first]],
    ]
    for (const [filters, invoices] of found) {
      const ids = getInvoices(COMPANY, sales, filters).map(({ id }) => id)
      const wanted = invoices.map(({ id }) => id)
      assert.deepEqual(ids, wanted, JSON.stringify(filters))
    }
    assert.equal(getInvoice(COMPANY, sales, last.invoice_number)?.customer_name, 'عابر')
  })
})
