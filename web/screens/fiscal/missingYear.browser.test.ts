import assert from 'node:assert/strict'
import { it } from 'node:test'
import type { Page } from 'playwright-core'
import { fillRealisticYear } from '../../../tests/demoYear.ts'
import { ADMIN, openPage, startServer } from '../../../tests/harness.ts'
import { waitForValue } from '../../../tests/waiting.ts'

fillRealisticYear()
const server = await startServer()
await server.api('POST', 'tenant/warehouses', { name: 'المخزن', is_default: true })
const keys = ['inventory.product.view', 'inventory.product.create']
const role = await server.api<{ id: string }>('POST', 'tenant/roles', {
  name: 'أمين مخزن',
  permissions: keys,
})
const keeper = { name: 'منى', username: 'mona', password: '123456', roleId: role.data.id }
const KEEPER = (await server.api<{ id: string }>('POST', 'tenant/users', keeper)).data.id

/** Opens a page in January, when the new fiscal year has not been added yet. */
async function openInJanuary(route: string, userId = ADMIN): Promise<Page> {
  const page = await openPage(`${server.url}/locales/ar.json`, userId)
  await page.clock.install({ time: '2027-01-05T08:00:00Z' })
  await page.goto(`${server.url}/app#/${route}`)
  return page
}

const ADD = 'إضافة السنة المالية 2027'
const ASK = 'اطلب إضافتها من'
const send = (page: Page) => page.locator('.modal-footer .btn-primary').click()
const refusal = (page: Page) => page.locator('.form-error', { hasText: 'لم تُضف السنة المالية 2027 بعد' })

async function enterProduct(page: Page): Promise<void> {
  await page.getByRole('button', { name: 'إضافة منتج' }).first().click()
  await page.locator('#prod-name').fill('غراء')
  await page.locator('#prod-stock').fill('5')
  await send(page)
  await refusal(page).waitFor()
}

it('tells users without the right whom to ask for a missing year', async () => {
  const page = await openInJanuary('inventory', KEEPER)
  await enterProduct(page)
  await refusal(page).getByText(ASK).waitFor()
  await waitForValue(() => refusal(page).getByRole('button').count(), 0)
})

it('offers to add a missing year on the start screen and in a refused form, which keeps its input', async () => {
  const start = await openInJanuary('dashboard')
  await start.locator('.widgets-year').getByRole('button', { name: ADD }).waitFor()
  const page = await openInJanuary('inventory')
  await enterProduct(page)

  await refusal(page).getByRole('button', { name: ADD }).click()
  await page.getByRole('dialog', { name: 'إضافة سنة مالية جديدة' }).waitFor()
  await waitForValue(() => page.locator('#start_date').inputValue(), '2027-01-01')
  await send(page)
  await waitForValue(() => page.locator('#prod-name').inputValue(), 'غراء')
  await refusal(page).waitFor({ state: 'detached' })
  await page.locator('.modal-footer .btn-primary:focus').waitFor()
  await send(page)
  await page.locator('.modal-content').waitFor({ state: 'detached' })
  await page.locator('table', { hasText: 'غراء' }).waitFor()
  assert.match(page.url(), /#\/inventory/)
  await start.locator('.widgets-year', { hasText: 'السنة المالية 2027' }).waitFor()
  await waitForValue(() => start.getByRole('button', { name: ADD }).count(), 0)
  const sales = await openInJanuary('sales')
  await sales.getByText('السنة المعروضة هي السنة المالية 2027؛ ما سُجل في السنوات السابقة محفوظ').waitFor()
})
