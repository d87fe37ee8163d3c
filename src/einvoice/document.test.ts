import assert from 'node:assert/strict'
import { existsSync, readFileSync } from 'node:fs'
import { beforeEach, describe, it, mock } from 'node:test'
import { COMPANY, ctxOf } from '../../tests/harness.ts'
import { insertRow } from '../db/rows.ts'
import type { Row } from '../db/sql.ts'
import { canonicalText, serializeCanonicalJson } from './canonical.ts'
import { type DocumentOptions, prepareInvoiceDocument } from './document.ts'
import { addInvoice, addProduct, resetCompany } from './invoices.fixture.ts'
import { updateEtaSettings } from './settings.ts'
import { type ScriptRunner, signDocument, signWith } from './signing.ts'

beforeEach(() => resetCompany({ tax_number: '123456789' }))

const prepare = (id: string, options?: DocumentOptions) =>
  prepareInvoiceDocument(COMPANY, id, options).document
const document = (invoice?: Row, lines?: Row[], options?: DocumentOptions) =>
  prepare(addInvoice(invoice, lines), options)

describe('amounts', () => {
  it('spread the discount of the invoice over its lines before tax', () => {
    const line = { quantity: 2, unit_price: 100, discount_amount: 10 }
    const { invoiceLines, ...total } = document({ discount_amount: 30 }, [line])
    const {
      salesTotal,
      discount,
      netTotal,
      taxableItems,
      total: lineTotal,
    } = invoiceLines[0] ?? assert.fail()
    assert.deepEqual([salesTotal, discount, netTotal], [200, { rate: 15, amount: 30 }, 170])
    assert.deepEqual([taxableItems[0].amount, lineTotal], [23.8, 193.8])
    assert.deepEqual(
      [total.totalSalesAmount, total.totalDiscountAmount, total.netAmount, total.taxTotals[0].amount],
      [200, 30, 170, 23.8],
    )

    const uneven = [{ unit_price: 300 }, { unit_price: 100, tax_rate: 0 }, { discount_amount: 500 }]
    const shared = document({ discount_amount: 540 }, uneven).invoiceLines
    assert.deepEqual(
      shared.map((one) => [one.netTotal, one.taxableItems[0].amount, one.taxableItems[0].subType]),
      [
        [270, 37.8, 'V009'],
        [90, 0, 'V003'],
        [0, 0, 'V009'],
      ],
    )
  })

  it('add up to the invoice total if prices include tax', () => {
    const contained = { prices_contain_tax: 1, subtotal: 114, total_amount: 114, tax_amount: 14 }
    const { totalAmount, invoiceLines } = document(contained, [{ unit_price: 114 }])
    assert.deepEqual([totalAmount, invoiceLines[0]?.unitValue.amountEGP], [114, 100])

    const discounted = {
      ...contained,
      subtotal: 102.6,
      total_amount: 102.6,
      tax_amount: 12.6,
      discount_amount: 11.4,
    }
    assert.equal(document(discounted, [{ unit_price: 114, discount_amount: 5.7 }]).totalAmount, 102.6)

    // The price is rounded up, and the surplus is deducted as a discount.
    const many = { ...contained, subtotal: 35_000, total_amount: 35_000, tax_amount: 4298.25 }
    const bulk = document(many, [{ quantity: 100_000, unit_price: 0.35 }])
    assert.equal(bulk.totalAmount, 35_000)
    const [{ quantity, unitValue, salesTotal, discount, netTotal } = assert.fail()] = bulk.invoiceLines
    assert.deepEqual(
      [quantity * unitValue.amountEGP, salesTotal - discount.amount].map((amount) => amount.toFixed(5)),
      [salesTotal, netTotal].map((amount) => amount.toFixed(5)),
    )
  })

  it('are converted to pounds, which requires an exchange rate', () => {
    resetCompany({ tax_number: '123456789', currency: 'USD' })
    assert.throws(() => document(), /\(USD\)، يرجى تحديد سعر الصرف/)
    const { invoiceLines, totalAmount } = document({}, [{}], { exchangeRate: '48.5' })
    assert.deepEqual(invoiceLines[0]?.unitValue, {
      currency: 'USD',
      amountSold: 100,
      currencyExchangeRate: 48.5,
      amountEGP: 4850,
    })
    assert.equal(totalAmount, 5529)
  })
})

