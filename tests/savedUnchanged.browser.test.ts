/**
 * Opens every form for a stored record and saves it without changes: nothing may change in the database. Then
 * adds a remark while the lists that the form chooses from fail to load: only the remark may change.
 */
import assert from 'node:assert/strict'
import { it } from 'node:test'
import type { APIResponse, Route } from 'playwright-core'
import { db } from '../src/db/connections.ts'
import { syncBomCostToProduct } from '../src/manufacturing/bills/costSync.ts'
import { fillCompanyWithLongTexts } from './companyWithLongTexts.ts'
import { ctxOf, PASSWORD, startServer } from './harness.ts'
import { CONTROLS, type Control, DIALOG, SCREEN, type Walker, walkTabs } from './walk.ts'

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

/**
 * All tables, except for stored responses to forms, which the server adds for each form, and notifications, which it updates
 * some seconds after a change.
 */
const tables = db
  .all<{ name: string }>(
    "SELECT name FROM sqlite_schema WHERE type = 'table' AND name NOT IN ('form_answers', 'notifications')",
  )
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

/** Passes a form on to the server and checks the database before and after. */
async function save(route: Route, form: string, remark?: string): Promise<APIResponse> {
  const before = allRows()
  const response = await route.fetch()
  const changes = allRows().flatMap((now, i) =>
    changesIn(tables[i] as string, before[i] as Rows, now, remark),
  )
  faults.push(...changes.map((change) => `${form}${remark ? ' with a remark' : ''}: ${change}`))
  return response
}

/**
 * Submits a form. Returns the path of the stored record that it belongs to. Forms for new records never reach the
 * server.
 */
async function send(
  walker: Walker,
  form: string,
  submit: string,
  remark?: string,
): Promise<string | undefined> {
  let record: string | undefined
  const refuse = walker.onWrite
  walker.onWrite = async (route) => {
    const request = route.request()
    if (request.method() !== 'PUT') return refuse(route)
    record = new URL(request.url()).pathname
    const response = await save(route, form, remark)
    // A dialog that has been saved would load the lists behind it again, which takes longer than all else.
    return submit === SUBMIT ? refuse(route) : route.fulfill({ response })
  }
  await walker.press(walker.page.locator(submit))
  walker.onWrite = refuse
  return record
}

const SUBMIT = '.modal-footer [type=submit]'

/**
 * Fills in the manager's password and the reason that some changes require, and adds the remark to the notes, or
 * else to the last text field. Returns undefined if no form with fields is open.
 */
const fillForm = ({ page }: Walker, remark?: string) =>
  page.evaluate(
    ([submit, password, reason, added]) => {
      const visible = (selector: string) =>
        [...document.querySelectorAll<HTMLInputElement>(`.modal-body ${selector}`)].filter((field) =>
          field.checkVisibility(),
        )
      const write = (field: HTMLInputElement, text: string) => {
        field.value = text
        field.dispatchEvent(new Event('input', { bubbles: true }))
      }
      const fields = visible(':is(textarea, select, input:not([type=password], [type=hidden]))')
      if (!document.querySelector(submit) || fields.length === 0) return undefined
      const texts = visible('input[type=text]:not(.num, .code, .picker-input, td *)')
      const reasons = texts.filter((field) => field.required && !field.value)
      for (const field of reasons) write(field, reason)
      for (const field of visible('input[type=password]:required')) write(field, password)
      const notes = visible(':is(textarea, [name*=note], [name*=desc]):not(td *)')
      const field = (notes.length > 0 ? notes : texts).at(-1)
      if (added && field) write(field, `${field.value} ${added}`)
      return {
        title: document.querySelector('.modal-title')?.textContent ?? '',
        reason: reasons.length > 0 ? reason : undefined,
        hasRemark: Boolean(added && field),
      }
    },
    [SUBMIT, PASSWORD, REMARK, remark] as const,
  )

const LISTS = /\/api\/tenant\/[\w-]+(\?.*)?$/
/** The paths of records, each with the title of its form. */
const savedForms = new Set<string>()

/**
 * Saves the open form without changes. Then opens it again to save it with a remark, once for each record. Returns
 * whether it belongs to a stored record.
 */
