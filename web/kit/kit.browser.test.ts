import assert from 'node:assert/strict'
import { readFile } from 'node:fs/promises'
import { createServer, type IncomingMessage } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { after, before, beforeEach, describe, it } from 'node:test'
import { buildSync } from 'esbuild'
import type { Page } from 'playwright-core'
import { holdClock, openPage } from '../../tests/harness.ts'
import { waitForValue } from '../../tests/waiting.ts'
import type * as Kit from './index.ts'

/** Globals inside the page. */
declare const kit: typeof Kit
declare const seen: unknown[]
declare const setUnlikelyDayCheck: typeof import('./days.ts').setUnlikelyDayCheck

const script = buildSync({
  stdin: {
    contents: `import * as kit from './index.ts'; import { setUnlikelyDayCheck } from './days.ts'
      Object.assign(globalThis, { kit, setUnlikelyDayCheck, seen: [] })`,
    resolveDir: import.meta.dirname,
  },
  bundle: true,
  minify: true,
  format: 'esm',
  charset: 'utf8',
  write: false,
}).outputFiles[0]?.text

const PAGE = `<!DOCTYPE html><html lang="ar" dir="rtl"><meta charset="utf-8"><link rel="stylesheet" href="/css/kit.css">
  <body><main><button id="opener">فتح</button></main><div id="modal-container"></div>
  <script type="module" src="/kit.js"></script></body></html>`

const requests: { url: string; headers: IncomingMessage['headers']; body: string }[] = []

const server = createServer(async (req, res) => {
  const url = req.url ?? ''
  if (url === '/kit.js') return res.setHeader('Content-Type', 'text/javascript').end(script)
  if (url.startsWith('/css/')) {
    const file = await readFile(join(import.meta.dirname, '../../public', url)).catch(() => '')
    return res.setHeader('Content-Type', 'text/css').end(file)
  }
  if (!url.startsWith('/api/')) return res.setHeader('Content-Type', 'text/html').end(PAGE)

  const body = Buffer.concat(await req.toArray()).toString()
  requests.push({ url, headers: req.headers, body })
  if (url === '/api/broken') return req.socket.destroy()
  if (url === '/api/page') return res.writeHead(502).end('<h1>Bad gateway</h1>')
  if (url === '/api/refused')
    return res.writeHead(403).end('{"success":false,"message":"لا تملك الصلاحية.","code":"FORBIDDEN"}')
  return res.end('{"success":true,"message":"تم الحفظ.","data":{"id":"e1"}}')
})

let page: Page

before(async () => {
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  page = await openPage(`http://127.0.0.1:${(server.address() as AddressInfo).port}`)
})
after(() => server.close())

beforeEach(async () => {
  await page.reload()
  await page.evaluate(() => localStorage.clear())
  requests.length = 0
})

const seenNow = () => page.evaluate(() => seen)
const toasts = () => page.locator('.toast').allTextContents()

