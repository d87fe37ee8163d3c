import assert from 'node:assert/strict'
import { beforeEach, describe, it } from 'node:test'
import { sum } from '../../../core/aggregates.ts'
import { round } from '../../../core/numbers.ts'
import { assertBooksAgree, assertStockAgrees } from '../../../tests/books.ts'
import { addYear, clearCalendar } from '../../../tests/fiscal.ts'
import { COMPANY, ctxOf, OTHER_COMPANY } from '../../../tests/harness.ts'
import { settings } from '../../company/settings.ts'
import type { SqlValue } from '../../db/connection.ts'
import { db } from '../../db/connections.ts'
import { insertRow, updateRow } from '../../db/rows.ts'
import type { RequestData } from '../../http/requestFields.ts'
import { seedDefaultAccounts } from '../../ledger/chart/template.ts'
import { insertPeriods } from '../../ledger/fiscal/generation.ts'
import { createInvoice } from '../invoices/creation.ts'
import { getInvoice, type InvoiceAnswer } from '../invoices/reading.ts'
import { voidInvoice } from '../invoices/voiding.ts'
import { SIDES, type TradeSide } from '../sides.ts'
import { createPayment, voidPayment } from '../vouchers/vouchers.ts'
import { cancelReturn } from './cancelling.ts'
import { createReturn } from './creation.ts'
import { computeReturnEligibilitySummary, searchInvoicesForReturn } from './eligibility.ts'
import { postReturn } from './posting.ts'
import { getReturn, getReturns, type ReturnAnswer } from './reading.ts'
import { replaceReturn } from './replacing.ts'
import { getInvoiceReturnableItems } from './returnable.ts'

const { sales, purchases } = SIDES
const ctx = ctxOf()

beforeEach(() => {
  const tables = `erp_payments sales_returns purchase_returns stock_moves journal_lines journal_entries sales_invoices
    purchase_invoices products warehouses customers suppliers accounts company_settings`
  for (const table of tables.split(/\s+/)) db.run(`DELETE FROM ${table}`)
  clearCalendar()
  const year = { id: addYear(2026, { is_active: 1 }), company_id: COMPANY }
  insertPeriods(year, [
    { name: 'الأول', period_number: 1, start_date: '2026-01-01', end_date: '2026-02-28', status: 'CLOSED' },
    { name: 'الثاني', period_number: 2, start_date: '2026-03-01', end_date: '2026-12-31', status: 'OPEN' },
  ])
  for (const company_id of [COMPANY, OTHER_COMPANY]) {
    const id = (name: string) => (company_id === COMPANY ? name : `${name}_delta`)
    insertRow('customers', { id: id('cust'), company_id, code: 'CUST-0001', name: 'مكتبة الأمل' })
    insertRow('suppliers', { id: id('sup'), company_id, code: 'SUP-0001', name: 'مطابع الشروق' })
    insertRow('warehouses', { id: id('wh'), company_id, code: 'W1', name: 'المخزن', is_default: 1 })
    insertRow('products', {
      id: id('prd'),
      company_id,
      sku: 'P1',
      name: 'دفتر',
      unit: 'piece',
      cost_price: 5,
      pack_unit: 'كرتونة',
      pieces_per_pack: 12,
    })
  }
})

const PACKS = { product_id: 'prd', quantity: 10, unit: 'كرتونة' }

const buy = (data: RequestData = {}) =>
  createInvoice(ctx, purchases, {
    supplier_id: 'sup',
    auto_post: true,
    items: [{ ...PACKS, unit_cost: 60, tax_rate: 14 }],
    ...data,
  })
const sell = (data: RequestData = {}) =>
  createInvoice(ctx, sales, {
    customer_id: 'cust',
    auto_post: true,
    items: [{ ...PACKS, unit_price: 120, tax_rate: 14 }],
    ...data,
  })

/** Returns 16 pieces of the first line by default, in the form that the dialog sends. */
const giveBack = (side: TradeSide, invoice: InvoiceAnswer, data: RequestData = {}) =>
  createReturn(ctx, side, {
    original_invoice_id: invoice.id,
    lines: [{ original_line_id: invoice.lines[0]?.id, pack_quantity: 1, loose_quantity: 4 }],
    ...data,
  })

