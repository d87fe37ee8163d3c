/** Searches for records in every field that offers them, reads all lists of choices, and types into every form. */
import assert from 'node:assert/strict'
import { it } from 'node:test'
import { NAMES_BY_COLUMN } from '../core/audit/valueNames.ts'
import { translateValue } from '../core/audit/vocabulary.ts'
import { db } from '../src/db/connections.ts'
import { fillCompanyWithLongTexts } from './companyWithLongTexts.ts'
import { startServer } from './harness.ts'
import { addSearchedRecords, chosenByName, pickerFaults, searched, searchPickers } from './pickers.ts'
import { addSimilarProducts, sentForms, typeIntoForm, typingFaults } from './randomTyping.ts'
import { chooseListOptions, DIALOG, type Walker, walkTabs } from './walk.ts'

fillCompanyWithLongTexts()
db.transaction(addSearchedRecords)
addSimilarProducts()
const { url } = await startServer()

/** Lists whose choices the audit trail does not record. */
const UNRECORDED = ['action', 'discount_type', 'refund_method', 'unit']

/** All names that the audit trail has for a code. */
const auditedNames = (code: string): string[] =>
  ['', ...Object.keys(NAMES_BY_COLUMN)].map((column) => translateValue(code, column))

const checkedCodes = new Set<string>()
const namingFaults: string[] = []

/** Compares the options of all lists in the open form with the audit trail. Forms may add a remark in brackets. */
async function checkOptionNames({ page }: Walker, form: string): Promise<void> {
  const options = await page
    .locator(`${DIALOG} form select`)
    .evaluateAll((lists) =>
      (lists as HTMLSelectElement[]).flatMap(({ name, options }) =>
        [...options].map(({ value, text }) => ({ name, value, text })),
      ),
    )
  for (const { name, value, text } of options) {
    if (!/^[A-Z]{2,}(_[A-Z]+)*$/.test(value) || UNRECORDED.includes(name)) continue
    checkedCodes.add(value)
    const [plainText = ''] = text.split(' (')
    const isAlike = auditedNames(value).some((known) => known.includes(plainText) || text.includes(known))
    if (!isAlike) namingFaults.push(`${form}: ${name} calls ${value} ${text}, not ${translateValue(value)}`)
  }
}

const opened = new Set<string>()
await walkTabs(url, async (walker, tab) => {
  await searchPickers(walker, tab)
  await walker.openDialogs(opened, async (kind) => {
    const form = `${tab}, ${kind}`
    await chooseListOptions(walker)
    await checkOptionNames(walker, form)
    await searchPickers(walker, form)
    await typeIntoForm(walker, form)
  })
})

it('search fields list the record with the typed code first, and choose the one whose whole name was typed', () => {
  assert.ok(searched.size >= 30, `Too few search fields found: ${[...searched]}`)
  assert.ok(chosenByName.size >= 15, `Too few of them have been left with a name: ${[...chosenByName]}`)
  assert.deepEqual(pickerFaults, [])
})

it('forms send what they show and keep the focus during random typing and scanning', () => {
  assert.ok(sentForms.size > 30, `Too few forms were sent: ${[...sentForms]}`)
  assert.deepEqual(typingFaults, [])
})

it('forms and the audit trail call stored values alike', () => {
  assert.ok(checkedCodes.size > 30, `Too few codes found: ${[...checkedCodes]}`)
  assert.deepEqual(namingFaults, [])
})