describe('act', () => {
  it('calls the given function with its arguments and then the event', async () => {
    await page.evaluate(() => {
      const savers = [1, 2].map((n) => ({
        save: (text: string, event: { currentTarget: HTMLElement }) => {
          seen.push([n, text, event.currentTarget.id])
        },
      }))
      const row = (text: string) => seen.push(`row ${text}`)
      const note = (name: string) => seen.push(name)
      const { act, html, render } = kit
      Object.assign(kit.erpModules, { save: () => seen.push('another member of this name') })
      render(
        document.querySelector('main') as Element,
        html`${savers.map(({ save }, i) => html`<button id="b${i}" ${act('click', save, `"'><b>&quot;`)}><i>حفظ</i></button>`)}
          <p ${act('click', row, 'أ')}><span id="cell">صف</span><button id="off" disabled><i>معطل</i></button></p>
          <input id="field" ${act('focus', note, 'focus')} ${act('blur', note, 'blur')}>`,
      )
    })
    await page.click('#b0 i')
    await page.click('#b1')
    await page.click('#cell')
    await page.locator('#off i').dispatchEvent('click')
    await page.focus('#field')
    await page.focus('#b0')
    const text = `"'><b>&quot;`
    await waitForValue(seenNow, [[1, text, 'b0'], [2, text, 'b1'], 'row أ', 'focus', 'blur'])
  })

  it('ignores a second click while the first is still being handled, and clicks focusable elements by the Enter key', async () => {
    await page.evaluate(() => {
      const { act, html, render } = kit
      const work = async (name: string) => {
        seen.push(name)
        await new Promise((resolve) => addEventListener('answer', resolve, { once: true }))
        seen.push('done')
      }
      const rows = html`<button ${act('click', work, 'button')}>حفظ</button>
        <p tabindex="0" ${act('click', work, 'row')}>صف</p>`
      render(document.querySelector('main') as Element, rows)
    })
    await page.locator('main button').dblclick()
    await page.evaluate(() => dispatchEvent(new Event('answer')))
    await page.waitForFunction(() => seen.includes('done'))
    await page.focus('main p')
    await page.keyboard.press('Enter')
    await waitForValue(seenNow, ['button', 'done', 'row'])
  })

  it('ignores a double click or a held key that hits the next record after the first was removed', async () => {
    await page.evaluate(() => {
      const { act, html, render } = kit
      const records = [1, 2, 3, 4, 5]
      const list = document.querySelector('main') as Element
      const remove = (id: number) => {
        seen.push(id)
        records.splice(records.indexOf(id), 1)
        draw()
      }
      const draw = () =>
        render(
          list,
          html`<ul>${records.map((id) => html`<li><button ${act('click', remove, id)}>حذف</button></li>`)}</ul>`,
        )
      draw()
    })
    const first = page.locator('main button').first()
    await first.dblclick()
    await waitForValue(seenNow, [1])
    await first.click({ clickCount: 3 })
    await waitForValue(seenNow, [1, 2])
    await first.focus()
    await page.keyboard.down('Enter')
    await first.focus()
    for (const _ of [1, 2, 3]) await page.keyboard.down('Enter')
    await page.keyboard.up('Enter')
    await waitForValue(seenNow, [1, 2, 3])
    await first.click()
    await waitForValue(seenNow, [1, 2, 3, 4])
  })

  it('reverses the order twice when a column heading is double-clicked', async () => {
    await page.evaluate(() => {
      const { act, html, render } = kit
      const order = () => {
        seen.push('ordered')
        draw()
      }
      const draw = () =>
        render(
          document.querySelector('main') as Element,
          html`<table><thead><tr><th><button ${act('click', order)}>التاريخ</button></th></tr></thead></table>`,
        )
      draw()
    })
    await page.locator('th button').dblclick()
    await waitForValue(seenNow, ['ordered', 'ordered'])
  })

  it('handles a click even if its element is redrawn while the mouse button is down', async () => {
    const draw = () =>
      page.evaluate(() => {
        const open = (id: string) => seen.push(id)
        kit.erpModules.openEditProductModal ??= open
        const rows = ['1', '2'].map(
          (id) => kit.html`<p ${kit.callOnClick('openEditProductModal', id)}>صف ${id}</p>`,
        )
        kit.render(document.querySelector('main') as Element, kit.html`<div>${rows}</div>`)
      })
    await draw()
    const second = page.locator('main p').last()
    await second.hover()
    await page.mouse.down()
    await draw()
    await page.mouse.up()
    await second.hover()
    await page.mouse.down()
    await draw()
    await page.locator('main p').first().hover()
    await page.mouse.up()
    await waitForValue(seenNow, ['2'])
  })

  it('keeps the focus on the same control when its surroundings are redrawn', async () => {
    const focused = await page.evaluate(() => {
      const main = document.querySelector('main') as HTMLElement
      const list = () => kit.render(main, kit.html`${[1, 2, 3].map((n) => kit.html`<button>${n}</button>`)}`)
      list()
      main.querySelectorAll('button')[1]?.focus()
      list()
      const { textContent } = document.activeElement as Element
      kit.render(main, kit.html`<input id="code">`)
      main.querySelector('input')?.focus()
      kit.render(main, kit.html`<button>new</button><input id="code">`)
      return [textContent, document.activeElement?.id]
    })
    assert.deepEqual(focused, ['2', 'code'])
  })

  it('returns the focus to a field that is missing while a screen loads, unless the user clicks elsewhere', async () => {
    const draw = (hasField: boolean) =>
      page.evaluate((hasField) => {
        const content = hasField ? kit.html`<input id="code">` : kit.html`<p>…</p>`
        kit.render(document.querySelector('main') as Element, content)
        return document.activeElement?.id
      }, hasField)
    for (const [clicks, focused] of [
      [0, 'code'],
      [1, ''],
    ] as const) {
      await draw(true)
      await page.focus('#code')
      await draw(false)
      for (let i = 0; i < clicks; i++) await page.mouse.click(300, 300)
      assert.equal(await draw(true), focused)
    }
  })

  it('keeps the selected text selected when a form is redrawn', async () => {
    const draw = (phone = '0100123') =>
      page.evaluate(
        (value) =>
          kit.render(
            document.querySelector('main') as Element,
            kit.html`<input type="tel" id="phone" value="${value}"><input type="email" id="mail" value="a@old.com">`,
          ),
        phone,
      )
    // The redraw fills in a value that was empty when the field was focused.
    await draw('')
    await page.focus('#phone')
    await draw()
    await page.keyboard.type('0111')
    await waitForValue(() => page.inputValue('#phone'), '0111')
    await draw()
    for (const [id, text] of Object.entries({ phone: '0222', mail: 'b@new.com' })) {
      await page.locator(`#${id}`).selectText()
      await draw()
      await page.keyboard.type(text)
      await waitForValue(() => page.inputValue(`#${id}`), text)
    }
    await draw()
    await page.focus('#phone')
    for (const key of ['End', 'ArrowLeft', 'ArrowLeft']) await page.keyboard.press(key)
    await draw()
    await page.keyboard.type('9')
    await waitForValue(() => page.inputValue('#phone'), '01001923')
  })

  it('moves on to a visible field when emptying a picker hides the next one', async () => {
    await page.evaluate(() => {
      const main = document.querySelector('main') as HTMLElement
      kit.render(main, kit.html`<form><select id="invoice"></select><input type="text" id="amount"></form>`)
      const stored = { id: '1', name: 'زبون' }
      const picker = kit.createPicker({
        id: 'account',
        rows: [stored],
        stored,
        show: (row) => row,
        onChoose: () => {
          ;(document.getElementById('invoice') as HTMLElement).hidden = true
        },
      })
      main.firstElementChild?.prepend(picker.element)
    })
    await page.focus('#account')
    for (const key of ['Control+a', 'Backspace', 'Tab']) await page.keyboard.press(key)
    await waitForValue(() => page.evaluate(() => document.activeElement?.id), 'amount')
  })

  it('focuses the row after its action is gone, and the next row after the row is gone', async () => {
    await page.evaluate(() => {
      kit.erpModules.openViewBomModal = (id: string) => seen.push(id)
      const main = document.querySelector('main') as HTMLElement
      const row = ([id, state]: string[]) => kit.html`<tr><td>${id}</td><td>2026-01-01</td><td>${state}</td>
        <td><button ${kit.callOnClick('openViewBomModal', id ?? '')}>عرض</button>
          ${state === 'draft' && kit.html`<button ${kit.callOnClick('postSalesInvoice', id ?? '')}>ترحيل</button>`}</td></tr>`
      const draw = (...rows: string[][]) =>
        kit.render(main, kit.html`<table><tbody>${rows.map(row)}</tbody></table>`)
      const focused = () => document.activeElement?.firstElementChild?.textContent
      draw(['JE-1', 'draft'], ['JE-2', 'draft'], ['JE-3', 'draft'])
      main.querySelectorAll('button')[3]?.focus()
      draw(['JE-1', 'draft'], ['JE-2', 'posted'], ['JE-3', 'draft'])
      seen.push(focused())
      // While the list is loading there is no row to focus.
      kit.render(main, kit.html`<section>...</section>`)
      kit.render(main.firstElementChild as Element, kit.html`...`)
      draw(['JE-1', 'draft'], ['JE-3', 'draft'])
      seen.push(focused())
    })
    await page.keyboard.press('Enter')
    await waitForValue(seenNow, ['JE-2', 'JE-3', 'JE-3'])
  })

  it('never moves the focus to another record, and returns it to its own after a dialog', async () => {
    const focusedAfter = (first: number, ...rows: number[]) =>
      page.evaluate(
        ([first, ...rows]) => {
          const main = document.querySelector('main') as HTMLElement
          const draw = (ids: (number | undefined)[]) =>
            kit.render(
              main,
              kit.html`${ids.map((id) => kit.html`<button ${kit.callOnClick('postSalesInvoice', String(id))}>ترحيل</button>`)}`,
            )
          draw([1, 2])
          main.querySelectorAll('button')[(first ?? 1) - 1]?.focus()
          draw(rows)
          return JSON.parse((document.activeElement as HTMLElement).dataset.actClick ?? 'null')?.at(-1)
        },
        [first, ...rows],
      )
    assert.deepEqual(await focusedAfter(1, 3, 1, 2), ['1'])
    assert.equal(await focusedAfter(1, 3, 2), undefined)

    await focusedAfter(2, 1, 2)
    await page.evaluate(() => {
      void kit.openModal(kit.html`<p>سؤال</p>`)
      const main = document.querySelector('main') as HTMLElement
      kit.render(
        main,
        kit.html`${[3, 2].map((id) => kit.html`<button ${kit.callOnClick('postSalesInvoice', String(id))}>ترحيل</button>`)}`,
      )
      kit.closeModal(true)
    })
    await waitForValue(
      () => page.evaluate(() => document.activeElement?.outerHTML ?? ''),
      /\[&quot;2&quot;\]/,
    )
  })

  it('reports an error thrown by a handler', async () => {
    const errors: string[] = []
    page.on('console', (message) => errors.push(message.text()))
    await page.evaluate(() => {
      const { act, html, render } = kit
      const fail = async () => {
        throw new Error('the reason')
      }
      render(document.querySelector('main') as Element, html`<button ${act('click', fail)}>خطأ</button>`)
    })
    await page.click('main button')
    await page.waitForSelector('.toast-error')
    assert.match(errors.join(), /the reason/)
  })
})

it('tells a refusal, a broken connection and an unreadable answer apart', async () => {
  await page.evaluate(() =>
    kit.saveSession({ token: 't1', user: null, company: { id: 'c', name: 'ش', timezone: 'Asia/Riyadh' } }),
  )
  const answers = await page.evaluate(() =>
    Promise.all([
      kit.callApi('POST', 'entries', { reason: 'خطأ' }),
      kit.callApi('GET', 'refused'),
      kit.callApi('GET', 'page'),
      kit.callApi('GET', 'broken'),
    ]),
  )
  assert.deepEqual(answers[0], { ok: true, status: 200, data: { id: 'e1' }, message: 'تم الحفظ.' })
  assert.deepEqual(answers[1], { ok: false, status: 403, message: 'لا تملك الصلاحية.', code: 'FORBIDDEN' })
  const facts = answers.slice(2).map((answer) => !answer.ok && [answer.status, answer.code])
  assert.deepEqual(facts, [
    [502, 'NO_JSON'],
    [0, 'NO_ANSWER'],
  ])
  const sent = requests.find(({ url }) => url === '/api/entries')
  assert.equal(sent?.body, '{"reason":"خطأ"}')
  assert.equal(sent?.headers.authorization, 'Bearer t1')
  assert.equal(sent?.headers['x-client-timezone'], 'Asia/Riyadh')
  assert.match(String(sent?.headers['x-client-local-date']), /^\d{4}-\d\d-\d\d$/)

  const left = await page.evaluate(() => {
    localStorage.setItem('qorvelium_saved_username', 'clerk')
    kit.dropSession()
    return [kit.readToken(), kit.readCompany(), ...Object.keys(localStorage)]
  })
  assert.deepEqual(left, [null, null, 'qorvelium_saved_username'])
})

