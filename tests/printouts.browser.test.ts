/**
 * Printouts and exports of all screens: totals match their columns, voided documents are marked, and
 * workbooks can be used for calculation and printing.
 */
import assert from 'node:assert/strict'
import { readFile } from 'node:fs/promises'
import { it } from 'node:test'
import { strFromU8, unzipSync } from 'fflate'
import type { Download, Page } from 'playwright-core'
import { db } from '../src/db/connections.ts'
import { createInvoice } from '../src/trading/invoices/creation.ts'
import { voidInvoice } from '../src/trading/invoices/voiding.ts'
import { cancelReturn } from '../src/trading/returns/cancelling.ts'
import { SIDES } from '../src/trading/sides.ts'
import { voidPayment } from '../src/trading/vouchers/voiding.ts'
import { COMPANY } from './company.ts'
import { fillCompanyWithLongTexts } from './companyWithLongTexts.ts'
import { startServer } from './harness.ts'
import { layoutFaults } from './layoutFaults.ts'
import { ctxOf } from './users.ts'
import { waitForValue } from './waiting.ts'
import { DIALOG, openWalker, SCREEN, type Walker, walkTabs } from './walk.ts'

fillCompanyWithLongTexts()

/** The numbers of voided documents. */
const voided: string[] = []
const REASON = 'خطأ في الإدخال'
for (const side of [SIDES.sales, SIDES.purchases]) {
  const { invoices, returns } = side
  const first = (table: string, number: string, where: string) => {
    const found = db.get<{ id: string; number: string }>(
      `SELECT id, ${number} AS number FROM ${table} WHERE company_id = ? AND ${where} LIMIT 1`,
      COMPANY,
    )
    assert.ok(found, `Nothing to void in ${table}.`)
    voided.push(found.number)
    return found.id
  }
  cancelReturn(ctxOf(), side, first(returns.table, 'return_number', "status = 'DRAFT'"), REASON)
  voidPayment(ctxOf(), first('erp_payments', 'voucher_number', `type = '${side.voucher}'`), REASON)
  const untouched = `status = 'POSTED' AND paid_amount = 0 AND id NOT IN (SELECT original_invoice_id FROM ${returns.table})`
  voidInvoice(ctxOf(), side, first(invoices.table, 'invoice_number', untouched), REASON)
}
// A sale with prices that include tax.
createInvoice(ctxOf(), SIDES.sales, {
  customer_name: 'عميل نقدي',
  invoice_date: '2026-03-20',
  auto_post: true,
  tax_inclusive: true,
  items: [{ description: 'تركيب', quantity: 1, unit_price: 114, tax_rate: 14 }],
})
// Goods sold by weight have fractional quantities.
db.run('UPDATE products SET min_quantity = 0.375, stock_quantity = stock_quantity + 0.125')

const { url } = await startServer()

type Table = (string | number)[][]

const VOID_MARK = /ملغ|VOID|CANCELLED/

/**
 * Finds unmarked voided documents and wrong totals. The last row holds totals only if it begins with
 * `totalWords`.
 */
function faultsOfTable(rows: Table, totalWords: string): string[] {
  const faults = rows
    .filter((row) => row.some((cell) => voided.includes(String(cell))) && !VOID_MARK.test(row.join()))
    .map((row) => `is voided but not marked: ${row.join(' ')}`)
  faults.push(...rowsWithWrongTax(rows))
  const totals = rows.at(-1) ?? []
  if (totals[0] !== totalWords) return faults
  for (const [i, total] of totals.entries()) {
    if (typeof total !== 'number') continue
    const sum = rows.slice(0, -1).reduce((sum, row) => sum + (typeof row[i] === 'number' ? row[i] : 0), 0)
    if (Math.abs(sum - total) > 0.011) faults.push(`column ${i} adds up to ${sum}, not ${total}`)
  }
  return faults
}

