/*
 * Follows the desktop program through a whole session in a headless Chromium, from the start of
 * its server to the end of the program. `openDesktop` puts recording functions in place of a few
 * shell members and leaves the rest real, so the tests can choose tray items by label and see
 * which files would have been opened. Most steps take effect in other processes, so the tests poll
 * for a result instead of expecting it at once.
 */
import assert from 'node:assert/strict'
import { readFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { after, describe, it } from 'node:test'
import { appPaths } from '../src/db/paths.ts'
import { getCommandStatus, queuePasswordResetCommand } from '../src/platform/commands/commands.ts'
import { findChromium } from '../tests/chromium.ts'
import { CLERK, COMPANY, ctxOf, PASSWORD, PLATFORM_ADMIN, startServer } from '../tests/harness.ts'
import { waitForValue, waitUntil } from '../tests/waiting.ts'
import { DesktopApp } from './desktopApp.ts'
import { isAnswering } from './services/serverRequests.ts'
import { chromiumShell } from './shell/chromiumShell.ts'
import type { DesktopShell, MenuItem, TrayOptions } from './shell/shell.ts'

/**
 * Runs the real program with a real window. Opened files, the tray and the exit are recorded instead of
 * carried out.
 */
async function openDesktop(serverUrl: string) {
  process.env.QORVELIUM_SERVER_URL = serverUrl
  const opened: string[] = []
  let tray: TrayOptions | undefined
  let hasEnded = false
  const exit = () => {
    hasEnded = true
  }
  const real = chromiumShell({ ...findChromium(), headless: true, exit })
  // `folders` is spread separately, because replacing the whole object would lose the folders that
  // are not overridden.
  const shell: DesktopShell = {
    ...real,
    folders: { ...real.folders, temporary: appPaths().home },
    isInstalled: true,
    open: async (target) => void opened.push(target),
    createTray: async (options) => {
      tray = options
    },
  }
  const app = new DesktopApp(shell)
  // Registered before the start, so the program is also told to quit if starting fails.
  after(() => app.quit())
  await app.start()
  // Finds an item by a part of its label. If there is no tray or no such item, nothing happens
  // here, and the test fails at its next wait.
  const choose = (label: string) =>
    tray?.items.find((item): item is MenuItem => item !== 'separator' && item.label.includes(label))?.run?.()
  return { app, opened, choose, hasEnded: () => hasEnded }
}

/**
 * Port 0 lets the system choose a free port, which is known only after `listening`. The server is
 * closed before the address is returned, or the program would find its port taken.
 */
async function freeAddress(): Promise<string> {
  const server = createServer().listen(0, '127.0.0.1')
  await new Promise((listening) => server.once('listening', listening))
  const { port } = server.address() as AddressInfo
  await new Promise((closed) => server.close(closed))
  return `http://127.0.0.1:${port}`
}

describe('the desktop program', () => {
  it('starts its server, signs in, prints, executes remote commands from the tray, and stops its server on quitting', async () => {
    const serverUrl = await freeAddress()
    const { app, opened, choose, hasEnded } = await openDesktop(serverUrl)
    const window = app.mainWindow
    assert.ok(window?.isVisible)
    await waitForValue(() => window.address, `${serverUrl}/desktop-login`)

    const signIn = (password: string) => {
      // Runs inside the page, where the variables of this test do not exist. The helpers are
      // therefore nested, and the password comes in as an argument.
      const fill = () => {
        const field = (id: string, value: string) => {
          const input = document.querySelector<HTMLInputElement>(id)
          if (input) input.value = value
        }
        field('#companyEmail', 'info@nile.example.com')
        field('#username', 'admin')
        field('#password', password)
        // Unlike `submit()`, this fires the submit event that a script on the page can handle.
        document.querySelector('form')?.requestSubmit()
      }
      // The window can already have the new address while its document is still loading and the
      // form is missing.
      if (document.readyState === 'complete') fill()
      else addEventListener('load', fill)
    }
    await window.run(signIn, PASSWORD)
    await waitUntil(() => new URL(window.address).pathname.startsWith('/app'))

    await window.run((html: string) => {
      void globalThis.zorozirerIdazere?.printHtml?.(html, { defaultFileName: 'فاتورة 7/1.pdf' })
    }, '<h1>فاتورة</h1>')
    await waitUntil(() => opened.length > 0)
    // The slash cannot be part of a file name, so `7/1.pdf` becomes `7_1_`, followed by digits and
    // the extension.
    assert.match(opened[0] ?? '', /فاتورة 7_1_\d+\.pdf$/)
    assert.equal(readFileSync(opened[0] ?? '').toString('latin1', 0, 5), '%PDF-')

    const { address } = window
    await window.hide()
    await waitUntil(() => !window.isVisible)
    assert.ok(await isAnswering(serverUrl))

    // Queued while the window is hidden, so reaching `APPLIED` shows that commands do not depend
    // on a visible window.
    const { commandId } = queuePasswordResetCommand({
      companyId: COMPANY,
      targetUserId: CLERK,
      newPassword: 'Nile-2027',
      actorUser: ctxOf(PLATFORM_ADMIN).user,
    })
    await waitUntil(() => getCommandStatus(commandId)?.status === 'APPLIED')
    await choose('Open QORVELIUM')
    // The same address as before shows that the user returns to the page that was left, not to the
    // sign-in page.
    await waitForValue(() => [window.isVisible, window.address], [true, address])

    await choose('Quit')
    await waitUntil(async () => !(await isAnswering(serverUrl)))
    assert.ok(hasEnded())
  })

  it('does not stop a server that was already running', async () => {
    const { url } = await startServer()
    const { app, hasEnded } = await openDesktop(url)
    await waitForValue(() => app.mainWindow?.address, `${url}/desktop-login`)
    await app.quit()
    assert.ok(hasEnded())
    assert.ok(await isAnswering(url))
  })
})
