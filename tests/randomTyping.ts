/**
 * Types and scans into forms at random while responses arrive late. Every run presses the same keys, because
 * the seeds are fixed. The speed of the machine doesn't matter, because the page sees simulated times.
 */
import assert from 'node:assert/strict'
import type { Page, Route } from 'playwright-core'
import { db } from '../src/db/connections.ts'
import { createProduct } from '../src/stock/products/creation.ts'
import { createInvoice } from '../src/trading/invoices/creation.ts'
import { SIDES } from '../src/trading/sides.ts'
import { fillCompanyWithLongTexts } from './companyWithLongTexts.ts'
import { startServer } from './harness.ts'
import { Keyboard, SHIFT, TYPING_MS } from './keyboard.ts'
import { pick, seededNumbers } from './random.ts'
import { ctxOf } from './users.ts'
import { waitForValue } from './waiting.ts'
import { chooseListOptions, DIALOG, fillField, SUBMIT, type Walker, walkTabs } from './walk.ts'

/** The number of random actions in a form, and in one with fields that choose records. */
const ACTIONS_PER_FORM = 12
const ACTIONS_WITH_CHOICES = 45
/** A response is held back for this many key presses at most. */
const MAX_DELAY_KEYS = 4
/** Ends the loop over missing fields: no form requires more. */
const MAX_FIELDS = 30

/**
 * Codes of existing records, and one that no record has. The code of another product begins with that one,
 * but a form must not choose that product by itself.
 */
const KNOWN_CODES = ['7077', '7088']
const UNKNOWN_CODE = '7099'
const SIMILAR_PRODUCT = 'ظظظ'

const ctx = ctxOf()
const WAREHOUSES = () => db.all<{ id: string }>('SELECT id FROM warehouses').map(({ id }) => id)

function addProduct(sku: string, name: string): void {
  const warehouse_ids = WAREHOUSES()
  const goods = { warehouse_ids, warehouse_id: warehouse_ids[0], stock_quantity: 1000, cost_price: 5 }
  createProduct(ctx, { ...goods, sku, name, sale_price: 9, item_type: 'RAW_MATERIAL' })
}

function fillCompany(): void {
  fillCompanyWithLongTexts()
  for (const code of KNOWN_CODES) addProduct(code, `صنف ${code}`)
  addProduct(`${UNKNOWN_CODE}1`, SIMILAR_PRODUCT)
  for (const side of [SIDES.sales, SIDES.purchases])
    for (const invoice_number of KNOWN_CODES)
      createInvoice(ctx, side, {
        invoice_number,
        invoice_date: '2026-01-05',
        auto_post: true,
        items: [{ description: 'توصيل', quantity: 1, [side.rate]: 10 }],
      })
}

const NAMES = ['products', 'customers', 'suppliers', 'employees', 'accounts']
  .map((table) => `SELECT id, ${table === 'accounts' ? 'name_ar' : 'name'} AS name FROM ${table}`)
  .join(' UNION ALL ')

/**
 * The actions of a user with their relative frequencies. Except for back, scan, go and search, they are
 * single keys.
 */
const ACTION_FREQUENCIES = {
  Tab: 5,
  back: 1,
  ' ': 3,
  Enter: 2,
  Escape: 1,
  ArrowDown: 2,
  ArrowUp: 1,
  Backspace: 1,
  Delete: 1,
  ا: 1,
  م: 1,
  scan: 4,
  go: 3,
  search: 2,
}
const ACTIONS = Object.entries(ACTION_FREQUENCIES).flatMap(([action, often]) =>
  Array<string>(often).fill(action),
)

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
  /** The focused element if keys would not reach the form, else an empty text. */
  lost: string
  /** Whether the focus is in the header or footer, where Enter would leave the form. */
  isLeaving: boolean
  hasOpenList: boolean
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
      lost: isUsable ? '' : `${focused.tagName}.${focused.className}`,
      isLeaving: focused.matches('.modal-header *, .modal-footer *'),
      hasOpenList: box.querySelector('.picker-list:not([hidden])') !== null,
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

const faults: string[] = []

/** Types into one form and checks what it shows. */
class Typist {
  readonly #walker: Walker
  readonly #form: string
  readonly #keyboard: Keyboard
  readonly #answers: LateAnswers
  readonly #draw: (below: number) => number
  readonly #newCode: string
  #names = new Map<string, string>()
  #done: string[] = []
  readonly #recordedFaults = new Set<string>()
  #hasPointedAtOther = false

