/**
 * Searches for records in every field that offers them: it must list all matches, and the record with exactly the
 * typed code first.
 */
import type { Page } from 'playwright-core'
import { db } from '../src/db/connections.ts'
import { createEmployee } from '../src/hr/employees/maintenance.ts'
import { createAccount } from '../src/ledger/chart/maintenance.ts'
import { createBom } from '../src/manufacturing/bills/maintenance.ts'
import { CUSTOMERS, SUPPLIERS } from '../src/parties/kinds.ts'
import { createParty } from '../src/parties/maintenance.ts'
import { createProduct } from '../src/stock/products/creation.ts'
import { toggleProductActive } from '../src/stock/products/maintenance.ts'
import { createWarehouse, toggleWarehouseActive } from '../src/stock/warehouses/maintenance.ts'
import { createInvoice } from '../src/trading/invoices/creation.ts'
import { SIDES } from '../src/trading/sides.ts'
import { ctxOf } from './users.ts'
import { LONGEST_MS } from './waiting.ts'
import { DIALOG, SCREEN, type Walker } from './walk.ts'

declare function settled(): Promise<void>

const ctx = ctxOf()

/**
 * The code of one record of each kind, and its second number, such as a barcode. Those of all other records
 * begin with the same digits.
 */
export const CODE = '7077'
const NUMBER = '8088'
const EXACT_MATCH = 'المقصود'
const RECORDS = 60

/** The full name of one record, with which ten other names begin. */
const SHORT_NAME = 'غيره 1'

/** No record has this name, but parts of it: "غيره 10". */
const UNKNOWN_NAME = 'غيره 0'

/** Most records have it in their names. */
const MANY_NAMES = 'غيره'

/** The name of an archived product and of a disabled warehouse. A search for `SHORT_NAME` finds it too. */
const INACTIVE_NAME = `${SHORT_NAME} متروك`

/**
 * Adds records of each kind. The oldest one has exactly `CODE`, so that it would come last in lists that
 * begin with the latest record.
 */
export function addSearchedRecords(): void {
  // Forms propose the default warehouse, and issues offer only the products in it.
  const warehouse = createWarehouse(ctx, { name: 'المخزن الرئيسي', is_default: true }).id
  const goods = { warehouse_ids: [warehouse], warehouse_id: warehouse, stock_quantity: 5 }
  // Prices and quantities must not match a search for a code.
  const sugar = createProduct(ctx, {
    ...goods,
    name: 'سكر',
    sale_price: 7077,
    cost_price: 7077,
    stock_quantity: 7077,
  })
  const old = {
    warehouse: createWarehouse(ctx, { name: INACTIVE_NAME }),
    product: createProduct(ctx, { name: INACTIVE_NAME }),
  }
  toggleWarehouseActive(ctx, old.warehouse.id, false)
  // The account of the warehouse stays active, so searches may find it: give it another name.
  db.run("UPDATE accounts SET name_ar = 'بضاعة قديمة', name_en = '' WHERE name_ar = ?", INACTIVE_NAME)
  toggleProductActive(ctx, old.product.id, false)
  for (let i = 0; i < RECORDS; i++) {
    const rest = i === 0 ? '' : String(10 + i)
    const name = i === 0 ? EXACT_MATCH : `غيره ${i}`
    const [code, number] = [CODE + rest, NUMBER + rest]
    createAccount(ctx, { code, name_ar: name, type: 'ASSET' })
    createEmployee(ctx, { code, name, national_id: number, hire_date: '2020-01-01' })
    const product = createProduct(ctx, {
      ...goods,
      sku: code,
      name,
      barcode: number,
      item_type: 'FINISHED_GOODS',
    })
    createBom(ctx, {
      code: `B${code}`,
      name,
      finishedProductId: product.id,
      yieldQuantity: 1,
      outputUnit: 'piece',
      items: [{ rawMaterialId: sugar.id, quantity: 1 }],
    })
    for (const [side, kind] of [
      [SIDES.sales, CUSTOMERS],
      [SIDES.purchases, SUPPLIERS],
    ] as const) {
      const party = createParty(ctx, kind, { code, name, tax_number: number })
      createInvoice(ctx, side, {
        invoice_number: code,
        [side.partyId]: party.id,
        invoice_date: '2026-03-01',
        auto_post: true,
        items: [{ description: 'توصيل', quantity: 1, [side.priceColumn]: 10 }],
      })
    }
  }
}

