/*
 * Runs the engines in a real browser: they are bundled in memory, served by a small local server
 * and driven through one page that the tests share. Callbacks given to `evaluate` run inside that
 * page, where the engines are a global and `seen` collects what happened; the assertions run in
 * Node on the values that come back. The server has to listen before the page is opened. Each test
 * starts with a reload, which undoes the globals that the previous one replaced.
 */
import assert from 'node:assert/strict'
import { readFile } from 'node:fs/promises'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { after, before, beforeEach, describe, it } from 'node:test'
import { setTimeout as delay } from 'node:timers/promises'
import { buildSync } from 'esbuild'
import type { Page } from 'playwright-core'
import { openPage } from '../../tests/harness.ts'
import { waitForValue } from '../../tests/waiting.ts'

/** Globals inside the page. */
declare const engines: typeof import('./index.ts')
/**
 * The bundle creates this array when it starts, so each reload empties it.
 */
declare const seen: unknown[]

const root = join(import.meta.dirname, '../..')
/**
 * Nothing is written to disk. `outdir` makes the output paths equal to the URLs that the page
 * requests, with the entry at `/js/stdin.js`. Splitting puts dynamically imported modules into
 * files of their own, which lets the export test see when the workbook writer is fetched. It
 * requires the `esm` format.
 */
const scripts = buildSync({
  stdin: {
    contents: `import * as engines from './index.ts'
      Object.assign(globalThis, { engines, seen: [], currentCompany: { name: 'شركة الأفق' } })
      engines.publishEngines()`,
    resolveDir: import.meta.dirname,
  },
  bundle: true,
  splitting: true,
  format: 'esm',
  outdir: '/js',
  write: false,
}).outputFiles

/**
 * The page starts left to right, so that the switch to Arabic has something to change. `nav.none`
 * stands for a key without a translation, and the input for an element whose placeholder is
 * translated instead of its text.
 */
const PAGE = `<!DOCTYPE html><meta charset="utf-8"><link rel="stylesheet" href="/css/kit.css">
  <body class="ltr-layout"><nav><a data-i18n="nav.branchesAndWarehouses">فروع</a><a data-i18n="nav.none">أخرى</a>
  <input data-i18n="nav.rolesAndGroups" placeholder="أدوار"></nav><main></main>
  <script type="module" src="/js/stdin.js"></script></body>`

const requested: string[] = []

