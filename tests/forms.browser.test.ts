/** Fills in every form as a user would who starts with nothing and follows the error messages. */
import assert from 'node:assert/strict'
import { it } from 'node:test'
import { isDeepStrictEqual } from 'node:util'
import type { Page } from 'playwright-core'
import { db } from '../src/db/connections.ts'
import { SCREENS } from '../web/shell/screens.ts'
import { fillCompanyWithLongTexts } from './companyWithLongTexts.ts'
import { openPage, startServer } from './harness.ts'
import { waitForValue } from './waiting.ts'
import {
  CONTROLS,
  DIALOG,
  fillField,
  openWalker,
  type RefusedWrite,
  SCREEN,
  SUBMIT,
  type Walker,
} from './walk.ts'

declare function settled(): Promise<void>

/** Ends the loop over missing fields: no form requires more. */
const MAX_FIELDS = 15

fillCompanyWithLongTexts()
const { url, api } = await startServer()

const faults: string[] = []
const opened = new Set<string>()
const pressed = new Set<string>()
/** The requests that the Enter key has sent from a field, by form. */
const sentByEnter = new Map<string, RefusedWrite>()
const corrected = new Set<string>()

/** Reads what to check and to try, all in one call because each call takes time. */
const readFields = (page: Page) =>
  page.evaluate(() => {
    const inputs = [...document.querySelectorAll('input')].filter((input) =>
      input.checkVisibility({ visibilityProperty: true }),
    )
    return {
      /** The browser would offer earlier entries in them. */
      withAutocomplete: inputs
        .filter((input) =>
          input.matches(':is([type=text], [type=search], [type=tel], [type=email], :not([type]))'),
        )
        .filter((input) => (input.autocomplete || input.form?.autocomplete) !== 'off')
        .map(({ id, name, ariaLabel }) => id || name || ariaLabel || '?'),
      /** Placeholders without letters that are displayed from right to left: "... 50 20+" for "+20 50 ...". */
      reversedPlaceholders: [...document.querySelectorAll<HTMLInputElement>('[placeholder]')]
        .filter(({ placeholder }) => !/\p{L}/u.test(placeholder) && /\d[ -]|\+/.test(placeholder))
        .filter((field) => getComputedStyle(field, '::placeholder').unicodeBidi !== 'plaintext')
        .map(({ placeholder }) => placeholder),
      hasSearch: inputs.some((input) => input.matches('.modal-content input[type=search]')),
    }
  })

/** Searching inside a form must neither submit nor close it. */
async function trySearches(walker: Walker, form: string): Promise<void> {
  const { page } = walker
  for (const field of await page.locator(`${DIALOG} input[type=search]:visible`).all()) {
    await walker.fill(field, 'ا')
    await page.keyboard.press('Enter')
    await page.keyboard.press('Escape')
    const isOpen = await field.isVisible()
    if (!isOpen || (await field.inputValue()) !== '' || (await page.locator('.field-error').count()) > 0)
      faults.push(`${form}: searching submits or closes it`)
    if (!isOpen) return
  }
}

/**
 * Whether a form that has just opened lacks a text, but starts in another field, where a text typed at once would be lost.
 * Search fields and lists without a choice are good starts too.
 */
const startsBesideMissingField = (page: Page): Promise<boolean> =>
  page.evaluate((dialog) => {
    const missing = [
      ...document.querySelectorAll<HTMLInputElement>(`${dialog} :is(input, textarea):required`),
    ]
    const isTyped = (field: HTMLInputElement) =>
      !field.value && field.checkVisibility() && !field.matches('[type=password], [type=checkbox]')
    const focused = document.activeElement as HTMLInputElement
    const isChoice = focused.role === 'combobox' || (focused.matches('select') && !focused.value)
    return !isChoice && missing.some(isTyped) && !missing.filter(isTyped).includes(focused)
  }, DIALOG)

const AMOUNTS = `${DIALOG} input[inputmode=decimal]:visible:enabled:not([readonly])`