interface Found {
  /** The names in the list. After a search for `CODE`, it is scrolled to its end. */
  names: string[]
  /** The name that the Enter key would choose. */
  taken: string | undefined
}

/** Types a text into a search field, and waits for the list. */
const search = (page: Page, id: string, text: string): Promise<Found> =>
  page.evaluate(
    async ({ id, text, scrolls, longestMs }) => {
      const field = document.querySelector(`#${id}`) as HTMLInputElement
      const list = document.querySelector(`#${id}-list`) as HTMLElement
      const names = () => [...list.querySelectorAll('.picker-name')].map((name) => name.textContent)
      const drawn = async () => {
        await settled()
        await new Promise((next) => requestAnimationFrame(() => setTimeout(next)))
      }
      // A list that is still open would hold the rows of an earlier search.
      field.blur()
      field.focus()
      field.value = text
      field.dispatchEvent(new Event('input', { bubbles: true }))
      await drawn()
      const end = performance.now() + longestMs
      while (list.textContent.includes('جاري البحث...') && performance.now() < end)
        await new Promise((next) => setTimeout(next, 50))
      const taken = list.querySelector('[aria-selected=true] .picker-name')?.textContent
      for (let height = 0; scrolls && height < list.scrollHeight; ) {
        height = list.scrollHeight
        list.scrollTop = height
        await drawn()
        await drawn()
      }
      return { names: names(), taken }
    },
    { id, text, scrolls: text === CODE, longestMs: LONGEST_MS },
  )

/** Leaves a search field, as with the Tab key. Returns whether its text is accepted. */
const leave = (page: Page, id: string): Promise<boolean> =>
  page.evaluate(async (id) => {
    document.getElementById(id)?.blur()
    await settled()
    return document.getElementById(id)?.ariaInvalid !== 'true'
  }, id)

/**
 * Types a text and leaves the field while the list is loading, or after scrolling to the end of the list, whose next
 * part is loading. Returns whether the field has stopped searching.
 */
async function leaveWhileLoading(page: Page, id: string, isAtEnd: boolean): Promise<boolean> {
  if (isAtEnd) await search(page, id, MANY_NAMES)
  const isFree = page.evaluate(
    async ({ id, text }) => {
      const field = document.querySelector(`#${id}`) as HTMLInputElement
      const list = document.querySelector(`#${id}-list`) as HTMLElement
      const { fetch } = globalThis
      const answers = Promise.withResolvers<void>()
      globalThis.fetch = async (...asked) => {
        await answers.promise
        return fetch(...asked)
      }
      field.focus()
      if (text) field.value = text
      if (text) field.dispatchEvent(new Event('input', { bubbles: true }))
      else list.scrollTop = list.scrollHeight
      // The page notices the end of the list one frame later.
      for (let frame = 0; frame < 2; frame++)
        await new Promise((next) => requestAnimationFrame(() => setTimeout(next)))
      field.blur()
      globalThis.fetch = fetch
      answers.resolve()
      await settled()
      return field.ariaBusy !== 'true'
    },
    { id, text: isAtEnd ? '' : MANY_NAMES },
  )
  // A frozen page never answers.
  const limit = new Promise<never>((_, reject) => {
    setTimeout(reject, LONGEST_MS, new Error(`Leaving ${id} freezes the page.`)).unref()
  })
  return Promise.race([isFree, limit])
}

/** Leaving a field with only a blank restores its choice. */
const restoreChoice = (page: Page, id: string): Promise<void> =>
  page.evaluate((id) => {
    const field = document.querySelector(`#${id}`) as HTMLInputElement
    field.focus()
    field.value = ' '
    field.dispatchEvent(new Event('input', { bubbles: true }))
    field.blur()
  }, id)

/** All searches look for the first employee. This form edits that employee, who cannot be his own manager. */
const FIELD_WITHOUT_FIRST_EMPLOYEE = 'openEditEmployeeModal of a record: manager_id'

/** Forms that show past records and create no new ones. */
const PAST_RECORDS = /Ledger/

/** The form that removes the remaining stock of archived products. */
const REMAINING_STOCK = /openStockMoveModal/

export const pickerFaults: string[] = []
export const searched = new Set<string>()
/** The search fields that have been left with the whole name of a record. */
export const chosenByName = new Set<string>()

/** What `searchPickers` reads of a screen or dialog. */
interface Offered {
  /** The ids of the search fields. */
  pickers: string[]
  /** Plain lists that grow with the company's records, and therefore need a search. */
  longLists: string[]
  isDialog: boolean
  hasInactiveWarehouse: boolean
}

