import assert from 'node:assert/strict'
import { before, beforeEach, describe, it } from 'node:test'
import { buildSync } from 'esbuild'
import type { Page, Route } from 'playwright-core'
import { ADMIN, openPage, startServer } from '../../tests/harness.ts'
import { waitForValue } from '../../tests/waiting.ts'

/** Globals inside the page. */
declare const frame: typeof import('./index.ts')
declare const workspace: import('./index.ts').Workspace
declare const erpModules: object
declare const openModal: (markup: string) => unknown
declare const seen: unknown[]

const script = buildSync({
  entryPoints: [`${import.meta.dirname}/frame.fixture.ts`],
  bundle: true,
  format: 'esm',
  charset: 'utf8',
  write: false,
}).outputFiles[0]?.text

const entryOf = (i: number, status = 'POSTED') => ({
  id: `je-${i}`,
  entry_number: `JE-${String(i).padStart(5, '0')}`,
  date: '2026-03-01',
  description: i % 2 ? `إيجار ${i}` : `كهرباء ${i}`,
  total_debit: i * 10,
  total_credit: i * 10,
  status,
})
const entries = (count: number) => Array.from({ length: count }, (_, i) => entryOf(i + 1))

/** The answers of the API by path below /api/tenant/, and the paths requested so far. */
let answers: Record<string, object>
let asked: string[]
let page: Page

const success = (data: unknown) => ({ success: true, data })

before(async () => {
  const server = await startServer()
  page = await openPage(`${server.url}/locales/ar.json`, ADMIN)
  await page.route('**/js/*.js', (route) =>
    route.fulfill({
      contentType: 'text/javascript',
      body: route.request().url().endsWith('/app.js') ? script : '',
    }),
  )
  await page.route('**/api/tenant/**', async (route) => {
    const path = new URL(route.request().url()).pathname.replace('/api/tenant/', '')
    asked.push(path)
    await (answers[path] ? route.fulfill({ json: answers[path] }) : route.continue())
  })
  await page.addInitScript(() => Object.assign(globalThis, { seen: [] }))
  answers = {}
  asked = []
  await page.goto(`${server.url}/app#/accounting`)
})

beforeEach(async () => {
  answers = { 'journal-entries': success(entries(3)) }
  await page.evaluate(() => {
    localStorage.clear()
    sessionStorage.clear()
    history.replaceState(null, '', '#/accounting')
  })
  await page.reload()
  await rows().first().waitFor()
  asked = []
})

const rows = () => page.locator('.list tbody tr')
const numbers = () => page.locator('.list tbody td:first-child').allTextContents()
const search = () => page.locator('.list input[type=search]')
const count = () => page.locator('[id^=count-badge]').textContent()
const toasts = () => page.locator('.toast').allTextContents()
const open = (tab: string) => page.evaluate((tab) => frame.openTab(workspace, tab), tab)