/** Everything that is left of an invoice, with the prices and rates that the dialog receives. */
const restOf = (side: TradeSide, { id }: InvoiceAnswer): RequestData => ({
  lines: getInvoiceReturnableItems(COMPANY, side, id).lines.map(({ remaining_base_quantity, ...line }) => ({
    ...line,
    loose_quantity: remaining_base_quantity,
  })),
})

const valueIn = (sql: string, ...params: SqlValue[]) =>
  Object.values(db.get<Record<string, unknown>>(sql, ...params) ?? {})[0]
const owed = ({ parties }: TradeSide) =>
  valueIn(`SELECT balance FROM ${parties} WHERE company_id = ?`, COMPANY)
const inStock = () => valueIn("SELECT stock_quantity FROM products WHERE id = 'prd'")

const entryOf = ({ journal_entry_id }: ReturnAnswer) =>
  db
    .all<{ code: string; debit: number; credit: number }>(
      `SELECT SUBSTR(code, 1, 6) AS code, debit, credit FROM journal_lines JOIN accounts ON accounts.id = account_id
       WHERE entry_id = ? ORDER BY journal_lines.rowid`,
      journal_entry_id,
    )
    .map(({ code, debit, credit }) => [code, debit, credit])

describe('what is left to return', () => {
  it('is summed up for an invoice', () => {
    const cases: [invoiced: unknown, returned: unknown, left: number, state: string, label: string][] = [
      [120, 0, 120, 'ELIGIBLE', 'متاح للإرجاع (120 وحدة)'],
      ['120', '15.5', 104.5, 'PARTIALLY_RETURNED', 'مردود جزئي (متبقي 104.5 من 120 وحدة)'],
      [120, 121, 0, 'FULLY_RETURNED', 'تم إرجاع كامل الفاتورة (0 متبقي)'],
      [null, 'x', 0, 'ELIGIBLE', 'متاح للإرجاع (0 وحدة)'],
    ]
    for (const [invoiced, returned, left, state, label] of cases) {
      const summary = computeReturnEligibilitySummary(invoiced, returned)
      assert.deepEqual(
        [
          summary.remaining_quantity,
          summary.can_return,
          summary.eligibility_status,
          summary.eligibility_label,
        ],
        [left, left > 0, state, label],
      )
    }
  })

  it('is shown by line in packs and pieces, and drafts reduce it until they are cancelled', () => {
    const invoice = buy()
    const draft = giveBack(purchases, invoice)
    const [line] = draft.lines
    assert.deepEqual(
      [line?.quantity, line?.unit, line?.conversion_factor, line?.base_quantity, line?.unit_cost],
      [16, 'piece', 1, 16, 5],
    )
    const items = () => getInvoiceReturnableItems(COMPANY, purchases, invoice.invoice_number)
    const [left] = items().lines
    assert.deepEqual(
      [left?.remaining_base_quantity, left?.remaining_quantity, left?.remaining_breakdown],
      [104, 8.6667, '8 كرتونة و 8 قطعة (104 قطعة)'],
    )
    assert.deepEqual(
      left?.available_units.map(({ label }) => label),
      ['قطعة (وحدة أساسية)', 'كرتونة (12 قطعة)'],
    )
    cancelReturn(ctx, purchases, draft.id, '')
    assert.equal(items().invoice.remaining_quantity, 120)
    assert.equal(inStock(), 120)
  })

  it('is shown for each invoice found, the latest first', () => {
    const first = buy({ invoice_date: '2026-03-02', notes: 'عاجل' })
    const second = buy({ invoice_date: '2026-03-04' })
    db.run("UPDATE purchase_invoices SET status = 'PARTIALLY_PAID' WHERE id = ?", second.id)
    buy({ auto_post: false })
    giveBack(purchases, first, { lines: [{ product_id: 'prd', quantity: 6, unit_cost: 5 }] })
    const found = (filters: Record<string, string>, companyId = COMPANY) =>
      searchInvoicesForReturn(companyId, purchases, filters).map((row) => [row.id, row.remaining_quantity])

    assert.deepEqual(found({}), [
      [second.id, 120],
      [first.id, 114],
    ])
    assert.deepEqual(found({ limit: '1', offset: '1' }), [[first.id, 114]])
    assert.deepEqual(found({ q: 'عاجل' }), [[first.id, 114]])
    assert.equal(found({ query: 'SUP-0001' }).length, 2)
    assert.deepEqual(found({}, OTHER_COMPANY), [])
    // Return lines that refer to no invoice line don't reduce what is left of any.
    for (const { id } of [first, second])
      assert.equal(getInvoiceReturnableItems(COMPANY, purchases, id).invoice.remaining_quantity, 120)
  })

  it('is refused for drafts and voided invoices', () => {
    const draft = buy({ auto_post: false })
    const voided = buy()
    voidInvoice(ctx, purchases, voided.id, '')
    const cases: [name: string, refusal: RegExp][] = [
      ['undefined', /^يجب تحديد معرف فاتورة المشتريات الأصلية\.$/],
      ['PO-7', /^فاتورة المشتريات الأصلية \(PO-7\) غير مسجلة في المنظومة\.$/],
      [draft.id, /لفاتورة مشتريات مسودة \(DRAFT\)/],
      [voided.id, /لفاتورة مشتريات ملغاة\.$/],
    ]
    for (const [name, message] of cases)
      assert.throws(() => getInvoiceReturnableItems(COMPANY, purchases, name), { message })
  })
})

