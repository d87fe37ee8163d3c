/** Fills in every form as a user would who starts with nothing and follows the error messages. */
import assert from 'node:assert/strict'
import { it } from 'node:test'
import { isDeepStrictEqual } from 'node:util'
import type { Locator, Page, Request } from 'playwright-core'
import { db } from '../src/db/connections.ts'
import { SCREENS } from '../web/shell/screens.ts'
import { fillCompanyWithLongTexts } from './companyWithLongTexts.ts'
import { openPage, startServer } from './harness.ts'
import { waitForValue } from './waiting.ts'
import { CONTROLS, DIALOG, fillField, openWalker, SCREEN, SUBMIT, type Walker, walkTabs } from './walk.ts'

/** Ends the loop over missing fields: no form requires more. */
const MAX_FIELDS = 15

fillCompanyWithLongTexts()
const { url, api } = await startServer()

const faults: string[] = []
const opened = new Set<string>()
const pressed = new Set<string>()
/** The requests that the Enter key has sent from a field, by form. */
const sentByEnter = new Map<string, Request>()
const corrected = new Set<string>()

/** Searching inside a form must neither submit nor close it. */
async function trySearches(page: Page, form: string): Promise<void> {
  for (const field of await page.locator(`${DIALOG} input[type=search]:visible`).all()) {
    await field.fill('ا')
    await field.press('Enter')
    await field.press('Escape')
    const isOpen = await field.isVisible()
    if (!isOpen || (await field.inputValue()) !== '' || (await page.locator('.field-error').count()) > 0)
      faults.push(`${form}: searching submits or closes it`)
    if (!isOpen) return
  }
}

/** Placeholders without letters that are displayed from right to left: "... 50 20+" for "+20 50 ...". */
const findReversedPlaceholders = (page: Page): Promise<string[]> =>
  page.locator('[placeholder]').evaluateAll((fields: HTMLInputElement[]) =>
    fields
      .filter(({ placeholder }) => !/\p{L}/u.test(placeholder) && /\d[ -]|\+/.test(placeholder))
      .filter((field) => getComputedStyle(field, '::placeholder').unicodeBidi !== 'plaintext')
      .map(({ placeholder }) => placeholder),
  )

/** Fields in which the browser would offer earlier entries. */
const findFieldsWithAutocomplete = (page: Page): Promise<string[]> =>
  page
    .locator('input:is([type=text], [type=search], [type=tel], [type=email], :not([type])):visible')
    .evaluateAll((fields: HTMLInputElement[]) =>
      fields
        .filter((field) => (field.autocomplete || field.form?.autocomplete) !== 'off')
        .map(({ id, name, ariaLabel }) => id || name || ariaLabel || '?'),
    )

const AMOUNTS = `${DIALOG} input[inputmode=decimal]:visible:enabled:not([readonly])`

/**
 * Replaces each amount with the mouse: by a click and a digit, by pasting, and by another click and digit.
 */
async function correctAmounts(walker: Walker, form: string): Promise<void> {
  const { page } = walker
  for (const [i, field] of (await page.locator(AMOUNTS).all()).entries()) {
    if ((await field.inputValue()) === '') continue
    const name = (await field.getAttribute('aria-label')) ?? (await field.getAttribute('id'))
    const expect = async (pattern: RegExp, act: string) => {
      const value = await field.inputValue()
      if (!pattern.test(value)) faults.push(`${form}: ${act} into ${name} gives ${value}`)
    }
    corrected.add(`${form}: ${name}`)
    await walker.click(field)
    await page.keyboard.type('2')
    await expect(/^2$/, 'a click and a digit')
    await field.blur()
    await walker.click(field, 'right')
    const pasted = String((i % 9) + 1)
    await page.keyboard.insertText(`${pasted} ج.م`)
    await expect(RegExp(`^${pasted}$`), 'a paste')
    await walker.click(field)
    await page.keyboard.type('5')
    await expect(RegExp(`^(${pasted}5|5${pasted})$`), 'a second click and one more digit')
  }
}

/** All values in a request body, as numbers. Texts become NaN. */
const numbersIn = (sent: unknown): unknown[] =>
  typeof sent === 'object' && sent ? Object.values(sent).flatMap(numbersIn) : [Number(sent)]

