/**
 * Every field that searches for records lists all matches, and the record with exactly the typed code first.
 */
import assert from 'node:assert/strict'
import { it } from 'node:test'
import type { Locator } from 'playwright-core'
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
import { fillRealisticYear } from './demoYear.ts'
import { startServer } from './harness.ts'
import { ctxOf } from './users.ts'
import { chooseListOptions, DIALOG, SCREEN, type Walker, walkTabs } from './walk.ts'

declare function settled(): Promise<void>

const ctx = ctxOf()

/**
 * The code of one record of each kind, and its second number, such as a barcode. Those of all other records
 * begin with the same digits.
 */
const CODE = '7077'
const NUMBER = '8088'
const EXACT_MATCH = 'المقصود'
const RECORDS = 60

/** The full name of one record, with which ten other names begin. */
const SHORT_NAME = 'غيره 1'

/** The name of an archived product and of a disabled warehouse. */
const INACTIVE_NAME = 'متروك'

/**
 * Adds records of each kind. The oldest one has exactly `CODE`, so that it would come last in lists that
 * begin with the latest record.
 */
function fillCompany(): void {
  const warehouse = createWarehouse(ctx, { name: 'المخزن الرئيسي' }).id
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
        items: [{ description: 'توصيل', quantity: 1, [side.rate]: 10 }],
      })
    }
  }
}

fillRealisticYear()
db.transaction(fillCompany)
const { url } = await startServer()

interface Found {
  /** The names in the list after scrolling to its end. */
  names: string[]
  /** The name that the Enter key would choose. */
  taken: string | null | undefined
}

async function search(field: Locator, text: string): Promise<Found> {
  // A list that is still open would hold the rows of an earlier search.
  await field.blur()
  await field.fill(text)
  const list = field.locator('xpath=..').locator('.picker-list')
  await list.filter({ hasNotText: 'جاري البحث...' }).waitFor()
  return list.evaluate(async (element) => {
    const names = () => [...element.querySelectorAll('.picker-name')].map((name) => name.textContent)
    const taken = element.querySelector('[aria-selected=true] .picker-name')?.textContent
    for (let seen = ''; seen !== `${element.scrollHeight} ${names()}`; ) {
      seen = `${element.scrollHeight} ${names()}`
      element.scrollTop = element.scrollHeight
      await new Promise((drawn) => requestAnimationFrame(() => requestAnimationFrame(drawn)))
      await settled()
    }
    return { names: names(), taken }
  })
}

/** All searches look for the first employee. This form edits that employee, who cannot be his own manager. */
const FIELD_WITHOUT_FIRST_EMPLOYEE = 'openEditEmployeeModal of a record: manager_id'

const faults: string[] = []
const searched = new Set<string>()

/** Tests the search fields on screen. Those in table rows are tested once. */
async function tryPickers({ page }: Walker, place: string): Promise<void> {
  const inputs = page.locator(`${(await page.locator(DIALOG).count()) > 0 ? DIALOG : SCREEN} .picker-input`)
  for (const id of await inputs.evaluateAll((all) => all.map((input) => input.id))) {
    const picker = `${place}: ${id.replace(/\d+$/, '')}`
    if (searched.has(picker) || picker.endsWith(FIELD_WITHOUT_FIRST_EMPLOYEE)) continue
    searched.add(picker)
    const field = page.locator(`#${id}`)
    for (const text of [CODE, NUMBER]) {
      const { names, taken } = await search(field, text)
      // Accounts and invoices have no second number.
      if (text === NUMBER && names.length === 0) continue
      const count = new Set(names).size
      if (count !== RECORDS || names.length !== RECORDS) faults.push(`${picker} lists ${count} for ${text}`)
      if (!names[0]?.includes(EXACT_MATCH) || !taken?.includes(EXACT_MATCH))
        faults.push(`${picker} lists ${names[0]} first for ${text}, and takes ${taken}`)
    }
    const { names, taken } = await search(field, SHORT_NAME)
    const isOnlyOne = names.filter((name) => name === SHORT_NAME).length === 1
    // Invoices are listed by number.
    if (!names[0]?.includes(' — ') && (names[0] !== SHORT_NAME || (isOnlyOne && taken !== SHORT_NAME)))
      faults.push(`${picker} lists ${names[0]} first for ${SHORT_NAME}, and takes ${taken}`)
  }
}

/** Forms that show past records and create no new ones. */
const PAST_RECORDS = /Ledger/

/** The form that removes the remaining stock of archived products. */
const REMAINING_STOCK = /openStockMoveModal/

/** Finds forms that offer disabled warehouses or archived products for new records. */
async function findInactiveChoices({ page }: Walker, place: string): Promise<void> {
  if (PAST_RECORDS.test(place)) return
  const listed = page.locator(`${DIALOG} :is(option, label.check)`, { hasText: INACTIVE_NAME })
  if ((await listed.count()) > 0) faults.push(`${place} offers the disabled warehouse`)
  for (const id of await page
    .locator(`${DIALOG} .picker-input`)
    .evaluateAll((all) => all.map(({ id }) => id))) {
    const { names } = await search(page.locator(`#${id}`), INACTIVE_NAME)
    if (names.length > 0 !== REMAINING_STOCK.test(place)) faults.push(`${place}: ${id} offers ${names}`)
  }
}

/** Finds plain lists that grow with the company's records, and therefore need a search. */
async function findLongLists({ page }: Walker, place: string): Promise<void> {
  const lists = page.locator(`${(await page.locator(DIALOG).count()) > 0 ? DIALOG : SCREEN} select`)
  const long = await lists.evaluateAll(
    (all, most) =>
      (all as HTMLSelectElement[]).filter(({ length }) => length >= most).map(({ id, name }) => id || name),
    RECORDS,
  )
  for (const id of long) faults.push(`${place}: ${id} is a long list without a search`)
}

const opened = new Set<string>()

it('search fields list the record with the typed code first, and all other matches after it', async () => {
  await walkTabs(url, async (walker, tab) => {
    await tryPickers(walker, tab)
    await findLongLists(walker, tab)
    await walker.openDialogs(opened, async (kind) => {
      await chooseListOptions(walker)
      await tryPickers(walker, `${tab}, ${kind}`)
      await findInactiveChoices(walker, `${tab}, ${kind}`)
      await findLongLists(walker, `${tab}, ${kind}`)
    })
  })
  assert.ok(searched.size >= 30, `Too few search fields found: ${[...searched]}`)
  assert.deepEqual(faults, [])
})