  constructor(walker: Walker, form: string, keyboard: Keyboard, answers: LateAnswers, seed: number) {
    this.#walker = walker
    this.#form = form
    this.#keyboard = keyboard
    this.#answers = answers
    this.#draw = seededNumbers(seed)
    this.#newCode = String(800_000 + seed)
  }

  /** Records each fault once, because it usually persists during the next actions. */
  #recordFault(fault: string): void {
    if (this.#recordedFaults.has(fault)) return
    this.#recordedFaults.add(fault)
    faults.push(`${this.#form}: ${fault} after ${this.#done.slice(-6).join(', ')}`)
  }

  /** Performs random actions and checks the form after each. Returns whether the form is still open. */
  async type(): Promise<boolean> {
    // Add a product while the form is open, as a colleague would.
    addProduct(this.#newCode, `صنف ${this.#newCode}`)
    this.#names = new Map(db.all<{ id: string; name: string }>(NAMES).map(({ id, name }) => [id, name]))
    let before = await readForm(this.#walker.page)
    const most = before?.choices.length ? ACTIONS_WITH_CHOICES : ACTIONS_PER_FORM
    while (before && this.#done.length < most) {
      await this.#performAction(before)
      const after = await readForm(this.#walker.page)
      if (after) this.#check(after, before)
      before = after
    }
    await this.#settle()
    return before !== null
  }

  async #performAction({ isLeaving, hasOpenList, choices }: View): Promise<void> {
    const keyboard = this.#keyboard
    // Escape may only close a list here: leaving a form is tested elsewhere.
    const actions = ACTIONS.filter(
      (one) => (one !== 'Escape' || hasOpenList) && (choices.length > 0 || !['go', 'search'].includes(one)),
    )
    const action = isLeaving ? 'Tab' : pick(actions, this.#draw)
    const codes = action === 'search' ? KNOWN_CODES : [...KNOWN_CODES, this.#newCode, UNKNOWN_CODE]
    const code = pick(codes, this.#draw)
    this.#done.push(action === 'scan' || action === 'search' ? `${action} ${code}` : action)
    if (action === 'back') await keyboard.press('Tab', TYPING_MS, SHIFT)
    else if (action === 'scan') await keyboard.scan(code)
    else if (action === 'go') await this.#goToChoice(choices)
    else if (action === 'search') await this.#search(code, choices)
    else await keyboard.press(action)
  }

  /** Selects the text of a random field that chooses records, and returns the id of the field. */
  async #goToChoice(choices: readonly Choice[]): Promise<string> {
    const { field } = pick(choices, this.#draw)
    await this.#walker.page.locator(`#${field}`).evaluate((input: HTMLInputElement) => input.select())
    return field
  }

  /** Highlights an entry while the list still shows earlier results, and takes it with the Enter key. */
  async #search(code: string, choices: readonly Choice[]): Promise<void> {
    const { page } = this.#walker
    const keyboard = this.#keyboard
    const searched = await this.#goToChoice(choices)
    await keyboard.press('ArrowDown')
    await this.#settle()
    await keyboard.type(code)
    await keyboard.press('ArrowDown')
    const pointed = await readForm(page)
    if (pointed?.marked.includes(SIMILAR_PRODUCT)) this.#hasPointedAtOther = true
    await keyboard.press('Enter')
    await this.#settle()
    const taken = (await readForm(page))?.choices.find(({ field }) => field === searched)
    if (!pointed?.marked || !taken?.id) return
    const isSame = taken.text.includes(pointed.marked) || pointed.marked.includes(taken.text)
    if (!isSame) this.#recordFault(`takes ${taken.text} instead of ${pointed.marked}`)
  }

  #settle(): Promise<void> {
    return this.#answers.rest(() => this.#walker.waitUntilLoaded())
  }

  #check({ lost, marked, choices, lines, amounts }: View, before: View): void {
    if (lost) this.#recordFault(`the focus is lost to ${lost}`)
    const [action = '', code = ''] = this.#done.at(-1)?.split(' ') ?? []
    if (action.startsWith('Arrow') && marked.includes(SIMILAR_PRODUCT)) this.#hasPointedAtOther = true
    for (const { field, text, id, isBeingTyped, isRefused } of choices) {
      const held = this.#names.get(id) ?? ''
      const isConsistent = id ? text.includes(held) : text === '' || isRefused
      if (!isBeingTyped && !isConsistent) this.#recordFault(`${field} shows "${text}" and holds "${held}"`)
      if (held === SIMILAR_PRODUCT && !this.#hasPointedAtOther)
        this.#recordFault(`${field} chooses a product that nobody entered`)
    }
    const hasOther = lines.some(({ goods }) => goods === SIMILAR_PRODUCT)
    if (hasOther && !this.#hasPointedAtOther) this.#recordFault('a line has a product that nobody entered')
    const isOfGoods = choices.some(({ field }) => /prod/i.test(field))
    const changed = amounts.find((amount) => amount.includes(code) && !before.amounts.includes(amount))
    if (isOfGoods && action === 'scan' && changed)
      this.#recordFault(`a scanned code changes an amount to ${changed}`)
  }

  /** Checks that a request has the lines that the form shows. */
  async compare(route: Route): Promise<void> {
    const { items }: { items?: SentItem[] } = route.request().postDataJSON() ?? {}
    const lines = (await readForm(this.#walker.page))?.lines ?? []
    if (!items || lines.length === 0) return
    const shown = lines.map(({ goods, quantity }) => `${Number(quantity)} ${goods}`)
    const sent = items.map(({ product_id, productId, raw_material_id, description, quantity }) => {
      const id = product_id ?? productId ?? raw_material_id
      return `${quantity} ${id ? this.#names.get(id) : `(${description})`}`
    })
    if (`${sent}` !== `${shown}`) this.#recordFault(`sends ${sent} but shows ${shown}`)
  }

  /**
   * Submits the form, filling in the fields that it leads to. Its button must not stay busy once a request
   * has ended.
   */
  async send(isSent: () => boolean): Promise<void> {
    const { page } = this.#walker
    for (let fields = 0; fields < MAX_FIELDS && !isSent(); fields++) {
      if (!(await page.locator(SUBMIT).count())) return
      await page.locator(SUBMIT).last().focus()
      await this.#walker.press(page.locator(SUBMIT).last())
      const isBusy = async () => (await page.locator(`${SUBMIT}[aria-busy]`).count()) > 0
      await waitForValue(isBusy, false).catch(() => this.#recordFault('its button stays busy'))
      if (await isBusy()) return
      await this.#walker.waitUntilLoaded()
      const field = page.locator(`${DIALOG} :is(input, select, textarea):focus`)
      if (isSent() || !(await field.count())) return
      await fillField(this.#walker, field)
      await this.#walker.waitUntilLoaded()
    }
  }
}

const opened = new Set<string>()
const sent = new Set<string>()

async function typeIntoForms(walker: Walker, tab: string): Promise<void> {
  const { page } = walker
  const keyboard = await Keyboard.of(page)
  const answers = new LateAnswers(keyboard)
  await walker.openDialogs(opened, async (kind) => {
    if (!(await page.locator(`${DIALOG} .modal-body :is(input, select, textarea)`).count())) return
    const form = `${tab}, ${kind}`
    const seed = [...kind].reduce((sum, letter) => (sum * 31 + letter.charCodeAt(0)) % 99_991, 7) + 1
    const typist = new Typist(walker, form, keyboard, answers, seed)
    const { onWrite } = walker
    walker.onWrite = async (route) => {
      await typist.compare(route)
      sent.add(form)
      return onWrite(route)
    }
    await chooseListOptions(walker)
    const draw = seededNumbers(seed)
    const hold = async (route: Route) => {
      if (route.request().method() === 'GET') await answers.holdBack(draw(MAX_DELAY_KEYS + 1))
      await route.fallback()
    }
    await page.route('**/api/**', hold)
    const isOpen = await typist.type()
    await page.unroute('**/api/**', hold)
    if (isOpen) await typist.send(() => sent.has(form))
    walker.onWrite = onWrite
  })
}

/**
 * Types and scans into the forms of the selected screens. Fails if a field shows another record than it
 * holds, if a form sends other lines than it shows, or if the focus is lost.
 */
export async function testRandomTyping(isMeant: (screen: string) => boolean): Promise<void> {
  fillCompany()
  const { url } = await startServer()
  await walkTabs(url, typeIntoForms, { isMeant })
  assert.ok(sent.size > 10, `Too few forms were sent: ${[...sent]}`)
  assert.deepEqual(faults, [])
}
