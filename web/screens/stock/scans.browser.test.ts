/** Scans products and labels into forms, with the focus on any field or button. */
import assert from 'node:assert/strict'
import { before, it } from 'node:test'
import type { Page } from 'playwright-core'
import { ADMIN, openPage, startServer, type TestServer } from '../../../tests/harness.ts'
import { Keyboard } from '../../../tests/keyboard.ts'
import { waitForValue } from '../../../tests/waiting.ts'
import { PAUSE_CHECK_MS } from '../../kit/scans.ts'

let server: TestServer
let page: Page
let keyboard: Keyboard

async function make(path: string, body: object): Promise<string> {
  const answer = await server.api<{ id: string }>('POST', `tenant/${path}`, body)
  assert.ok(answer.success, answer.message)
  return answer.data.id
}

const addProduct = (sku: string, warehouse_id: string) =>
  make('products', { sku, name: `صنف ${sku}`, sale_price: 5, stock_quantity: 50, warehouse_id })

let main: string
let first: string

before(async () => {
  server = await startServer()
  main = await make('warehouses', { code: 'WH-A', name: 'الرئيسي', is_default: true })
  await make('warehouses', { code: 'WH-B', name: 'الفرع' })
  first = await addProduct('1001', main)
  for (const sku of ['1003', '10021']) await addProduct(sku, main)
  page = await openPage(`${server.url}/app#/inventory`, ADMIN)
  page.on('dialog', (dialog) => dialog.accept())
  keyboard = await Keyboard.of(page)
  await rightsAreKnown()
})

/** The page draws its list once it knows the user's rights. */
const rightsAreKnown = () => page.locator('tbody tr', { hasText: '1001' }).waitFor()

const dialog = () => page.getByRole('dialog')

async function open(member: string, ...ids: string[]): Promise<void> {
  await page.waitForFunction((name) => name in erpModules, member)
  await page.evaluate(
    ({ member, ids }) => {
      closeModal(true)
      void (erpModules[member] as (...ids: string[]) => unknown)(...ids)
    },
    { member, ids },
  )
  await dialog().locator('.modal-footer').waitFor()
}

declare const erpModules: Record<string, unknown>
declare function closeModal(force: boolean): boolean

const valuesOf = (selector: string) =>
  dialog()
    .locator(selector)
    .evaluateAll((fields) => fields.map((field) => (field as HTMLInputElement).value))

for (const member of ['openStockReceiptModal', 'openStockMoveModal'])
  it(`${member} counts scanned products, and never takes a code for a quantity`, async () => {
    await open(member)
    const warehouse = dialog().locator('#warehouseId')
    if (member === 'openStockReceiptModal') await warehouse.selectOption(main)
    await dialog().locator('#productId').focus()
    const state = () => valuesOf('#productId, #quantity')
    const scans = [
      ['1001', 'صنف 1001', '1'],
      ['1003', 'صنف 1003', '1'],
      ['1003', 'صنف 1003', '2'],
    ]
    for (const [code = '', ...expected] of scans) {
      await keyboard.scan(code)
      await waitForValue(state, expected)
    }
    // Digits typed by hand are a quantity.
    await keyboard.type('1001')
    await waitForValue(state, ['صنف 1003', '1001'])
    // Another product starts a new count.
    await keyboard.scan('10021')
    await waitForValue(state, ['صنف 10021', '1'])
  })

/** Runs `work` while the products of a warehouse are loading. */
async function whileProductsLoad(work: () => Promise<void>): Promise<void> {
  const { promise, resolve } = Promise.withResolvers<void>()
  await page.route('**/voucher-products*', (route) => promise.then(() => route.continue()))
  await work()
  resolve()
  await page.unrouteAll({ behavior: 'wait' })
}

it('counts products that are scanned before the products of the warehouse are loaded', async () => {
  await open('openStockReceiptModal')
  await whileProductsLoad(async () => {
    await dialog().locator('#warehouseId').focus()
    await dialog().locator('#warehouseId').selectOption(main)
    for (let pieces = 0; pieces < 3; pieces++) await keyboard.scan('1003')
  })
  await waitForValue(() => valuesOf('#productId, #quantity'), ['صنف 1003', '3'])
})

