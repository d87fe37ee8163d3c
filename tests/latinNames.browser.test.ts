/**
 * Arabic names and addresses that begin with Latin letters are displayed from right to left in every screen,
 * dialog and printed document.
 */
import assert from 'node:assert/strict'
import { it } from 'node:test'
import type { Page } from 'playwright-core'
import { db } from '../src/db/connections.ts'
import { fillCompanyWithLongTexts } from './companyWithLongTexts.ts'
import { startServer } from './harness.ts'
import { layoutFaults } from './layoutFaults.ts'
import { DIALOG, SCREEN, type Walker, walkTabs } from './walk.ts'

fillCompanyWithLongTexts()
for (const table of ['companies', 'customers', 'suppliers', 'employees', 'products', 'warehouses'])
  db.run(`UPDATE ${table} SET name = 'LG ' || name`)
for (const table of ['companies', 'customers', 'suppliers'])
  db.run(`UPDATE ${table} SET address = 'B12 شارع 9، الدور 3'`)
db.run("UPDATE accounts SET name_ar = 'LG ' || name_ar")
// Descriptions of payments contain the invoice number followed by this name.
db.run("UPDATE erp_payments SET party_name = 'LG ' || party_name")

const { url } = await startServer()
const faults: string[] = []
const printed = new Set<string>()
const opened = new Set<string>()

/** Cells that display a name on the wrong side of the number before it: "LG - INV-1" for "INV-1 - LG". */
const findSwappedNames = (page: Page): Promise<string[]> =>
  page.locator('td').evaluateAll((cells) => {
    const placeOf = (text: Text, index: number) => {
      const range = document.createRange()
      range.setStart(text, index)
      range.setEnd(text, index + 1)
      return range.getBoundingClientRect()
    }
    const joined: string[] = []
    for (const cell of cells) {
      const texts = document.createTreeWalker(cell, NodeFilter.SHOW_TEXT)
      let before: Text | undefined
      while (texts.nextNode()) {
        const text = texts.currentNode as Text
        const dash = text.data.search(/ - LG [\u0621-\u064A]/)
        const [ahead, last] = dash > 0 ? [text, dash - 1] : [before, (before?.length ?? 0) - 1]
        if (dash >= 0 && ahead) {
          const [number, name] = [placeOf(ahead, last), placeOf(text, dash + 3)]
          if (Math.abs(number.top - name.top) < 4 && number.left < name.left)
            joined.push(`swaps a number and a name: ${cell.textContent}`)
        }
        if (text.length > 0) before = text
      }
    }
    return joined
  })

async function checkTextDirection(page: Page, name: string): Promise<void> {
  const turned = (await page.evaluate(layoutFaults)).filter((fault) => /wrong side|backwards/.test(fault))
  faults.push(...[...turned, ...(await findSwappedNames(page))].map((fault) => `${name}: ${fault}`))
}

/** Prints each kind of document that a screen or dialog offers and that has not been printed yet. */
async function printDocuments(walker: Walker, place: string, name: string): Promise<void> {
  const offered = walker.eachControl(
    `${place} [data-act-click]:has(use[href$=print])`,
    ({ kind }) => !printed.has(kind),
  )
  for await (const { kind, press } of offered) {
    printed.add(kind)
    const opening = walker.page.waitForEvent('popup')
    const refusal = walker.page.locator('.toast:is(.toast-error, .toast-warning)').first().waitFor()
    await press()
    const paper = await Promise.race([opening, refusal])
    for (const pending of [opening, refusal]) pending.catch(() => {})
    await walker.page.evaluate(() => globalThis.QorveliumNotifications?.clearAll())
    if (!paper) continue
    await paper.locator('.print-table, .print-footer').first().waitFor()
    await checkTextDirection(paper, `${name}, ${await paper.title()}`)
    await paper.close()
  }
}

it('displays Arabic names that begin with Latin letters from right to left, on screen and in print', async () => {
  await walkTabs(
    url,
    async (walker, tab) => {
      const checkAndPrint = async (place: string, name: string) => {
        await checkTextDirection(walker.page, name)
        await printDocuments(walker, place, name)
      }
      await checkAndPrint(SCREEN, tab)
      await walker.openDialogs(opened, (kind) => checkAndPrint(DIALOG, `${tab}, ${kind}`))
    },
    { opensWindows: true },
  )
  assert.ok(printed.size > 20, `Too few documents printed: ${[...printed]}`)
  assert.deepEqual(faults, [])
})
