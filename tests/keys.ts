/**
 * Types into every form as people do who work without a mouse, and as their scanners do, while answers come late. Which keys
 * come is left to chance, but the same in every run; how fast they are is told to the page, and no matter of the machine.
 */
import assert from 'node:assert/strict'
import type { Page, Route } from 'playwright-core'
import { db } from '../src/db/connections.ts'
import { createProduct } from '../src/stock/products/creation.ts'
import { createInvoice } from '../src/trading/invoices/creation.ts'
import { SIDES } from '../src/trading/sides.ts'
import { fillGrandCompany } from './grandCompany.ts'
import { startServer } from './harness.ts'
import { HAND_MS, Keyboard, SHIFT } from './keyboard.ts'
import { numbersFrom, pick } from './random.ts'
import { becomes } from './until.ts'
import { ctxOf } from './users.ts'
import { answer, chooseLists, DIALOG, SUBMIT, type Walker, walkTabs } from './walk.ts'

/** So often somebody does something in a form, and where he chooses records in it. */
const TIMES = 12
const TIMES_WITH_CHOICES = 45
/** An answer is held back while so many keys are pressed at most. */
const LATEST_KEYS = 4
/** More fields than any form asks for. */
const MOST_FIELDS = 30

/** Whoever has each of these codes. Nobody has the last one, but another product's only begins so. */
const KNOWN = ['7077', '7088']
const UNKNOWN = '7099'
const NOT_MEANT = 'ظظظ'

const ctx = ctxOf()
const WAREHOUSES = () => db.all<{ id: string }>('SELECT id FROM warehouses').map(({ id }) => id)

function addProduct(sku: string, name: string): void {
  const warehouse_ids = WAREHOUSES()
  const goods = { warehouse_ids, warehouse_id: warehouse_ids[0], stock_quantity: 1000, cost_price: 5 }
  createProduct(ctx, { ...goods, sku, name, sale_price: 9, item_type: 'RAW_MATERIAL' })
}