it('a receipt for one product takes another that is scanned while its list loads', async () => {
  await whileProductsLoad(async () => {
    await open('openStockReceiptModal', main, first)
    await keyboard.scan('1003')
  })
  await waitForValue(() => valuesOf('#productId'), ['صنف 1003'])
})

it('a receipt for one product is not saved before it shows the cost', async () => {
  await whileProductsLoad(async () => {
    await open('openStockReceiptModal', main, first)
    await dialog().locator('#purpose').selectOption('GAIN')
    await dialog().locator('#quantity').press('Control+Enter')
  })
  await dialog().getByText('يرجى اختيار المنتج المراد إضافته.').waitFor()
  assert.deepEqual(await valuesOf('#productId'), ['صنف 1001'])
})

it('does not take fast typing for a scanner', async () => {
  await make('customers', { code: 'C-7', name: 'nile' })
  await open('openCreateSalesInvoiceModal')
  await keyboard.scan('1001')
  const bursts: [place: string, typed: string, end: string, shown: string][] = [
    ['[name=quantity]', '150', 'Tab', '150'],
    ['[name=rate]', '7.25', 'Enter', '7.25'],
    ['#invoice_date', '04042026', 'Tab', '2026-04-04'],
    ['#sinv-cust', 'nile', 'Enter', 'nile'],
    ['[name=description]', 'kit', 'Tab', 'kit'],
  ]
  for (const [place, typed, end] of bursts) {
    await dialog().locator(place).focus()
    await dialog().locator(place).selectText()
    await keyboard.burst(typed, end)
  }
  for (const [place, , , shown] of bursts)
    await waitForValue(() => dialog().locator(place).inputValue(), shown)
})

it('adds or counts a line for each scan, also of products that a colleague has just added', async () => {
  for (const [member, name] of [
    ['openStockTransferModal', '.picker-input'],
    ['openCreateSalesInvoiceModal', '[name=description]'],
  ] as const) {
    await open(member)
    await dialog().locator('[data-lines] .picker-input').focus()
    const added = member === 'openStockTransferModal' ? '1005' : '1006'
    await addProduct(added, main)
    const lines = async () => [
      await valuesOf(`[data-lines] ${name}`),
      await valuesOf('[data-lines] [name=quantity]'),
    ]
    await keyboard.scan('1001')
    await waitForValue(lines, [['صنف 1001'], ['1']])
    await keyboard.scan(added)
    await waitForValue(lines, [
      ['صنف 1001', `صنف ${added}`],
      ['1', '1'],
    ])
    await keyboard.scan('1001')
    await waitForValue(lines, [
      ['صنف 1001', `صنف ${added}`],
      ['2', '1'],
    ])
    // An unknown code that begins like a known one, 10021.
    await keyboard.scan('1002')
    await page.getByText('كود الصنف / الباركود غير مسجل بالنظام').last().waitFor()
    await waitForValue(lines, [
      ['صنف 1001', `صنف ${added}`],
      ['2', '1'],
    ])
  }
})

/**
 * Makes the page take all later pauses between keys for those of the user, or of the computer. Otherwise a busy computer
 * would decide.
 */
const pausesAreOf = (cause: 'user' | 'computer') =>
  page.evaluate(
    ([checkMs, isUser]) => {
      const { setTimeout } = globalThis
      const startTimer = (work: () => void, ms?: number, ...args: []) => {
        if (ms !== checkMs) return setTimeout(work, ms, ...args)
        if (isUser) work()
        return 0
      }
      Object.assign(globalThis, { setTimeout: startTimer })
    },
    [PAUSE_CHECK_MS, cause === 'user'] as const,
  )

