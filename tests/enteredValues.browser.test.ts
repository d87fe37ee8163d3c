/**
 * Opens every form of a company that has several warehouses, but has marked none of them as the main one. Then enters values
 * as a user would, from the first field to the last and back.
 */
import assert from 'node:assert/strict'
import { it } from 'node:test'
import { db } from '../src/db/connections.ts'
import { fillCompanyWithLongTexts } from './companyWithLongTexts.ts'
import { startServer } from './harness.ts'
import { DIALOG, type Walker, walkTabs } from './walk.ts'

declare function settled(): Promise<void>

const FIELDS = `${DIALOG} form :is(select, input:is([type=text], [type=date]))`

/** A field, with the value that the test has entered, and the one before. */
type Field = HTMLInputElement & { entered?: string; valueBefore?: string }

/** Forms in which a choice loads another record, so that the values entered for the first one are gone. */
const LOADS_RECORD = /Return|openLeaveBalanceModal/

/** Fields that have to fit what is chosen in another one, by form. */
const HAS_TO_FIT: [choice: string, form: RegExp, fields: string[]][] = [
  ['the period of an entry', /Opening|Adjustment/, ['date']],
  ['the payment method', /Payment/, ['accountId']],
  ['the product', /Invoice|Receipt/, ['rate', 'description', 'unitCost']],
]

/** The lists of warehouses in forms for new records, with the id that each of them proposes. */
const warehouseLists: { name: string; proposed: string }[] = []
/** The forms into which the test has entered values. */
const filledForms = new Set<string>()
const replacedValues: string[] = []

async function readWarehouseLists({ page }: Walker, form: string): Promise<void> {
  const lists = await page
    .locator(`${DIALOG} select`)
    .evaluateAll((selects) =>
      (selects as HTMLSelectElement[])
        .filter(({ options }) => [...options].filter(({ value }) => value.startsWith('wh_')).length > 1)
        .map(({ name, value }) => ({ name, proposed: value })),
    )
  warehouseLists.push(...lists.map((list) => ({ ...list, name: `${form}: ${list.name}` })))
}

/** Enters another value with the keyboard, because the page ignores the changes of scripts. */
async function enterAt({ page }: Walker, place: number, time: string): Promise<void> {
  const { keyboard } = page
  const field = page.locator(FIELDS).nth(place)
  const kind = await field.evaluateAll(([one]) => {
    const field = one as Field | undefined
    if (!field?.checkVisibility() || field.matches(':disabled, [readonly]')) return undefined
    field.focus()
    if (field.type === 'text') field.select()
    field.valueBefore = field.value
    return field.role ?? (field.placeholder === 'HH:MM' ? 'time' : field.type)
  })
  if (kind === 'combobox')
    for (const key of ['ArrowDown', 'ArrowDown', 'Enter']) {
      await keyboard.press(key)
      await page.evaluate(() => settled())
    }
  else if (kind === 'date') await keyboard.press('ArrowUp')
  else if (kind === 'select-one') await keyboard.press('ArrowDown')
  else if (kind) await keyboard.insertText(kind === 'time' ? time : String(place + 1))
  if (kind && kind !== 'combobox')
    await field.evaluateAll(([one]) => {
      const field = one as Field | undefined
      // The key chooses nothing if a list already shows its last option.
      const isUnchanged = field?.matches('select') && field.value === field.valueBefore
      if (field && !isUnchanged) field.entered = field.value
      return settled()
    })
}

/** The fields that no longer show what was entered. They may write it in another form, such as 10:35 for 1035. */
const findReplaced = ({ page }: Walker) =>
  page.locator(FIELDS).evaluateAll((all) => {
    const numberIn = (text: string) => Number(text.replace(':', ''))
    return (all as Field[])
      .filter(
        ({ entered = '', value }) => entered && entered !== value && numberIn(entered) !== numberIn(value),
      )
      .map(({ name, ariaLabel, entered, value }) => ({
        name: name || ariaLabel,
        change: `${entered} → ${value}`,
      }))
  })

async function enterAll(walker: Walker, form: string): Promise<void> {
  const count = await walker.page.locator(FIELDS).count()
  const places = [...Array(count).keys()]
  for (const [order, time] of [
    [places, '09:25'],
    [places.toReversed(), '1035'],
  ] as const) {
    for (const place of order) await enterAt(walker, place, time)
    for (const { name, change } of await findReplaced(walker))
      if (!HAS_TO_FIT.some(([, forms, fields]) => forms.test(form) && fields.includes(name ?? '')))
        replacedValues.push(`${form}: ${name} ${change}`)
  }
  if (count > 1) filledForms.add(form)
}

fillCompanyWithLongTexts()
db.run('UPDATE warehouses SET is_default = 0')
const { url } = await startServer()
const opened = new Set<string>()
await walkTabs(url, (walker, tab) =>
  walker.openDialogs(opened, async (kind) => {
    const form = `${tab}, ${kind}`
    if (!kind.endsWith('of a record')) await readWarehouseLists(walker, form)
    if (!LOADS_RECORD.test(kind)) await enterAll(walker, form)
  }),
)

it('forms propose no warehouse if only the user can know which one is meant', () => {
  assert.ok(warehouseLists.length > 5, JSON.stringify(warehouseLists))
  assert.deepEqual(
    warehouseLists.filter(({ proposed }) => proposed),
    [],
  )
})

it('no choice in a form replaces what the user has entered in other fields', () => {
  assert.ok(filledForms.size > 25, `Too few forms found: ${[...filledForms]}`)
  assert.deepEqual(replacedValues, [])
})
