import assert from 'node:assert/strict'
import { before, beforeEach, it } from 'node:test'
import { buildSync } from 'esbuild'
import type { Page } from 'playwright-core'
import { ADMIN, openPage, startServer, type TestServer } from '../../tests/harness.ts'
import { waitForValue } from '../../tests/waiting.ts'
import type * as Kit from './index.ts'

/** A global inside the page. */
declare const kit: typeof Kit

const script = buildSync({
  stdin: {
    contents: `import * as kit from './index.ts'; globalThis.kit = kit`,
    resolveDir: import.meta.dirname,
  },
  bundle: true,
  format: 'iife',
  charset: 'utf8',
  write: false,
}).outputFiles[0]?.text as string

let server: TestServer
let page: Page

before(async () => {
  server = await startServer()
  page = await openPage(`${server.url}/locales/ar.json`, ADMIN)
})

/** The form itself refuses this name, with the same text as message. */
const UNWANTED = 'مرفوض'

/** Opens a form for a new customer. */
beforeEach(async () => {
  await page.reload()
  await page.clock.install()
  await page.addScriptTag({ content: script })
  await page.evaluate((unwanted) => {
    void kit.openForm({
      title: 'عميل جديد',
      body: kit.inputField({ id: 'name', label: 'الاسم' }),
      submit: { label: 'حفظ', busy: 'جاري الحفظ...' },
      onSubmit: ({ name }: { name: string }) =>
        name === unwanted ? kit.refused(unwanted) : kit.callApi('POST', 'tenant/customers', { name }),
    })
  }, UNWANTED)
})

const save = () => page.locator('.btn-primary').click()
const isClosed = () => page.locator('.modal-content').waitFor({ state: 'detached' })
const customers = async () => {
  const { data } = await server.api<{ name: string }[]>('GET', 'tenant/customers')
  return data.map(({ name }) => name)
}

/** Lets the next request reach the server, but drops its answer. */
const loseAnswer = () =>
  page.route(
    '**/api/tenant/customers',
    async (route) => {
      await route.fetch()
      await route.abort()
    },
    { times: 1 },
  )

it('saves a form once, even if its answer was lost and it is sent again', async () => {
  await loseAnswer()
  await page.fill('#name', 'مكتبة الأمل')
  await save()
  await page.getByText('لا يُحفظ النموذج مرتين').waitFor()
  await page.fill('#name', 'مكتبة النور')
  for (const _ of [1, 2]) {
    await save()
    await page.getByText('حُفظ هذا النموذج من قبل').waitFor()
  }
  await page.fill('#name', 'مكتبة الأمل')
  await save()
  await isClosed()
  assert.deepEqual(await customers(), ['مكتبة الأمل'])
})

it('keeps the key of an unanswered form when a retry fails before reaching the server', async () => {
  await loseAnswer()
  await page.fill('#name', 'مكتبة النيل')
  await save()
  await page.getByText('لا يُحفظ النموذج مرتين').waitFor()
  await page.fill('#name', UNWANTED)
  await save()
  await page.getByText(UNWANTED, { exact: true }).waitFor()
  await page.fill('#name', 'مكتبة النيل')
  await save()
  await isClosed()
  assert.equal((await customers()).filter((name) => name === 'مكتبة النيل').length, 1)
})

it('runs an action on a row once at a time, and offers to stop waiting for a late answer', async () => {
  await page.route('**/api/tenant/customers', () => {}, { times: 1 })
  const answer = page.evaluate(async () => {
    const add = () =>
      kit.submitWithToast('customer', 'جارٍ الإضافة...', () =>
        kit.callApi('POST', 'tenant/customers', { name: 'x' }),
      )
    const [first, second] = await Promise.all([add(), add()])
    return [first?.ok, second]
  })
  const note = page.locator('.toast', { hasText: 'جارٍ الإضافة...' })
  await note.waitFor()
  await page.clock.runFor(7000)
  await note.getByRole('button', { name: 'إيقاف الانتظار' }).click()
  assert.deepEqual(await answer, [false, undefined])
  await waitForValue(() => note.count(), 0)
})

it('reports a late answer, after which the form can be sent again or closed', async () => {
  const stuck = () => page.route('**/api/tenant/customers', () => {}, { times: 1 })
  await stuck()
  await page.fill('#name', 'صيدلية')
  await save()
  await page.keyboard.press('Escape')
  await page.clock.runFor(7000)
  await page.getByRole('button', { name: 'إيقاف الانتظار' }).click()
  await page.locator('.form-error').waitFor()
  await waitForValue(() => page.inputValue('#name'), 'صيدلية')

  await stuck()
  await save()
  await page.clock.runFor(7000)
  page.once('dialog', (question) => question.accept())
  await page.keyboard.press('Escape')
  await isClosed()
})