/** Submits a form and fills in the field that it leads to, until the form is sent. */
async function fillIn(walker: Walker, form: string): Promise<void> {
  const { page } = walker
  let isSent = false
  let isEnter = false
  const { onWrite } = walker
  walker.onWrite = async (route) => {
    const typed = await page
      .locator(AMOUNTS)
      .evaluateAll((all: HTMLInputElement[]) =>
        all.filter(({ value, defaultValue }) => value !== defaultValue).map(({ value }) => Number(value)),
      )
    const sent = numbersIn(route.request().postDataJSON())
    const lost = typed.filter((amount) => !sent.includes(amount))
    if (!isSent && lost.length > 0) faults.push(`${form}: it shows ${lost}, and sends ${sent}`)
    isSent = true
    if (isEnter) sentByEnter.set(form, route.request())
    return onWrite(route)
  }
  const pressEnter = async (field: Locator) => {
    isEnter = true
    if ((await field.count()) > 0) await field.press('Enter')
    await walker.waitUntilLoaded()
    isEnter = false
  }
  // Some forms can be submitted without any input.
  await pressEnter(page.locator(AMOUNTS).first())
  const filledFields = new Set<string>()
  for (let fields = 0; !isSent && fields < MAX_FIELDS; fields++) {
    const button = page.locator(SUBMIT).last()
    if (await button.isDisabled()) break
    await button.focus()
    await walker.press(button)
    if (isSent || (await page.locator(SUBMIT).count()) === 0) break
    const field = page.locator(`${DIALOG} :is(input, select, textarea):focus`)
    const said = await page.locator(`${DIALOG} :is(.form-error, .field-error)`).allInnerTexts()
    if ((await field.count()) === 0) {
      faults.push(`${form}: no field has the focus after the message: ${said}`)
      break
    }
    const name = (await field.getAttribute('id')) ?? (await field.getAttribute('name')) ?? ''
    // The form still rejects this field after it was filled in, and its message says so.
    if (filledFields.has(name)) break
    filledFields.add(name)
    await fillField(walker, field)
    await walker.waitUntilLoaded()
    await pressEnter(page.locator(`${DIALOG} input:not([role=combobox], [type=checkbox]):focus`))
  }
  walker.onWrite = onWrite
}

/** The addresses whose forms have been tried. */
const visited = new Set<string>()

async function tryForms(walker: Walker, tab: string): Promise<void> {
  const { page } = walker
  visited.add(new URL(page.url()).hash)
  faults.push(
    ...(await findFieldsWithAutocomplete(page)).map((field) => `${tab}: ${field} offers earlier entries`),
  )
  await tryControls(walker, tab, SCREEN)
}

/**
 * Presses each new kind of control and tries the forms that open. Forms can lead to other forms, such as an
 * invoice to its correction: `reopen` then restores the form that offers them.
 */
async function tryControls(walker: Walker, place: string, within: string, reopen = async () => {}) {
  const dialog = walker.page.locator(`${DIALOG} .modal-title`)
  const [offeredIn] = await dialog.allTextContents()
  for await (const { kind, press } of walker.eachControl(
    `${within} ${CONTROLS}`,
    ({ kind }) => !pressed.has(kind),
  )) {
    pressed.add(kind)
    await press()
    const [title = offeredIn] = await dialog.allTextContents()
    if (title !== offeredIn) {
      const form = `${place}, ${kind}`
      opened.add(form)
      const open = async () => {
        await walker.returnToTab()
        await reopen()
        await press()
      }
      await tryControls(walker, form, DIALOG, open)
      await tryForm(walker, form)
    }
    await walker.returnToTab()
    await reopen()
  }
}

async function tryForm(walker: Walker, form: string): Promise<void> {
  const { page } = walker
  faults.push(
    ...(await findFieldsWithAutocomplete(page)).map((field) => `${form}: ${field} offers earlier entries`),
  )
  faults.push(
    ...(await findReversedPlaceholders(page)).map(
      (hint) => `${form}: "${hint}" is displayed from right to left`,
    ),
  )
  await trySearches(page, form)
  await correctAmounts(walker, form)
  if ((await page.locator(SUBMIT).count()) > 0) await fillIn(walker, form)
}

/** The numbers of posted entries and of stock moves. */
const countPosted = () =>
  db.get(
    "SELECT (SELECT COUNT(*) FROM journal_entries WHERE status = 'POSTED') AS entries, (SELECT COUNT(*) FROM stock_moves) AS moves",
  )

it('a form leads to its missing fields and sends what was typed, and neither searching nor a stray Enter key posts it', async () => {
  await walkTabs(url, tryForms)
  // Tabs without a button are opened by their address.
  const walker = await openWalker(url)
  await walker.openApplication()
  const addresses = SCREENS.flatMap(({ route, tabs = [] }) => tabs.map((tab) => `#/${route}/${tab}`))
  for (const address of addresses.filter((one) => !visited.has(one))) {
    await walker.open(address)
    await tryForms(walker, address)
  }
  assert.ok(opened.size > 40, `Too few forms found: ${[...opened]}`)
  for (const [form, request] of sentByEnter) {
    const before = countPosted()
    await api(request.method(), request.url().split('/api/')[1] ?? '', request.postDataJSON())
    if (!isDeepStrictEqual(countPosted(), before))
      faults.push(`${form}: is posted by a stray press of the Enter key`)
  }
  assert.ok(corrected.size > 40, `Too few amounts found: ${[...corrected]}`)
  assert.deepEqual(faults, [])
})

it('the sign-up page displays placeholders with numbers from left to right', async () => {
  const page = await openPage(`${url}/register`)
  // Show all steps, because these fields are on later ones.
  await page.evaluate(() => {
    for (const step of document.querySelectorAll<HTMLElement>('[hidden]')) step.hidden = false
  })
  await waitForValue(() => findReversedPlaceholders(page), [])
})
