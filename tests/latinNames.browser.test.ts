/** Arabic names and addresses that begin with Latin letters: each screen, dialog and kind of paper reads them from the right. */
import assert from 'node:assert/strict'
import { it } from 'node:test'
import type { Page } from 'playwright-core'
import { db } from '../src/db/connections.ts'
import { fillGrandCompany } from './grandCompany.ts'
import { startServer } from './harness.ts'
import { layoutFaults } from './layoutFaults.ts'
import { DIALOG, SCREEN, type Walker, walkTabs } from './walk.ts'

fillGrandCompany()
for (const table of ['companies', 'customers', 'suppliers', 'employees', 'products', 'warehouses'])
  db.run(`UPDATE ${table} SET name = 'LG ' || name`)
for (const table of ['companies', 'customers', 'suppliers'])
  db.run(`UPDATE ${table} SET address = 'B12 شارع 9، الدور 3'`)
db.run("UPDATE accounts SET name_ar = 'LG ' || name_ar")

const { url } = await startServer()
const faults: string[] = []
const printed = new Set<string>()
const opened = new Set<string>()

async function lookAt(page: Page, name: string): Promise<void> {
  const found = await page.evaluate(layoutFaults)
  faults.push(
    ...found.filter((fault) => /wrong side|backwards/.test(fault)).map((fault) => `${name}: ${fault}`),
  )
}

/** Prints each kind of paper that is offered in a place and has not been printed yet. */
async function printAll(walker: Walker, place: string, name: string): Promise<void> {
  const offered = walker.each(
    `${place} [data-act-click]:has(use[href$=print])`,
    ({ kind }) => !printed.has(kind),
  )
  for await (const { kind, press } of offered) {
    printed.add(kind)
    const opening = walker.page.waitForEvent('popup')
    const refusal = walker.page.locator('.toast:is(.toast-error, .toast-warning)').first().waitFor()
    await press()
    const paper = await Promise.race([opening, refusal])
    for (const left of [opening, refusal]) left.catch(() => {})
    await walker.page.evaluate(() => globalThis.QorveliumNotifications?.clearAll())
    if (!paper) continue
    await paper.locator('.print-table, .print-footer').first().waitFor()
    await lookAt(paper, `${name}, ${await paper.title()}`)
    await paper.close()
  }
}

it('reads Arabic names that begin with Latin letters from the right, on screen and on each kind of paper', async () => {
  await walkTabs(url, async (walker, tab) => {
    const look = async (place: string, name: string) => {
      await lookAt(walker.page, name)
      await printAll(walker, place, name)
    }
    await look(SCREEN, tab)
    await walker.openDialogs(opened, (kind) => look(DIALOG, `${tab}, ${kind}`))
  })
  assert.ok(printed.size > 20, `Only these were found: ${[...printed]}`)
  assert.deepEqual(faults, [])
})