async function saveDialog(walker: Walker, form: string, open: () => Promise<void>): Promise<boolean> {
  const { page } = walker
  const filled = await fillForm(walker)
  if (!filled) return false
  const record = await send(walker, form, SUBMIT, filled.reason)
  if (!record) {
    const marked = await page.locator('[aria-invalid=true]').evaluateAll((all) => all.map(({ id }) => id))
    if (filled.title.includes('تعديل')) faults.push(`${form} cannot be saved as it is: ${marked}`)
    return false
  }
  storedForms.add(form)
  if (savedForms.has(`${record} ${filled.title}`)) return true
  savedForms.add(`${record} ${filled.title}`)
  await walker.returnToTab()
  await page.route(LISTS, (route) => route.fulfill({ status: 403, json: { success: false, message: 'لا.' } }))
  await open()
  await page.unroute(LISTS)
  let again = await fillForm(walker, REMARK)
  if (!again) {
    // Some forms don't open without their lists.
    await open()
    again = await fillForm(walker, REMARK)
  }
  if (again?.hasRemark && !(await send(walker, form, SUBMIT, REMARK)))
    faults.push(`${form} cannot be saved with a remark`)
  return true
}

/** Buttons with these icons print, export or reload data, which takes long. They open no form. */
const OUTPUT_ICONS = ['print', 'export', 'refresh', 'unfilter']
const OPENERS = `${CONTROLS}:not(button:has(${OUTPUT_ICONS.map((icon) => `use[href$="-${icon}"]`)}))`
/** Actions that open an empty form. If they are called with a record, their kind has more words, and they are tried. */
const NEW_RECORD = /^open(Add|Create)\w+$/

/** Controls that lead to no form of a stored record, and those already tried for records in the same state. */
const controlsWithoutRecord = new Set<string>()
const innerControlsWithoutRecord = new Set<string>()
const tried = new Set<string>()

const mayOpenRecord = (kind: string): boolean => !NEW_RECORD.test(kind) && !controlsWithoutRecord.has(kind)

async function saveForms(walker: Walker, tab: string): Promise<void> {
  const { page } = walker
  const onScreen = `${SCREEN} form [type=submit]:visible`
  for (let i = await page.locator(onScreen).count(); i > 0; i--)
    await send(walker, `${tab}, form ${i}`, `${onScreen} >> nth=${i - 1}`)

  const controls = walker.eachControl(
    `${SCREEN} ${OPENERS}`,
    ({ kind, state }) => mayOpenRecord(kind) && !tried.has(`${kind} ${state}`),
  )
  for await (const control of controls) {
    const { kind, state, press } = control
    tried.add(`${kind} ${state}`)
    await press()
    const isStored = (await saveDialog(walker, kind, press)) || (await saveFormsBehind(walker, control))
    if (!isStored) controlsWithoutRecord.add(kind)
    await walker.returnToTab()
  }
}

/**
 * Saves forms that open from the details of a record. Leaves out the actions that its row on the screen offers too.
 */
async function saveFormsBehind(
  walker: Walker,
  { kind: shown, state: offeredInRow, press: show }: Control,
): Promise<boolean> {
  const seen = new Set<string>()
  const controls = walker.eachControl(
    `${DIALOG}:not(:has(${SUBMIT})) ${OPENERS}`,
    ({ kind }) =>
      mayOpenRecord(kind) &&
      !innerControlsWithoutRecord.has(kind) &&
      !seen.has(kind) &&
      !` ${offeredInRow} `.includes(` ${kind} `),
  )
  const inner: Control[] = []
  for await (const control of controls) {
    seen.add(control.kind)
    inner.push(control)
  }
  let isStored = false
  for (const [i, { kind, press }] of inner.entries()) {
    const open = async () => {
      await walker.returnToTab()
      await show()
      await press()
    }
    await (i === 0 ? press() : open())
    if (await saveDialog(walker, `${shown} > ${kind}`, open)) isStored = true
    else innerControlsWithoutRecord.add(kind)
  }
  return isStored
}

it('saving a form without changes leaves the database as it was', async () => {
  await walkTabs(url, saveForms)
  assert.ok(storedForms.size > 15, `Too few forms found: ${[...storedForms]}`)
  assert.deepEqual(faults, [])
})