describe('a list', () => {
  it('is searched and sorted without redrawing its toolbar', async () => {
    await waitForValue(count, 'إجمالي: 3')
    await search().pressSequentially('كهر')
    await waitForValue(
      async () => [await numbers(), await count()],
      [['JE-00002'], 'نتائج البحث: 1 من أصل 3'],
    )
    await page.keyboard.press('ArrowRight')
    await page.keyboard.type('ه')
    await waitForValue(() => search().inputValue(), 'كههر')
    await waitForValue(() => rows().textContent(), /لا توجد قيود تطابق بحثك عن "كههر"\./)
    await page.getByRole('button', { name: 'مسح البحث' }).last().click()
    await page.selectOption('#sort-select-journal_entries', 'total_debit')
    await waitForValue(
      async () => [await numbers(), await search().inputValue()],
      [['JE-00003', 'JE-00002', 'JE-00001'], ''],
    )
  })

  it('offers the actions that suit each row, and passes their arguments unchanged', async () => {
    const number = `O'Brien "7" \\n <b>`
    answers['journal-entries'] = success([
      { ...entryOf(1, 'DRAFT'), entry_number: number },
      entryOf(2, 'POSTED'),
      entryOf(3, 'CANCELLED'),
    ])
    await open('entries')
    const offered = await page
      .locator('.table-actions')
      .evaluateAll((cells) =>
        cells.map((cell) => [...cell.querySelectorAll('button')].map(({ title }) => title)),
      )
    assert.deepEqual(offered.slice(1), [
      ['عرض', 'تعديل', 'ترحيل', 'حذف'],
      ['عرض', 'تعديل', 'إلغاء وعكس'],
      ['عرض'],
    ])

    await page.evaluate(() => {
      Object.assign(erpModules, { handleDeleteDraftJournalEntry: (...args: unknown[]) => seen.push(args) })
    })
    await page.getByRole('button', { name: 'حذف' }).click()
    await page.getByRole('button', { name: 'تعديل' }).last().click()
    await waitForValue(() => page.evaluate(() => seen), [['je-1', number]])
    await waitForValue(toasts, /لا يمكن تعديل القيود المحاسبية بعد ترحيلها/)
  })

  it('draws only the visible ones of thousands of rows, and keeps its scroll position when reloaded', async () => {
    answers['journal-entries'] = success(entries(5000))
    await open('entries')
    const list = page.locator('.list .table-wrap')
    await page.waitForFunction(() => document.querySelectorAll('.list tbody').length === 50)
    await waitForValue(async () => (await rows().count()) < 400, true)
    await list.evaluate((element) => element.scrollTo(0, element.scrollHeight))
    await page.getByText('JE-05000').waitFor()
    const position = await list.evaluate(({ scrollTop }) => scrollTop)
    await open('entries')
    await waitForValue(() => page.getByText('JE-05000').isVisible(), true)
    await waitForValue(
      async () => Math.abs((await list.evaluate(({ scrollTop }) => scrollTop)) - position) < 100,
      true,
    )
    await search().fill('إيجار 1')
    await waitForValue(
      async () => [await list.evaluate(({ scrollTop }) => scrollTop), (await numbers())[0]],
      [0, 'JE-00001'],
    )
  })

  it('keeps the actions of a row visible in a narrow window', async () => {
    await page.setViewportSize({ width: 1100, height: 860 })
    const box = await page.locator('.list .table-wrap').boundingBox()
    const last = await page.locator('td.table-actions button').last().boundingBox()
    assert.ok(box && last && last.x >= box.x, `${last?.x} lies outside of ${box?.x}`)
    await page.setViewportSize({ width: 1366, height: 860 })
  })

  it('is printed and exported as on screen, if the user has the right', async () => {
    await page.evaluate(() => {
      const keep = async (...args: unknown[]) => {
        seen.push(...args)
        return { success: true }
      }
      Object.assign(globalThis, { zorozirerIdazere: { printHtml: keep, saveFileDialog: keep } })
    })
    await search().fill('إيجار')
    await page.getByRole('button', { name: 'طباعة' }).click()
    await page.getByRole('button', { name: 'تصدير إكسل' }).click()
    await page.waitForFunction(() => seen.length === 3)
    const [document, options, file] = (await page.evaluate(() => seen)) as [
      string,
      object,
      { defaultFileName: string },
    ]
    assert.match(document, /دفتر القيود اليومية العامة للأستاذ \(مصفى حسب: &quot;إيجار&quot;\)/)
    assert.match(document, /JE-00003(?!.*JE-00002).*EGP\s40\.00/s)
    assert.equal((options as { landscape: boolean }).landscape, true)
    assert.match(file.defaultFileName, /^قيود_اليومية_\d{4}-\d\d-\d\d\.xlsx$/)

    await page.evaluate(() => {
      Object.assign(globalThis, { currentUser: {}, currentRoles: [], userPermissions: [], seen: [] })
      return Promise.all([
        frame.printModuleTable('journal_entries'),
        frame.exportModuleToExcel('journal_entries'),
      ])
    })
    await waitForValue(
      async () => (await toasts()).filter((text) => text.includes('لا تمتلك الصلاحية')).length,
      2,
    )
    await waitForValue(() => page.evaluate(() => seen), [])
  })

  it('reloads dropped rows before drawing them', async () => {
    await page.evaluate(() => Reflect.deleteProperty(frame.moduleData, 'journal_entries'))
    answers['journal-entries'] = success(entries(4))
    await search().fill('كهرباء')
    await page.waitForFunction(() => document.querySelectorAll('.list tbody tr').length === 2)
    await waitForValue(async () => [await count(), asked], ['نتائج البحث: 2 من أصل 4', ['journal-entries']])
  })
})