describe('a return of a sale', () => {
  it('reverses goods, revenue, tax and debt, and cancelling it restores them', () => {
    buy()
    const invoice = sell({ items: [{ ...PACKS, unit_price: 120, tax_rate: 14, discount_rate: 10 }] })
    const returned = giveBack(sales, invoice, { post_now: true })
    assert.match(returned.return_number, /^SR-2026-0001$/)
    assert.deepEqual(
      [returned.subtotal, returned.discount_amount, returned.tax_amount, returned.total_amount],
      [160, 16, 20.16, 164.16],
    )
    assert.deepEqual(entryOf(returned), [
      ['411001', 160, 0],
      ['233002', 20.16, 0],
      ['122000', 0, 164.16],
      ['411002', 0, 16],
      ['123000', 80, 0],
      ['311006', 0, 80],
    ])
    assert.deepEqual([inStock(), owed(sales)], [16, 1231.2 - 164.16])
    assertBooksAgree('a return')

    assert.deepEqual(postReturn(ctx, sales, returned.id), getReturn(COMPANY, sales, returned.id))
    assert.equal(inStock(), 16)

    const cancelled = cancelReturn(ctx, sales, returned.id, ' خطأ ')
    assert.deepEqual([cancelled.status, cancelled.cancellation_reason], ['CANCELLED', 'خطأ'])
    assert.deepEqual([inStock(), owed(sales)], [0, 1231.2])
    assertBooksAgree('its cancellation')
    assert.throws(() => cancelReturn(ctx, sales, returned.id, ''), /ملغي بالفعل/)
    assert.throws(() => postReturn(ctx, sales, returned.id), /لا يمكن ترحيل مردود ملغي/)
  })

  it('credits exactly the invoiced amount if everything is returned', () => {
    buy()
    const item = { product_id: 'prd', quantity: 3, unit_price: 10, tax_rate: 14 }
    const items = [
      item,
      { ...item, quantity: 7, unit_price: 3.33 },
      { description: 'توصيل', unit_price: 0.99 },
    ]
    const byAmount = { ...item, unit_price: 1000, discount_type: 'FIXED', discount_amount: 33.4 }
    const halfPacks = { ...item, unit: 'كرتونة', quantity: 2.5, unit_price: 12.31 }
    for (const terms of [
      {},
      { discount_amount: 1.01 },
      { tax_inclusive: true },
      { items: [byAmount] },
      { items: [halfPacks] },
    ]) {
      const invoice = sell({ items, ...terms })
      const returned = giveBack(sales, invoice, { ...restOf(sales, invoice), post_now: true })
      assert.equal(returned.total_amount, invoice.total_amount, JSON.stringify(terms))
      assert.equal(owed(sales), 0)
    }
  })

  it('in several parts credits exactly the invoiced amount in total, unless a part has another price', () => {
    buy()
    const items = [{ product_id: 'prd', quantity: 3, unit_price: 30, tax_rate: 14 }]
    const partsOf = (...returns: RequestData[][]) => {
      const invoice = sell({ items, discount_amount: 0.01 })
      const original_line_id = invoice.lines[0]?.id
      return returns.map((lines) => {
        const sent = lines.map((line) => ({ original_line_id, quantity: 1, ...line }))
        return giveBack(sales, invoice, { lines: sent, post_now: true }).total_amount
      })
    }
    assert.deepEqual(partsOf([{}], [{}], [{}]), [34.2, 34.2, 34.19])
    assert.deepEqual(partsOf([{}], [{}, {}]), [34.2, 68.39])
    assert.equal(owed(sales), 0)
    assert.deepEqual(partsOf([{ unit_price: 10 }], [{ quantity: 2 }]), [11.4, 68.39])

    // The tax of each return is rounded up until none is left.
    const cheap = sell({ items: [{ product_id: 'prd', quantity: 12, unit_price: 0.25, tax_rate: 14 }] })
    const line = { original_line_id: cheap.lines[0]?.id, quantity: 1 }
    const credited = Array.from(
      { length: 12 },
      () => giveBack(sales, cheap, { lines: [line], post_now: true }).total_amount,
    )
    assert.deepEqual(credited, [...Array(10).fill(0.29), 0.27, 0.25])
    assert.equal(sum(credited), cheap.total_amount)
    assertBooksAgree('returns in parts')
  })

  it('uses the price in the request, by default that of the invoice', () => {
    buy()
    const invoice = sell({ items: [{ ...PACKS, unit_price: 100, tax_rate: 0 }] })
    const original_line_id = invoice.lines[0]?.id
    const cases: [line: RequestData, total: number, unitPrice: number][] = [
      [{ quantity: 2 }, 200, 100],
      // The displayed price, a twelfth of the price of a pack, is rounded to 8.3333.
      [{ loose_quantity: 12, base_unit_price: 8.3333 }, 100, 8.3333],
      [{ loose_quantity: 3, base_unit_price: '3.333' }, 10, 3.3333],
      [{ loose_quantity: 3, base_unit_price: 0 }, 0, 0],
      [{ quantity: 1, base_unit_price: ' ', unit_cost: 24 }, 24, 24],
      [{ quantity: 1, unit_price: 50, discount_rate: 100, tax_rate: 14 }, 0, 50],
      [{ quantity: 1, unit_price: 50, discount_rate: 'x', tax_rate: 10 }, 55, 50],
    ]
    for (const [line, total, unitPrice] of cases) {
      const { id, total_amount, lines } = giveBack(sales, invoice, { lines: [{ ...line, original_line_id }] })
      assert.deepEqual([total_amount, lines[0]?.unit_price], [total, unitPrice], JSON.stringify(line))
      cancelReturn(ctx, sales, id, '')
    }
  })

  it('updates the average cost as of its date, and cancelling it restores the cost', () => {
    const items = (price: number) => [
      { product_id: 'prd', quantity: 10, unit_cost: price, unit_price: price, tax_rate: 0 },
    ]
    const cost = () => valueIn("SELECT cost_price FROM products WHERE id = 'prd'")
    buy({ invoice_date: '2026-03-01', items: items(10) })
    const sold = sell({ invoice_date: '2026-03-02', items: items(10) })
    buy({ invoice_date: '2026-03-05', items: items(20) })
    const lines = [{ original_line_id: sold.lines[0]?.id, loose_quantity: 10 }]
    const { id } = giveBack(sales, sold, { post_now: true, return_date: '2026-03-03', lines })
    assert.equal(cost(), 15)
    cancelReturn(ctx, sales, id, '')
    assert.equal(cost(), 20)
  })

  it('cannot be cancelled after its goods were sold again', () => {
    buy()
    const returned = giveBack(sales, sell(), { post_now: true })
    sell({ items: [{ product_id: 'prd', quantity: 10, unit_price: 10 }] })
    assert.throws(() => cancelReturn(ctx, sales, returned.id, ''), /غير كاف|المتاح|المتوفر/)
    assert.equal(getReturn(COMPANY, sales, returned.id)?.status, 'POSTED')
    assertStockAgrees('a refused cancellation')
  })
})

