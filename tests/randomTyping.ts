/**
 * Types and scans into every kind of control in every form, in random order and while responses arrive late.
 * Every run presses the same keys, because the seeds are fixed. The speed of the machine doesn't matter, because
 * the page sees simulated times.
 */
import type { Page, Route } from 'playwright-core'
import { db } from '../src/db/connections.ts'
import { createProduct } from '../src/stock/products/creation.ts'
import { TODAY } from './company.ts'
import { CONTROL, Keyboard, SHIFT, TYPING_MS } from './keyboard.ts'
import { CODE } from './pickers.ts'
import { seededNumbers } from './random.ts'
import { ctxOf } from './users.ts'
import { waitForValue } from './waiting.ts'
import { DIALOG, SUBMIT, type Walker } from './walk.ts'

/**
 * What a user does with each kind of control. Each control of a form gets each action once: more of them would
 * run through the same code again.
 */
const ACTIONS: Record<string, readonly string[]> = {
  picker: ['search', 'scan two', 'scan unknown', 'name, then amounts', 'leave with text', 'leave empty'],
  amount: ['scan'],
  text: ['type'],
  date: ['choose'],
  select: ['choose'],
  checkbox: ['press'],
  button: ['press'],
}

/** The keys of the actions that need nothing else. */
const PRESSED_KEYS: Record<string, readonly string[]> = {
  'leave with text': ['م', 'Tab'],
  'leave empty': ['Delete', 'Tab'],
  // Fits names as well as times of day.
  type: ['8', 'Tab'],
  // Return to the first choice, because some forms cannot be sent with another one.
  choose: ['ArrowDown', 'ArrowUp'],
}

/** A response is held back for this many key presses at most. */
const MAX_DELAY_KEYS = 4
/** Ends the loop over refusals: no form has more of them one after another. */
const MAX_REFUSALS = 15

/**
 * No product has this code. Forms must not choose a product whose code begins with it, or has its separator
 * elsewhere.
 */
const UNKNOWN_CODE = '5099-12'
const SIMILAR_CODES = ['5099-123', '509-912']
const SIMILAR_PRODUCT = 'ظظظ'

const ctx = ctxOf()

function addProduct(sku: string, name: string): void {
  const warehouses = db.all<{ id: string }>('SELECT id FROM warehouses WHERE is_active')
  const warehouse_ids = warehouses.map(({ id }) => id)
  const goods = { warehouse_ids, warehouse_id: warehouse_ids[0], stock_quantity: 1000, cost_price: 5 }
  createProduct(ctx, { ...goods, sku, name, sale_price: 9, item_type: 'RAW_MATERIAL' })
}

export function addSimilarProducts(): void {
  for (const code of SIMILAR_CODES) addProduct(code, SIMILAR_PRODUCT)
}

const NAMES = ['products', 'customers', 'suppliers', 'employees', 'accounts']
  .map((table) => `SELECT id, ${table === 'accounts' ? 'name_ar' : 'name'} AS name FROM ${table}`)
  .join(' UNION ALL ')

/** Holds back responses for a number of key presses. */
class LateAnswers {
  #waiting: { keys: number; arrive(): void }[] = []
  #isResting = false

