/**
 * Opens every form for a stored record and saves it without changes: nothing may change in the database. Then
 * adds a remark while the lists that the form chooses from fail to load: only the remark may change.
 */
import assert from 'node:assert/strict'
import { it } from 'node:test'
import type { Page, Route } from 'playwright-core'
import { db } from '../src/db/connections.ts'
import { syncBomCostToProduct } from '../src/manufacturing/bills/costSync.ts'
import { fillCompanyWithLongTexts } from './companyWithLongTexts.ts'
import { ctxOf, PASSWORD, startServer } from './harness.ts'
import { CONTROLS, DIALOG, SCREEN, type Walker, walkTabs } from './walk.ts'

type Row = Readonly<Record<string, unknown>>
type Rows = ReadonlyMap<unknown, Row>

const REMARK = 'بعد المراجعة'

fillCompanyWithLongTexts()
// Records refer to products, accounts and departments that have changed since.
for (const change of [
  "products SET item_type = 'PACKAGING' WHERE id IN (SELECT raw_material_id FROM bom_items)",
  "accounts SET is_active = 0 WHERE id IN (SELECT account_id FROM journal_lines JOIN journal_entries entry ON entry.id = entry_id WHERE entry.status = 'DRAFT')",
  'departments SET is_active = 0',
])
  db.run(`UPDATE ${change}`)
for (const { id } of db.all<{ id: string }>('SELECT id FROM boms')) syncBomCostToProduct(ctxOf(), id)

const { url, api } = await startServer()
// Otherwise the daily backup is due after 30 seconds, and adds a row to the audit trail while a form is being saved.
await api('POST', 'storage/backup')
// The first request for each of these creates rows.
for (const path of ['leave-balances?year=2026', 'reports/income-statement'])
  await api('GET', `tenant/${path}`)

/** All tables, except for stored responses to forms, which the server adds for each form. */
const tables = db
  .all<{ name: string }>("SELECT name FROM sqlite_schema WHERE type = 'table' AND name <> 'form_answers'")
  .map(({ name }) => name)

const rowsOf = (table: string): Rows =>
  new Map(db.all<Row>(`SELECT rowid AS place, * FROM "${table}"`).map((row) => [row.id ?? row.place, row]))

/** Changes when another process writes to the database file. */
const version = () => db.get<{ data_version: number }>('PRAGMA data_version')?.data_version

let read = { version: version(), rows: tables.map(rowsOf) }

function allRows(): readonly Rows[] {
  if (read.version !== version()) read = { version: version(), rows: tables.map(rowsOf) }
  return read.rows
}

/** Columns that show that a user has changed the record. */
const CHANGE_COLUMNS = ['id', 'updated_at', 'is_manual_adjustment', 'is_chosen']

/**
 * Describes the changes in a table, except for a remark and the columns that change with it. Lines that are
 * written again must have the same values.
 */
function changesIn(table: string, before: Rows, now: Rows, remark?: string): string[] {
  if (before === now || (remark && /audit/.test(table))) return []
  const gone = [...before].filter(([id]) => !now.has(id)).map(([, row]) => row)
  const added = [...now].filter(([id]) => !before.has(id)).map(([, row]) => row)
  if (gone.length !== added.length || (gone.length > 0 && !remark))
    return [`${table}: ${gone.length} rows gone, ${added.length} added`]
  const kept = [...now].filter(([id]) => before.has(id)).map(([id, row]) => [before.get(id), row])
  const changes = [...kept, ...gone.map((row, i) => [row, added[i]])].flatMap(([old = {}, row = {}]) =>
    Object.entries(row)
      .filter(([name, value]) => !isSame(old[name], value) && !isExpected(name, value, remark))
      .map(([name, value]) => `${name}: ${old[name]} → ${value}`),
  )
  return changes.length > 0 ? [`${table}: ${changes.slice(0, 5).join(', ')}`] : []
}

const isExpected = (name: string, value: unknown, remark?: string): boolean =>
  name === 'place' ||
  (remark !== undefined && (CHANGE_COLUMNS.includes(name) || String(value).includes(remark)))

/**
 * The cost of a manufactured product is computed again when its bill is saved, and may have a rounding error.
 */
function isSame(a: unknown, b: unknown): boolean {
  if (typeof a === 'number' && typeof b === 'number') return Math.abs(a - b) <= 1e-9 * Math.abs(a)
  return a === b || (Buffer.isBuffer(a) && Buffer.isBuffer(b) && a.equals(b))
}

const faults: string[] = []
const storedForms = new Set<string>()
let lastSave = Promise.resolve()

/** Passes a form on to the server and checks the database before and after. Handles one form at a time. */
function save(route: Route, form: string, remark?: string): Promise<void> {
  const work = async () => {
    const before = allRows()
    const response = await route.fetch()
    const changes = allRows().flatMap((now, i) =>
      changesIn(tables[i] as string, before[i] as Rows, now, remark),
    )
    faults.push(...changes.map((change) => `${form}${remark ? ' with a remark' : ''}: ${change}`))
    await route.fulfill({ response })
  }
  lastSave = lastSave.then(work, work)
  return lastSave
}