function fillCompany(): void {
  fillGrandCompany()
  for (const code of KNOWN) addProduct(code, `صنف ${code}`)
  addProduct(`${UNKNOWN}1`, NOT_MEANT)
  for (const side of [SIDES.sales, SIDES.purchases])
    for (const invoice_number of KNOWN)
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

/** What somebody does, and how often compared with the rest. */
const HABITS = {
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
const ACTS = Object.entries(HABITS).flatMap(([act, often]) => Array<string>(often).fill(act))

/** Answers that come some keys late. */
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

  /** Lets all of them arrive as long as somebody waits for them instead of typing. */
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
  /** Whether somebody is in it, or the Enter key still waits for its rows. */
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
  /** What it says that it is about. */
  goods: string
  quantity: string
}

/** What somebody sees of the form that he is typing into. */
interface View {
  /** What is wrong with the place where the next key goes. */
  lost: string
  /** Whether the next Enter key would leave the form. */
  isLeaving: boolean
  hasOpenList: boolean
  /** What is pointed at in an open list. */
  marked: string
  choices: Choice[]
  lines: Line[]
  amounts: string[]
}

/** Null once the form is closed. What has lost its place on screen loses the focus with the next frame. */
const look = (page: Page): Promise<View | null> =>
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

/** One form under somebody's hands. */
class Typist {
  readonly #walker: Walker
  readonly #form: string
  readonly #keyboard: Keyboard
  readonly #answers: LateAnswers
  readonly #draw: (below: number) => number
  readonly #newCode: string
  #names = new Map<string, string>()
  #done: string[] = []
  readonly #blamed = new Set<string>()
  #hasPointedAtOther = false

  constructor(walker: Walker, form: string, keyboard: Keyboard, answers: LateAnswers, seed: number) {
    this.#walker = walker
    this.#form = form
    this.#keyboard = keyboard
    this.#answers = answers
    this.#draw = numbersFrom(seed)
    this.#newCode = String(800_000 + seed)
  }

  /** Whatever is wrong stays so for a while. */
  #blame(fault: string): void {
    if (this.#blamed.has(fault)) return
    this.#blamed.add(fault)
    faults.push(`${this.#form}: ${fault} after ${this.#done.slice(-6).join(', ')}`)
  }

  /** Presses what chance wants, and looks at the form after each key or scan. */
  async type(): Promise<boolean> {
    // A colleague adds it while the form is open.
    addProduct(this.#newCode, `صنف ${this.#newCode}`)
    this.#names = new Map(db.all<{ id: string; name: string }>(NAMES).map(({ id, name }) => [id, name]))
    let before = await look(this.#walker.page)
    const most = before?.choices.length ? TIMES_WITH_CHOICES : TIMES
    while (before && this.#done.length < most) {
      await this.#act(before)
      const after = await look(this.#walker.page)
      if (after) this.#check(after, before)
      before = after
    }
    await this.#settle()
    return before !== null
  }

  async #act({ isLeaving, hasOpenList, choices }: View): Promise<void> {
    const keyboard = this.#keyboard
    // Leaving a form, and what becomes of it then, is another matter.
    const acts = ACTS.filter(
      (one) => (one !== 'Escape' || hasOpenList) && (choices.length > 0 || !['go', 'search'].includes(one)),
    )
    const act = isLeaving ? 'Tab' : pick(acts, this.#draw)
    const codes = act === 'search' ? KNOWN : [...KNOWN, this.#newCode, UNKNOWN]
    const code = pick(codes, this.#draw)
    this.#done.push(act === 'scan' || act === 'search' ? `${act} ${code}` : act)
    if (act === 'back') await keyboard.press('Tab', HAND_MS, SHIFT)
    else if (act === 'scan') await keyboard.scan(code)
    else if (act === 'go') await this.#goToChoice(choices)
    else if (act === 'search') await this.#search(code, choices)
    else await keyboard.press(act)
  }

  /** Comes back to where a record is chosen. */
  async #goToChoice(choices: readonly Choice[]): Promise<string> {
    const { field } = pick(choices, this.#draw)
    await this.#walker.page.locator(`#${field}`).evaluate((input: HTMLInputElement) => input.select())
    return field
  }

  /** Points at something in the list that is there before it shows what was typed last, and takes it. */
  async #search(code: string, choices: readonly Choice[]): Promise<void> {
    const { page } = this.#walker
    const keyboard = this.#keyboard
    const searched = await this.#goToChoice(choices)
    await keyboard.press('ArrowDown')
    await this.#settle()
    await keyboard.type(code)
    await keyboard.press('ArrowDown')
    const pointed = await look(page)
    if (pointed?.marked.includes(NOT_MEANT)) this.#hasPointedAtOther = true
    await keyboard.press('Enter')
    await this.#settle()
    const taken = (await look(page))?.choices.find(({ field }) => field === searched)
    if (!pointed?.marked || !taken?.id) return
    const isSame = taken.text.includes(pointed.marked) || pointed.marked.includes(taken.text)
    if (!isSame) this.#blame(`takes ${taken.text} for ${pointed.marked}`)
  }

  #settle(): Promise<void> {
    return this.#answers.rest(() => this.#walker.loaded())
  }

  #check({ lost, marked, choices, lines, amounts }: View, before: View): void {
    if (lost) this.#blame(`the focus is lost to ${lost}`)
    const [act = '', code = ''] = this.#done.at(-1)?.split(' ') ?? []
    if (act.startsWith('Arrow') && marked.includes(NOT_MEANT)) this.#hasPointedAtOther = true
    for (const { field, text, id, isBeingTyped, isRefused } of choices) {
      const held = this.#names.get(id) ?? ''
      const isSo = id ? text.includes(held) : text === '' || isRefused
      if (!isBeingTyped && !isSo) this.#blame(`${field} shows "${text}" and holds "${held}"`)
      if (held === NOT_MEANT && !this.#hasPointedAtOther) this.#blame(`${field} takes what nobody means`)
    }
    const hasOther = lines.some(({ goods }) => goods === NOT_MEANT)
    if (hasOther && !this.#hasPointedAtOther) this.#blame('a line has what nobody means')
    const isOfGoods = choices.some(({ field }) => /prod/i.test(field))
    const changed = amounts.find((amount) => amount.includes(code) && !before.amounts.includes(amount))
    if (isOfGoods && act === 'scan' && changed) this.#blame(`${changed} is taken for an amount`)
  }

  /** What is sent has the lines that are on screen. */
  async compare(route: Route): Promise<void> {
    const { items }: { items?: SentItem[] } = route.request().postDataJSON() ?? {}
    const lines = (await look(this.#walker.page))?.lines ?? []
    if (!items || lines.length === 0) return
    const shown = lines.map(({ goods, quantity }) => `${Number(quantity)} ${goods}`)
    const sent = items.map(({ product_id, productId, raw_material_id, description, quantity }) => {
      const id = product_id ?? productId ?? raw_material_id
      return `${quantity} ${id ? this.#names.get(id) : `(${description})`}`
    })
    if (`${sent}` !== `${shown}`) this.#blame(`${sent} is sent for ${shown}`)
  }

  /** Sends the form, going where it leads: it never stays at work without anything under way. */
  async send(isSent: () => boolean): Promise<void> {
    const { page } = this.#walker
    for (let fields = 0; fields < MOST_FIELDS && !isSent(); fields++) {
      if (!(await page.locator(SUBMIT).count())) return
      await page.locator(SUBMIT).last().focus()
      await this.#walker.press(page.locator(SUBMIT).last())
      const isAtWork = async () => (await page.locator(`${SUBMIT}[aria-busy]`).count()) > 0
      await becomes(isAtWork, false).catch(() => this.#blame('it stays at work'))
      if (await isAtWork()) return
      await this.#walker.loaded()
      const field = page.locator(`${DIALOG} :is(input, select, textarea):focus`)
      if (isSent() || !(await field.count())) return
      await answer(this.#walker, field)
      await this.#walker.loaded()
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
    await chooseLists(walker)
    const draw = numbersFrom(seed)
    const hold = async (route: Route) => {
      if (route.request().method() === 'GET') await answers.holdBack(draw(LATEST_KEYS + 1))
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
 * Whatever is typed or scanned into the forms of these screens, each shows what it holds, sends what it shows, and keeps the
 * focus.
 */
export async function tryKeys(isMeant: (screen: string) => boolean): Promise<void> {
  fillCompany()
  const { url } = await startServer()
  await walkTabs(url, typeIntoForms, { isMeant })
  assert.ok(sent.size > 10, `Only these were sent: ${[...sent]}`)
  assert.deepEqual(faults, [])
}
