import assert from 'node:assert/strict'
import { it } from 'node:test'
import { fillBelievableYear } from '../../tests/demoYear.ts'
import { ADMIN, OTHER_ADMIN, openPage, startServer } from '../../tests/harness.ts'

it('a day that lies in no fiscal year is asked about before it is saved, wherever somebody has typed it', async () => {
  fillBelievableYear()
  const server = await startServer()
  await server.api('POST', 'tenant/warehouses', { name: 'المخزن', is_default: true })
  const page = await openPage(`${server.url}/locales/ar.json`, ADMIN)
  await page.clock.install({ time: '2026-06-15T10:00:00Z' })
  await page.goto(`${server.url}/app#/inventory`)

  const questions: string[] = []
  let isMeant = false
  page.on('dialog', (dialog) => {
    questions.push(/\d{4}-\d\d-\d\d/.exec(dialog.message())?.[0] ?? dialog.message())
    return isMeant ? dialog.accept() : dialog.dismiss()
  })
  /** Each product is named after the day that was typed first. */
  const daysSaved = async () =>
    (await server.api<{ name: string }[]>('GET', 'tenant/products')).data.map(({ name }) => name).toSorted()
  const send = () => page.locator('.modal-footer .btn-primary').click()
  const record = async (day: string) => {
    await page.getByRole('button', { name: 'إضافة منتج' }).first().click()
    await page.locator('#prod-name').fill(day)
    await page.locator('#prod-stock').fill('5')
    await page.locator('#prod-opening-date').fill(day)
    await send()
  }
  const saved = () => page.locator('.modal-content').waitFor({ state: 'detached' })

  await record('2062-06-14')
  await page.waitForFunction(() => document.activeElement?.id === 'prod-opening-date')
  assert.deepEqual([questions.splice(0), await daysSaved()], [['2062-06-14'], []])
  await page.locator('#prod-opening-date').fill('2026-06-14')
  await send()
  await saved()

  // The last weeks before the first year, a year that a colleague has set up since, and a day that is meant.
  await record('2026-01-02')
  await saved()
  const year = { name: '2027', start_date: '2027-01-01', end_date: '2027-12-31' }
  await server.api('POST', 'tenant/fiscal-years', year)
  await record('2027-05-01')
  await saved()
  assert.deepEqual(questions, [])
  isMeant = true
  await record('2024-05-01')
  await saved()
  assert.deepEqual(questions, ['2024-05-01'])
  assert.deepEqual(await daysSaved(), ['2024-05-01', '2026-01-02', '2027-05-01', '2062-06-14'])
})

it('a company that has no year yet is not asked about the months before its first document', async () => {
  const server = await startServer()
  await server.api('POST', 'tenant/warehouses', { name: 'المخزن', is_default: true }, OTHER_ADMIN)
  const page = await openPage(`${server.url}/locales/ar.json`, OTHER_ADMIN)
  await page.clock.install({ time: '2026-12-15T10:00:00Z' })
  const questions: string[] = []
  page.on('dialog', (dialog) => {
    questions.push(dialog.message())
    return dialog.accept()
  })
  await page.goto(`${server.url}/app#/inventory`)
  for (const [day, asked] of Object.entries({ '2026-02-01': 0, '2062-02-01': 1 })) {
    await page.getByRole('button', { name: 'إضافة منتج' }).first().click()
    await page.locator('#prod-name').fill(day)
    await page.locator('#prod-opening-date').fill(day)
    await page.locator('.modal-footer .btn-primary').click()
    await page.locator('.modal-content').waitFor({ state: 'detached' })
    assert.equal(questions.length, asked, day)
  }
})