describe('a dialog', () => {
  /** Opens a dialog, types into it at once, and waits until its screen has filled the fields. */
  async function open(typed = ''): Promise<void> {
    await page.clock.install()
    await page.focus('#opener')
    await page.evaluate(() => {
      const { html, modalHeader, openModal } = kit
      const body = html`${modalHeader('قيد يومية')}<div class="modal-body"><input id="first" value="أ">
        <input type="radio" name="kind" value="1" checked><input type="radio" name="kind" value="2">
        <input id="filled" tabindex="-1"></div>`
      openModal(body, 'modal-sm').then(() => seen.push('left'))
      Object.assign(document.querySelector('#filled') as Element, { value: 'من الخادم' })
    })
    await page.keyboard.type(typed)
    await page.clock.runFor(200)
  }
  const isOpen = () => page.locator('.modal-content').isVisible()

  it('asks before discarding changed fields, but not before discarding unchanged ones', async () => {
    const questions: string[] = []
    let answer = false
    page.on('dialog', (dialog) => {
      questions.push(dialog.message())
      return answer ? dialog.accept() : dialog.dismiss()
    })
    await open()
    await page.fill('#first', ' أ ')
    await page.keyboard.press('Escape')
    await waitForValue(isOpen, false)
    assert.equal(questions.length, 0)
    await waitForValue(() => page.evaluate(() => document.activeElement?.id), 'opener')

    await open()
    await page.fill('#first', 'ب')
    await page.click('.modal-close')
    await waitForValue(isOpen, true)
    await waitForValue(() => page.inputValue('#first'), 'ب')
    answer = true
    await page.keyboard.press('Escape')
    await waitForValue(isOpen, false)
    assert.equal(questions.length, 2)

    await open()
    await page.fill('#first', 'ب')
    assert.equal(await page.evaluate(() => kit.closeModal(true)), true)
    assert.equal(questions.length, 2)
    await open('ب')
    await page.keyboard.press('Escape')
    assert.equal(questions.length, 3)
    await waitForValue(seenNow, ['left', 'left', 'left', 'left'])
  })

  it('closes on a click on the backdrop, but not after dragging a selection out of a field', async () => {
    await open()
    await page.hover('#first')
    await page.mouse.down()
    await page.mouse.move(5, 5)
    await page.mouse.up()
    await waitForValue(isOpen, true)
    await page.evaluate(() => kit.setCustomModalCloseHandler(() => false))
    await page.mouse.click(5, 5)
    await waitForValue(isOpen, true)
    await page.evaluate(() => kit.setCustomModalCloseHandler(() => undefined))
    await page.mouse.click(5, 5)
    await waitForValue(isOpen, false)
  })

  it('is not answered by the key press or click that opened it', async () => {
    await page.evaluate(() => {
      const ask = () =>
        void kit.confirmDialog({
          title: 'حذف المسودة',
          text: 'هل أنت متأكد؟',
          more: kit.html`<input name="password">`,
          submit: { label: 'حذف', busy: '...' },
          onSubmit: () => {
            seen.push('deleted')
            return kit.accepted(null)
          },
        })
      document.querySelector('#opener')?.addEventListener('click', ask)
    })
    await page.focus('#opener')
    for (const _ of [1, 2, 3]) await page.keyboard.down('Enter')
    await page.keyboard.up('Enter')
    await page.focus('.btn-primary')
    for (const key of ['Enter', 'Space']) {
      // The key is still held down when the dialog gets the focus.
      await page.focus('#opener')
      await page.keyboard.down(key)
      await page.focus('.btn-primary')
      await page.keyboard.down(key)
      await page.keyboard.up(key)
    }
    await waitForValue(async () => [await isOpen(), await seenNow()], [true, []])
    await page.keyboard.press('Enter')
    await waitForValue(seenNow, ['deleted'])

    await page.dblclick('#opener')
    await waitForValue(isOpen, true)
    await waitForValue(() => page.evaluate(() => document.activeElement?.getAttribute('name')), 'password')
  })

  it('keeps the Tab key inside and resolves when it is replaced', async () => {
    await open()
    const visited: (string | undefined)[] = []
    for (const key of ['Tab', 'Tab', 'Tab', 'Shift+Tab', 'Shift+Tab']) {
      visited.push(await page.evaluate(() => document.activeElement?.id || document.activeElement?.className))
      await page.keyboard.press(key)
    }
    assert.deepEqual(visited, ['first', '', 'modal-close', 'first', 'modal-close'])
    await page.evaluate(() => void kit.openModal(kit.html`<p>آخر</p>`))
    await waitForValue(seenNow, ['left'])
  })

  it('returns with its typed values after another dialog that opened over it', async () => {
    await open()
    await page.fill('#first', 'ب')
    const late = () => page.evaluate(() => void kit.openModal(kit.html`<p>متأخر</p>`))
    await late()
    await page.getByText('متأخر').waitFor()
    await late()
    await page.keyboard.press('Escape')
    await waitForValue(() => page.inputValue('#first:focus'), 'ب')
    await page.evaluate(() => kit.closeModal(true))
    await waitForValue(async () => [await isOpen(), await seenNow()], [false, ['left']])
  })
})

it('a dialog keeps its values while another one adds a missing record', async () => {
  await page.evaluate(() => {
    const { html, openForm, accepted, inputField, act } = kit
    const form = (title: string, more = html``) =>
      openForm({
        title,
        body: html`${inputField({ id: 'name', label: 'الاسم' })}${more}`,
        submit: { label: 'حفظ', busy: '...' },
        onSubmit: (fields) => accepted(fields),
      })
    const { promise: loaded, resolve } = Promise.withResolvers<void>()
    Object.assign(globalThis, { load: resolve })
    const add = async () => {
      seen.push((await kit.suspendDialog(() => loaded.then(() => form('مستودع'))))?.data)
    }
    void form('منتج', html`<button type="button" id="add" ${act('click', add)}>إضافة</button>`).then(
      (saved) => seen.push(saved?.data),
    )
  })
  await page.fill('#name', 'غراء')
  await page.click('#add')
  // While the other dialog is loading, the first stays visible but inert.
  for (const key of ['Tab', 'Escape']) await page.keyboard.press(key)
  await waitForValue(() => page.inputValue('[inert] #name'), 'غراء')
  await page.evaluate(() => (globalThis as unknown as { load(): void }).load())
  for (const ending of ['حفظ', 'إغلاق']) {
    if (ending === 'إغلاق') await page.click('#add')
    await page.getByRole('dialog', { name: 'مستودع' }).waitFor()
    await page.getByRole('button', { name: ending }).click()
    await page.getByRole('dialog', { name: 'منتج' }).waitFor()
    await waitForValue(() => page.inputValue('#name'), 'غراء')
    await page.locator('#add:focus').waitFor()
  }
  assert.equal(await page.evaluate(() => kit.hasModalUnsavedChanges()), true)
  await page.getByRole('button', { name: 'حفظ' }).click()
  await waitForValue(() => page.evaluate(() => seen), [{ name: '' }, undefined, { name: 'غراء' }])
})