describe('a return of a purchase', () => {
  it('sends goods back at their price and reduces the debt', () => {
    const invoice = buy({ invoice_date: '2026-03-02' })
    const line = { original_line_id: invoice.lines[0]?.id, quantity: 2, unit: 'كرتونة' }
    const { id } = giveBack(purchases, invoice, { lines: [line], return_date: '2026-03-05' })
    const returned = postReturn(ctx, purchases, id)
    assert.deepEqual(entryOf(returned), [
      ['231000', 136.8, 0],
      ['123000', 0, 120],
      ['125000', 0, 16.8],
    ])
    const move = db.get(
      "SELECT quantity, unit_cost, move_date FROM stock_moves WHERE reference_type = 'PURCHASE_RETURN'",
    )
    assert.deepEqual({ ...move }, { quantity: 24, unit_cost: 5, move_date: '2026-03-05' })
    assert.deepEqual([inStock(), owed(purchases)], [96, 684 - 136.8])
    assertBooksAgree('a return')
    cancelReturn(ctx, purchases, id, '')
    assert.deepEqual([inStock(), owed(purchases)], [120, 684])
    assertBooksAgree('its cancellation')
  })

  it('is refused if the goods are not in stock, unless negative stock is allowed', () => {
    const invoice = buy()
    sell({ items: [{ product_id: 'prd', quantity: 110, unit_price: 10 }] })
    assert.throws(() => giveBack(purchases, invoice, { post_now: true }), {
      message:
        'الرصيد المتاح من الصنف (دفتر) في (المخزن) غير كافٍ لإتمام مردود المشتريات (الرصيد الحالي: 10، المطلوب إرجاعه: 16).',
    })
    assert.deepEqual(getReturns(COMPANY, purchases), [])
    settings.write(COMPANY, 'allow_negative_stock', 'true', 'inventory')
    assert.equal(giveBack(purchases, invoice, { post_now: true }).status, 'POSTED')
    assert.equal(inStock(), -6)
  })
})

