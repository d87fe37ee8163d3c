import { basename, join } from 'node:path'
import type { BrowserContext, CDPSession, Download, LaunchOptions, Page } from 'playwright-core'
import { catchKeys, catchMenu, catchWindows, hideOwnBar, readKeys } from './pageScripts.ts'
import type { DesktopShell, DesktopWindow, KeyBinding, WindowOptions, WindowState } from './shell.ts'

/**
 * The global function by which the window's scripts call the program. They delete it before the page's own
 * scripts run.
 */
const BINDING_NAME = '__desktop'
const DEVELOPER_KEYS = ['F12', 'Ctrl+Shift+I', 'Ctrl+Shift+J', 'Ctrl+Shift+C', 'Ctrl+U']
/** The browser reports no event when its window is moved or resized, so its bounds are polled. */
const BOUNDS_POLL_INTERVAL_MS = 500

const ERROR_PAGE_MS = 2000
/** The time in which a page can ask its user whether it may be closed. */
const CLOSE_DIALOG_MS = 1000

interface WindowDependencies {
  shell: Pick<DesktopShell, 'choosePath' | 'folders' | 'printPdf'>
  browser: LaunchOptions
  profileFolder: string
}

interface OpenWindow {
  context: BrowserContext
  page: Page
  session: CDPSession
  windowId: number
}

/**
 * A browser window without toolbars. The browser cannot hide a window, so `hide` closes it, and `show` opens
 * it again with its last page.
 */
export class ChromiumWindow implements DesktopWindow {
  address = ''
  state: WindowState
  readonly #options: WindowOptions
  readonly #dependencies: WindowDependencies
  readonly #keys: readonly KeyBinding[]
  #open: Promise<OpenWindow> | undefined
  #closing: Promise<void> | undefined
  #mustClearCache = false
  /** The address that the program itself is loading. A page needs permission to navigate. */
  #ownAddress = ''

  constructor(options: WindowOptions, dependencies: WindowDependencies) {
    const { menu, keys, hasDeveloperTools, state } = options
    const menuKeys = (menu?.items ?? []).flatMap((item) =>
      item !== 'separator' && item.keys && item.run ? [{ keys: item.keys, run: item.run }] : [],
    )
    const forbidden = hasDeveloperTools ? [] : DEVELOPER_KEYS.map((keys) => ({ keys }))
    this.#keys = [...keys, ...menuKeys, ...forbidden]
    this.#options = options
    this.#dependencies = dependencies
    this.state = state
    // Loading the driver takes as long as starting the server, so both happen at the same time.
    void loadDriver()
  }

  get isVisible(): boolean {
    return this.#open !== undefined
  }

  async load(address: string): Promise<void> {
    const { page } = await this.#window()
    this.#ownAddress = withoutFragment(address)
    this.address = address
    try {
      await page.goto(address, { waitUntil: 'commit', timeout: 0 })
    } catch (error) {
      const [reason = ''] = (error as Error).message.split('\n')
      if (!SUPERSEDED.test(reason)) throw new Error(reason)
    }
  }

  async reload(): Promise<void> {
    const open = await this.#open
    if (!open) return
    this.#ownAddress = withoutFragment(this.address)
    await open.session.send('Page.reload', { ignoreCache: true })
  }

