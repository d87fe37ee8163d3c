/*
 * Drives one real headless browser window against a local server that sends the same page for
 * almost every address. Handlers put what happens into `calls`, and `next` waits for entries and
 * removes them, so a test has to take out exactly what it has caused or the following one finds
 * the rest. The tests share the window and depend on their order: the last one leaves the first
 * page and closes the browser for a moment.
 */
import assert from 'node:assert/strict'
import { once } from 'node:events'
import { mkdtempSync } from 'node:fs'
import { createServer, type Server } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { after, before, it } from 'node:test'
import { setTimeout as pause } from 'node:timers/promises'
import { appPaths } from '../../src/db/paths.ts'
import { findChromium } from '../../tests/chromium.ts'
import { ChromiumWindow } from './chromiumWindow.ts'
import type { LoadFailure } from './shell.ts'

/**
 * A `srcdoc` frame has the origin of its page, so its script can write to `top` what it sees of
 * `bridge`. One link leads to another site, the other to a new tab.
 */
const PAGE = `<title>T</title><iframe srcdoc="<script>top.inFrame = typeof bridge</script>"></iframe>
  <a id="out" href="https://elsewhere.example/a">out</a>
  <a id="tab" target="_blank" href="/b?x=1">tab</a>`

let server: Server
let url: string
const calls: unknown[] = []
const failures: LoadFailure[] = []
/**
 * `void` keeps the new length of the array from becoming the handler's result.
 */
const recordCall =
  (name: string) =>
  (...args: unknown[]) =>
    void calls.push([name, ...args])

const nothing = () => {}
/**
 * The window is built before the server has an address. That works because `url` is read only when
 * a page navigates.
 */
const window = new ChromiumWindow(
  {
    title: 'T',
    state: { width: 1200, height: 800, isMaximized: false },
    minimumSize: { width: 1024, height: 700 },
    background: '#0B1F44',
    hasDeveloperTools: false,
    keys: [{ keys: 'Ctrl+R', run: recordCall('reload') }],
    menu: { label: 'M', items: [{ label: 'Quit', keys: 'Ctrl+Shift+K', run: recordCall('relaunch') }] },
    pageScript: {
      // This function is inserted into the page as source text, so it can use nothing but its
      // arguments and globals. The member below would end a script element if the text were put
      // into HTML unescaped.
      run: (call, members) => Object.assign(globalThis, { bridge: { call, members } }),
      members: { text: '</script>"' },
    },
    events: {
      // The number of arguments serves as the answer, which shows that results travel back to the
      // page. The member 'fail' does the same for errors.
      called: async (member, args) => {
        if (member === 'fail') throw new Error('refused')
        calls.push([member, args])
        return args.length
      },
      // Only refused addresses are recorded, so a permitted navigation leaves nothing for `next`.
      mayNavigate: (address) => {
        const isOwn = address.startsWith(url)
        if (!isOwn) calls.push(['blocked', address])
        return isOwn
      },
      newWindow: recordCall('window'),
      loaded: nothing,
      // Failures have their own list, because a blocked navigation is reported here too, as
      // aborted, and would mix with the entries in `calls`.
      loadFailed: (failure) => void failures.push(failure),
      logged: nothing,
      changed: nothing,
      closed: recordCall('closed'),
    },
  },
  {
    shell: {
      choosePath: async () => undefined,
      printPdf: async () => {},
      folders: { userData: '', temporary: '', documents: async () => undefined },
    },
    browser: { ...findChromium(), headless: true },
    profileFolder: mkdtempSync(join(appPaths().home, 'window-')),
  },
)

/**
 * Events come from the browser at their own pace, so this polls until there are enough. Surplus
 * entries stay for the next call.
 */
async function next(count = 1): Promise<unknown[]> {
  while (calls.length < count) await pause(10)
  return calls.splice(0, count)
}

before(async () => {
  server = createServer((req, res) => {
    // This address belongs to the server but redirects to another site, which tests the second
    // step of a navigation.
    if (req.url === '/away') res.writeHead(302, { Location: 'https://elsewhere.example/away' })
    else res.setHeader('Content-Type', 'text/html')
    res.end(PAGE)
  }).listen(0, '127.0.0.1')
  await once(server, 'listening')
  url = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
  await window.load(`${url}/a`)
})
after(async () => {
  await window.close()
  // Connections that the browser keeps open would otherwise delay the end of the server.
  server.closeAllConnections()
  server.close()
})

it('lets a page call the program only through the given function, and frames in the page not at all', async () => {
  // The script runs in the page and cannot reach variables of this test, so it sends its findings
  // back through `call`.
  await window.run(async () => {
    const page = globalThis as unknown as {
      inFrame: string
      bridge: { members: object; call(name: string, args: unknown[]): Promise<unknown> }
    }
    const { call, members } = page.bridge
    const refusal = await call('fail', []).catch((error: Error) => error.message)
    const answer = await call('add', [1, { a: 'ب' }])
    // The frame may load after the page. Its finding is the text 'undefined', which is not empty
    // and so ends the loop.
    while (!page.inFrame) await new Promise((resolve) => setTimeout(resolve, 10))
    await call('report', [refusal, answer, members, page.inFrame, '__desktop' in globalThis])
  }, undefined)
  // The call of 'fail' throws before it is recorded, so two entries remain. The last value shows
  // that the global binding is gone from the page.
  assert.deepEqual(await next(2), [
    ['add', [1, { a: 'ب' }]],
    ['report', ['refused', 2, { text: '</script>"' }, 'undefined', false]],
  ])
})