const readOffered = ({ page }: Walker): Promise<Offered> =>
  page.evaluate(
    ({ dialog, screen, inactiveName, most }) => {
      const open = document.querySelector(dialog)
      const place = open ?? document.querySelector(screen) ?? document.body
      const options = [...place.querySelectorAll('option, label.check')]
      return {
        pickers: [...place.querySelectorAll('.picker-input')].map(({ id }) => id),
        longLists: [...place.querySelectorAll('select')]
          .filter(({ length }) => length >= most)
          .map(({ id, name }) => id || name),
        isDialog: open !== null,
        hasInactiveWarehouse: options.some(({ textContent }) => textContent.includes(inactiveName)),
      }
    },
    { dialog: DIALOG, screen: SCREEN, inactiveName: INACTIVE_NAME, most: RECORDS },
  )

/** Tests the search fields on screen or in the open dialog. Those in table rows are tested once. */
export async function searchPickers(walker: Walker, place: string): Promise<void> {
  const { pickers, longLists, isDialog, hasInactiveWarehouse } = await readOffered(walker)
  for (const id of longLists) pickerFaults.push(`${place}: ${id} is a long list without a search`)
  const isForNewRecords = isDialog && !PAST_RECORDS.test(place)
  if (isForNewRecords && hasInactiveWarehouse) pickerFaults.push(`${place} offers the disabled warehouse`)
  for (const id of pickers) {
    const picker = `${place}: ${id.replace(/\d+$/, '')}`
    if (searched.has(picker) || picker.endsWith(FIELD_WITHOUT_FIRST_EMPLOYEE)) continue
    searched.add(picker)
    const { page } = walker
    checkCode(picker, await search(page, id, CODE))
    checkNumber(picker, await search(page, id, NUMBER))
    const found = await search(page, id, SHORT_NAME)
    checkName(picker, found)
    const { taken } = await search(page, id, UNKNOWN_NAME)
    if (taken) pickerFaults.push(`${picker} takes ${taken} for ${UNKNOWN_NAME}`)
    const many = await search(page, id, MANY_NAMES)
    if (many.taken && many.taken !== many.names[0])
      pickerFaults.push(`${picker} takes ${many.taken} for ${MANY_NAMES}, and lists ${many.names[0]} first`)
    const inactive = found.names.filter((name) => name.includes(INACTIVE_NAME))
    if (isForNewRecords && inactive.length > 0 !== REMAINING_STOCK.test(place))
      pickerFaults.push(`${picker} offers ${inactive}`)
    // Another name for each field, because some forms refuse the same record twice.
    const name = `غيره ${10 + (searched.size % 40)}`
    const { names } = await search(page, id, name)
    if (names.filter((one) => one === name).length === 1) {
      chosenByName.add(picker)
      if (!(await leave(page, id)))
        pickerFaults.push(`${picker} does not choose ${name} when the user leaves it`)
    }
    for (const isAtEnd of [false, true])
      if (!(await leaveWhileLoading(page, id, isAtEnd)))
        pickerFaults.push(`${picker} keeps searching after the user has left it`)
    await restoreChoice(page, id)
  }
}

function checkCode(picker: string, found: Found): void {
  const count = new Set(found.names).size
  if (count !== RECORDS || found.names.length !== RECORDS)
    pickerFaults.push(`${picker} lists ${count} for ${CODE}`)
  checkFirst(picker, CODE, found)
}

function checkNumber(picker: string, found: Found): void {
  // Accounts and invoices have no second number.
  if (found.names.length === 0) return
  if (found.names.length === 1) pickerFaults.push(`${picker} lists only one for ${NUMBER}`)
  checkFirst(picker, NUMBER, found)
}

function checkFirst(picker: string, text: string, { names: [first], taken }: Found): void {
  if (!first?.includes(EXACT_MATCH) || !taken?.includes(EXACT_MATCH))
    pickerFaults.push(`${picker} lists ${first} first for ${text}, and takes ${taken}`)
}

function checkName(picker: string, { names, taken }: Found): void {
  const [first] = names
  const isOnlyOne = names.filter((name) => name === SHORT_NAME).length === 1
  // Invoices are listed by number.
  if (first?.includes(' — ')) return
  if (first !== SHORT_NAME || (isOnlyOne && taken !== SHORT_NAME))
    pickerFaults.push(`${picker} lists ${first} first for ${SHORT_NAME}, and takes ${taken}`)
}