  async show(): Promise<void> {
    if (!this.#open) return this.load(this.address)
    const { page, session, windowId } = await this.#open
    const { bounds } = await session.send('Browser.getWindowBounds', { windowId })
    if (bounds.windowState === 'minimized') await this.#setState('normal')
    await page.bringToFront()
  }

  /** The page may first ask its user whether to discard unsaved input. */
  async hide(): Promise<void> {
    const { page } = (await this.#open) ?? {}
    if (!page) return
    const question = page.waitForEvent('dialog', { timeout: CLOSE_DIALOG_MS }).catch(() => undefined)
    await page.close({ runBeforeUnload: true })
    // The browser drops the request if another page is loaded at the same moment.
    if (!(await question) && !page.isClosed()) await page.close()
  }

  minimize(): Promise<void> {
    return this.#setState('minimized')
  }

  toggleMaximized(): Promise<void> {
    return this.#setState(this.state.isMaximized ? 'normal' : 'maximized')
  }

  async run<T>(script: (argument: T) => void, argument: T): Promise<void> {
    await (await this.#open)?.page.evaluate(script as (argument: unknown) => void, argument)
  }

  async print({ silent, deviceName }: { silent: boolean; deviceName: string }): Promise<void> {
    const { page } = await this.#window()
    if (silent) await this.#dependencies.shell.printPdf(await page.pdf({ printBackground: true }), deviceName)
    else await page.evaluate(() => window.print())
  }

  /** Takes effect at the next start of the browser. */
  async clearCache(): Promise<void> {
    this.#mustClearCache = true
  }

  async close(): Promise<void> {
    await (await this.#open?.catch(() => undefined))?.context.close()
    await this.#closing
  }

  #window(): Promise<OpenWindow> {
    this.#open ??= this.#launch().catch((error) => {
      this.#open = undefined
      throw error
    })
    return this.#open
  }

  async #launch(): Promise<OpenWindow> {
    const { browser, profileFolder } = this.#dependencies
    const { width, height, x, y, isMaximized } = this.state
    const { title, background } = this.#options
    const blank = `<title>${title}</title><body style="background:${background}">`
    await this.#closing
    const { chromium } = await loadDriver()
    const context = await chromium.launchPersistentContext(profileFolder, {
      ...browser,
      viewport: null,
      colorScheme: null,
      // This flag would show users a message that the browser is controlled by test software.
      ignoreDefaultArgs: ['--enable-automation'],
      args: [
        `--app=data:text/html;charset=utf-8,${encodeURIComponent(blank)}`,
        `--window-size=${width},${height}`,
        ...(x === undefined || y === undefined ? [] : [`--window-position=${x},${y}`]),
        ...(isMaximized ? ['--start-maximized'] : []),
        '--hide-crash-restore-bubble',
      ],
    })
    const [page = await context.newPage()] = context.pages()
    const session = await context.newCDPSession(page)
    const { windowId } = await session.send('Browser.getWindowForTarget')
    const open = { context, page, session, windowId }
    await this.#installScripts(open)
    await this.#guardNavigation(open)
    this.#listen(open)
    if (this.#mustClearCache) await session.send('Network.clearBrowserCache')
    this.#mustClearCache = false
    return open
  }

  /** Gives the page access to the program. Frames inside the page get none. */
  async #installScripts({ context, page, session }: OpenWindow): Promise<void> {
    const { events, hasDeveloperTools, pageScript } = this.#options
    const handlers: Record<string, (...args: never[]) => unknown> = {
      called: (member: string, args: unknown[]) => events.called(member, args),
      pressed: (index: number) => this.#keys[index]?.run?.(),
      windowRequested: (address: string) => events.newWindow(address),
      editCommand: (command: string) =>
        session.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', commands: [command] }),
    }
    await context.exposeBinding(BINDING_NAME, ({ frame }, message: string, ...args: unknown[]) => {
      if (frame !== page.mainFrame()) throw new Error('Only the page itself can reach the program.')
      return handlers[message]?.(...(args as never[]))
    })
    const keys = this.#keys.map((key, index) => readKeys(key.keys, index))
    await context.addInitScript(`{
  const callProgram = globalThis.${BINDING_NAME}
  delete globalThis.${BINDING_NAME}
  const sender = (message) => (...args) => callProgram(message, ...args)
  if (top === self) {
    (${hideOwnBar})();
    (${catchKeys})(sender('pressed'), ${JSON.stringify(keys)});
    (${catchWindows})(sender('windowRequested'));
    (${pageScript.run})(sender('called'), ${JSON.stringify(pageScript.members)});
    ${hasDeveloperTools ? '' : `(${catchMenu})(sender('editCommand'))`}
  } else if (${!hasDeveloperTools}) addEventListener('contextmenu', (event) => event.preventDefault())
}`)
  }

