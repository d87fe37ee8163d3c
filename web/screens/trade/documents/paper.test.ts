import assert from 'node:assert/strict'
import { it } from 'node:test'
import { round } from '../../../../core/numbers.ts'
import { getAccountByCode } from '../../../../src/ledger/chart/accounts.ts'
import { CUSTOMERS, SUPPLIERS } from '../../../../src/parties/kinds.ts'
import { createParty } from '../../../../src/parties/maintenance.ts'
import { createProduct } from '../../../../src/stock/products/creation.ts'
import { updateProduct } from '../../../../src/stock/products/maintenance.ts'
import { createInvoice } from '../../../../src/trading/invoices/creation.ts'
import { getInvoice } from '../../../../src/trading/invoices/reading.ts'
import { voidInvoice } from '../../../../src/trading/invoices/voiding.ts'
import { cancelReturn } from '../../../../src/trading/returns/cancelling.ts'
import { createReturn } from '../../../../src/trading/returns/creation.ts'
import { getReturn, type ReturnAnswer } from '../../../../src/trading/returns/reading.ts'
import { getInvoiceReturnableItems } from '../../../../src/trading/returns/returnable.ts'
import { SIDES } from '../../../../src/trading/sides.ts'
import { createPayment } from '../../../../src/trading/vouchers/creation.ts'
import { getPayment, type VoucherAnswer } from '../../../../src/trading/vouchers/reading.ts'
import { fillRealisticYear } from '../../../../tests/demoYear.ts'
import { COMPANY, ctxOf } from '../../../../tests/harness.ts'
import { pick, randomBelow } from '../../../../tests/random.ts'
import { buildPrintableReturnHtml } from '../returns/view.ts'
import { buildPrintablePaymentVoucherHtml } from '../vouchers/paper.ts'
import { buildPrintableInvoiceHtml, type PaperKind } from './paper.ts'

fillRealisticYear()
const ctx = ctxOf()
const { sales } = SIDES
const customer = createParty(ctx, CUSTOMERS, {
  name: 'شركة الأمل',
  tax_number: '100-200-300',
  address: 'طنطا',
})

type Data = Record<string, unknown>
const line = (quantity: number, unit_price: number, more: Data = {}): Data => ({
  description: 'خدمة',
  quantity,
  unit_price,
  tax_rate: 14,
  ...more,
})
const sell = (items: readonly Data[], more: Data = {}) =>
  createInvoice(ctx, sales, {
    customer_id: customer.id,
    invoice_date: '2026-03-05',
    auto_post: true,
    items,
    ...more,
  }).id

/** The value that is printed beside each label. */
function paperOf(document: object | undefined, kind?: PaperKind): Map<string, string> {
  const paper = buildPrintableInvoiceHtml(document ?? {}, kind)
  const facts = paper.matchAll(/<(?:th|dt)>([^<]*:)<\/(?:th|dt)><(?:td|dd)[^>]*><bdi[^>]*>(.*?)<\/bdi>/g)
  return new Map([...facts].map(([, label = '', value = '']) => [label, value]))
}
const printed = (id: string) => paperOf(getInvoice(COMPANY, sales, id))
const amount = (paper: Map<string, string>, label: string) =>
  Number(paper.get(label)?.replace(/[^\d.-]/g, '') ?? 0)

it('prints amounts that add up for fractions, discounts and prices with or without tax', () => {
  const fractions = printed(sell(Array.from({ length: 6 }, () => line(1.5, 20.25))))
  assert.equal(fractions.get('المجموع قبل الخصم:'), '182.28 EGP')

  for (let i = 0; i < 60; i++) {
    const items = Array.from({ length: 1 + randomBelow(6) }, () =>
      line(randomBelow(4000) / 1000 + 0.125, randomBelow(9000) / 100 + 1, {
        discount_rate: pick([0, 0, 2.5, 33]),
      }),
    )
    const taxInclusive = i % 2 === 0
    const paper = printed(sell(items, { tax_inclusive: taxInclusive, discount_amount: pick([0, 0.77]) }))
    const label = `${taxInclusive ? 'منها ' : ''}ضريبة القيمة المضافة:`
    const ofLines = items.reduce(
      (sum, { quantity, unit_price }) => sum + round(Number(quantity) * Number(unit_price)),
      0,
    )
    const gross = amount(paper, 'المجموع قبل الخصم:')
    const discount = amount(paper, 'إجمالي الخصم المسموح به:')
    assert.equal(gross, round(ofLines))
    assert.ok(paper.has(label), [...paper].join())
    const tax = taxInclusive ? 0 : amount(paper, label)
    assert.equal(round(gross + discount + tax), amount(paper, 'الإجمالي النهائي:'))
  }
})