it('identifies goods by barcode or own code, and uses the unit of the line', () => {
  const cases: [product: Row, unit: string | null, ...expected: string[]][] = [
    [{ barcode: '6221234', sku: 'A' }, 'كرتونة', 'GS1', '6221234', 'BX'],
    [{ barcode: '12345678', unit: 'kg' }, null, 'GS1', '12345678', 'KGM'],
    [{ barcode: '123456789012345', sku: 'زيت A-1 b' }, 'piece', 'EGS', 'EG-123456789-A-1b', 'EA'],
    [{ sku: 'زيت' }, 'لتر', 'EGS', 'EG-123456789-ITEM4', 'LTR'],
  ]
  const lines = cases.map(([product, unit]) => ({ product_id: addProduct(product), unit }))
  assert.deepEqual(
    document({}, lines).invoiceLines.map((line) => [line.itemType, line.itemCode, line.unitType]),
    cases.map(([, , ...expected]) => expected),
  )
})

it('declares untaxed goods as export only to customers abroad, and other rates as such', () => {
  const customers: Row[] = [
    { sector: 'PRIVATE' },
    { sector: 'GOVERNMENT' },
    { sector: 'GOVERNMENT', tax_number: '987654321' },
  ]
  const rates = [0, 5, 14].map((tax_rate) => ({ tax_rate }))
  const declared = customers.map((customer, i) => {
    const customer_id = `buyer ${i}`
    insertRow('customers', { id: customer_id, company_id: COMPANY, name: 'شركة', ...customer })
    return document({ customer_id }, rates).invoiceLines.map(({ taxableItems }) => taxableItems[0].subType)
  })
  assert.deepEqual(declared, [
    ['V003', 'V010', 'V009'],
    ['V001', 'V010', 'V009'],
    ['V003', 'V010', 'V009'],
  ])
})

it('files packs as packages, whatever words their names contain, with quantity and price of the pack', () => {
  const cases: [unit: string, pack: string, pieces: number, type: string][] = [
    ['kg', 'شيكارة 50 كيلو', 50, 'BX'],
    ['kg', 'كيلو', 25, 'BX'],
    ['piece', 'دستة', 12, 'BX'],
    ['meter', 'كيلو', 3, 'KGM'],
    ['شيكارة 50 كيلو', 'شيكارة 50 كيلو', 1, 'EA'],
  ]
  const lines = cases.map(([unit, pack_unit, pieces_per_pack]) => ({
    product_id: addProduct({ unit, pack_unit, pieces_per_pack }),
    unit: pack_unit,
    quantity: 2,
    conversion_factor: pieces_per_pack,
    base_quantity: 2 * pieces_per_pack,
    unit_price: 1000,
  }))
  assert.deepEqual(
    document({}, lines).invoiceLines.map((line) => [
      line.unitType,
      line.quantity,
      line.unitValue.amountEGP,
      line.salesTotal,
    ]),
    cases.map(([, , , type]) => [type, 2, 1000, 2000]),
  )
})

it('reports customers with a registration number as businesses, all others as persons', () => {
  for (const [customer, tax_number, ...expected] of [
    ['shop', '987-654-321', 'B', '987654321'],
    ['arabic', '٩٨٧ ٦٥٤ ٣٢١', 'B', '987654321'],
    ['foreign', 'GB123456789', 'P', ''],
  ]) {
    insertRow('customers', { id: customer, company_id: COMPANY, name: ' مكتبة ', tax_number })
    const { type, id, name } = document({ customer_id: customer }).receiver
    assert.deepEqual([type, id, name], [...expected, 'مكتبة'])
  }
  const { receiver } = document()
  assert.deepEqual([receiver.type, receiver.id, receiver.name], ['P', '', 'عميل نقدي'])
})