/** Submits a form. Returns whether it belongs to a stored record: only such forms reach the server. */
async function send(walker: Walker, form: string, submit: string, remark?: string): Promise<boolean> {
  let isStored = false
  const refuse = walker.onWrite
  walker.onWrite = (route) => {
    if (route.request().method() !== 'PUT') return refuse(route)
    isStored = true
    return save(route, form, remark)
  }
  await walker.press(walker.page.locator(submit))
  walker.onWrite = refuse
  return isStored
}

const SUBMIT = '.modal-footer [type=submit]'
const FIELDS = '.modal-body :is(textarea, select, input:not([type=password], [type=hidden])):visible'
/** The fields for a remark: notes, or else the last text field. */
const NOTES = '.modal-body :is(textarea, [name*=note], [name*=desc]):not(td *):visible'
const TEXTS = '.modal-body input[type=text]:not(.num, .code, .picker-input, td *):visible'

const LISTS = /\/api\/tenant\/[\w-]+(\?.*)?$/

/**
 * Fills in the manager's password and the reason that some changes require. Returns the reason, if one was
 * needed.
 */
async function giveReasons(page: Page): Promise<string | undefined> {
  let reason: string | undefined
  for (const field of await page
    .locator(`${TEXTS}:required, .modal-body input[type=password]:required:visible`)
    .all()) {
    if ((await field.inputValue()) !== '') continue
    const isPassword = (await field.getAttribute('type')) === 'password'
    if (!isPassword) reason = REMARK
    await field.fill(isPassword ? PASSWORD : REMARK)
  }
  return reason
}

/**
 * Saves the open form without changes, and then with a remark. Returns whether it belongs to a stored record.
 */
async function saveDialog(walker: Walker, form: string, open: () => Promise<void>): Promise<boolean> {
  const { page } = walker
  if ((await page.locator(SUBMIT).count()) === 0 || (await page.locator(FIELDS).count()) === 0) return false
  const title = await page.locator('.modal-title').textContent()
  const reason = await giveReasons(page)
  if (!(await send(walker, form, SUBMIT, reason))) {
    const marked = await page.locator('[aria-invalid=true]').evaluateAll((all) => all.map(({ id }) => id))
    if (title?.includes('تعديل')) faults.push(`${form} cannot be saved as it is: ${marked}`)
    return false
  }
  storedForms.add(form)
  await walker.returnToTab()
  await page.route(LISTS, (route) => route.fulfill({ status: 403, json: { success: false, message: 'لا.' } }))
  await open()
  await page.unroute(LISTS)
  // Some forms don't open without their lists.
  if ((await page.locator(SUBMIT).count()) === 0) await open()
  const text = page.locator((await page.locator(NOTES).count()) > 0 ? NOTES : TEXTS).last()
  if ((await text.count()) > 0) {
    await giveReasons(page)
    await text.fill(`${await text.inputValue()} ${REMARK}`)
    if (!(await send(walker, form, SUBMIT, REMARK))) faults.push(`${form} cannot be saved with a remark`)
  }
  return true
}

/**
 * Controls that lead to no form of a stored record, and those already tried for records in the same state.
 */
const controlsWithoutRecord = new Set<string>()
const innerControlsWithoutRecord = new Set<string>()
const tried = new Set<string>()

async function saveForms(walker: Walker, tab: string): Promise<void> {
  const { page } = walker
  const onScreen = `${SCREEN} form [type=submit]:visible`
  for (let i = await page.locator(onScreen).count(); i > 0; i--)
    await send(walker, `${tab}, form ${i}`, `${onScreen} >> nth=${i - 1}`)

  const controls = walker.eachControl(
    `${SCREEN} ${CONTROLS}`,
    ({ kind, state }) => !controlsWithoutRecord.has(kind) && !tried.has(`${kind} ${state}`),
  )
  for await (const { kind, state, press } of controls) {
    tried.add(`${kind} ${state}`)
    await press()
    const isStored = (await saveDialog(walker, kind, press)) || (await saveFormsBehind(walker, kind, press))
    if (!isStored) controlsWithoutRecord.add(kind)
    await walker.returnToTab()
  }
}

/** Saves forms that open from the details of a record. */
async function saveFormsBehind(walker: Walker, shown: string, show: () => Promise<void>): Promise<boolean> {
  let isStored = false
  const seen = new Set<string>()
  const controls = walker.eachControl(
    `${DIALOG}:not(:has(${SUBMIT})) ${CONTROLS}`,
    ({ kind }) => !innerControlsWithoutRecord.has(kind) && !seen.has(kind),
  )
  for await (const { kind, press } of controls) {
    const form = `${shown} > ${kind}`
    seen.add(kind)
    await press()
    const open = async () => {
      await show()
      await press()
    }
    if (await saveDialog(walker, form, open)) isStored = true
    else innerControlsWithoutRecord.add(kind)
    await walker.returnToTab()
    await show()
  }
  return isStored
}

it('saving a form without changes leaves the database as it was', async () => {
  await walkTabs(url, saveForms)
  assert.ok(storedForms.size > 15, `Too few forms found: ${[...storedForms]}`)
  assert.deepEqual(faults, [])
})