it('splits a discount into sales and tax only if the prices contain tax', () => {
  const parts = [false, true].map((tax_inclusive) => {
    const items = [line(10, 114, { discount_amount: 57 })]
    const paper = printed(sell(items, { tax_inclusive, discount_amount: 57 }))
    return ['(صافي المبيعات)', '(ضريبة VAT)'].map((part) => amount(paper, `↳ أثر الخصم ${part}:`))
  })
  assert.deepEqual(parts, [
    [0, 0],
    [-100, -14],
  ])
})

it('prints only the present name of a product, not what a line says beside it', () => {
  const { id: product_id } = createProduct(ctx, { name: 'سكرر', item_type: 'SERVICE' })
  const id = sell([
    line(1, 100, { product_id, description: 'سكرر' }),
    line(1, 50, { product_id, description: 'الدور الثالث' }),
  ])
  updateProduct(ctx, product_id, { name: 'سكر' })
  const paper = buildPrintableInvoiceHtml(getInvoice(COMPANY, sales, id) ?? {})
  assert.deepEqual(paper.match(/(?<=<td><b>).*?(?=<\/td>)/g), ['سكر</b>', 'سكر</b>'])
})

it('prints on each invoice its share of a receipt, and lists these invoices on the receipt', () => {
  const { id: customer_id } = createParty(ctx, CUSTOMERS, { name: 'عميل الدفعات' })
  const ids = [300, 400].map((price) => sell([line(1, price, { tax_rate: 0 })], { customer_id }))
  const { id } = createPayment(ctx, { type: 'CUSTOMER_RECEIPT', invoice_id: ids[0], amount: 500 })
  const [first, second] = ids.map((id) => getInvoice(COMPANY, sales, id))
  const paidOn = (invoice: object | undefined) =>
    /المبلغ المسدد<.*<td class="num">(.*?) EGP/s.exec(buildPrintableInvoiceHtml(invoice ?? {}))?.[1]
  assert.deepEqual([first, second].map(paidOn), ['300.00', '200.00'])

  const voucher = getPayment(COMPANY, id)
  const receipt = voucher ? buildPrintablePaymentVoucherHtml(voucher) : ''
  const listed = [...receipt.matchAll(/<bdi>(INV-[^<]*)<\/bdi>.*?<b>EGP\s([\d.]+)</gs)].map(
    ([, ...paid]) => paid,
  )
  assert.deepEqual(listed, [
    [first?.invoice_number, '300.00'],
    [second?.invoice_number, '200.00'],
  ])
})

it('prints the state of a document in its colour, and the amount of a voucher with its sign', () => {
  const lookOf = (paper: string) => /class="print-state text-(\w+)"/.exec(paper)?.[1]
  const id = sell([line(1, 100)])
  const look = () => lookOf(buildPrintableInvoiceHtml(getInvoice(COMPANY, sales, id) ?? {}))
  const looks = [look()]
  const receipt = createPayment(ctx, { type: 'CUSTOMER_RECEIPT', invoice_id: id, amount: 114 })
  looks.push(look())
  const gone = sell([line(1, 100)])
  voidInvoice(ctx, sales, gone, 'خطأ')
  looks.push(lookOf(buildPrintableInvoiceHtml(getInvoice(COMPANY, sales, gone) ?? {})))
  assert.deepEqual(looks, ['info', 'success', 'danger'])

  const voucher = getPayment(COMPANY, receipt.id) as VoucherAnswer
  for (const [type, sign] of [
    ['CUSTOMER_RECEIPT', 'text-success"><bdi>+'],
    ['SUPPLIER_PAYMENT', 'text-danger"><bdi>-'],
  ] as const)
    assert.ok(buildPrintablePaymentVoucherHtml({ ...voucher, type }).includes(sign), type)
})