describe('the remaining amount of an invoice', () => {
  for (const side of [sales, purchases]) {
    const make = () => (side === sales ? sell() : buy())
    /** Remaining and paid amount of an invoice, and its status. */
    const standing = ({ id }: InvoiceAnswer) => {
      const { remaining_amount, paid_amount, status } = getInvoice(COMPANY, side, id) as InvoiceAnswer
      return [remaining_amount, paid_amount, status]
    }
    const pay = (amount: number, data: RequestData = {}) =>
      createPayment(ctx, {
        type: side.voucher,
        party_id: side === sales ? 'cust' : 'sup',
        date: '2026-03-20',
        amount,
        ...data,
      })

    it(`is reduced by returns on account, and payments settle only the rest, in ${side.name}`, () => {
      if (side === sales) buy({ items: [{ ...PACKS, quantity: 40, unit_cost: 60 }] })
      const [first, second] = [make(), make()]
      const total = first.total_amount
      const whole = giveBack(side, first, { post_now: true, ...restOf(side, first) })
      assert.deepEqual(standing(first), [0, 0, 'POSTED'])
      pay(100)
      assert.deepEqual(
        [standing(first), standing(second)],
        [
          [0, 0, 'POSTED'],
          [total - 100, 100, 'POSTED'],
        ],
      )
      assert.throws(() => pay(1, { invoice_id: first.id }), /مسددة بالكامل/)

      cancelReturn(ctx, side, whole.id, '')
      assert.deepEqual(standing(first), [total, 0, 'POSTED'])
      const rest = total - giveBack(side, first, { post_now: true }).total_amount
      assert.deepEqual(standing(first), [rest, 0, 'POSTED'])
      const paid = pay(rest, { invoice_id: first.id })
      assert.deepEqual(standing(first), [0, rest, 'PAID'])
      voidPayment(ctx, paid.id, '')
      assert.deepEqual(standing(first), [rest, 0, 'POSTED'])
    })

    it(`stays the same if the return is refunded in cash, in ${side.name}`, () => {
      if (side === sales) buy()
      const invoice = make()
      const total = invoice.total_amount
      const cash = { post_now: true, refund_method: 'CASH' }
      const returned = giveBack(side, invoice, cash)
      assert.deepEqual(standing(invoice), [total, 0, 'POSTED'])
      giveBack(side, invoice, {
        ...cash,
        refund_amount: 10,
        lines: returned.lines.map(({ original_line_id }) => ({ original_line_id, quantity: 1 })),
      })
      voidPayment(ctx, returned.payment_voucher_id as string, '')
      const credited = getReturns(COMPANY, side).reduce((sum, one) => sum + one.total_amount, -10)
      assert.deepEqual(standing(invoice), [round(total - credited), 0, 'POSTED'])
    })
  }
})

