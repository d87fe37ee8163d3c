/** Searches for records in every field that offers them, and types into every form. */
import assert from 'node:assert/strict'
import { it } from 'node:test'
import { db } from '../src/db/connections.ts'
import { fillCompanyWithLongTexts } from './companyWithLongTexts.ts'
import { startServer } from './harness.ts'
import { addSearchedRecords, chosenByName, pickerFaults, searched, searchPickers } from './pickers.ts'
import { addSimilarProduct, sentForms, typeIntoForm, typingFaults } from './randomTyping.ts'
import { chooseListOptions, walkTabs } from './walk.ts'

fillCompanyWithLongTexts()
db.transaction(addSearchedRecords)
addSimilarProduct()
const { url } = await startServer()

const opened = new Set<string>()
await walkTabs(url, async (walker, tab) => {
  await searchPickers(walker, tab)
  await walker.openDialogs(opened, async (kind) => {
    const form = `${tab}, ${kind}`
    await chooseListOptions(walker)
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