describe('a form', () => {
  /** The test plays the server and decides when to answer. */
  async function open(): Promise<void> {
    await page.evaluate(() => {
      const { html, openForm } = kit
      const body = html`<button>إضافة سطر</button><input class="input" name="name"><label class="check"><input type="checkbox" name="active">نشط</label>
        ${kit.approvalField({ isAsked: true, id: 'password', label: 'كلمة مرور المدير', hint: 'تحمي العمليات الحساسة.' })}`
      openForm({
        title: 'حساب جديد',
        body,
        submit: { label: 'حفظ', busy: 'جاري الحفظ...' },
        onSubmit: (fields: { name: string; active: boolean; password: string }) => {
          seen.push(fields)
          return new Promise<import('./index.ts').Answer<string>>((resolve) =>
            Object.assign(globalThis, { answer: resolve }),
          )
        },
      }).then((saved) => seen.push(saved?.data ?? null))
    })
  }
  const answerWith = (refusal: string | null) =>
    page.evaluate((text) => {
      const { answer } = globalThis as unknown as { answer(given: unknown): void }
      answer(text ? kit.refused(text) : kit.accepted('a1'))
    }, refusal)
  /** The texts that `aria-describedby` refers to. */
  const described = (field: string) =>
    page.locator(field).evaluate((control) =>
      control
        .getAttribute('aria-describedby')
        ?.split(' ')
        .map((id) => document.getElementById(id)?.textContent),
    )
  const entered = { name: ' نقدية ', active: true, password: ' سر ' }

  it('is sent once, keeps its values after a refusal, and closes after success', async () => {
    await open()
    await page.fill('[name=name]', entered.name)
    await page.check('[name=active]')
    await page.keyboard.press('Enter')
    await waitForValue(() => page.locator('.field-error').textContent(), 'هذا الحقل مطلوب.')
    await waitForValue(() => described('#password'), ['تحمي العمليات الحساسة.', 'هذا الحقل مطلوب.'])
    await waitForValue(seenNow, [])

    await page.fill('#password', entered.password)
    await waitForValue(() => described('#password'), ['تحمي العمليات الحساسة.'])
    await page.click('.modal-body button')
    await waitForValue(seenNow, [])
    await page.focus('#password')
    await page.keyboard.press('Enter')
    await page.keyboard.press('Enter')
    await page.locator('.btn-primary').dispatchEvent('click')
    await waitForValue(() => page.locator('.btn-primary[aria-busy]').textContent(), 'جاري الحفظ...')
    await page.keyboard.press('Escape')
    await answerWith('الاسم مستعمل.')
    await waitForValue(() => page.locator('.form-error').textContent(), 'الاسم مستعمل.')
    await waitForValue(() => page.inputValue('[name=name]'), entered.name)

    await page.focus('[name=name]')
    await page.keyboard.press('Control+Enter')
    await page.keyboard.press('Control+Enter')
    await answerWith(null)
    await page.waitForSelector('.modal-content', { state: 'detached' })
    await waitForValue(seenNow, [entered, entered, 'a1'])
  })

  it('asks before discarding added lines, reads typed amounts, and reports the pressed button', async () => {
    const questions: string[] = []
    page.removeAllListeners('dialog').on('dialog', (dialog) => {
      questions.push(dialog.message())
      dialog.dismiss()
    })
    await page.clock.install()
    await page.evaluate(() => {
      const { accepted, html, lineInput, openForm, readFields } = kit
      const line = () => html`<td>${lineInput({ name: 'debit', label: 'مدين', type: 'amount' })}</td>`
      openForm({
        title: 'قيد',
        body: html`<table><tbody data-lines><tr>${line()}</tr></tbody></table>`,
        submit: { label: 'ترحيل', busy: '...', name: 'post' },
        others: [{ label: 'مسودة', busy: '...' }],
        onSubmit: ({ post }: { post: boolean }) => {
          seen.push(post, ...[...document.querySelectorAll('tbody tr')].map((row) => readFields(row)))
          return seen.length < 4 ? kit.refused('لا') : accepted(null)
        },
      })
      Object.assign(globalThis, {
        add: () => document.querySelector('tbody')?.insertRow().insertAdjacentHTML('beforeend', `${line()}`),
      })
    })
    await page.clock.runFor(200)
    await page.evaluate(() => (globalThis as unknown as { add(): void }).add())
    await page.getByLabel('مدين').nth(1).fill('12,5')
    await page.keyboard.press('Escape')
    assert.equal(questions.length, 1)
    await page.getByLabel('مدين').first().focus()
    await page.locator('td .field-error', { hasText: 'وافصل الكسور بنقطة' }).waitFor()
    await page.keyboard.press('Enter')
    await waitForValue(() => page.locator('td .field-error').textContent(), /وافصل الكسور بنقطة/)
    await page.keyboard.type('00.50')
    await page.getByLabel('مدين').first().fill('١٢٥٠٫٥')
    await page.getByText('مسودة').click()
    await page.getByText('ترحيل').click()
    await page.waitForSelector('.modal-content', { state: 'detached' })
    const lines = [{ debit: '1250.5' }, { debit: '12500.50' }]
    await waitForValue(seenNow, [false, ...lines, true, ...lines])
  })

  it('asks about a date in an unlikely year, and is not sent if it was a typing error', async () => {
    await page.evaluate(() => {
      setUnlikelyDayCheck((day) => day < '2020')
      kit.openForm({
        title: 'قيد',
        body: kit.html`${kit.inputField({ id: 'date', label: 'التاريخ', type: 'date', required: true })}`,
        submit: { label: 'حفظ', busy: '...' },
        onSubmit: ({ date }: { date: string }) => {
          seen.push(date)
          return kit.accepted(null)
        },
      })
    })
    const questions: string[] = []
    page.removeAllListeners('dialog').on('dialog', (dialog) => {
      questions.push(dialog.message())
      dialog.dismiss()
    })
    await page.fill('#date', '2002-12-26')
    await page.click('.btn-primary')
    await waitForValue(() => questions.length, 1)
    assert.match(questions[0] ?? '', /هل تبدأ الدفاتر فعلًا من سنة 2002/)
    await page.fill('#date', '2026-12-26')
    await page.click('.btn-primary')
    await waitForValue(seenNow, ['2026-12-26'])
    assert.equal(questions.length, 1)
  })

  it('starts in the field marked for it, where typing replaces the proposed text', async () => {
    await page.evaluate(() => {
      const { html, inputField, openForm } = kit
      openForm({
        title: 'عميل',
        body: html`${inputField({ id: 'code', label: 'الكود', value: 'C-1' })}
          ${inputField({ id: 'name', label: 'الاسم', value: 'النيل', more: html`autofocus` })}`,
        submit: { label: 'حفظ', busy: '...' },
        onSubmit: () => kit.accepted(null),
      })
    })
    await page.locator('#name:focus').waitFor()
    await page.keyboard.type('نور')
    await waitForValue(
      async () => [await page.inputValue('#code'), await page.inputValue('#name')],
      ['C-1', 'نور'],
    )
  })

  it('stays open without a message after a refusal without text', async () => {
    await open()
    await page.fill('#password', 'x')
    await page.click('.btn-primary')
    await page.locator('.btn-primary[aria-busy]').waitFor()
    await page.evaluate(() =>
      (globalThis as unknown as { answer(given: unknown): void }).answer(kit.refused('')),
    )
    await page.locator('.btn-primary:not([aria-busy])').waitFor()
    await waitForValue(() => page.inputValue('#password'), 'x')
    await waitForValue(() => page.getByRole('alert').count(), 0)
  })

  it('resolves even if it is cancelled or replaced', async () => {
    await open()
    await page.click('.modal-close')
    await open()
    await page.fill('#password', 'x')
    await page.click('.btn-primary')
    await page.evaluate(() => void kit.openModal(kit.html`<p>آخر</p>`))
    await answerWith(null)
    await waitForValue(seenNow, [null, { name: '', active: false, password: 'x' }, 'a1'])
    await waitForValue(() => page.locator('.modal-content').textContent(), 'آخر')
  })
})