it('keeps other addresses out of the window', async () => {
  const click = (id: string) => document.getElementById(id)?.click()
  await window.run(click, 'tab')
  await window.run(click, 'out')
  // `void` discards the result of `open`, which is not needed here.
  await window.run(() => void open('/c'), undefined)
  // The three events can arrive in any order, so they are sorted before the comparison.
  assert.deepEqual((await next(3)).sort(), [
    ['blocked', 'https://elsewhere.example/a'],
    ['window', `${url}/b?x=1`],
    ['window', `${url}/c`],
  ])
  // The first request has the server's own address and passes unrecorded. The redirect is put to
  // `mayNavigate` again and refused there, and the window keeps its address.
  await window.run(() => location.assign('/away'), undefined)
  assert.deepEqual(await next(), [['blocked', 'https://elsewhere.example/away']])
  assert.equal(window.address, `${url}/a`)
})

it('handles its keys before the page does, on Arabic keyboards too', async () => {
  await window.run(() => {
    const press = (init: KeyboardEventInit) => dispatchEvent(new KeyboardEvent('keydown', init))
    // Two of the four presses match. The first lacks Ctrl; the second has it and is recognised by
    // its code KeyR, although the key gives an Arabic letter. The third lacks Shift, and the
    // fourth is complete.
    press({ key: 'ق', code: 'KeyR' })
    press({ key: 'ق', code: 'KeyR', ctrlKey: true })
    press({ key: 'K', code: 'KeyK', ctrlKey: true })
    press({ key: 'K', code: 'KeyK', ctrlKey: true, shiftKey: true })
  }, undefined)
  assert.deepEqual(await next(2), [['reload'], ['relaunch']])
})

it('offers an edit menu for texts, and no menu that leads to the source of the page', async () => {
  await window.run(async () => {
    const { call } = (globalThis as unknown as { bridge: { call(name: string, args: unknown[]): unknown } })
      .bridge
    // `dispatchEvent` returns false if a listener has prevented the default, so true means that
    // the browser's own menu is suppressed.
    const rightClick = (target: Element) =>
      !target.dispatchEvent(new MouseEvent('contextmenu', { bubbles: true, cancelable: true }))
    const menu = () => [...document.querySelectorAll<HTMLButtonElement>('#edit-menu button')]
    const field = document.body.appendChild(document.createElement('input'))
    const isCaught = rightClick(document.body)
    const onPage = menu().length
    field.value = 'نص'
    field.focus()
    field.select()
    rightClick(field)
    // A disabled button would be marked with ' -'. With a selected text all four are expected to
    // be enabled.
    const offered = menu().map(({ textContent, disabled }) => `${textContent}${disabled ? ' -' : ''}`)
    // The text is copied after all listeners have run.
    const copied = new Promise((resolve) => field.addEventListener('copy', () => setTimeout(resolve)))
    // The buttons are in the order cut, copy, paste, select all, so index 1 copies and index 2
    // below pastes.
    menu()[1]?.click()
    await copied
    // The field is emptied first, so the text that reappears can only come from pasting.
    field.value = ''
    rightClick(field)
    menu()[2]?.click()
    while (!field.value) await new Promise((resolve) => setTimeout(resolve, 10))
    // The last value shows that the menu has gone once a command was chosen.
    await call('menu', [isCaught, onPage, offered, field.value, menu().length])
  }, undefined)
  assert.deepEqual(await next(), [['menu', [true, 0, ['قص', 'نسخ', 'لصق', 'تحديد الكل'], 'نص', 0]]])
})

it('reports pages that cannot be loaded, and opens again with the last page', async () => {
  await assert.rejects(window.load('http://127.0.0.1:9/gone'))
  // `load` can reject before the failure is reported, because the window first waits for the
  // browser's error page. Aborted entries from earlier tests do not end the wait.
  while (failures.every(({ isAborted }) => isAborted)) await pause(10)
  // Chromium refuses port 9 without trying to connect, so the reason does not depend on what runs
  // on this machine.
  assert.deepEqual(failures.at(-1), {
    address: 'http://127.0.0.1:9/gone',
    reason: 'ERR_UNSAFE_PORT',
    isAborted: false,
  })
  // The fragment is never sent to the server, yet it must still be there when the window opens
  // again.
  await window.load(`${url}/last#place`)
  await window.hide()
  assert.equal(window.isVisible, false)
  await window.show()
  // Hiding really closes the browser, so one event is due. `show` starts a new browser with the
  // same profile and loads the last address.
  assert.deepEqual(await next(), [['closed']])
  assert.deepEqual([window.isVisible, window.address], [true, `${url}/last#place`])
})
