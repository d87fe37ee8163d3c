import assert from 'node:assert/strict'
import { before, it } from 'node:test'
import type { Page } from 'playwright-core'
import { openPage } from '../../tests/harness.ts'
import { html } from './html.ts'
import { a4Document } from './print.ts'

let page: Page

before(async () => {
  page = await openPage('about:blank')
  await page.emulateMedia({ media: 'print' })
})

/** A document whose table has this number of amounts in a row. */
function sheet(amounts: number, landscape = false): string {
  const cells = Array.from({ length: amounts }, () => html`<td class="num">1,372,967,415.40</td>`)
  const body = html`<table class="print-table"><tr><td>الشركة المصرية لتجارة وتوزيع المواد الغذائية</td>${cells}</tr></table>`
  return a4Document({ title: 'تقرير', landscape, body })
}

/** The number of amounts that fit into a width. It depends on the installed fonts. */
async function mostWithin(millimetres: number): Promise<number> {
  const narrowest = async (amounts: number) => {
    await page.setContent(sheet(amounts))
    return page.evaluate(() => {
      document.body.style.width = '0'
      return (document.querySelector('table') as Element).getBoundingClientRect().width
    })
  }
  const one = await narrowest(1)
  const two = await narrowest(2)
  return 1 + Math.floor(((millimetres / 25.4) * 96 - one) / (two - one))
}

/**
 * Orientation and scale of a printed table with this number of amounts in a row, and whether it fits
 * completely.
 */
async function printed(amounts: number, landscape = false) {
  await page.setContent(sheet(amounts, landscape))
  return page.evaluate(() => {
    const sizes = [...document.styleSheets]
      .flatMap(({ cssRules }) => [...cssRules])
      .map((rule) => (rule instanceof CSSPageRule && rule.style.getPropertyValue('size')) || '')
    const isAcross = sizes.findLast(Boolean)?.includes('landscape') ?? false
    document.body.style.width = `calc((${isAcross ? 297 : 210}mm - 20mm) / ${document.body.style.zoom || 1})`
    const table = document.querySelector('table') as Element
    return {
      isAcross,
      isSmaller: Number(document.body.style.zoom || 1) < 1,
      isWhole: table.getBoundingClientRect().width <= document.body.getBoundingClientRect().width,
    }
  })
}

it('scales down or turns a table that is wider than its sheet, without cutting it', async () => {
  const as = (isAcross: boolean, isSmaller: boolean) => ({ isAcross, isSmaller, isWhole: true })
  // 2 % of the width are kept free, because printers may set text wider than screens do.
  const upright = await mostWithin(190 * 0.98)
  const across = await mostWithin(277 * 0.98)
  assert.deepEqual(await printed(upright), as(false, false))
  assert.deepEqual(await printed(upright + 1), as(false, true))
  assert.deepEqual(await printed(across), as(true, false))
  assert.deepEqual(await printed(across + 1), as(true, true))
  assert.deepEqual(await printed(across, true), as(true, false))
  assert.deepEqual(await printed(across + 1, true), as(true, true))
})

const FOOTER = html`<footer class="print-footer">مستخرج رسمي</footer>`
const SUMS = html`<div style="height: 40mm; break-before: avoid">الإجمالي</div>${FOOTER}`

/** The number of table rows on the last sheet, and the number of sheets. */
async function lastSheet(
  rows: number,
  amounts: number,
  end = FOOTER,
): Promise<{ sheets: number; last: number }> {
  const cells = Array.from({ length: amounts }, () => html`<td class="num">1,372,967,415.40</td>`)
  // The PDF file lists the links of each sheet, so the test counts those.
  const row = html`<tr><td><a href="http://row">عميل</a></td>${cells}</tr>`
  const body = html`<header class="print-header"><h1>تقرير</h1></header>
    <table class="print-table"><thead><tr><th colspan="${amounts + 1}">البيان</th></tr></thead>
      <tbody>${Array.from({ length: rows }, () => row)}</tbody>
      <tfoot><tr><td>الإجمالي</td>${cells}</tr></tfoot></table>
    ${end}`
  await page.setContent(a4Document({ title: 'تقرير', body }))
  const file = (await page.pdf({ preferCSSPageSize: true })).toString('latin1')
  const sheets = file.split('endobj').filter((part) => /\/Type \/Page\b/.test(part))
  const [, links = ''] = /\/Annots \[(.*?)\]/s.exec(sheets.at(-1) ?? '') ?? []
  return { sheets: sheets.length, last: links.match(/\d+ 0 R/g)?.length ?? 0 }
}

it('keeps the last three rows together with the end of the document', async () => {
  for (const [amounts, end] of [
    [2, FOOTER],
    [2, SUMS],
    [8, FOOTER],
    [14, FOOTER],
  ] as const) {
    // Searches for the first number of rows whose end no longer fits on the sheet.
    let fits = 40
    let spills = 110
    const { sheets } = await lastSheet(fits, amounts, end)
    while (spills - fits > 1) {
      const half = Math.floor((fits + spills) / 2)
      if ((await lastSheet(half, amounts, end)).sheets > sheets) spills = half
      else fits = half
    }
    for (const rows of [spills, spills + 1, spills + 2, spills + 3])
      assert.deepEqual(await lastSheet(rows, amounts, end), { sheets: sheets + 1, last: 3 }, `${rows} rows`)
  }
})

it('says that the totals below each sheet are those of all, unless there is only one', async () => {
  const noteWith = async (rows: number) => {
    await lastSheet(rows, 2)
    return page.evaluate(
      () => getComputedStyle(document.querySelector('tfoot td') as Element, '::after').content,
    )
  }
  assert.deepEqual([await noteWith(10), await noteWith(150)], ['none', '"لكل الصفحات"'])
})