describe('a refund in cash', () => {
  beforeEach(() => seedDefaultAccounts(COMPANY))
  const CASH = { refund_method: 'cash', post_now: true }
  /** How a return was settled, its voucher, and the balance of the party. */
  const settled = (side: TradeSide, { id }: ReturnAnswer) => {
    const returned = getReturn(COMPANY, side, id)
    const { refund_method, refund_amount, payment_voucher_number, payment_voucher_status } = returned ?? {}
    return [refund_method, refund_amount, payment_voucher_number, payment_voucher_status, owed(side)]
  }

  it('is paid by a voucher that is voided together with the return', () => {
    const bought = buy()
    const cases = [
      { side: purchases, invoice: bought, total: 91.2, debt: 684, number: 'REC-2026-0001' },
      {
        side: sales,
        invoice: sell({ items: [{ ...PACKS, quantity: 5, unit_price: 60 }] }),
        total: 91.2,
        debt: 342,
        number: 'PAY-2026-0001',
      },
    ]
    for (const { side, invoice, total, debt, number } of cases) {
      const returned = giveBack(side, invoice, { ...CASH, refund_amount: 1000 })
      assert.deepEqual(settled(side, returned), ['CASH', total, number, 'POSTED', debt])
      assert.match(`${returned.refund_account_code}`, /^121/)
      assertBooksAgree('a refund')
      cancelReturn(ctx, side, returned.id, '')
      assert.deepEqual(settled(side, returned), ['CASH', total, number, 'VOID', debt])
      assertBooksAgree('its cancellation')
    }
  })

  it("leaves the amount on the party's account if only its voucher is voided", () => {
    buy()
    const returned = giveBack(sales, sell(), { ...CASH, refund_amount: 50 })
    assert.deepEqual(settled(sales, returned), ['CASH', 50, 'PAY-2026-0001', 'POSTED', 1368 - 182.4 + 50])
    voidPayment(ctx, `${returned.payment_voucher_id}`, '')
    assert.deepEqual(settled(sales, returned), ['ON_ACCOUNT', 0, null, null, 1368 - 182.4])
    cancelReturn(ctx, sales, returned.id, '')
    assert.equal(owed(sales), 1368)
    assertBooksAgree('the cancellation')
  })

  it('cannot be posted if its cash account was deactivated', () => {
    const invoice = buy()
    const { refund_account_id } = giveBack(purchases, invoice, CASH)
    const draft = giveBack(purchases, invoice, { refund_method: 'CASH', refund_account_id })
    db.run('UPDATE accounts SET is_active = 0 WHERE id = ?', refund_account_id)
    const before = [inStock(), owed(purchases)]
    assert.throws(() => postReturn(ctx, purchases, draft.id), /معطل/)
    assert.equal(getReturn(COMPANY, purchases, draft.id)?.status, 'DRAFT')
    assert.deepEqual([inStock(), owed(purchases)], before)
  })
})