describe('toasts', () => {
  const REFUSAL = 'لا يمكن حذف الوردية لوجود موظفين مسجلين عليها.'

  it('show the last six messages as text, long enough to read them', async () => {
    await holdClock(page)
    await page.evaluate((refusal) => {
      for (const n of [1, 2, 3, 4]) kit.showToast(`<b>${n}</b>`)
      kit.showToast(refusal, 'error')
      kit.showToast('طويل', 'warning', 8000)
      kit.showToast('بلا مدة', 'error', -1)
    }, REFUSAL)
    await waitForValue(toasts, ['<b>2</b>', '<b>3</b>', '<b>4</b>', REFUSAL, 'طويل', 'بلا مدة'])
    await waitForValue(() => page.locator('.toast[role=alert]').count(), 3)
    await page.clock.runFor(3600)
    await waitForValue(toasts, [REFUSAL, 'طويل'])
    await page.clock.runFor(4500)
    await waitForValue(() => page.locator('#toast-container').isVisible(), false)
    await page.clock.resume()
  })

  it('about steps replace each other and disappear with their dialog', async () => {
    await page.evaluate(() => {
      kit.openModal(kit.html`<p id="lines">أصناف</p>`)
      for (const step of ['أول', 'ثان'])
        kit.showDialogToast(step, document.getElementById('lines') as Element)
      kit.showToast('تم الحفظ')
    })
    await waitForValue(toasts, ['ثان', 'تم الحفظ'])
    await page.evaluate(() => kit.closeModal(true))
    await waitForValue(toasts, ['تم الحفظ'])
    await page.evaluate(() => kit.QorveliumNotifications.clearAll())
  })

  it('stay above popovers and dialogs that open later', async () => {
    await page.evaluate(() => {
      const sheet = document.createElement('div')
      sheet.popover = 'manual'
      sheet.style.cssText = 'width: 100vw; height: 100vh'
      document.body.append(sheet)
      kit.showToast('تم')
      sheet.showPopover()
    })
    await page.waitForFunction(() => {
      const toast = document.querySelector('.toast') as Element
      const { x, y } = toast.getBoundingClientRect()
      return document.elementFromPoint(x + 10, y + 10) === toast
    })

    // Elements behind a modal dialog cannot be hit, so the test observes the host entering the top layer
    // again.
    await page.evaluate(() => {
      const host = document.querySelector('#toast-container') as Element
      host.addEventListener('beforetoggle', (event) => seen.push((event as ToggleEvent).newState))
      document.body.append(document.createElement('dialog'))
      document.querySelector('dialog')?.showModal()
    })
    await page.waitForFunction(() => seen.at(-1) === 'open')
  })
})

