/**
 * Checks the printouts and exports of tabs and dialogs: totals match their columns, voided documents are marked,
 * texts read in the right direction, and workbooks can be used for calculation and printing.
 */
import assert from 'node:assert/strict'
import { readFile } from 'node:fs/promises'
import { strFromU8, unzipSync } from 'fflate'
import type { Download, Page } from 'playwright-core'
import { db } from '../src/db/connections.ts'
import { createInvoice } from '../src/trading/invoices/creation.ts'
import { voidInvoice } from '../src/trading/invoices/voiding.ts'
import { cancelReturn } from '../src/trading/returns/cancelling.ts'
import { SIDES } from '../src/trading/sides.ts'
import { voidPayment } from '../src/trading/vouchers/voiding.ts'
import { COMPANY } from './company.ts'
import { layoutFaults } from './layoutFaults.ts'
import { ctxOf } from './users.ts'
import type { Control, Walker } from './walk.ts'

/** The numbers of voided documents. */
const voided: string[] = []
const REASON = 'خطأ في الإدخال'

/** Adds documents whose printouts are special: voided ones, prices that include tax, and goods sold by weight. */
export function addSpecialDocuments(): void {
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
}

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
  return [...faults, ...faultsOfTable(rows, 'الإجمالي الكلي')].map(
    (fault) => `file ${file.suggestedFilename()}: ${fault}`,
  )
}

/**
 * Makes a page write its printouts into a frame, which takes much less time than a window. The frame is so wide that most
 * cells have one line: a wrong direction shows only there.
 */
export const printIntoFrame = ({ page }: Walker): Promise<void> =>
  page.evaluate(() => {
    const open = () => {
      const frame = document.createElement('iframe')
      frame.style.cssText = 'position: fixed; inline-size: 1366px; block-size: 860px'
      document.body.append(frame)
      return { document: frame.contentDocument, focus() {}, print() {} }
    }
    Object.assign(globalThis, { open })
  })

/** Checks the printout in the frame of the page, and removes it. */
async function faultsOfPaper(page: Page): Promise<string[]> {
  const paper = page.frames()[1]
  if (!paper) return ['prints nothing']
  const faults = (await paper.evaluate(layoutFaults)).filter((fault) =>
    /wrong side|backwards|swaps|full stop/.test(fault),
  )
  const { title, isEmpty, rows } = await paper.evaluate(() => ({
    title: document.title,
    isEmpty: !document.querySelector('.print-table, .print-footer'),
    rows: [...(document.querySelector<HTMLTableElement>('.print-table')?.rows ?? [])].map((row) =>
      [...row.cells].map((cell) => cell.textContent.replace(/\s+/g, ' ').trim()),
    ),
  }))
  await page.evaluate(() => document.querySelector('body > iframe')?.remove())
  if (isEmpty) faults.push('is empty')
  // All cells are texts, so amounts are parsed, with or without a currency.
  const amount = (text: string) => {
    const [number] = /^(?:-?[A-Z]{3}\s)?-?[\d,]+(\.\d+)?$/.exec(text) ?? []
    return number ? Number(number.replace(/[^\d.-]/g, '')) : text
  }
  const table = rows.map((row) => row.map(amount))
  return [...faults, ...faultsOfTable(table, 'الإجمالي')].map((fault) => `paper "${title}": ${fault}`)
}

/** Visible elements that scroll. On paper, they would be cut off. */
const findScrollingElements = (page: Page): Promise<string[]> =>
  page.evaluate(() =>
    [...document.querySelectorAll('body, body :not(textarea)')]
      .filter(
        (one) =>
          one.scrollHeight > one.clientHeight + 1 &&
          /auto|scroll/.test(getComputedStyle(one).overflowY) &&
          one.checkVisibility(),
      )
      .map((one) => `${one.parentElement?.className} > ${one.tagName} ${one.className}`),
  )

/** Scrolling elements that have been checked on paper. Others with the same classes are printed alike. */
const printedInFull = new Set<string>()

/** Elements of the open screen or dialog that are cut off if the browser prints the page itself. */
export async function findCutElements({ page }: Walker): Promise<string[]> {
  const scrolling = await findScrollingElements(page)
  if (scrolling.every((one) => printedInFull.has(one))) return []
  for (const one of scrolling) printedInFull.add(one)
  await page.emulateMedia({ media: 'print' })
  const cut = await findScrollingElements(page)
  await page.emulateMedia({ media: 'screen' })
  return cut.map((one) => `is cut on paper in ${one}`)
}

/** The general ledger needs a chosen account, and backups are writes, which `Walker` refuses. */
const EXPECTED_REFUSAL = /^(يرجى اختيار حساب مالي أولاً|الآن لا\.)/

/** The buttons whose printout or export has been requested. */
export const pressed = new Set<string>()

/**
 * Presses the buttons that print or export a tab or dialog, and checks the results. Of the buttons in table rows, one of
 * each kind is enough.
 */
export async function findOutputFaults(walker: Walker, place: string, name: string): Promise<string[]> {
  const { page } = walker
  const faults: string[] = []
  const idOf = ({ kind, state }: Control) => (state ? kind : `${name}: ${kind}`)
  const buttonsWith = (icon: string) =>
    walker.eachControl(
      `${place} [data-act-click]:has(use[href$=${icon}])`,
      (control) => !pressed.has(idOf(control)),
    )
  /** Presses a button. Returns false if a message refuses it. */
  const press = async (control: Control): Promise<boolean> => {
    pressed.add(idOf(control))
    await control.press()
    const refusals = await page.evaluate(() => {
      const messages = [...document.querySelectorAll('.toast:is(.toast-error, .toast-warning)')]
      for (const message of messages) message.remove()
      return messages.map(({ textContent }) => textContent.trim())
    })
    faults.push(...refusals.filter((message) => !EXPECTED_REFUSAL.test(message)))
    return refusals.length === 0
  }

  for await (const control of buttonsWith('print')) {
    if (!(await press(control))) continue
    faults.push(...(await faultsOfPaper(page)))
  }
  for await (const control of buttonsWith('export')) {
    const download = page.waitForEvent('download').catch(() => undefined)
    if (!(await press(control))) continue
    const file = await download
    if (!file) throw new Error(`${name}: ${control.kind} exports nothing`)
    faults.push(...(await faultsOfWorkbook(file)))
  }
  return faults
}