describe('a refused return', () => {
  it('writes nothing', () => {
    buy()
    const invoice = sell()
    const other = sell({ items: [{ description: 'خدمة', unit_price: 1 }] })
    db.run("UPDATE sales_invoices SET invoice_date = '2026-02-10'")
    const original_line_id = invoice.lines[0]?.id
    const cases: [data: RequestData, message: RegExp][] = [
      [{ original_invoice_id: '' }, /^يجب تحديد فاتورة المبيعات الأصلية المراد الإرجاع منها\.$/],
      [{ original_invoice_id: 'sinv_7' }, /^فاتورة المبيعات الأصلية غير موجودة\.$/],
      [{ lines: [] }, /^يجب تحديد الأصناف والكميات المراد إرجاعها\.$/],
      [{ lines: [{ original_line_id, quantity: 0 }] }, /^يجب تحديد كمية أكبر من صفر/],
      [
        { lines: [{ original_line_id, loose_quantity: 121 }] },
        /^الكمية المرتجعة للصنف \(.+\) \[121 قطعة\] تتجاوز الكمية المتبقية القابلة للإرجاع \[120 قطعة\]\.$/,
      ],
      [{ lines: [6, 5].map((quantity) => ({ original_line_id, quantity })) }, /\[60 قطعة\] .* \[48 قطعة\]/],
      [{ lines: [{ original_line_id, quantity: 1, unit_price: -9 }] }, /السعر في البند رقم 1/],
      [{ lines: [{ original_line_id, quantity: 1, discount_rate: 150 }] }, /نسبة الخصم في البند رقم 1/],
      [{ lines: [{ original_line_id: other.lines[0]?.id, quantity: 1 }] }, /لا ينتمي إلى الفاتورة/],
      [{ lines: [{ product_id: 'prd_delta', quantity: 1 }] }, /غير موجود/],
      [{ warehouse_id: 'wh_delta' }, /المستودع المحدد غير موجود/],
      [{ lines: [{ original_line_id, quantity: 1, warehouse_id: 'wh_delta' }] }, /المستودع المحدد غير موجود/],
      [{ refund_method: 'cash', refund_account_id: 'acc_7' }, /غير موجود بالنظام/],
      [{ return_date: '2026-02-10', post_now: true }, /الفترة المحاسبية \(الأول\) مغلقة/],
    ]
    for (const [data, message] of cases)
      assert.throws(() => giveBack(sales, invoice, data), { message }, JSON.stringify(data))
    assert.deepEqual(getReturns(COMPANY, sales, { fiscalYearId: 'ALL' }), [])
    assert.equal(inStock(), 0)
  })

  it('is dated before its invoice', () => {
    const day = { invoice_date: '2026-03-10' }
    const early = { return_date: '2026-03-09' }
    buy(day)
    for (const [side, trade] of [
      [purchases, buy],
      [sales, sell],
    ] as const) {
      const invoice = trade(day)
      const [draft, posted] = [giveBack(side, invoice), giveBack(side, invoice, { post_now: true })]
      // Earlier versions accepted such drafts.
      updateRow(side.returns.table, draft.id, early)
      const replacing = { ...early, original_invoice_id: invoice.id, ...restOf(side, invoice) }
      const ways = {
        draft: () => giveBack(side, invoice, early),
        'posted at once': () => giveBack(side, invoice, { ...early, post_now: true }),
        'posted later': () => postReturn(ctx, side, draft.id),
        replacing: () => replaceReturn(ctx, side, posted.id, replacing),
      }
      const message = 'تاريخ المردود (2026-03-09) لا يمكن أن يسبق تاريخ فاتورته (2026-03-10).'
      for (const [way, write] of Object.entries(ways))
        assert.throws(write, { message }, `${side.name}: ${way}`)
      assert.deepEqual(
        getReturns(COMPANY, side).map(({ status }) => status),
        ['POSTED', 'DRAFT'],
      )
    }
  })

  it('is a draft whose invoice was voided', () => {
    buy()
    const invoice = sell()
    const draft = giveBack(sales, invoice)
    voidInvoice(ctx, sales, invoice.id, '')
    assert.throws(() => postReturn(ctx, sales, draft.id), /لفاتورة بحالة \(VOID\)/)
  })
})

it('returns are numbered across years, and lists show one year by default', () => {
  buy({ invoice_date: '2026-03-01' })
  const invoice = sell()
  db.run("UPDATE sales_invoices SET invoice_date = '2025-12-01'")
  const service = { lines: [{ description: 'خدمة', quantity: 1, unit_price: 10 }] }
  db.run('UPDATE fiscal_years SET start_date = ?', '2026-03-01')
  addYear(2025)
  const numbers = ['2026-03-05', '2025-12-31', '2026-03-07'].map(
    (return_date) => giveBack(sales, invoice, { ...service, return_date }).return_number,
  )
  assert.deepEqual(numbers, ['SR-2026-0001', 'SR-2025-0002', 'SR-2026-0003'])
  const listed = (filters?: Record<string, string>) =>
    getReturns(COMPANY, sales, filters).map(({ return_number }) => return_number.slice(-1))
  assert.deepEqual(listed(), ['3', '1'])
  assert.deepEqual(listed({ fiscalYearId: 'ALL' }), ['3', '2', '1'])
  assert.deepEqual(listed({ to_date: '2026-03-05' }), ['2', '1'])
  assert.deepEqual(listed({ status: 'POSTED' }), [])
  assert.deepEqual(getReturns(OTHER_COMPANY, sales), [])
})