/**
 * Replaces each amount with the mouse: the first click selects it for a paste, the second sets the cursor for one more
 * digit. The fields of a table column share their name, and only the first and the last one are tried.
 */
async function correctAmounts(walker: Walker, form: string): Promise<void> {
  const { page } = walker
  const amounts = page.locator(AMOUNTS)
  const names = await amounts.evaluateAll((all: HTMLInputElement[]) => {
    // Earlier messages would cover a field until they disappear.
    QorveliumNotifications?.clearAll()
    return all.map(({ value, ariaLabel, id, name }) => value && (ariaLabel || id || name || '?'))
  })
  for (const [i, name] of names.entries()) {
    if (!name || (names.indexOf(name) < i && i < names.lastIndexOf(name))) continue
    corrected.add(`${form}: ${name}`)
    const field = amounts.nth(i)
    const pasted = String((i % 9) + 1)
    // Some users paste by the keyboard, others by the menu of the right mouse button.
    await walker.click(field, i === 0 ? 'left' : 'right')
    await page.keyboard.insertText(`${pasted} ج.م`)
    await walker.click(field)
    await page.keyboard.press('5')
    const value = await page.evaluate(() => (document.activeElement as HTMLInputElement).value)
    if (value !== `${pasted}5` && value !== `5${pasted}`)
      faults.push(`${form}: pasting ${pasted} into ${name} and typing 5 after another click gives ${value}`)
  }
}

/** All values in a request body, as numbers. Texts become NaN. */
const numbersIn = (sent: unknown): unknown[] =>
  typeof sent === 'object' && sent ? Object.values(sent).flatMap(numbersIn) : [Number(sent)]

/** Only the preview of costs beside the form uses it. */
const PREVIEWED_QUANTITY = '#bom-sim-qty'

/** Submits a form and fills in the field that it leads to, until the form is sent. */
async function fillIn(walker: Walker, form: string): Promise<void> {
  const { page } = walker
  /** Returns the request that the form has sent since the last call, if any. */
  const takeSent = async (): Promise<RefusedWrite | undefined> => {
    const [sent] = await walker.takeRefusedWrites()
    if (!sent) return undefined
    const typed = await page
      .locator(`${AMOUNTS}:not(${PREVIEWED_QUANTITY})`)
      .evaluateAll((all: HTMLInputElement[]) =>
        all.filter(({ value, defaultValue }) => value !== defaultValue).map(({ value }) => Number(value)),
      )
    const numbers = numbersIn(sent.body)
    const lost = typed.filter((amount) => !numbers.includes(amount))
    if (lost.length > 0) faults.push(`${form}: it shows ${lost}, and sends ${numbers}`)
    return sent
  }
  const isSentByEnter = async (): Promise<boolean> => {
    await page.keyboard.press('Enter')
    const sent = await takeSent()
    if (sent) sentByEnter.set(form, sent)
    return sent !== undefined
  }
  // Other controls of the form may have sent something.
  await walker.takeRefusedWrites()
  // Some forms can be submitted without any input.
  const hasAmount = await page.locator(AMOUNTS).evaluateAll(([first]) => {
    ;(first as HTMLElement | undefined)?.focus()
    return first !== undefined
  })
  if (hasAmount && (await isSentByEnter())) return
  const filledFields = new Set<string>()
  for (let fields = 0; fields < MAX_FIELDS; fields++) {
    const focused = await page.evaluate(submit, SUBMIT)
    if ((await takeSent()) || !focused) return
    const { name, isField, messages } = focused
    if (!isField) return void faults.push(`${form}: no field has the focus after the message: ${messages}`)
    // The form still rejects this field after it was filled in, and its message says so.
    if (filledFields.has(name)) return
    filledFields.add(name)
    await fillField(walker, page.locator(':focus'))
    // A picker moves the focus to the next field, in which users may press Enter once more.
    const canSendByEnter = await page.evaluate(async () => {
      await settled()
      return document.activeElement?.matches('input:not([role=combobox], [type=checkbox])')
    })
    if (canSendByEnter && (await isSentByEnter())) return
  }
}