it('takes the whole code if the computer pauses once or twice during the scan, but not a digit typed by hand before it', async () => {
  await addProduct('0021', main)
  await pausesAreOf('computer')
  await open('openCreateSalesInvoiceModal')
  const lines = () => valuesOf('[data-lines] :is([name=description], [name=quantity])')
  const pauses: [place: string, ...scan: Parameters<Keyboard['pausedScan']>][] = [
    ['[data-lines] .picker-input', '10021', 0, false],
    ['#sinv-product-search', '10021', 0, true],
    ['[name=quantity]', '10021', 1, false],
    ['.modal-footer [type=submit] >> nth=-1', '10021', 4, true],
  ]
  for (const [i, [place, ...scan]] of pauses.entries()) {
    await dialog().locator(place).focus()
    await keyboard.pausedScan(...scan)
    await waitForValue(lines, ['صنف 10021', String(i + 1)], place)
  }
  const pausedKeys = [0, 2, 4]
  for (const [i, key] of [...'10021', 'Enter'].entries())
    await keyboard.press(key, pausedKeys.includes(i) ? 500 : 8, 0, 0)
  await waitForValue(lines, ['صنف 10021', '5'])
  await dialog().locator('#sinv-product-search').focus()
  await keyboard.press('1')
  await keyboard.scan('0021')
  await waitForValue(lines, ['صنف 10021', '5', 'صنف 0021', '1'])

  await open('openAddProductModal')
  await dialog().locator('#prod-barcode').focus()
  await keyboard.pausedScan('6221', 0, false)
  await waitForValue(() => dialog().locator('#prod-barcode').inputValue(), '6221')
})

const invoiceLines = () => valuesOf('[data-lines] :is([name=description], [name=quantity])')

/** Scans a product into a new invoice, and enters its quantity on a touch screen, which releases keys at once. */
async function touchQuantity(): Promise<void> {
  await open('openCreateSalesInvoiceModal')
  await dialog().locator('#sinv-product-search').focus()
  await keyboard.scan('1001')
  await waitForValue(invoiceLines, ['صنف 1001', '1'])
  await dialog().locator('[name=quantity]').selectText()
  for (const key of [...'1003', 'Tab']) await keyboard.press(key, 400, 0, 0)
  await waitForValue(invoiceLines, ['صنف 1001', '1003'])
}

it('takes slow digits from a touch screen for an amount', async () => {
  await pausesAreOf('user')
  await touchQuantity()
  await dialog().locator('[name=quantity]').selectText()
  await keyboard.press('5', 400, 0, 0)
  await keyboard.scan('1003')
  await waitForValue(invoiceLines, ['صنف 1001', '5', 'صنف 1003', '1'])
})

it('takes them for an amount even if the page is busy after each of them', async () => {
  await pausesAreOf('computer')
  await touchQuantity()
})

it('sends no form while scanned codes are still being looked up', async () => {
  const writes: string[] = []
  page.on('request', (request) => request.method() === 'POST' && writes.push(request.url()))
  await open('openCreateSalesInvoiceModal')
  await dialog().locator('[data-lines] .picker-input').focus()
  await keyboard.scan('1001')
  await waitForValue(() => valuesOf('[name=description]'), ['صنف 1001'])
  const { promise, resolve } = Promise.withResolvers<void>()
  // The page may also load its list of products again, which would have the new ones.
  const answers = /\/tenant\/(lookup|products)\b/
  await page.route(answers, (route) => promise.then(() => route.continue()))
  writes.length = 0
  for (const code of ['1008', '1009']) await addProduct(code, main)
  await keyboard.scan('1008')
  // Here a known product is added while the lookup of an unknown one is still running.
  await dialog().locator('#sinv-product-search').focus()
  for (const code of ['1009', '1003']) await keyboard.scan(code)
  await waitForValue(() => valuesOf('[name=description]'), ['صنف 1001', 'صنف 1003'])
  await page.keyboard.press('Control+Enter')
  await waitForValue(() => dialog().locator('.field-error').count(), 2)
  resolve()
  await waitForValue(
    async () => (await valuesOf('[name=description]')).sort(),
    ['صنف 1001', 'صنف 1003', 'صنف 1008', 'صنف 1009'],
  )
  await page.unroute(answers)
  assert.deepEqual(writes, [])
  await page.keyboard.press('Control+Enter')
  await dialog().waitFor({ state: 'detached' })
})