it("uses the company's calendar for the date of issue, and never a future time", () => {
  // Already the second of March in Cairo.
  mock.timers.enable({ apis: ['Date'], now: new Date('2026-03-01T22:30:00Z') })
  try {
    const dates = ['2026-03-01', '2026-03-02', '2026-04-01', 'غد'].map(
      (invoice_date) => document({ invoice_date }).dateTimeIssued,
    )
    const now = '2026-03-01T22:29:00Z'
    assert.deepEqual(dates, ['2026-03-01T12:00:00Z', now, now, now])
  } finally {
    mock.timers.reset()
  }
})

it('refuses void and empty invoices, and companies without a registration number', () => {
  assert.throws(() => prepare('none'), /فاتورة المبيعات غير موجودة/)
  assert.throws(() => document({ status: 'VOID' }), /فاتورة ملغاة/)
  assert.throws(() => document({}, []), /أي بنود صالحة/)
  resetCompany()
  assert.throws(() => document(), /رقم التسجيل الضريبي للمنشأة غير صالح/)
})

describe('the text to be signed', () => {
  it('has the format of the tax authority', () => {
    const value = { issuer: { name: 'أ "ب"' }, lines: [{ rate: 1.5 }, { rate: 0 }], none: '' }
    assert.equal(
      canonicalText(value),
      '"ISSUER""NAME""أ "ب"""LINES""LINES""RATE""1.5""LINES""RATE""0""NONE"""',
    )
  })

  it('has sorted names in the alternative format', () => {
    const value = { b: 1, a: ['x ', null], B: true, c: { d: 'q"\n\u0001ض' }, e: 1e-7 }
    assert.equal(serializeCanonicalJson(value), '"B"true"a"["x"""]"b"1"c""d""q\\"\\n\\u0001ض""e"1e-7')
  })

  it('is passed to the signing script in a temporary file that is deleted afterwards', async () => {
    let folder = ''
    const run: ScriptRunner = async (script, { ETA_DATA_PATH = '', ETA_CERT_SERIAL }) => {
      folder = script.replace(/.sign\.ps1$/, '')
      assert.deepEqual([readFileSync(ETA_DATA_PATH, 'utf8'), ETA_CERT_SERIAL], ['نص', '0AF3'])
      return ' TUlJ \n'
    }
    assert.equal(await signWith(run, 'نص', "0a:f3'; $x"), 'TUlJ')
    assert.equal(existsSync(folder), false)

    const failures: [ScriptRunner, RegExp][] = [
      [async () => '', /CAdES-BES\): لم يُرجِع نظام التوقيع شهادة CMS صالحة\.$/],
      [
        () => Promise.reject(Object.assign(new Error('x'), { stderr: 'NO_VALID_SIGNING_CERT\r\n' })),
        /شهادة ختم/,
      ],
      [() => Promise.reject(Object.assign(new Error('x'), { stderr: ' سبب \nat line 1' })), /: سبب$/],
    ]
    for (const [failing, message] of failures) await assert.rejects(signWith(failing, '', ''), { message })
  })
})

it('sends unsigned documents only to the test system', async () => {
  const sign = () => {
    const { document, canonical, settings } = prepareInvoiceDocument(COMPANY, addInvoice())
    return signDocument(document, canonical, settings)
  }
  assert.equal('signatures' in (await sign()), false)
  updateEtaSettings(ctxOf(), { environment: 'prod' })
  await assert.rejects(sign, /وضع المحاكاة التجريبية في بيئة الإنتاج/)
  updateEtaSettings(ctxOf(), { environment: 'preprod', signing_mode: 'software' })
  if (process.platform !== 'win32') await assert.rejects(sign, /يتطلب بيئة ويندوز/)
})