/** Rows in which the net amount and the tax don't add up to the total. */
function rowsWithWrongTax(rows: Table): string[] {
  const headings = rows.findIndex((row) => row.some((cell) => /قبل الضريبة/.test(String(cell))))
  const [net, tax, total] = [/قبل الضريبة/, /^(الضريبة|ضريبة VAT)$/, /^الإجمالي$/].map((heading) =>
    (rows[headings] ?? []).findIndex((cell) => heading.test(String(cell))),
  ) as [number, number, number]
  if (Math.min(net, tax, total) < 0) return []
  return rows
    .slice(headings + 1)
    .filter((row) => Math.abs(Number(row[net]) + Number(row[tax]) - Number(row[total])) > 0.011)
    .map((row) => `net amount and tax differ from the total: ${row.join(' ')}`)
}

async function faultsOfWorkbook(file: Download): Promise<string[]> {
  // The audit log is exported as plain text.
  if (file.suggestedFilename().endsWith('.csv')) return []
  const parts = unzipSync(await readFile(await file.path()))
  const part = (name: string) => strFromU8(parts[name] ?? new Uint8Array())
  const [sheet, styles] = [part('xl/worksheets/sheet1.xml'), part('xl/styles.xml')]
  const texts = [...part('xl/sharedStrings.xml').matchAll(/<si>.*?<t[^>]*>(.*?)<\/t>/gs)].map(
    ([, text = '']) => text,
  )
  const formats = new Map(
    [...styles.matchAll(/<numFmt numFmtId="(\d+)" formatCode="(.*?)"/g)].map(([, id, code = '']) => [
      id,
      code,
    ]),
  )
  const cellFormats = [...(/<cellXfs.*<\/cellXfs>/s.exec(styles)?.[0] ?? '').matchAll(/<xf (.*?)>/g)].map(
    ([, look = '']) => formats.get(/numFmtId="(\d+)"/.exec(look)?.[1]) ?? '',
  )
  const faults: string[] = []
  const readCell = (attributes = '', value = ''): string | number => {
    if (!value || attributes.includes('t="s"')) return texts[Number(value || -1)] ?? ''
    const format = cellFormats[Number(/ s="(\d+)"/.exec(attributes)?.[1])] ?? ''
    if (format === '#,##0' && !Number.isInteger(Number(value)))
      faults.push(`${value} is displayed without its decimals`)
    return format.includes('yy') ? format : Number(value)
  }
  const [, frozen] = /<pane [^>]*ySplit="(\d+)"/.exec(sheet) ?? []
  const rows = [...sheet.matchAll(/<row .*?<\/row>/gs)].map(([row], i) => {
    const cells = [...row.matchAll(/<c ([^>]*?)(?:\/>|>(?:<v>(.*?)<\/v>)?<\/c>)/g)].map(([, ...cell]) =>
      readCell(...cell),
    )
    const cut = cells.find((cell) => String(cell).length > 50)
    if (i >= Number(frozen) && cut && !(Number(/ ht="(.*?)"/.exec(row)?.[1]) > 30))
      faults.push(`cuts off ${cut}`)
    return cells
  })
  const isPrinted =
    /fitToPage="1"/.test(sheet) &&
    /<pageSetup [^>]*landscape/.test(sheet) &&
    part('xl/workbook.xml').split('<definedNames').length === 2 &&
    part('xl/workbook.xml').includes(`:$${frozen}</definedName>`)
  if (!isPrinted) faults.push('has no print layout')
  if (/<xf [^>]*>(?!<alignment [^>]*readingOrder=)/.test(styles))
    faults.push('has cells without a reading order')
  const { name } = db.get<{ name: string }>('SELECT name FROM companies WHERE id = ?', COMPANY) ?? {}
  if (!rows.slice(0, 4).join().includes(String(name))) faults.push('does not name the company')
  const days = texts.filter((text) => /^(\d{4}-\d\d-\d\d([T ].*)?|\d\d\/\d\d\/\d{4})$/.test(text))
  if (days.length > 0) faults.push(`has dates stored as text: ${days[0]}`)
  return [...faults, ...faultsOfTable(rows, 'الإجمالي الكلي')]
}

