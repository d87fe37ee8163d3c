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

/** How a table with so many amounts in a row lies on its sheet, and whether all of it is there. */
async function printed(amounts: number, landscape = false) {
  const cells = Array.from({ length: amounts }, () => html`<td class="num">1,372,967,415.40</td>`)
  const body = html`<table class="print-table"><tr><td>الشركة المصرية لتجارة وتوزيع المواد الغذائية</td>${cells}</tr></table>`
  await page.setContent(a4Document({ title: 'تقرير', landscape, body }))
  return page.evaluate(() => {
    const sizes = [...document.styleSheets]
      .flatMap(({ cssRules }) => [...cssRules])
      .map((rule) => (rule instanceof CSSPageRule && rule.style.getPropertyValue('size')) || '')
    const isAcross = sizes.findLast(Boolean)?.includes('landscape') ?? false
    document.body.style.width = `calc((${isAcross ? 297 : 210}mm - 20mm) / ${document.body.style.zoom || 1})`
    const [table, sheet] = [document.querySelector('table') as Element, document.body]
    return {
      isAcross,
      isSmaller: Number(document.body.style.zoom || 1) < 1,
      isWhole: table.getBoundingClientRect().width <= sheet.getBoundingClientRect().width,
    }
  })
}

it('a table that is wider than its paper is set smaller or turned, and never cut', async () => {
  const as = (isAcross: boolean, isSmaller: boolean) => ({ isAcross, isSmaller, isWhole: true })
  assert.deepEqual(await printed(3), as(false, false))
  assert.deepEqual(await printed(7), as(false, true))
  assert.deepEqual(await printed(9), as(true, false))
  assert.deepEqual(await printed(16), as(true, true))
  assert.deepEqual(await printed(3, true), as(true, false))
  assert.deepEqual(await printed(16, true), as(true, true))
})