  /** Asks the program before a page navigates elsewhere. Only requests for documents wait for the answer. */
  async #guardNavigation({ page, session }: OpenWindow): Promise<void> {
    const { targetInfo } = await session.send('Target.getTargetInfo')
    let ownRequest: string | undefined
    session.on('Fetch.requestPaused', ({ requestId, networkId, request: { url }, frameId }) => {
      const isWholePage = frameId === targetInfo.targetId
      if (isWholePage && url === this.#ownAddress) ownRequest = networkId
      // A redirect of the program's own request keeps its id. A navigation by the page has another one.
      const isOwn = networkId !== undefined && networkId === ownRequest
      const answer =
        !isWholePage || isOwn || this.#options.events.mayNavigate(url)
          ? session.send('Fetch.continueRequest', { requestId })
          : session.send('Fetch.failRequest', { requestId, errorReason: 'Aborted' })
      if (isWholePage) this.#ownAddress = ''
      answer.catch(() => page.isClosed())
    })
    await session.send('Fetch.enable', { patterns: [{ resourceType: 'Document' }] })
  }

  #listen({ context, page, session, windowId }: OpenWindow): void {
    const { events } = this.#options
    page.on('load', () => events.loaded())
    page.on('framenavigated', (frame) => {
      if (frame === page.mainFrame() && /^(https?|file|data):/.test(frame.url())) this.address = frame.url()
    })
    page.on('requestfailed', async (request) => {
      if (!request.isNavigationRequest()) return
      const reason = request.failure()?.errorText.replace('net::', '') ?? ''
      const isAborted = reason === 'ERR_ABORTED'
      // The browser now loads its own error page, which would replace a page that was loaded before it.
      if (!isAborted) await page.waitForEvent('framenavigated', { timeout: ERROR_PAGE_MS }).catch(() => {})
      events.loadFailed({ address: request.url(), reason, isAborted })
    })
    page.on('console', (line) => {
      const { url, lineNumber } = line.location()
      events.logged(line.type(), line.text(), `${basename(url.replace(/[?#].*/, ''))}:${lineNumber}`)
    })
    // With a listener, the browser shows the dialog to the user. Without one, the driver would answer it.
    page.on('dialog', () => {})
    page.on('download', (download) => void this.#save(download))
    context.on('page', (other) => {
      if (other !== page) other.close().catch(() => {})
    })

    const boundsTimer = setInterval(() => this.#updateState(session, windowId), BOUNDS_POLL_INTERVAL_MS)
    page.on('close', () => {
      clearInterval(boundsTimer)
      this.#open = undefined
      // A browser without a window is of no use. The next one starts when this one has released the profile.
      this.#closing = context.close().catch(() => {})
      this.#closing.then(() => events.closed())
    })
  }

  /** Asks for a path. If no dialog can be shown, the file is saved among the downloads. */
  async #save(download: Download): Promise<void> {
    const { choosePath, folders } = this.#dependencies.shell
    const title = download.suggestedFilename()
    const proposal = join(folders.downloads ?? folders.temporary, title)
    try {
      const path = await choosePath('save', { title, proposal }).catch(() => proposal)
      await (path ? download.saveAs(path) : download.cancel())
    } catch (error) {
      console.error(`[QORVELIUM Desktop] ${title} is not saved:`, (error as Error).message)
    }
  }

  async #updateState(session: CDPSession, windowId: number): Promise<void> {
    const answer = await session.send('Browser.getWindowBounds', { windowId }).catch(() => undefined)
    if (!answer || answer.bounds.windowState === 'minimized') return
    const { left: x, top: y, width = 0, height = 0, windowState } = answer.bounds
    const state = { width, height, x, y, isMaximized: windowState === 'maximized' }
    if (JSON.stringify(state) === JSON.stringify(this.state)) return
    this.state = state
    this.#options.events.changed()
  }

  async #setState(windowState: 'normal' | 'minimized' | 'maximized'): Promise<void> {
    const open = await this.#open
    if (!open) return
    const { session, windowId } = open
    await session.send('Browser.setWindowBounds', { windowId, bounds: { windowState } })
    await this.#updateState(session, windowId)
  }
}

/** An address without its fragment, as the browser requests it. */
const withoutFragment = (address: string): string => (URL.parse(address)?.href ?? '').replace(/#.*/, '')

const loadDriver = () => import('playwright-core')

/** The errors of a navigation that another one has replaced, or that ended with its window. */
const SUPERSEDED = /ERR_ABORTED|interrupted by another navigation|has been closed/