const server = createServer(async (req, res) => {
  const url = req.url ?? ''
  requested.push(url)
  const script = scripts.find(({ path }) => path === url)
  if (script) return res.setHeader('Content-Type', 'text/javascript').end(script.text)
  // Any URL outside the three public folders gets the page itself, so the address of the page does
  // not matter.
  if (!/^\/(css|locales|assets)\//.test(url)) return res.setHeader('Content-Type', 'text/html').end(PAGE)
  const types = { css: 'text/css', svg: 'image/svg+xml', json: 'application/json' }
  res.setHeader('Content-Type', types[url.split('.').pop() as keyof typeof types])
  // A slow network delays the logo.
  if (url === '/assets/mark.svg') await delay(600)
  return res.end(await readFile(join(root, 'public', url)))
})

let page: Page

before(async () => {
  // Port 0 lets the system pick a free port. The number is known only once the server is
  // listening, hence the wait before it is read below.
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  page = await openPage(`http://127.0.0.1:${(server.address() as AddressInfo).port}`)
})
after(() => server.close())
beforeEach(async () => {
  // Cleared before the reload, so that the new page does not start with the search text of the
  // previous test.
  await page.evaluate(() => sessionStorage.clear())
  await page.reload()
  // Emptied after the reload, so the log holds what a test itself causes and not the files of the
  // page load.
  requested.length = 0
})

/** The recorded events and the displayed toasts. */
const readResults = async () => ({
  seen: await page.evaluate(() => seen),
  toasts: await page.locator('.toast').allTextContents(),
})

it('switches the page to Arabic, whatever language is requested', async () => {
  await page.evaluate(async () => {
    // Registered before the language is set, or the event would be missed.
    addEventListener('languageChanged', (event) => seen.push((event as CustomEvent).detail))
    await engines.i18n.setLanguage('en')
  })
  // English was requested, yet the event, the direction, the layout class and the stored language
  // all have to say Arabic. The link without a translation keeps its own text.
  await waitForValue(
    () =>
      page.evaluate(() => ({
        seen,
        root: [
          document.dir,
          document.documentElement.lang,
          document.body.className,
          localStorage.qorvelium_lang,
        ],
        texts: [...document.querySelectorAll('nav > a')].map((link) => link.textContent),
        placeholder: document.querySelector('input')?.placeholder,
      })),
    {
      seen: [{ lang: 'ar' }],
      root: ['rtl', 'ar', 'rtl-layout', 'ar'],
      texts: ['الفروع والمستودعات', 'أخرى'],
      placeholder: 'الأدوار والمجموعات',
    },
  )
})

describe('a list with its toolbar', () => {
  /** Like the frame, draws the toolbar once and the rows after each change. */
  const drawList = () =>
    page.evaluate(() => {
      const { filterList, getPreference, getQuery, searchToolbar, sortList, sortToolbar } = engines
      // The codes follow this order and not the alphabet: زينب is C-0, أحمد C-1 and بسمة C-2.
      // Sorting by code and sorting by name therefore give different results.
      const rows = ['زينب', 'أحمد', 'بسمة'].map((name, i) => ({ name, code: `C-${i}` }))
      const { field, dir } = getPreference('people', 'name')
      const fields = [
        { key: 'name', label: 'الاسم' },
        { key: 'code', label: 'الكود' },
      ]
      const main = document.querySelector('main') as HTMLElement
      main.innerHTML = `<div class="toolbar">${searchToolbar('people', getQuery('people'))}
        ${sortToolbar('people', fields, field, dir)}</div><p></p>`
      const updateModuleTable = () => {
        // Read again on each call, because the toolbars change the order after the first drawing.
        // The values read above serve only to draw the toolbar.
        const { field, dir } = getPreference('people', 'name')
        const shown = sortList(filterList(rows, getQuery('people')), field, dir)
        ;(main.lastElementChild as HTMLElement).textContent = shown.map(({ name }) => name).join(' ')
      }
      const _moduleConfigs = { people: { sortDefaultField: 'name' } }
      // This is how the toolbars reach the list: a search or a new order shows in the rows only
      // through `updateModuleTable`. It is set again by each `drawList`, since a reload discards
      // it.
      Object.assign(globalThis.erpModules as object, { updateModuleTable, _moduleConfigs })
      updateModuleTable()
    })
  const names = () => page.locator('main > p').textContent()

  it('searches while the user types, and remembers the text until it is cleared', async () => {
    await drawList()
    const search = page.getByPlaceholder('ابحث بالاسم أو الكود...')
    const clear = page.getByRole('button', { name: 'مسح نص البحث' })
    await waitForValue(() => clear.isVisible(), false)
    // Typed without the hamza, and still expected to find أحمد.
    await search.pressSequentially('احم')
    await waitForValue(async () => [await names(), await clear.isVisible()], ['أحمد', true])
    // No code contains this text, so the list becomes empty. The same empty list after the reload
    // shows that the search mode was remembered along with the text.
    await page.locator('#search-mode-people').selectOption('الكود')
    await waitForValue(names, '')

    await page.reload()
    await drawList()
    await waitForValue(async () => [await search.inputValue(), await names()], ['احم', ''])
    // Escape clears the text, which brings back the three names in their default order.
    await search.press('Escape')
    await waitForValue(async () => [await search.inputValue(), await names()], ['', 'أحمد بسمة زينب'])
    await search.pressSequentially('C-2')
    // Clicking the button moves the focus away from the field, so the engine has to give it back
    // for the user to go on typing.
    await clear.click()
    await waitForValue(() => search.evaluate((field) => field === document.activeElement), true)
  })

  it('remembers the chosen sort order after a reload', async () => {
    await drawList()
    // The button names the current order, so clicking "ascending" turns it to descending.
    await page.getByRole('button', { name: 'تصاعدي ↑' }).click()
    await waitForValue(names, 'زينب بسمة أحمد')
    // Changing the field keeps the direction: descending by code is C-2, C-1, C-0.
    await page.getByLabel('ترتيب حسب').selectOption('الكود')
    await waitForValue(names, 'بسمة أحمد زينب')

    await page.reload()
    await drawList()
    await waitForValue(names, 'بسمة أحمد زينب')
    await page.getByTitle('الترتيب الحالي: تنازلي (انقر للتبديل إلى تصاعدي)').click()
    await waitForValue(names, 'زينب أحمد بسمة')
  })
})

describe('printing in a browser', () => {
  const LOGO = '<table><tr><td>مستند<img src="/assets/mark.svg"></td></tr></table>'

  // An init script runs in each document loaded from now on, including popups and frames, before
  // the scripts of that document. The fake `print` is thus in place wherever the engines print.
  before(() =>
    page.context().addInitScript(() => {
      globalThis.print = () => {
        const logo = document.querySelector('img')
        // A broken image also counts as complete, so its width is checked too. The server holds
        // the logo back for 600 ms, so printing without waiting for it would leave the other
        // title.
        document.title += logo?.complete && logo.naturalWidth > 0 ? ' printed' : ' without its logo'
        // In a frame, this tells the surrounding page that printing took place. In a window of its
        // own, `parent` is the window itself, and the message has no effect on the page.
        parent.postMessage(document.title)
      }
    }),
  )

  it('opens a complete document in a window and prints it after its logo has loaded', async () => {
    // The wait starts before the call, as the window may open before `evaluate` returns.
    const opened = page.waitForEvent('popup')
    const answer = await page.evaluate(
      (logo) => engines.openReportPreview(logo, 'a.pdf', 'سند <1>', true),
      LOGO,
    )
    assert.deepEqual(answer, { success: true })
    const popup = await opened
    await popup.waitForFunction(() => document.title === 'سند <1> printed')
    await waitForValue(() => popup.evaluate(() => document.dir), 'rtl')
    await popup.close()
  })

  it('opens a long document in a window that cannot block the page', async () => {
    const opened = page.context().waitForEvent('page')
    // The note has 600 characters and is repeated in 2000 rows, so the tooltips alone make the
    // document 1.2 million characters long.
    const note = 'نص '.repeat(200)
    const rows = `<table>${`<tr title="${note}"><td>صنف</td><td>12</td></tr>`.repeat(2000)}</table>`
    await page.evaluate((rows) => engines.printRawHtml(rows, { title: 'كشف' }), LOGO + rows)
    const popup = await opened
    await popup.waitForFunction(() => document.title === 'كشف printed')
    // A null `opener` means that the new window has no link back to the page. The 2001 rows are
    // the 2000 above and the one around the logo, so nothing was cut off.
    await waitForValue(
      () => popup.evaluate(() => [opener, document.querySelectorAll('tr').length]),
      [null, 2001],
    )
    await popup.close()
  })

  it('prints from a temporary frame if windows are blocked', async () => {
    await page.evaluate((logo) => {
      // Counts the frames at the moment of printing. The expected 1 shows that the frame is still
      // there then, and the check below that it is removed afterwards.
      addEventListener('message', ({ data }) => seen.push(data, document.querySelectorAll('iframe').length))
      // Browsers return null for a blocked window.
      window.open = () => null
      return engines.printRawHtml(logo)
    }, LOGO)
    await waitForValue(async () => (await readResults()).seen, ['مستند للطباعة printed', 1])
    await waitForValue(() => page.locator('iframe').count(), 0)
    // An empty document is refused, and the caller learns it from the answer instead of an
    // exception.
    assert.equal((await page.evaluate(() => engines.printRawHtml(''))).success, false)
  })
})

describe('exporting', () => {
  const exportList = (title = 'المبيعات') =>
    page.evaluate(
      (title) =>
        engines.exportTable({
          filename: 'مبيعات: 2026/09',
          title,
          columns: [{ key: 'name', label: 'الاسم' }],
          data: [{ name: 'أحمد' }],
        }),
      title,
    )

  it('loads the workbook writer only on export, and downloads the file', async () => {
    // If the writer were already loaded with the page, this check would pass, but the one after
    // the export would fail, because the file would not be requested again.
    assert.doesNotMatch(requested.join(), /tableWorkbook/)
    const [download] = await Promise.all([page.waitForEvent('download'), exportList()])
    // The colon and the slash are not allowed in file names and become underscores, while the
    // space stays.
    assert.equal(download.suggestedFilename(), 'مبيعات_ 2026_09.xlsx')
    // A workbook is a ZIP archive, and those start with the letters PK.
    assert.equal((await readFile(await download.path())).subarray(0, 2).toString(), 'PK')
    assert.match(requested.join(), /tableWorkbook/)
    await waitForValue(
      async () => (await readResults()).toasts,
      ['تم تصدير ملف الإكسل بنجاح: مبيعات_ 2026_09.xlsx'],
    )
  })
})

describe('the desktop window', () => {
  // Each answer is given to printing, PDF export and workbook export in turn, and the texts are
  // the ends of their toasts in that order. A cancelled dialog shows nothing even if it carries an
  // error. For a refusal, only the PDF export puts words of its own before the error; a call that
  // throws gets a prefix in each case.
  const answers: [answer: object, toasts: string[]][] = [
    [
      { success: true, filePath: 'C:/a.pdf', fileName: 'b.xlsx' },
      ['بنجاح ✓', 'PDF بنجاح: C:/a.pdf', 'بنجاح: b.xlsx'],
    ],
    [{ success: false, canceled: true, error: 'x' }, []],
    [{ success: false, error: 'القرص ممتلئ' }, ['القرص ممتلئ', 'فشل تصدير PDF: القرص ممتلئ', 'القرص ممتلئ']],
    [{ throws: 'gone' }, ['تشغيل الطباعة: gone', 'تصدير PDF: gone', 'حفظ ملف الإكسل: gone']],
  ]

  it('gets printed and exported files, and its results are shown as toasts', async () => {
    for (const [answer, expected] of answers) {
      const toasts = await page.evaluate(async (answer) => {
        // The error is created here because `answer` is sent to the page as plain data. `throws`
        // marks the case in which the call itself fails.
        const reply = async () => {
          if ('throws' in answer) throw new Error(String(answer.throws))
          return answer
        }
        globalThis.zorozirerIdazere = { printHtml: reply, exportPdf: reply, saveFileDialog: reply }
        await engines.printRawHtml('<p>سند</p>')
        await engines.exportPdf('<p>سند</p>')
        await engines.exportTable({ title: 'قائمة', columns: [{ key: 'name', label: 'الاسم' }] })
        // Toasts of type info are left out, as only the outcome is compared.
        const shown = [...document.querySelectorAll('.toast:not(.toast-info)')].map(
          (toast) => toast.textContent,
        )
        // The page is not reloaded between the answers, so leftover toasts would be counted for
        // the next one.
        globalThis.QorveliumNotifications?.clearAll()
        return shown
      }, answer)
      // The loop below visits the expected texts only, so a surplus toast shows up just in this
      // count.
      assert.equal(toasts.length, expected.length)
      for (const [i, text] of expected.entries()) assert.ok(toasts[i]?.endsWith(text), toasts[i])
    }
  })
})