describe('a picker', () => {
  const CUSTOMERS = [
    { id: 'c1', name: 'مؤسسة الهدى', code: '101' },
    { id: 'c2', name: 'شركة الأمل', code: '102' },
    { id: 'c3', name: 'الأمل الجديد', code: '103' },
  ]

  it('finds Arabic names, works by keys, and refuses typed text without a choice', async () => {
    await page.evaluate((rows) => {
      kit.openForm({
        title: 'فاتورة',
        body: kit.pickerField({ id: 'customer', label: 'العميل', required: true }),
        pickers: [
          kit.createPicker({
            id: 'customer',
            required: true,
            rows: Promise.resolve(kit.accepted(rows)),
            show: (row) => row,
            stored: { id: 'c9', name: 'عميل سابق' },
          }),
        ],
        submit: { label: 'حفظ', busy: '...' },
        onSubmit: (fields: { customer: string }) => {
          seen.push(fields.customer)
          return seen.length > 1 ? kit.accepted(null) : kit.refused('مرة أخرى')
        },
      })
    }, CUSTOMERS)
    await waitForValue(() => page.inputValue('#customer'), 'عميل سابق')
    await page.click('.btn-primary')
    await page.getByText('مرة أخرى').waitFor()
    await page.fill('#customer', '')
    const options = page.locator('.picker-option')
    await page.keyboard.type('الامل')
    await options.first().waitFor()
    await waitForValue(
      () => options.locator('.picker-name').allTextContents(),
      ['الأمل الجديد', 'شركة الأمل'],
    )
    await waitForValue(() => page.locator('mark').first().textContent(), 'الأمل')

    await page.keyboard.press('Escape')
    await page.click('.btn-primary')
    await waitForValue(() => page.locator('.field-error').textContent(), 'اختر من القائمة.')
    await waitForValue(seenNow, ['c9'])

    await page.keyboard.press('ArrowDown')
    await options.first().waitFor()
    await page.keyboard.press('End')
    await waitForValue(() => page.locator('[aria-selected=true] .picker-code').textContent(), '102')
    await page.keyboard.press('Enter')
    await waitForValue(() => page.inputValue('#customer'), 'شركة الأمل')
    await page.keyboard.press('Enter')
    await options.first().waitFor()
    await waitForValue(seenNow, ['c9'])
    await page.keyboard.press('Escape')
    await page.click('.btn-primary')
    await page.waitForSelector('.modal-content', { state: 'detached' })
    await waitForValue(seenNow, ['c9', 'c2'])
  })

  it('chooses the only match by the Enter key, or the first one if set so, and does not report a confirmed choice again', async () => {
    await page.evaluate((rows) => {
      const more = [
        { id: 'c4', name: 'أمل', code: '1021', numbers: ['0500'], figures: '103.00' },
        { id: 'c5', name: 'محمد أحمد', code: '201', numbers: ['0700'] },
        { id: 'c7', name: 'مريم أحمد', code: '203', numbers: ['0700'] },
        { id: 'c6', name: 'محمد احمد', code: '202', figures: 'الرصيد: -EGP\u00a06.00' },
        ...rows,
      ]
      for (const takesFirst of [false, true]) {
        const id = takesFirst ? 'first' : 'customer'
        const settings = { id, rows: more, show: (row: (typeof more)[number]) => row }
        const { element } = kit.createPicker({
          ...settings,
          takesFirst,
          onChoose: (row) => seen.push(row?.id),
        })
        document.querySelector('main')?.append(element)
      }
    }, CUSTOMERS)
    const enter = async (text: string, field = '#customer') => {
      await page.fill(field, '')
      await page.fill(field, text)
      await page.press(field, 'Enter')
      const value = await page.inputValue(field)
      await page.press(field, 'Escape')
      return value
    }
    const cases = {
      '10': '10',
      '102': 'شركة الأمل',
      '0500': 'أمل',
      '103': 'الأمل الجديد',
      الامل: 'الامل',
      // The other names only contain this text.
      امل: 'أمل',
      هدى: 'مؤسسة الهدى',
    }
    for (const [text, value] of Object.entries(cases)) assert.equal(await enter(text), value, text)
    assert.equal(await enter('الامل', '#first'), 'الأمل الجديد')
    assert.equal(await enter('محمد'), 'محمد')
    assert.equal(await enter('محمد', '#first'), 'محمد أحمد')
    // Two people have this name or number.
    for (const typed of ['محمد احمد', '0700'])
      for (const field of ['#customer', '#first']) assert.equal(await enter(typed, field), typed)
    assert.equal(await enter('202', '#first'), 'محمد احمد')
    // The minus sign stays in front of the amount.
    await page.fill('#first', '202')
    await page.locator('#first-list bdi', { hasText: /^-EGP\s6\.00$/ }).waitFor()
    await page.press('#first', 'Escape')

    await page.evaluate(() => void seen.splice(0))
    await page.click('#first')
    await page.locator('#first-list [aria-selected=true]').waitFor()
    await page.keyboard.press('Enter')
    await waitForValue(() => page.locator('#first-list').isVisible(), false)
    await waitForValue(seenNow, [])
  })

  it('takes only a row that has exactly the scanned code', async () => {
    const scan = (code: string) =>
      page.evaluate(async (detail) => {
        document.querySelector('#product')?.dispatchEvent(new CustomEvent('scan', { detail }))
        await new Promise((next) => setTimeout(next))
        return seen.splice(0)
      }, code)
    await page.evaluate(() => {
      const rows = ['LS00', 'LS10', 'LS80', 'LS80'].map((code, i) => ({ id: `${i}`, name: `XL ${i}`, code }))
      const { element } = kit.createPicker<(typeof rows)[number]>({
        id: 'product',
        rows,
        show: (row) => row,
        onChoose: (row) => row && seen.push(row.name),
        findCode: async (code: string) => void seen.push(`lookup ${code}`),
      })
      document.querySelector('main')?.append(element)
    })
    for (const [code = '', ...taken] of [
      ['LS1', 'lookup LS1'],
      ['XL 1', 'lookup XL 1'],
      ['LS10', 'XL 1'],
      // Two products have this code, so the user chooses from the list.
      ['LS80'],
    ])
      assert.deepEqual(await scan(code), taken, code)
  })

  it('draws only the visible part of a long list, wherever the user scrolls', async () => {
    await page.evaluate(() => {
      const rows = Array.from({ length: 5000 }, (_, i) => ({ id: `r${i}`, name: `صنف ${i}` }))
      const { element } = kit.createPicker({ id: 'product', rows, show: (row) => row })
      document.querySelector('main')?.append(element)
    })
    const options = page.locator('.picker-option')
    const row = (i: number) => options.getByText(`صنف ${i}`, { exact: true })
    const marked = page.locator('[aria-selected=true]')
    await page.click('#product')
    await row(0).waitFor()
    await waitForValue(async () => (await options.count()) < 100, true)
    await page.keyboard.press('ArrowUp')
    await waitForValue(() => marked.textContent().then((text) => text?.trim()), 'صنف 4999')
    await page.locator('.picker-list').evaluate((list) => list.scrollTo(0, list.scrollHeight / 2))
    await row(2500).waitFor()
    await row(2500).click()
    await waitForValue(() => page.inputValue('#product'), 'صنف 2500')
    await page.click('#product')
    await waitForValue(() => marked.textContent().then((text) => text?.trim()), 'صنف 2500')

    // Typing while the list still scrolls leaves fewer rows than the scrolled blocks refer to.
    await page.locator('.picker-list').evaluate((list) => {
      const field = document.querySelector('#product') as HTMLInputElement
      list.scrollTo(0, 0)
      requestAnimationFrame(() => {
        field.value = 'صنف 4999'
        field.dispatchEvent(new Event('input', { bubbles: true }))
      })
    })
    await waitForValue(() => options.locator('.picker-name').allTextContents(), ['صنف 4999'])
  })

  it('shows its last row in a low window, wherever the field is', async () => {
    const height = 480
    const usual = page.viewportSize()
    await page.setViewportSize({ width: 911, height })
    await page.evaluate(() => {
      const rows = Array.from({ length: 20 }, (_, i) => ({ id: `r${i}`, name: `حساب ${i}` }))
      const { element } = kit.createPicker({ id: 'account', rows, show: (row) => row })
      element.style.cssText = 'position: absolute; inset-inline: 0'
      document.querySelector('main')?.append(element)
    })
    for (const top of [10, 120, 200, 222, 300, 430]) {
      await page.locator('.picker').evaluate((picker: HTMLElement, top) => {
        picker.style.top = `${top}px`
      }, top)
      await page.click('#account')
      await page.locator('.picker-option').last().waitFor()
      const list = await page.locator('.picker-list').boundingBox()
      assert.ok(list && list.y >= 0 && list.y + list.height <= height, `${top}: ${JSON.stringify(list)}`)
      await page.keyboard.press('Escape')
    }
    if (usual) await page.setViewportSize(usual)
  })

  it('asks the server when typing pauses, and uses only the answer to the latest question', async () => {
    await page.evaluate((customers) => {
      const answers: Record<string, () => void> = {}
      Object.assign(globalThis, { answers })
      const { element } = kit.createPicker({
        id: 'customer',
        rows: (query) =>
          new Promise<import('./index.ts').Answer<typeof customers>>((resolve) => {
            seen.push(query)
            const found = customers.filter(({ code }) => code.startsWith(query))
            answers[query] = () => resolve(query === '9' ? kit.refused('لا صلاحية.') : kit.accepted(found))
          }),
        show: (row) => row,
        onChoose: (row) => seen.push(row?.id ?? null),
      })
      document.querySelector('main')?.append(element)
    }, CUSTOMERS)
    const answer = (query: string) =>
      page.evaluate(
        (asked) => (globalThis as unknown as { answers: Record<string, () => void> }).answers[asked]?.(),
        query,
      )

    await page.click('#customer')
    await page.keyboard.type('102')
    await page.keyboard.press('Enter')
    await waitForValue(seenNow, ['', '102'])
    await answer('102')
    await answer('')
    await page.waitForFunction(() => seen.length === 3)
    await waitForValue(() => page.inputValue('#customer'), 'شركة الأمل')
    await waitForValue(() => page.locator('.picker-list').isVisible(), false)

    await page.fill('#customer', '9')
    await page.waitForFunction(() => seen.at(-1) === '9')
    await answer('9')
    await page.getByText('لا صلاحية.').waitFor()
    await waitForValue(seenNow, ['', '102', 'c2', '9'])

    // Typing on after the Enter key cancels that choice, for the old results and for those still on their
    // way.
    const marked = page.locator('[aria-selected=true]')
    await page.fill('#customer', '102')
    await page.waitForFunction(() => seen.at(-1) === '102')
    await answer('102')
    await marked.waitFor()
    await page.keyboard.press('Backspace')
    await page.keyboard.press('Enter')
    await page.keyboard.type('3')
    await answer('10')
    await page.waitForFunction(() => seen.at(-1) === '103')
    await waitForValue(() => page.inputValue('#customer'), '103')
    // The choice is made even if the user leaves the field before the answer arrives.
    await page.keyboard.press('Enter')
    await page.keyboard.press('Tab')
    await answer('103')
    await waitForValue(() => page.inputValue('#customer'), 'الأمل الجديد')
    await waitForValue(seenNow, ['', '102', 'c2', '9', '102', '10', '103', 'c3'])

    // A highlighted row is chosen even if newer results arrive.
    await page.click('#customer')
    await answer('')
    await page.locator('.picker-option').nth(2).waitFor()
    await page.keyboard.type('102')
    await page.keyboard.press('ArrowDown')
    await page.keyboard.press('Enter')
    await answer('102')
    await waitForValue(() => page.inputValue('#customer'), 'مؤسسة الهدى')
  })

  it('restores the choice if only blanks are left, and gives it up only if the field is emptied', async () => {
    await page.evaluate((rows) => {
      for (const id of ['customer', 'goods']) {
        const settings = { id, rows, chosen: rows[0], keepsChoice: id === 'goods' }
        const onChoose = (row: (typeof rows)[number] | null) => seen.push([id, row?.id ?? null])
        const { element } = kit.createPicker({ ...settings, show: (row) => row, onChoose })
        document.querySelector('main')?.append(element)
      }
      document.querySelector('main')?.append(document.createElement('input'))
    }, CUSTOMERS)
    const held = (field: string) => page.inputValue(`[name=${field}]`)
    const leave = async (field: string, ...keys: string[]) => {
      await page.locator(`#${field}`).selectText()
      for (const key of keys) await page.keyboard.press(key)
      await page.keyboard.press('Tab')
      // The list is open by now and must not take the focus.
      await waitForValue(() => page.evaluate(() => document.activeElement?.tagName), 'INPUT')
      return [await page.inputValue(`#${field}`), await held(field)]
    }
    const KEPT = ['مؤسسة الهدى', 'c1']
    for (const keys of [['Space'], ['Delete'], ['a', 'Backspace']])
      assert.deepEqual(await leave('goods', ...keys), KEPT, `${keys}`)
    assert.deepEqual(await leave('customer', 'Space'), KEPT)
    assert.deepEqual(await leave('customer', 'a'), ['a', ''])
    assert.deepEqual(await leave('customer', 'Space'), KEPT)
    await waitForValue(seenNow, [])
    assert.deepEqual(await leave('customer', 'Delete'), ['', ''])
    await waitForValue(seenNow, [['customer', null]])
  })

  it('chooses a new row once per scan, if the list has it before the lookup of its code ends', async () => {
    await page.evaluate(() => {
      type Row = { id: string; name: string; code: string }
      const listed: Row[] = []
      const { element } = kit.createPicker<Row>({
        id: 'product',
        rows: async () => kit.accepted(listed),
        show: (row) => row,
        findCode: (code) => {
          const row = { id: code, name: `صنف ${code}`, code }
          listed.push(row)
          seen.push('lookup')
          return new Promise((resolve) => Object.assign(globalThis, { endLookup: () => resolve(row) }))
        },
        onChoose: (row) => seen.push(row?.id),
        onNextScan: (row) => seen.push(`next ${row.id}`),
      })
      document.querySelector('main')?.append(element)
    })
    const marked = page.locator('[aria-selected=true]')
    const enter = async (code: string) => {
      await page.fill('#product', code)
      await page.keyboard.press('Enter')
    }
    const endLookup = () =>
      page.evaluate(async () => {
        ;(globalThis as unknown as { endLookup(): void }).endLookup()
        await new Promise((next) => setTimeout(next))
        return seen.splice(0)
      })

    await enter('101')
    await waitForValue(seenNow, ['lookup'])
    // A click loads the list again.
    await page.click('#product')
    await marked.waitFor()
    await page.keyboard.press('Enter')
    assert.deepEqual(await endLookup(), ['lookup', '101'])

    // The same code scanned twice means two pieces.
    const scan = (code: string) =>
      page
        .locator('#product')
        .evaluate((field, detail) => field.dispatchEvent(new CustomEvent('scan', { detail })), code)
    await page.click('#product')
    await scan('102')
    await waitForValue(seenNow, ['lookup'])
    await scan('102')
    await waitForValue(seenNow, ['lookup', '102'])
    assert.deepEqual(await endLookup(), ['lookup', '102', 'next 102'])
  })

  it('passes on every code once, if the field is emptied for the next one during the lookup', async () => {
    await page.evaluate(() => {
      type Row = { id: string; name: string; code: string }
      const listed: Row[] = []
      const lookups: (() => void)[] = []
      Object.assign(globalThis, { endLookups: () => lookups.splice(0).map((end) => end()) })
      const picker = kit.createPicker<Row>({
        id: 'search',
        rows: async () => kit.accepted(listed),
        show: (row) => row,
        isEmptiedByChoice: true,
        findCode: (code) => {
          const row = { id: code, name: `صنف ${code}`, code }
          listed.push(row)
          seen.push(`lookup ${code}`)
          return new Promise((found) => lookups.push(() => found(row)))
        },
        onChoose: (row) => {
          if (!row) return
          seen.push(row.id)
          picker.choose(null)
        },
      })
      document.querySelector('main')?.append(picker.element)
    })
    const expected: string[] = []
    const enter = async (code: string, result: string) => {
      await page.fill('#search', code)
      await page.keyboard.press('Enter')
      expected.push(result)
      await waitForValue(seenNow, expected)
    }
    await enter('101', 'lookup 101')
    // A click loads the list again, which has the product before the lookup ends.
    await page.click('#search')
    await page.locator('[aria-selected=true]').waitFor()
    await page.keyboard.press('Enter')
    expected.push('101')
    await waitForValue(seenNow, expected)

    await enter('102', 'lookup 102')
    await enter('103', 'lookup 103')
    await enter('102', '102')
    await page.evaluate(() => (globalThis as unknown as { endLookups(): void }).endLookups())
    await waitForValue(seenNow, [...expected, '102', '103'])
  })

  it('keeps typed text and choice while another window has the focus', async () => {
    await page.evaluate(() => {
      const { element } = kit.createPicker({
        id: 'line',
        rows: [
          { id: 'p1', name: 'أسمنت', code: '11' },
          { id: 'p2', name: 'رمل', code: '12' },
        ],
        show: (row) => row,
        findCode: async () => undefined,
        onText: (text) => seen.push(text),
        onChoose: (row) => seen.push(row?.id),
        onNextScan: (row) => seen.push(`next ${row.id}`),
      })
      document.querySelector('main')?.append(element, document.createElement('input'))
    })
    const line = page.locator('#line')
    /** Browsers send these events, although the field stays the active element of its page. */
    const leaveWindow = async () => {
      for (const event of ['blur', 'focus']) await line.dispatchEvent(event)
    }
    await line.click()
    await page.keyboard.type('خدمة ن')
    await page.getByText('لا توجد نتائج مطابقة.').waitFor()
    await leaveWindow()
    await page.keyboard.type('قل')
    await page.keyboard.press('Tab')
    await waitForValue(seenNow, ['خدمة نقل'])

    await line.fill('أسمنت')
    await page.keyboard.press('Enter')
    await leaveWindow()
    await line.evaluate((field) => field.dispatchEvent(new CustomEvent('scan', { detail: '12' })))
    await waitForValue(seenNow, ['خدمة نقل', 'p1', 'next p2'])
  })

  /** Opens a form in which choosing a product fills in its cost and unit. `answer` ends the search for a product. */
  const openReceipt = () =>
    page.evaluate(() => {
      const rows = [
        { id: 'p1', name: 'أسمنت', code: '11', cost: '2.5', unit: 'bag' },
        { id: 'p2', name: 'رمل', code: '12', cost: '4', unit: 'ton' },
      ]
      type Row = (typeof rows)[number]
      const loaded = Promise.withResolvers<ReturnType<typeof kit.accepted<Row[]>>>()
      const found = Promise.withResolvers<Row>()
      const fieldOf = (name: string) => document.querySelector(`[name=${name}]`) as HTMLInputElement
      Object.assign(globalThis, {
        answer: () => loaded.resolve(kit.accepted(rows)),
        endLookup: () => found.resolve({ id: 'p9', name: 'جبس', code: '99', cost: '9', unit: 'bag' }),
      })
      kit.openForm({
        title: 'سند إضافة',
        body: kit.html`${kit.pickerField({ id: 'product', label: 'الصنف' })}
          ${kit.selectField({
            id: 'unit',
            label: 'الوحدة',
            options: kit.selectOptions(
              [
                { id: 'piece', name: 'قطعة' },
                { id: 'bag', name: 'كيس' },
                { id: 'ton', name: 'طن' },
              ],
              { stored: 'piece' },
            ),
          })}
          ${kit.inputField({ id: 'cost', label: 'التكلفة', type: 'amount', value: 0 })}
          ${kit.inputField({ id: 'notes', label: 'ملاحظات' })}`,
        pickers: [
          kit.createPicker<Row>({
            id: 'product',
            rows: loaded.promise,
            show: (row) => row,
            findCode: () => found.promise,
            onChoose: (row) => {
              if (row) Object.assign(fieldOf('cost'), { value: row.cost })
              if (row) Object.assign(fieldOf('unit'), { value: row.unit })
            },
          }),
        ],
        submit: { label: 'حفظ', busy: '...' },
        onSubmit: () => kit.accepted(null),
      })
    })
  const call = (name: 'answer' | 'endLookup') =>
    page.evaluate(async (name) => {
      ;(globalThis as unknown as Record<typeof name, () => void>)[name]()
      await new Promise((next) => setTimeout(next))
    }, name)
  const receipt = () =>
    page
      .locator('#product, [name=unit], [name=cost]')
      .evaluateAll((fields) => fields.map((field) => (field as HTMLInputElement).value))

  it('fills in only what the user has not typed since the choice, if its rows load slowly', async () => {
    await openReceipt()
    await page.fill('#product', 'أسمنت')
    await page.keyboard.press('Enter')
    await page.fill('#cost', '3')
    await page.keyboard.press('Tab')
    await call('answer')
    await waitForValue(receipt, ['أسمنت', 'bag', '3'])

    // What was typed before the choice is replaced.
    await page.fill('#product', 'رمل')
    await page.keyboard.press('Enter')
    await waitForValue(receipt, ['رمل', 'ton', '4'])

    await openReceipt()
    await page.fill('#product', 'رمل')
    await page.keyboard.press('Tab')
    await page.keyboard.press('ArrowDown')
    await page.keyboard.press('Tab')
    await call('answer')
    await waitForValue(receipt, ['رمل', 'bag', '4'])
    // The user has only entered the field of the cost, so typing replaces the amount.
    await page.keyboard.type('7')
    await waitForValue(receipt, ['رمل', 'bag', '7'])
  })

  it('keeps what was typed after a name, even if the user returns to its field to choose the row', async () => {
    const enter = async (name: string) => {
      await openReceipt()
      await page.fill('#product', name)
      await page.keyboard.press('Tab')
      await page.fill('#cost', '3')
    }
    await enter('رمل')
    await page.focus('#product')
    await call('answer')
    await page.keyboard.press('Tab')
    await waitForValue(receipt, ['رمل', 'ton', '3'])

    await enter('م')
    await call('answer')
    await page.click('#product')
    await page.locator('.picker-option', { hasText: 'رمل' }).click()
    await waitForValue(receipt, ['رمل', 'ton', '3'])

    await enter('رمال')
    await call('answer')
    await page.fill('#product', 'رمل')
    await page.keyboard.press('Tab')
    await waitForValue(receipt, ['رمل', 'ton', '3'])
  })

  it('does not look up a name as a code, if several rows match it', async () => {
    await openReceipt()
    await call('answer')
    await page.fill('#product', 'م')
    await page.locator('.picker-option').nth(1).waitFor()
    await page.keyboard.press('Enter')
    const fault = page.locator('#product').evaluate((field: HTMLInputElement) => field.validationMessage)
    assert.equal(await fault, 'اختر من القائمة.')
  })

  it('says that it is still searching only until the search ends', async () => {
    await openReceipt()
    await page.fill('#product', 'أسمنت')
    const [save, error] = [page.getByRole('button', { name: 'حفظ' }), page.locator('.field-error')]
    await save.click()
    await waitForValue(() => error.allTextContents(), ['ما زال البحث جارياً عما أُدخل هنا.'])
    await call('answer')
    await waitForValue(() => error.allTextContents(), [])
    await save.click()
    await save.waitFor({ state: 'detached' })
  })

  it('keeps what is typed while an earlier code is looked up, and waits for it only until another row is chosen', async () => {
    const isValid = () => page.locator('#product').evaluate((field: HTMLInputElement) => field.validity.valid)
    const lookUp = async () => {
      await openReceipt()
      await call('answer')
      await page.fill('#product', '99')
      await page.keyboard.press('Enter')
    }
    await lookUp()
    await page.keyboard.type('1')
    await call('endLookup')
    await page.keyboard.type('2')
    await waitForValue(receipt, ['12', 'bag', '9'])
    await page.keyboard.press('Enter')
    await waitForValue(receipt, ['رمل', 'ton', '4'])

    await lookUp()
    assert.equal(await isValid(), false)
    await page.fill('#product', 'أسمنت')
    await page.keyboard.press('Enter')
    await waitForValue(receipt, ['أسمنت', 'bag', '2.5'])
    assert.equal(await isValid(), true)
    await call('endLookup')
    await waitForValue(receipt, ['أسمنت', 'bag', '2.5'])
  })

  it('loads a long list in parts, and retries a failed part', async () => {
    await page.evaluate(() => {
      const { element } = kit.createPicker({
        id: 'invoice',
        partSize: 20,
        rows: async (_, from) => {
          seen.push(from)
          if (from === 40 && seen.length < 4) return kit.refused('انقطع الاتصال.')
          const rows = Array.from({ length: from === 60 ? 5 : 20 }, (_, i) => ({ id: `${from + i}` }))
          return kit.accepted(rows)
        },
        show: ({ id }) => ({ id, name: `فاتورة ${id}` }),
      })
      document.querySelector('main')?.append(element)
    })
    const list = page.locator('.picker-list')
    const scroll = (share: number) =>
      list.evaluate((all, share) => all.scrollTo(0, all.scrollHeight * share), share)
    await page.click('#invoice')
    await page.getByText('فاتورة 19').waitFor()
    await scroll(1)
    await page.getByText('فاتورة 39').waitFor()
    await scroll(1)
    await page.getByText('انقطع الاتصال.').waitFor()
    await scroll(0)
    await page.evaluate(
      () => new Promise((drawn) => requestAnimationFrame(() => requestAnimationFrame(drawn))),
    )
    await scroll(1)
    await page.getByText('فاتورة 59').waitFor()
    await scroll(1)
    await page.getByText('فاتورة 64').waitFor()
    await scroll(1)
    await waitForValue(seenNow, [0, 20, 40, 40, 60])
  })

  it('can be left after an unexpected error in its search', async () => {
    await page.evaluate(() => {
      const { element } = kit.createPicker({
        id: 'invoice',
        rows: () => Promise.reject(new Error('no rows')),
        show: ({ id }: { id: string }) => ({ id, name: id }),
      })
      document.querySelector('main')?.append(element, document.createElement('input'))
    })
    await page.fill('#invoice', 'فاتورة')
    await page.keyboard.press('Tab')
    await waitForValue(() => page.locator('#invoice').getAttribute('aria-invalid'), 'true')
  })
})

