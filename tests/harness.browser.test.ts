/*
 * Checks how openPage starts the browser, hands a page on to the next test and closes pages that
 * must not be used again. First a script stands in for the browser and crashes once. The later
 * tests then share one page variable and a local server with empty answers, and each builds on
 * what the test before it has left behind, so they have to run together and in this order.
 */
import assert from 'node:assert/strict'
import { existsSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { after, describe, it } from 'node:test'
import type { Page } from 'playwright-core'
import { appPaths } from '../src/db/paths.ts'
import { findChromium } from './chromium.ts'
import { openPage } from './harness.ts'
import { notOnWindows } from './platform.ts'
import { waitForValue } from './waiting.ts'

it('starts the browser again if it crashes on launch', notOnWindows, async () => {
  const start = join(appPaths().home, 'start')
  const crashed = join(appPaths().home, 'crashed')
  // The first run leaves a marker file and kills its own shell. Later runs find the marker and
  // become the real browser.
  const script = `#!/bin/sh
if [ ! -e "${crashed}" ]; then touch "${crashed}"; kill -SEGV $$; fi
exec "${findChromium().executablePath}" "$@"
`
  writeFileSync(start, script, { mode: 0o755 })
  // Set only after findChromium has put the real path into the script, which could otherwise end
  // up starting itself.
  process.env.QORVELIUM_CHROMIUM = start
  const page = await openPage('data:text/html,<p>ready</p>')
  await waitForValue(async () => [await page.innerText('p'), existsSync(crashed)], ['ready', true])
})

describe('a page that is used again', () => {
  const server = createServer((_, res) => res.setHeader('Set-Cookie', 'visits=1').end()).listen(0)
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}/`
  after(() => server.close())
  let first: Page
  const requests: string[] = []

  it('is left with changes by one test', async () => {
    first = await openPage(url)
    await first.route('**/data', (route) => route.fulfill({ body: 'routed' }))
    await first.addInitScript(() => Object.assign(globalThis, { added: true }))
    await first.setViewportSize({ width: 400, height: 400 })
    first.on('request', (request) => requests.push(request.url()))
    await first.evaluate(() => {
      for (const storage of [localStorage, sessionStorage]) storage.setItem('name', 'value')
    })
  })

  it('looks like a new page to the next test', async () => {
    // Drops what the first test has recorded, so an entry found below means that its listener is
    // still attached.
    requests.length = 0
    const page = await openPage(`${url}page`)
    // A new page would pass the checks below without any cleaning, so it has to be the same one.
    assert.equal(page, first)
    const found = await page.evaluate(async () => ({
      stored: localStorage.length + sessionStorage.length,
      data: await (await fetch('/data')).text(),
      added: 'added' in globalThis,
      width: innerWidth,
    }))
    // An empty text is the server's own answer, while "routed" would show that the route of the
    // first test still applies.
    assert.deepEqual(found, { stored: 0, data: '', added: false, width: 1366 })
    assert.deepEqual([requests, page.context().pages().length], [[], 1])
    // The next test must not get this page with its changed clock.
    await page.clock.install()
  })

  it('is closed if a test has changed its clock', async () => {
    assert.notEqual(await openPage(url), first)
    assert.ok(first.isClosed())
  })

  // Leaves two pages open in one context, for the next test to find closed.
  it('is open beside another one when a test fails', { expectFailure: true }, async () => {
    first = await openPage(url)
    await first.context().newPage()
    assert.fail('The failure that this test is about')
  })

  it('is closed after a failure, as are all others that the test has opened', () => {
    assert.deepEqual(first.context().pages(), [])
  })
})