  constructor(keyboard: Keyboard) {
    keyboard.onPress = () => {
      for (const one of this.#waiting) if (--one.keys === 0) one.arrive()
    }
  }

  async holdBack(keys: number): Promise<void> {
    if (!this.#isResting && keys > 0)
      await new Promise<void>((arrive) => this.#waiting.push({ keys, arrive }))
  }

  /** Lets all responses arrive during `work`, as if the user waited for them instead of typing. */
  async rest(work: () => Promise<void>): Promise<void> {
    this.#isResting = true
    for (const { arrive } of this.#waiting.splice(0)) arrive()
    await work()
    this.#isResting = false
  }
}

interface Choice {
  field: string
  text: string
  id: string
  /** Whether the field has the focus, or is still searching after the Enter key. */
  isBeingTyped: boolean
  isRefused: boolean
}

interface SentItem {
  product_id?: string | null
  productId?: string
  raw_material_id?: string
  description?: string
  quantity: number
}

interface Line {
  /** The name of the product, or the description in brackets. */
  goods: string
  quantity: string
}

/** What a user sees of the open form. */
interface View {
  title: string
  /** The focused element if keys would not reach the form, else an empty text. */
  lost: string
  /** The highlighted entry of an open list. */
  marked: string
  choices: Choice[]
  lines: Line[]
  amounts: string[]
}

/**
 * Returns null once the form is closed. Waits for a frame first, because an element that disappears keeps the
 * focus until then.
 */
const readForm = (page: Page): Promise<View | null> =>
  page.evaluate(async (dialog): Promise<View | null> => {
    await new Promise((drawn) => requestAnimationFrame(() => setTimeout(drawn)))
    const box = document.querySelector(dialog)
    if (!box) return null
    const focused = document.activeElement as HTMLElement
    const isUsable = box.contains(focused) && focused.checkVisibility() && !focused.matches(':disabled')
    const valuesOf = (selector: string) =>
      [...box.querySelectorAll<HTMLInputElement>(selector)].map(({ value }) => value)
    return {
      title: box.querySelector('.modal-title')?.textContent ?? '',
      lost: isUsable ? '' : `${focused.tagName}.${focused.className}`,
      marked:
        box.querySelector('.picker-list:not([hidden]) [aria-selected=true] .picker-name')?.textContent ?? '',
      choices: [...box.querySelectorAll('.picker')].map((picker) => {
        const [input, id] = picker.querySelectorAll('input')
        return {
          field: input?.id ?? '',
          text: input?.value ?? '',
          id: id?.value ?? '',
          isBeingTyped: input === focused || input?.ariaBusy === 'true',
          isRefused: input?.ariaInvalid === 'true',
        }
      }),
      lines: [...box.querySelectorAll('[data-lines] > tr:has(.picker)')].map((line) => {
        const textIn = (selector: string) => line.querySelector<HTMLInputElement>(selector)?.value ?? ''
        return {
          goods: textIn('.picker-input') || `(${textIn('[name=description]')})`,
          quantity: textIn('[name=quantity]'),
        }
      }),
      amounts: valuesOf('[inputmode=decimal]'),
    }
  }, DIALOG)

/** Something to do in a control: "scan two: picker customer_id". */
type Trial = string

/**
 * Focuses a random control with which something has not been done yet, as by a click. Returns what to do.
 * Controls whose names differ only in a number or the id of a record count as one. So do all amounts in lines,
 * all other amounts, all text fields in lines, and all other text fields.
 */
const focusNext = (page: Page, done: readonly Trial[], random: number): Promise<Trial | undefined> =>
  page.evaluate(
    ({ body, actions, done, random }) => {
      const controls = [...document.querySelectorAll<HTMLInputElement>(`${body} :is(input, select, button)`)]
      const hasPicker = controls.some(({ role }) => role === 'combobox')
      const kindOf = ({ role, inputMode, type, tagName }: HTMLInputElement): string => {
        if (role === 'combobox') return 'picker'
        // Without a picker, there is nothing to scan.
        if (inputMode === 'decimal') return hasPicker ? 'amount' : ''
        return tagName === 'INPUT' ? type : tagName.toLowerCase()
      }
      const trials = controls
        .filter((control) => control.checkVisibility() && !control.disabled)
        .flatMap((control) => {
          const { name, id, title, textContent } = control
          const kind = kindOf(control)
          const isInLine = control.closest('tr') !== null
          const text = (name || id || title || textContent).replace(/[\da-f]{12}$|\d+/g, '')
          return (actions[kind] ?? []).map((action) => ({
            control,
            trial: `${action}: ${kind} ${kind === 'amount' || kind === 'text' ? isInLine : text}`,
          }))
        })
        .filter(({ trial }) => !done.includes(trial))
      // Buttons come last, because they may remove lines or lead to another form.
      const inFields = trials.filter(({ control }) => !control.matches('button'))
      const offered = inFields.length > 0 ? inFields : trials
      const next = offered[random % offered.length]
      next?.control.focus()
      if (next?.control instanceof HTMLInputElement) next.control.select()
      return next?.trial
    },
    { body: `${DIALOG} .modal-body`, actions: ACTIONS, done, random },
  )

/**
 * The amounts in the line of a search field, or else those of the form outside its lines. If `focused` is the position
 * of one of them, it gets the focus.
 */
const amountsBeside = (page: Page, picker: string, focused?: number): Promise<string[]> =>
  page.evaluate(
    ({ picker, focused }) => {
      const place = document.getElementById(picker)?.closest('tr, form')
      const fields = [...(place?.querySelectorAll<HTMLInputElement>('[inputmode=decimal]') ?? [])].filter(
        (field) => field.closest('tr, form') === place && field.checkVisibility() && !field.disabled,
      )
      if (focused !== undefined) fields[focused]?.select()
      return fields.map(({ value }) => value)
    },
    { picker, focused },
  )

/** The fields that a refusal is about: those with an error, or the one that it leads to. */
const REFUSED_FIELDS = `${DIALOG} :is([aria-invalid=true], form:has(.form-error) :is(input, select, textarea):focus)`

/**
 * Fills in all refused fields, except for pickers: the first of them gets the focus. Returns the roles of the
 * fields.
 */
const correctFields = (page: Page): Promise<(string | null)[]> =>
  page.locator(REFUSED_FIELDS).evaluateAll((fields, today) => {
    const values: Record<string, string> = { date: today, decimal: '1', email: 'a@example.com' }
    for (const field of fields as HTMLInputElement[]) {
      if (field.role === 'combobox') continue
      if (field instanceof HTMLSelectElement) field.selectedIndex = field.length - 1
      else field.value = values[field.inputMode || field.type] ?? 'نص'
      for (const type of ['input', 'change']) field.dispatchEvent(new Event(type, { bubbles: true }))
    }
    const picker = fields.find(({ role }) => role === 'combobox') as HTMLInputElement | undefined
    picker?.select()
    return fields.map(({ role }) => role)
  }, TODAY)

export const typingFaults: string[] = []
/** The forms that have sent a request. */
export const sentForms = new Set<string>()

/** Types into one form and checks what it shows. */
class Typist {
  readonly #walker: Walker
  readonly #form: string
  readonly #keyboard: Keyboard
  readonly #answers: LateAnswers
  readonly #draw: (below: number) => number
  readonly #newCode: string
  #names = new Map<string, string>()
  #done: Trial[] = []
  readonly #recordedFaults = new Set<string>()

  constructor(walker: Walker, form: string, keyboard: Keyboard, answers: LateAnswers, seed: number) {
    this.#walker = walker
    this.#form = form
    this.#keyboard = keyboard
    this.#answers = answers
    this.#draw = seededNumbers(seed)
    this.#newCode = String(900_000 + seed)
  }

  /** Records each fault once, because it usually persists during the next actions. */
  #recordFault(fault: string): void {
    if (this.#recordedFaults.has(fault)) return
    this.#recordedFaults.add(fault)
    typingFaults.push(`${this.#form}: ${fault} after ${this.#done.slice(-6).join(', ')}`)
  }

  /** Does everything once and checks the form after each action. Returns whether the form is still open. */
  async type(): Promise<boolean> {
    const { page } = this.#walker
    // Add a product while the form is open, as a colleague would.
    addProduct(this.#newCode, `صنف ${this.#newCode}`)
    this.#names = new Map(db.all<{ id: string; name: string }>(NAMES).map(({ id, name }) => [id, name]))
    let view = await readForm(page)
    while (view) {
      const trial = await focusNext(page, this.#done, this.#draw(1000))
      if (!trial) break
      this.#done.push(trial)
      await this.#perform(trial.split(':')[0] ?? '')
      const after = await readForm(page)
      if (after) this.#check(after, view)
      const isOtherForm = after !== null && after.title !== view.title
      if (isOtherForm) await this.#keyboard.press('Escape')
      view = isOtherForm ? await readForm(page) : after
    }
    await this.#settle()
    return view !== null
  }

  async #perform(action: string): Promise<void> {
    const keyboard = this.#keyboard
    if (action === 'search') await this.#search()
    else if (action === 'scan') await keyboard.scan(CODE)
    else if (action === 'scan two') for (const code of [CODE, this.#newCode]) await keyboard.scan(code)
    else if (action === 'scan unknown') {
      // Leave the field empty first: scans into a field with a choice take only products with exactly this code.
      for (const key of ['Delete', 'Tab']) await keyboard.press(key)
      await keyboard.press('Tab', TYPING_MS, SHIFT)
      await keyboard.scan(UNKNOWN_CODE)
    } else if (action === 'name, then amounts') await this.#typeAmounts()
    else if (action === 'press') {
      await keyboard.press(' ')
      // A form that leads to another one takes no keys until that has opened.
      await this.#settle()
    } else for (const key of PRESSED_KEYS[action] ?? []) await keyboard.press(key)
  }

  /** Highlights an entry while the list still shows earlier results, and takes it with the Enter key. */
  async #search(): Promise<void> {
    const { page } = this.#walker
    const keyboard = this.#keyboard
    const searched = await page.evaluate(() => document.activeElement?.id)
    await keyboard.press('ArrowDown')
    await this.#settle()
    await keyboard.type(CODE)
    await keyboard.press('ArrowDown')
    const pointed = await readForm(page)
    await keyboard.press('Enter')
    await this.#settle()
    const taken = (await readForm(page))?.choices.find(({ field }) => field === searched)
    if (!pointed?.marked || !taken?.id) return
    const isSame = taken.text.includes(pointed.marked) || pointed.marked.includes(taken.text)
    if (!isSame) this.#recordFault(`takes ${taken.text} instead of ${pointed.marked}`)
  }

  /**
   * Types amounts while the search for a new product is running, and tries to save. The price and cost of the product
   * must not replace the amounts, neither when it is found nor when the user leaves its field again.
   */
  async #typeAmounts(): Promise<void> {
    const { page } = this.#walker
    const picker = await page.evaluate(() => document.activeElement?.id ?? '')
    await this.#keyboard.type(`صنف ${this.#newCode}`)
    await this.#keyboard.press('Tab')
    const typed = (await amountsBeside(page, picker)).map((_, i) => `${i + 2}.5`)
    for (const [i, amount] of typed.entries()) {
      await amountsBeside(page, picker, i)
      await this.#keyboard.type(amount)
    }
    await this.#keyboard.press('Enter', TYPING_MS, CONTROL)
    await this.#settle()
    await this.#keyboard.press('Tab')
    await this.#settle()
    const shown = await amountsBeside(page, picker)
    if (shown.some((amount, i) => amount !== typed[i]))
      this.#recordFault(`${picker} replaces the typed ${typed} by ${shown}`)
  }

  #settle(): Promise<void> {
    return this.#answers.rest(() => this.#walker.waitUntilLoaded())
  }

  #check({ lost, choices, lines, amounts }: View, before: View): void {
    if (lost) this.#recordFault(`the focus is lost to ${lost}`)
    for (const { field, text, id, isBeingTyped, isRefused } of choices) {
      const held = this.#names.get(id) ?? ''
      const isConsistent = id ? text.includes(held) : text === '' || isRefused
      if (!isBeingTyped && !isConsistent) this.#recordFault(`${field} shows "${text}" and holds "${held}"`)
      if (held === SIMILAR_PRODUCT) this.#recordFault(`${field} chooses a product that nobody entered`)
    }
    if (lines.some(({ goods }) => goods === SIMILAR_PRODUCT))
      this.#recordFault('a line has a product that nobody entered')
    const isScan = this.#done.at(-1)?.startsWith('scan')
    const isOfGoods = choices.some(({ field }) => /prod/i.test(field))
    const changed = amounts.find((amount) => amount.includes(CODE) && !before.amounts.includes(amount))
    if (isScan && isOfGoods && changed) this.#recordFault(`a scanned code changes an amount to ${changed}`)
  }

  /** Checks that a request has the lines that the form shows. */
  async checkSent(route: Route): Promise<void> {
    sentForms.add(this.#form)
    const { items }: { items?: SentItem[] } = route.request().postDataJSON() ?? {}
    const lines = (await readForm(this.#walker.page))?.lines ?? []
    if (!items || lines.length === 0) return
    const shown = lines.map(({ goods, quantity }) => `${Number(quantity)} ${goods}`)
    const sent = items.map(({ product_id, productId, raw_material_id, description, quantity }) => {
      const id = product_id ?? productId ?? raw_material_id
      return `${quantity} ${id ? this.#names.get(id) : `(${description})`}`
    })
    // Invoices give a text to lines without one.
    const isSame = shown.every((line, i) =>
      line.endsWith('()') ? sent[i]?.startsWith(line.slice(0, -1)) : line === sent[i],
    )
    if (!isSame || sent.length !== shown.length) this.#recordFault(`sends ${sent} but shows ${shown}`)
  }

  /**
   * Submits the form, correcting the fields that it refuses. Its button must not stay busy once a request has
   * ended.
   */
  async send(): Promise<void> {
    const { page } = this.#walker
    const isBusy = async () => (await page.locator(`${SUBMIT}[aria-busy]`).count()) > 0
    for (let refusals = 0; refusals < MAX_REFUSALS; refusals++) {
      await this.#walker.press(page.locator(SUBMIT).last())
      await waitForValue(isBusy, false).catch(() => this.#recordFault('its button stays busy'))
      if (sentForms.has(this.#form)) return
      const corrected = await correctFields(page)
      if (corrected.length === 0) return
      if (corrected.includes('combobox')) await this.#chooseEntry(refusals)
    }
  }

  /**
   * Replaces the text of the focused picker by the entry at `position`. Some forms refuse the same product in two
   * lines, so each attempt needs another entry.
   */
  async #chooseEntry(position: number): Promise<void> {
    for (const key of ['Delete', 'ArrowDown']) await this.#keyboard.press(key)
    await this.#walker.waitUntilLoaded()
    for (let i = 0; i <= position; i++) await this.#keyboard.press('ArrowDown')
    await this.#keyboard.press('Enter')
    await this.#walker.waitUntilLoaded()
  }
}

/** Types into the open form and sends it. */
export async function typeIntoForm(walker: Walker, form: string): Promise<void> {
  const { page, onWrite } = walker
  if (!(await page.locator(`${DIALOG} .modal-body :is(input, select, textarea)`).count())) return
  const keyboard = await Keyboard.of(page)
  const answers = new LateAnswers(keyboard)
  const seed = [...form].reduce((sum, letter) => (sum * 31 + letter.charCodeAt(0)) % 99_991, 7) + 1
  const typist = new Typist(walker, form, keyboard, answers, seed)
  walker.onWrite = async (route) => {
    await typist.checkSent(route)
    return onWrite(route)
  }
  const draw = seededNumbers(seed)
  const hold = async (route: Route) => {
    if (route.request().method() === 'GET') await answers.holdBack(draw(MAX_DELAY_KEYS + 1))
    await route.fallback()
  }
  await page.route('**/api/**', hold)
  const isOpen = await typist.type()
  await page.unroute('**/api/**', hold)
  if (isOpen) await typist.send()
  walker.onWrite = onWrite
}