/** Checks a printout. All its cells are texts, so amounts are parsed, with or without a currency. */
async function faultsOfPaper(paper: Page): Promise<string[]> {
  await paper.locator('table').first().waitFor()
  const turned = (await paper.evaluate(layoutFaults)).filter((fault) => fault.includes('reads backwards'))
  const rows = await paper
    .locator('.print-table')
    .first()
    .evaluate((table) =>
      [...(table as HTMLTableElement).rows].map((row) =>
        [...row.cells].map((cell) => cell.textContent.replace(/\s+/g, ' ').trim()),
      ),
    )
  await paper.close()
  const amount = (text: string) => {
    const [number] = /^(?:-?[A-Z]{3}\s)?-?[\d,]+(\.\d+)?$/.exec(text) ?? []
    return number ? Number(number.replace(/[^\d.-]/g, '')) : text
  }
  return [
    ...turned,
    ...faultsOfTable(
      rows.map((row) => row.map(amount)),
      'الإجمالي',
    ),
  ]
}

/** Elements that scroll on screen and would therefore be cut off on paper. */
async function findScrollingElements(page: Page): Promise<string[]> {
  await page.emulateMedia({ media: 'print' })
  const cut = await page.evaluate(() =>
    [...document.querySelectorAll('body, body :not(textarea)')]
      .filter(
        (one) =>
          one.checkVisibility() &&
          one.scrollHeight > one.clientHeight + 1 &&
          /auto|scroll/.test(getComputedStyle(one).overflowY),
      )
      .map((one) => `is cut on paper in ${one.id || one.className}`),
  )
  await page.emulateMedia({ media: 'screen' })
  return cut
}

const faults: string[] = []
let outputs = 0

/** Presses all buttons that print or export the open screen, and checks the results. */
async function testOutputs(walker: Walker, tab: string): Promise<void> {
  const { page } = walker
  faults.push(...(await findScrollingElements(page)).map((fault) => `${tab} ${fault}`))
  const buttons = page.locator(`${SCREEN} button:visible:not(td button)`).filter({ hasText: /تصدير|طباعة/ })
  for (const button of await buttons.all()) {
    const name = (await button.textContent())?.trim() ?? ''
    const output = name.includes('تصدير') ? page.waitForEvent('download') : page.waitForEvent('popup')
    // Reports that need a choice first show a message instead.
    const refusal = page.locator('.toast:is(.toast-error, .toast-warning)').first().waitFor()
    await button.click()
    const made = await Promise.race([output, refusal])
    for (const pending of [output, refusal]) pending.catch(() => {})
    await page.evaluate(() => globalThis.QorveliumNotifications?.clearAll())
    if (!made) continue
    const found = 'path' in made ? await faultsOfWorkbook(made) : await faultsOfPaper(made)
    outputs++
    faults.push(...found.map((fault) => `${tab}, ${name}: ${fault}`))
  }
  await walker.returnToTab()
}

it('printouts and exports have correct totals and mark voided documents', async () => {
  await walkTabs(url, testOutputs, { opensWindows: true })
  assert.ok(outputs > 20, `Only ${outputs} printouts and exports were made.`)
  assert.deepEqual(faults, [])
})

it('Ctrl+P prints the document of the open screen, or an open dialog alone and in full', async () => {
  const walker = await openWalker(url)
  const { page } = walker
  walker.opensWindows = true
  await walker.openApplication('#/sales')
  const paper = page.waitForEvent('popup')
  await page.keyboard.press('Control+p')
  assert.match(await (await paper).title(), /سجل فواتير المبيعات/)
  await walker.press(page.locator(`${SCREEN} [data-act-click*=openCreate]`))
  await page.locator(DIALOG).waitFor()
  assert.deepEqual(await findScrollingElements(page), [])
  await page.emulateMedia({ media: 'print' })
  await waitForValue(() => page.locator('.app').isVisible(), false)
  await waitForValue(() => page.locator(DIALOG).isVisible(), true)
})

it('the ledger of a product can be printed', async () => {
  const walker = await openWalker(url)
  walker.opensWindows = true
  await walker.openApplication('#/inventory')
  await walker.press(walker.page.locator(`${SCREEN} button`, { hasText: 'حركة الصنف' }))
  const paper = walker.page.waitForEvent('popup')
  await walker.page.locator(`${DIALOG} button`, { hasText: 'طباعة الكشف' }).click()
  assert.deepEqual(await faultsOfPaper(await paper), [])
})
