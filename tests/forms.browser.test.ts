/** Every form that the screens offer, in the hands of somebody who begins with nothing and goes where he is led. */
import assert from 'node:assert/strict'
import { it } from 'node:test'
import type { Page } from 'playwright-core'
import { fillGrandCompany } from './grandCompany.ts'
import { openPage, startServer } from './harness.ts'
import { becomes } from './until.ts'
import { answer, CONTROLS, DIALOG, SCREEN, SUBMIT, type Walker, walkTabs } from './walk.ts'

/** More fields than any form asks for. */
const MOST_FIELDS = 15

fillGrandCompany()
const { url } = await startServer()

const faults: string[] = []
const opened = new Set<string>()
const pressed = new Set<string>()

/** Whoever looks for something in a form neither sends nor closes it. */
async function search(page: Page, form: string): Promise<void> {
  for (const field of await page.locator(`${DIALOG} input[type=search]:visible`).all()) {
    await field.fill('ا')
    await field.press('Enter')
    await field.press('Escape')
    const isOpen = await field.isVisible()
    if (!isOpen || (await field.inputValue()) !== '' || (await page.locator('.field-error').count()) > 0)
      faults.push(`${form}: its search is taken for the form`)
    if (!isOpen) return
  }
}

/** Hints without letters that read as the page does, from right to left: "... 50 20+" for "+20 50 ...". */
const turnedHints = (page: Page): Promise<string[]> =>
  page.locator('[placeholder]').evaluateAll((fields: HTMLInputElement[]) =>
    fields
      .filter(({ placeholder }) => !/\p{L}/u.test(placeholder) && /\d[ -]|\+/.test(placeholder))
      .filter((field) => getComputedStyle(field, '::placeholder').unicodeBidi !== 'plaintext')
      .map(({ placeholder }) => placeholder),
  )

/** Presses the button of a form until it is sent, and each time gives what it has led to. */
async function fillIn(walker: Walker, form: string): Promise<void> {
  const { page } = walker
  let isSent = false
  const { onWrite } = walker
  walker.onWrite = (route) => {
    isSent = true
    return onWrite(route)
  }
  const asked = new Set<string>()
  for (let fields = 0; fields < MOST_FIELDS; fields++) {
    const button = page.locator(SUBMIT).last()
    if (await button.isDisabled()) break
    await button.focus()
    await walker.press(button)
    if (isSent || (await page.locator(SUBMIT).count()) === 0) break
    const field = page.locator(`${DIALOG} :is(input, select, textarea):focus`)
    const said = await page.locator(`${DIALOG} :is(.form-error, .field-error)`).allInnerTexts()
    if ((await field.count()) === 0) {
      faults.push(`${form}: nobody is led to what is missing: ${said}`)
      break
    }
    const name = (await field.getAttribute('id')) ?? (await field.getAttribute('name')) ?? ''
    // What the field holds does not do, which it has said.
    if (asked.has(name)) break
    asked.add(name)
    await answer(walker, field)
    await walker.loaded()
  }
  walker.onWrite = onWrite
}

async function tryForms(walker: Walker, tab: string): Promise<void> {
  const { page } = walker
  for await (const { kind, press } of walker.each(
    `${SCREEN} ${CONTROLS}`,
    ({ kind }) => !pressed.has(kind),
  )) {
    pressed.add(kind)
    await press()
    if ((await page.locator(DIALOG).count()) > 0) {
      const form = `${tab}, ${kind}`
      opened.add(form)
      faults.push(...(await turnedHints(page)).map((hint) => `${form}: "${hint}" is turned round`))
      await search(page, form)
      if ((await page.locator(SUBMIT).count()) > 0) await fillIn(walker, form)
    }
    await walker.leave()
  }
}

it('a form leads to what it misses, its hints read as numbers do, and a search in it is no answer', async () => {
  await walkTabs(url, tryForms)
  assert.ok(opened.size > 40, `Only these were found: ${[...opened]}`)
  assert.deepEqual(faults, [])
})

it('the hints of those who have no company yet read as numbers do, too', async () => {
  const page = await openPage(`${url}/register`)
  // They stand on later steps.
  await page.evaluate(() => {
    for (const step of document.querySelectorAll<HTMLElement>('[hidden]')) step.hidden = false
  })
  await becomes(() => turnedHints(page), [])
})
