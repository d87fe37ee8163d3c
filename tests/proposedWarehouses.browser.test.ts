/** Opens all forms of a company that has several warehouses, but has marked none of them as the main one. */
import assert from 'node:assert/strict'
import { it } from 'node:test'
import { db } from '../src/db/connections.ts'
import { fillCompanyWithLongTexts } from './companyWithLongTexts.ts'
import { startServer } from './harness.ts'
import { DIALOG, walkTabs } from './walk.ts'

fillCompanyWithLongTexts()
db.run('UPDATE warehouses SET is_default = 0')
const { url } = await startServer()

/** The lists of warehouses in all forms for new records, with the id that each of them proposes. */
const lists: { name: string; proposed: string }[] = []
const opened = new Set<string>()
await walkTabs(url, async (walker, tab) => {
  await walker.openDialogs(opened, async (form) => {
    if (form.endsWith('of a record')) return
    const found = await walker.page
      .locator(`${DIALOG} select`)
      .evaluateAll((selects) =>
        (selects as HTMLSelectElement[])
          .filter(({ options }) => [...options].filter(({ value }) => value.startsWith('wh_')).length > 1)
          .map(({ name, value }) => ({ name, proposed: value })),
      )
    lists.push(...found.map((list) => ({ ...list, name: `${tab}, ${form}: ${list.name}` })))
  })
})

it('forms propose no warehouse if only the user can know which one is meant', () => {
  assert.ok(lists.length > 5, JSON.stringify(lists))
  assert.deepEqual(
    lists.filter(({ proposed }) => proposed),
    [],
  )
})