/** Presses the submit button of the open form. Returns what has the focus afterwards, if the form is still open. */
async function submit(buttons: string) {
  const button = [...document.querySelectorAll<HTMLButtonElement>(buttons)].at(-1)
  if (!button || button.disabled) return undefined
  button.focus()
  button.click()
  await settled()
  if (!document.querySelector(buttons)) return undefined
  const field = document.activeElement as HTMLInputElement
  return {
    name: field.id || field.name,
    isField: field.matches('.modal-content :is(input, select, textarea)'),
    messages: [...document.querySelectorAll('.form-error, .field-error')].map((one) => one.textContent),
  }
}

/** The addresses whose forms have been tried. */
const visited = new Set<string>()

async function tryForms(walker: Walker, tab: string): Promise<void> {
  visited.add(new URL(walker.page.url()).hash)
  const { withAutocomplete } = await readFields(walker.page)
  faults.push(...withAutocomplete.map((field) => `${tab}: ${field} offers earlier entries`))
  await tryControls(walker, tab, SCREEN)
}

/**
 * Presses each new kind of control and tries the forms that open. Forms can lead to other forms, such as an
 * invoice to its correction: `reopen` then restores the form that offers them.
 */
async function tryControls(walker: Walker, place: string, within: string, reopen = async () => {}) {
  const readTitle = () =>
    walker.page.evaluate((title) => document.querySelector(title)?.textContent, `${DIALOG} .modal-title`)
  const offeredIn = await readTitle()
  let isChanged = false
  for await (const { kind, press } of walker.eachControl(
    `${within} ${CONTROLS}`,
    ({ kind }) => !pressed.has(kind),
  )) {
    pressed.add(kind)
    await press()
    const title = await readTitle()
    // The same form is still open, so the next control can be pressed at once.
    isChanged = title !== undefined && title === offeredIn
    if (isChanged) continue
    if (title !== undefined) {
      const form = `${place}, ${kind}`
      opened.add(form)
      if (!kind.includes('Edit') && (await startsBesideMissingField(walker.page)))
        faults.push(`${form}: does not start in a field that has to be typed`)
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
  if (!isChanged) return
  // The change may have removed other controls, and the form is tried as it opens.
  await walker.returnToTab()
  await reopen()
  await tryControls(walker, place, within, reopen)
}

async function tryForm(walker: Walker, form: string): Promise<void> {
  const { withAutocomplete, reversedPlaceholders, hasSearch } = await readFields(walker.page)
  faults.push(...withAutocomplete.map((field) => `${form}: ${field} offers earlier entries`))
  faults.push(...reversedPlaceholders.map((hint) => `${form}: "${hint}" is displayed from right to left`))
  if (hasSearch) await trySearches(walker, form)
  await correctAmounts(walker, form)
  await fillIn(walker, form)
}

/** The numbers of posted entries and of stock moves. */
const countPosted = () =>
  db.get(
    "SELECT (SELECT COUNT(*) FROM journal_entries WHERE status = 'POSTED') AS entries, (SELECT COUNT(*) FROM stock_moves) AS moves",
  )

it('a form leads to its missing fields and sends what was typed, and neither searching nor a stray Enter key posts it', async () => {
  const walker = await openWalker(url)
  walker.isReadOnly = true
  for (const screen of await walker.openApplication())
    await walker.visitTabs(screen, (tab) => tryForms(walker, tab))
  // Tabs without a button are opened by their address.
  const addresses = SCREENS.flatMap(({ route, tabs = [] }) => tabs.map((tab) => `#/${route}/${tab}`))
  for (const address of addresses.filter((one) => !visited.has(one))) {
    await walker.open(address)
    await tryForms(walker, address)
  }
  assert.ok(opened.size > 40, `Too few forms found: ${[...opened]}`)
  for (const [form, { method, path, body }] of sentByEnter) {
    const before = countPosted()
    await api(method, path.replace('/api/', ''), body)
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
  await waitForValue(async () => (await readFields(page)).reversedPlaceholders, [])
})