it('takes scans of products wherever the focus is, from any scanner and in any layout, without other changes', async () => {
  const writes: string[] = []
  page.on('request', (request) => request.method() === 'POST' && writes.push(request.url()))
  await addProduct('ac1', main)
  await make('customers', { code: 'C-1', name: 'زبون', phone: '0100155' })
  await open('openCreateSalesInvoiceModal')
  await addProduct('1007', main)
  const others = () => valuesOf('#sinv-cust, #invoice_date, #warehouse_id, [name=rate]')
  const [customer, warehouse, day] = await others()
  const lines = () => valuesOf('[data-lines] :is([name=description], [name=quantity])')
  const scans: [place: string, goods: string, ...scan: Parameters<Keyboard['scan']>][] = [
    ['#sinv-cust', '1001', '1001'],
    ['.modal-footer [type=submit] >> nth=-1', '1003', '1003', 'Tab'],
    ['#invoice_date', '1007', '١٠٠٧', 'Enter', 50],
    ['#warehouse_id', 'ac1', 'شؤ١'],
    ['[name=rate] >> nth=0', '1001', '1001', 'Tab', 50],
    // The focus is on the dialog itself, as after a click beside the fields.
    [':scope', '1003', '1003'],
  ]
  const counted = new Map<string, number>()
  for (const [place, goods, ...scan] of scans) {
    await dialog().locator(place).focus()
    await keyboard.scan(...scan)
    counted.set(goods, (counted.get(goods) ?? 0) + 1)
    await waitForValue(
      lines,
      [...counted].flatMap(([sku, count]) => [`صنف ${sku}`, String(count)]),
    )
  }
  assert.deepEqual(await others(), [customer, warehouse, day, ...Array<string>(counted.size).fill('5.00')])
  assert.deepEqual(writes, [])
})

it('replaces the last code when another one is scanned into a search or a label field', async () => {
  // The first sale has created the first fiscal year, and the page would redraw its screen for that during the search.
  await page.reload()
  await rightsAreKnown()
  await open('openAddProductModal')
  const barcode = dialog().locator('#prod-barcode')
  for (const code of ['٦٢٢١', '6333']) {
    await barcode.focus()
    await keyboard.scan(code)
  }
  await waitForValue(() => barcode.inputValue(), '6333')
  await page.evaluate(() => closeModal(true))
  const search = page.locator('[type=search]:visible').first()
  await search.focus()
  for (const code of ['1001', '1003']) await keyboard.scan(code)
  await waitForValue(() => search.inputValue(), '1003')
})

it('moves to the next field after a label is scanned, and saves nothing', async () => {
  const writes: string[] = []
  page.on('request', (request) => request.method() === 'POST' && writes.push(request.url()))
  for (const [member, field, next] of [
    ['openAddProductModal', 'prod-barcode', 'prod-name'],
    ['openRegisterSerialModal', 'serialNumber', 'warehouseId'],
    ['openCreateLotModal', 'lotNumber', 'warehouseId'],
  ] as const) {
    await open(member)
    await dialog().locator(`#${field}`).focus()
    await keyboard.scan('6221234567890')
    await waitForValue(() => page.evaluate(() => document.activeElement?.id), next)
  }
  assert.deepEqual(writes, [])
})

it('sells no other product for the code of an archived one', async () => {
  const archived = await addProduct('AB-7', main)
  await addProduct('AB-70', main)
  const answer = await server.api('PATCH', `tenant/products/${archived}/active`, { is_active: false })
  assert.ok(answer.success, answer.message)
  await open('openCreateSalesInvoiceModal')
  for (const place of ['#sinv-product-search', '[data-lines] .picker-input', '[name=quantity]']) {
    await dialog().locator(place).focus()
    await keyboard.scan('AB-7')
    await page.getByText('الصنف (صنف AB-7) مؤرشف.').last().waitFor()
    assert.deepEqual(await valuesOf('[name=description]'), [''])
  }
})