describe('a tab', () => {
  it('stays open on a refresh and keeps unsaved input', async () => {
    await page.locator('#tab-btn-trial').click()
    await page.locator('#typed').fill('12')
    const questions: string[] = []
    page.once('dialog', (dialog) => {
      questions.push(dialog.message())
      return dialog.dismiss()
    })
    await page.evaluate(() => frame.triggerGlobalRefresh())
    await waitForValue(
      async () => [questions.length, await page.inputValue('#typed'), await toasts()],
      [1, '12', []],
    )

    answers.expenses = success([
      { expense_number: 'EXP-1', category: 'إيجار', amount: 5, payment_method: 'BANK' },
    ])
    await open('expenses')
    await search().fill('إيجار')
    answers.expenses = success([{ expense_number: 'EXP-2', category: 'إيجار', amount: 5 }])
    await page.locator('#global-topbar-refresh-btn').click()
    await page.getByText('EXP-2').waitFor()
    await page.getByText('تم تحديث البيانات بنجاح.').waitFor()
    await waitForValue(() => search().inputValue(), 'إيجار')
    await waitForValue(() => page.locator('.tab[aria-selected=true]').count(), 0)
  })

  it('returns to the previous tab by the back button', async () => {
    await page.locator('#tab-btn-opening').click()
    await page.locator('#tab-btn-accounts').click()
    const addresses: string[] = []
    for (const expected of ['accounts', 'opening', 'entries']) {
      await page.waitForFunction((tab) => location.hash.endsWith(tab), expected)
      addresses.push(await page.evaluate(() => location.hash))
      await page.evaluate(() => history.back())
    }
    assert.deepEqual(addresses, ['#/accounting/accounts', '#/accounting/opening', '#/accounting/entries'])
  })

  it('shows a refusal as an error, not as an empty list', async () => {
    answers['opening-entries'] = success([])
    await open('opening')
    await page.getByText('لا يوجد شيء في opening').waitFor()

    answers['journal-entries'] = { success: false, message: 'لا تملك الصلاحية.' }
    await page.locator('#tab-btn-entries').click()
    await page.getByText('لا تملك الصلاحية.').waitFor()
    await page.evaluate(() => frame.triggerGlobalRefresh())
    await waitForValue(toasts, [])
    answers['journal-entries'] = success(entries(1))
    await page.getByRole('button', { name: 'إعادة المحاولة' }).click()
    await rows().first().waitFor()
  })

  it('does not draw a late answer over the tab that was opened after it', async () => {
    const held: Route[] = []
    await page.route('**/tenant/opening-entries', (route) => void held.push(route))
    await page.locator('#tab-btn-opening').click()
    await page.locator('#tab-btn-entries').click()
    await rows().first().waitFor()
    await held[0]?.fulfill({ json: success([entryOf(9)]) })
    await page.evaluate(() => new Promise((resolve) => setTimeout(resolve)))
    await waitForValue(() => page.getByText('JE-00009').count(), 0)
    await page.unroute('**/tenant/opening-entries')
  })

  it('shows the first answer even if it is being loaded again', async () => {
    const load = () => page.evaluate(() => void frame.openTab(workspace, 'opening'))
    const first = Promise.withResolvers<Route>()
    await page.route('**/tenant/opening-entries', first.resolve)
    await load()
    const route = await first.promise
    await load()
    const again = page.waitForRequest('**/tenant/opening-entries')
    await route.fulfill({ json: success([entryOf(9)]) })
    await again
    await page.getByText('JE-00009').waitFor()
    await page.unroute('**/tenant/opening-entries')
  })
})

it('ignores a second refresh while the first is running, and leaves forms marked data-stays alone', async () => {
  await page.evaluate(() => Promise.all([frame.triggerGlobalRefresh(), frame.triggerGlobalRefresh()]))
  await waitForValue(
    async () => [asked.filter((path) => path === 'journal-entries').length, (await toasts()).length],
    [1, 1],
  )

  const isLeftAlone = await page.evaluate(async () => {
    const view = document.querySelector('.view') as HTMLElement
    view.innerHTML = '<form data-stays></form>'
    await frame.refreshActiveModule()
    return view.isConnected
  })
  assert.equal(isLeftAlone, true)
})

describe('the prompt for the manager’s password', () => {
  const status = (facts: object) => {
    answers['transaction-security/status'] = success(facts)
  }
  /** Opens the prompt and records its result. */
  const ask = () =>
    page.evaluate(() => void frame.promptManagerPassword().then((password) => seen.push(password)))
  const answered = async (count: number) => {
    await page.waitForFunction((count) => seen.length === count, count)
    return page.evaluate(() => seen)
  }

  it('is skipped if the company requires no password or checks are locked', async () => {
    status({ enabled: false })
    await ask()
    assert.deepEqual(await answered(1), ['NGZJGG_LKIR'])
    const bom = await page.evaluate(() => frame.promptBomAdminPassword('', ''))
    assert.deepEqual(bom, { required: false, password: null })
    for (const [remainingLockSeconds, minutes] of [
      [90, 2],
      [0, 1],
    ]) {
      status({ enabled: true, isLocked: true, remainingLockSeconds })
      await ask()
      await page.getByText(`لمدة ${minutes} دقيقة`).waitFor()
    }
    assert.deepEqual(await answered(3), ['NGZJGG_LKIR', null, null])
  })

  it('returns the password confirmed by the server, and null if it is cancelled or replaced', async () => {
    status({ enabled: true })
    const tried: string[] = []
    await page.route('**/transaction-security/verify', (route) => {
      tried.push(route.request().postDataJSON().password)
      return route.fulfill({
        json: tried.length === 1 ? { success: false, message: 'كلمة غير صحيحة.' } : success(null),
      })
    })
    await ask()
    await page.fill('#managerPassword', '  ')
    await page.keyboard.press('Enter')
    await page.getByText('يرجى إدخال كلمة المرور للمتابعة.').waitFor()
    await page.fill('#managerPassword', ' سر ')
    await page.keyboard.press('Enter')
    await page.locator('.form-error', { hasText: 'كلمة غير صحيحة.' }).waitFor()
    await page.keyboard.press('Enter')
    assert.deepEqual([await answered(1), tried], [['سر'], ['سر', 'سر']])

    for (const leave of [
      () => page.keyboard.press('Escape'),
      () => page.mouse.click(5, 5),
      () => page.evaluate(() => void openModal('<p>آخر</p>')),
    ]) {
      const before = (await page.evaluate(() => seen)).length
      await ask()
      await page.fill('#managerPassword', 'x')
      await leave()
      assert.equal((await answered(before + 1)).at(-1), null)
    }
  })
})