it('names customers, suppliers and accounts on a voucher for what they are', () => {
  const account_id = (code: string) => getAccountByCode(COMPANY, code)?.id
  const supplier = createParty(ctx, SUPPLIERS, { name: 'محطة الوقود' })
  const cases = [
    [{ type: 'CUSTOMER_RECEIPT', party_id: customer.id }, 'العميل'],
    [{ type: 'CUSTOMER_RECEIPT', invoice_id: sell([line(1, 100)], { customer_id: '' }) }, 'العميل'],
    [{ type: 'CUSTOMER_RECEIPT', counter_account_id: account_id('211000') }, 'الحساب'],
    [{ type: 'SUPPLIER_PAYMENT', party_id: supplier.id }, 'المورد'],
    [{ type: 'SUPPLIER_PAYMENT', counter_account_id: account_id('121003') }, 'الحساب'],
    [{ type: 'SUPPLIER_PAYMENT', party_id: account_id('321000') }, 'الحساب'],
  ] as const
  const named = cases.map(([data]) => {
    const { id } = createPayment(ctx, { ...data, amount: 5 })
    const paper = buildPrintablePaymentVoucherHtml(getPayment(COMPANY, id) as VoucherAnswer)
    return [/بيانات (\S+) \(/, /اسم (\S+):/].map((word) => word.exec(paper)?.[1])
  })
  assert.deepEqual(
    named,
    cases.map(([, word]) => [word, word]),
  )
})

it('prints the advance payments of the customer on an invoice, and the payment taken with a draft on the draft', () => {
  const { id: customer_id } = createParty(ctx, CUSTOMERS, { name: 'عميل العربون' })
  createPayment(ctx, { type: 'CUSTOMER_RECEIPT', party_id: customer_id, amount: 2000, date: '2026-03-01' })
  const items = [line(1, 4822.2, { tax_rate: 0 })]
  const id = sell(items, { customer_id })
  const sums = (paper: Map<string, string>) =>
    ['المسدد:', 'المتبقي المستحق:', 'رصيد دائن للعميل:', 'المتبقي بعد خصمه:'].map((label) => paper.get(label))
  assert.deepEqual(sums(printed(id)), ['0.00 EGP', '4,822.20 EGP', '2,000.00 EGP', '2,822.20 EGP'])
  createPayment(ctx, { type: 'CUSTOMER_RECEIPT', invoice_id: id, amount: 2822.2 })
  assert.deepEqual(sums(printed(id)), ['2,822.20 EGP', '2,000.00 EGP', '2,000.00 EGP', '0.00 EGP'])

  const payment = { amount: 1000, account_id: getAccountByCode(COMPANY, '121000')?.id }
  const draft = sell(items, { auto_post: false, draft_payment: payment })
  assert.deepEqual(sums(printed(draft)), ['1,000.00 EGP', '3,822.20 EGP', undefined, undefined])
})

it('names invoice and customer on a credit note, and shows no open amount on a void invoice', () => {
  const giveBack = (id: string) => {
    const [returned] = getInvoiceReturnableItems(COMPANY, sales, id).lines
    const { id: note } = createReturn(ctx, sales, {
      original_invoice_id: id,
      return_date: '2026-03-08',
      lines: [{ original_line_id: returned?.id, loose_quantity: 1 }],
    })
    return getReturn(COMPANY, sales, note)
  }
  const id = sell([line(2, 50)])
  const paper = paperOf(giveBack(id), 'SALES_RETURN')
  assert.deepEqual(
    ['الفاتورة الأصلية:', 'تاريخ الفاتورة الأصلية:', 'الرقم الضريبي:', 'العنوان:'].map((label) =>
      paper.get(label),
    ),
    [getInvoice(COMPANY, sales, id)?.invoice_number, '2026-03-05', '100-200-300', 'طنطا'],
  )

  const weighed = sell([line(3, 21.5)])
  const [sold] = getInvoiceReturnableItems(COMPANY, sales, weighed).lines
  const { id: part } = createReturn(ctx, sales, {
    original_invoice_id: weighed,
    return_date: '2026-03-08',
    lines: [{ original_line_id: sold?.id, loose_quantity: 1.35 }],
  })
  const returned = getReturn(COMPANY, sales, part)
  assert.notEqual(returned?.lines[0]?.unit_price, 21.5)
  assert.match(buildPrintableInvoiceHtml(returned ?? {}, 'SALES_RETURN'), /<td class="num">21\.50</)

  // The tax of so small a price is rounded, so its rate is not exactly 14%.
  const small = giveBack(sell([line(1, 1.02)], { tax_inclusive: true }))
  assert.match(buildPrintableInvoiceHtml(small ?? {}, 'SALES_RETURN'), />14\.61%</)

  const gone = sell([line(1, 100)])
  assert.equal(printed(gone).get('المتبقي المستحق:'), '114.00 EGP')
  voidInvoice(ctx, sales, gone, 'خطأ')
  assert.equal(printed(gone).get('المتبقي المستحق:'), '0.00 EGP')
})

it('prints on a receipt what was returned and what is left of its invoice, and 0 for a void one', () => {
  const id = sell([line(4, 100)])
  const { id: receipt } = createPayment(ctx, { type: 'CUSTOMER_RECEIPT', invoice_id: id, amount: 100 })
  const factsOf = () => {
    const paper = buildPrintablePaymentVoucherHtml(getPayment(COMPANY, receipt) as VoucherAnswer)
    const facts = paper.matchAll(/<dt>([^<]*):<\/dt><dd><bdi[^>]*>(.*?)<\/bdi>/g)
    const said = new Map([...facts].map(([, label, value]) => [label, value?.replace(/<[^>]*>|EGP\s/g, '')]))
    return ['المردود على الحساب', 'المتبقي المطلوب', 'حالة الفاتورة'].map((label) => said.get(label))
  }
  const [returned] = getInvoiceReturnableItems(COMPANY, sales, id).lines
  const { id: credit } = createReturn(ctx, sales, {
    original_invoice_id: id,
    return_date: '2026-03-08',
    auto_post: true,
    lines: [{ original_line_id: returned?.id, loose_quantity: 1 }],
  })
  assert.deepEqual(factsOf(), ['114.00', '242.00', 'مرحلة (مستحقة)'])
  cancelReturn(ctx, sales, credit, 'خطأ')
  voidInvoice(ctx, sales, id, 'خطأ')
  assert.deepEqual(factsOf(), [undefined, '0.00', 'ملغاة'])
})

it('prints on a return note the refund and the credit on account, and nothing left to pay', () => {
  const noteOf = (refund_method: string, more: Data = {}) => {
    const id = sell([line(4, 100)])
    const [returned] = getInvoiceReturnableItems(COMPANY, sales, id).lines
    const { id: note } = createReturn(ctx, sales, {
      original_invoice_id: id,
      return_date: '2026-03-08',
      auto_post: true,
      refund_method,
      lines: [{ original_line_id: returned?.id, loose_quantity: 1 }],
      ...more,
    })
    const paper = buildPrintableReturnHtml('sales', getReturn(COMPANY, sales, note) as ReturnAnswer)
    const sums = /<table class="paper-totals">.*?<\/table>/s.exec(paper)?.[0] ?? ''
    const amountOf = (label: string) =>
      new RegExp(`${label}:</th><td class="num"><bdi>([\\d.]+)`).exec(sums)?.[1]
    return [
      /class="print-state[^>]*>([^<(]*) \(/.exec(paper)?.[1],
      ...['المسدد', 'المردود على الحساب', 'المتبقي المستحق'].map(amountOf),
    ]
  }
  assert.deepEqual(
    [
      noteOf('ON_ACCOUNT'),
      noteOf('CASH'),
      noteOf('CASH', { refund_amount: 14 }),
      noteOf('CASH', { auto_post: false }),
    ],
    [
      ['مسواة على الحساب', '0.00', '114.00', '0.00'],
      ['مسددة بالكامل', '114.00', undefined, '0.00'],
      ['مسددة بالكامل', '14.00', '100.00', '0.00'],
      ['مسودة', '0.00', undefined, '0.00'],
    ],
  )
})