it('the browser’s own question waits until the Enter key is released', async () => {
  const asked = await page.evaluate(async () => {
    seen.splice(0)
    window.confirm = (question) => seen.push(question) > 0
    const press = (type: string) => dispatchEvent(new KeyboardEvent(type, { key: 'Enter' }))
    press('keydown')
    const answer = kit.askToConfirm('هل أنت متأكد؟')
    await new Promise((next) => setTimeout(next))
    const early = seen.length
    press('keyup')
    return [early, await answer, seen.length]
  })
  assert.deepEqual(asked, [0, true, 1])

  // The keyup may never arrive, because an opened list or another window got it.
  for (const key of ['Space', 'Enter']) {
    await page.keyboard.down(key)
    assert.equal(await page.evaluate(() => kit.askToConfirm('هل أنت متأكد؟')), true)
  }
})

it('removes direction marks from pasted text', async () => {
  await page.evaluate(() => {
    document.body.innerHTML = '<input id="pasted" value="رقم ">'
  })
  await page.focus('#pasted')
  await page.keyboard.press('End')
  await page.keyboard.insertText('\u2067\u200E+20 10\u2069')
  await page.keyboard.type('5')
  await waitForValue(() => page.inputValue('#pasted'), 'رقم +20 105')
})

it('Ctrl+Z undoes only in the focused field', async () => {
  await page.evaluate(() => {
    document.body.innerHTML = '<input id="goods"><input id="quantity" inputmode="decimal" value="1">'
  })
  await page.click('#goods')
  await page.keyboard.type('زيت')
  await page.click('#quantity')
  await page.keyboard.type('5')
  for (let i = 0; i < 3; i++) await page.keyboard.press('Control+z')
  const values = () =>
    page.locator('input').evaluateAll((all: HTMLInputElement[]) => all.map((one) => one.value))
  await waitForValue(values, ['زيت', '1'])
})

it('does not drag an amount into another field', async () => {
  await page.evaluate(() => {
    document.body.innerHTML = ['25', '1000']
      .map((value) => `<input inputmode="decimal" style="width: 100px" value="${value}">`)
      .join('')
  })
  const [quantity, price] = await page.locator('input').all()
  await quantity?.click({ position: { x: 10, y: 10 } })
  await quantity?.hover({ position: { x: 10, y: 10 } })
  await page.mouse.down()
  await price?.hover()
  await page.mouse.up()
  const values = () =>
    page.locator('input').evaluateAll((all: HTMLInputElement[]) => all.map((one) => one.value))
  await waitForValue(values, ['25', '1000'])
})

it('copies an amount from a table without its currency', async () => {
  await page.evaluate(() => {
    kit.render(
      document.querySelector('main') as Element,
      kit.html`<table class="table"><tbody><tr><td>زيت</td><td class="num">EGP\u00a01,309.00</td></tr></tbody></table>`,
    )
    getSelection()?.selectAllChildren(document.querySelector('td.num') as Element)
  })
  assert.equal(await page.evaluate(() => `${getSelection()}`), '1,309.00')
})

it('a button that opened a dialog works again as soon as the dialog is closed', async () => {
  await page.evaluate(() => {
    const { act, html, openModal, render } = kit
    seen.splice(0)
    async function again(): Promise<void> {
      seen.push('asked')
      await openModal(html`<p>؟</p>`)
      // Stands for a list that takes long to reload.
      await new Promise(() => {})
    }
    const place = document.body.appendChild(document.createElement('div'))
    render(place, html`<button id="again" ${act('click', again)}>قيد يومية</button>`)
  })
  for (const times of [1, 2]) {
    await page.evaluate(() => document.getElementById('again')?.click())
    await waitForValue(async () => (await seenNow()).length, times)
    await page.evaluate(() => kit.closeModal(true))
  }
})
