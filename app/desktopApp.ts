import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { pathToFileURL } from 'node:url'
import type { DesktopSession } from '../src/access/desktopSignIn.ts'
import { hardwareFingerprintService } from '../src/setup/fingerprint.ts'
import { isWebAddress, originOf, resolveOnServer } from './addresses.ts'
import { ApplicationServer } from './applicationServer.ts'
import { answerPage, bridgeMembers } from './bridge/members.ts'
import { installBridge } from './bridge/page.ts'
import { connectingScreen } from './connectingScreen.ts'
import { DevWatcher } from './devWatcher.ts'
import { developmentMenu, trayItems } from './menus.ts'
import { portTakenScreen } from './portTakenScreen.ts'
import { BackupService } from './services/backups.ts'
import { DesktopCentralClient } from './services/commands/client.ts'
import { Installation } from './services/installation.ts'
import { LocalDatabaseManager } from './services/localCache/database.ts'
import {
  type DesktopNetworkConfig,
  desktopNetworkConfig,
  type NetworkChoice,
  type NetworkRecord,
  type SaveResult,
} from './services/networkConfig.ts'
import { RememberedIdentity } from './services/rememberedIdentity.ts'
import { isAnswering } from './services/serverRequests.ts'
import type { DesktopShell, DesktopWindow, LoadFailure, WindowEvents } from './shell/shell.ts'
import { useTestToken } from './testToken.ts'
import { WindowStateFile } from './windowState.ts'

const APP_NAME = 'VUVIDAZUR AZE'
const LAN_PAGE = 'lan-disconnected.html'
const POLL_INTERVAL_MS = 5000
const SHOW_TIMEOUT_MS = 1200
/** A crashed browser may never report that it is closed, but the server has to be stopped all the same. */
const CLOSE_TIMEOUT_MS = 2000
/** The server needs at most this long to stop. */
const STOP_TIMEOUT_MS = 8000

/** If no window appears for longer than this, users start the program a second time. */
const CONNECTING_SCREEN_DELAY_MS = 4000

/**
 * The desktop program: its window, its tray icon and the server behind them. Window, tray and dialogs come
 * from `DesktopShell`. Pages call the program through the members of `bridge/members.ts`.
 */
export class DesktopApp {
  readonly shell: DesktopShell
  readonly root = join(import.meta.dirname, '..')
  readonly network: DesktopNetworkConfig = desktopNetworkConfig
  readonly localDatabase = new LocalDatabaseManager(() => hardwareFingerprintService.getDeviceFingerprint())
  readonly desktopCentralClient: DesktopCentralClient
  readonly identity: RememberedIdentity
  readonly backupService: BackupService
  readonly isDev: boolean
  mainWindow: DesktopWindow | undefined

  readonly #server: ApplicationServer
  readonly #windowState: WindowStateFile
  #netConfig: Partial<NetworkRecord>
  #devWatcher: DevWatcher | undefined
  #poll: NodeJS.Timeout | undefined
  #isWaitingForPort = false
  #hasTray = false
  /** The window is closed, and can be opened again from the tray only. */
  #isInTray = false
  #isQuitting = false

  constructor(shell: DesktopShell) {
    const { NODE_ENV, QORVELIUM_DEV_MODE } = process.env
    const { userData } = shell.folders
    this.shell = shell
    this.isDev = NODE_ENV === 'development' || QORVELIUM_DEV_MODE === '1' || !shell.isInstalled
    this.#netConfig = this.network.load()
    this.#windowState = new WindowStateFile(join(userData, 'qorvelium-window-state.json'))
    this.identity = new RememberedIdentity(userData, new Installation(userData, shell), shell.protection)
    this.backupService = new BackupService(shell, () => ({ url: this.serverUrl, isRemote: this.isClient }))
    this.desktopCentralClient = new DesktopCentralClient({
      localDatabase: this.localDatabase,
      workstation: () => hardwareFingerprintService.getDeviceFingerprint(),
      getCentralApiUrl: () => this.network.getCentralApiUrl(),
      isClientMode: () => this.isClient,
      folder: userData,
    })
    this.#server = new ApplicationServer({
      shell,
      root: this.root,
      serverUrl: () => this.serverUrl,
      centralApiUrl: () => this.network.getCentralApiUrl(),
      isClient: () => this.isClient,
      isQuitting: () => this.#isQuitting,
    })
  }

  get serverUrl(): string {
    return (this.#netConfig.serverUrl || 'http://localhost:3000').replace(/\/+$/, '')
  }

  get isClient(): boolean {
    return this.#netConfig.mode === 'client'
  }

  /** Opens the window. With `isHidden`, for an automatic start, the program stays in the tray. */
  async start({ isHidden = false } = {}): Promise<void> {
    this.network.shareSettings()
    if (!this.isClient) this.#openLocalDatabase()
    await this.createMainWindow(isHidden)
  }

  /** An error is only logged, because the program works without its cache. */
  #openLocalDatabase(): void {
    try {
      this.localDatabase.init()
    } catch (error) {
      console.error('[LocalDatabase] The local cache cannot be opened:', (error as Error).message)
    }
  }

  async createMainWindow(isHidden = false): Promise<void> {
    const members = bridgeMembers(this)
    const window = this.shell.createWindow({
      title: `${APP_NAME} — Complete Business Management`,
      state: this.#windowState.loadWindowState(),
      minimumSize: { width: 1024, height: 700 },
      background: '#0B1F44',
      hasDeveloperTools: this.isDev,
      keys: ['F5', 'Ctrl+R'].map((keys) => ({ keys, run: () => this.reload() })),
      menu: this.isDev ? developmentMenu(this) : undefined,
      pageScript: { run: installBridge, members },
      events: this.#windowEvents((name, args) => answerPage(members, name, args)),
    })
    this.mainWindow = window
    const tray = this.setupSystemTray()

    const connectingTimer = setTimeout(
      () => isHidden || this.showConnectingScreen(this.#firstPage),
      CONNECTING_SCREEN_DELAY_MS,
    )
    const isReady = await this.#server.ensureServerRunning(this.serverUrl)
    clearTimeout(connectingTimer)
    if (!isReady)
      console.warn(
        `[QORVELIUM Desktop] The server is not responding at ${this.serverUrl}. The fallback screen follows.`,
      )
    await this.#server.logSetupStatus(this.serverUrl)
    await window.clearCache().catch(logWarning('The cache is not cleared'))
    this.#poll = setInterval(() => {
      // The server may belong to another window of this computer, and end with it.
      if (!this.isClient) void this.#server.ensureServerRunning(this.serverUrl)
      void this.desktopCentralClient.pollRemoteCommands()
    }, POLL_INTERVAL_MS)
    if (this.isDev) this.#watchSources(window)
    if (isHidden) await tray
    this.#isInTray = isHidden && this.#hasTray
    if (!this.#isInTray) await this.openWindow()
  }

  /** Shows the window with its last page, or with the first page if it has none. */
  async openWindow(): Promise<void> {
    this.#isInTray = false
    const { isPortTaken } = this.#server
    if (this.mainWindow?.address && !isPortTaken) return this.#show()
    const first = this.#firstPage
    console.log(`[QORVELIUM Desktop] First page: ${first}`)
    await this.loadAppUrl(first)
    if (isPortTaken) void this.#openWhenPortIsFree()
  }

  /**
   * Tries to start the server until the port is free. The port may belong to another program, or to an own
   * server that does not answer yet because it is still migrating its data.
   */
  async #openWhenPortIsFree(): Promise<void> {
    if (this.#isWaitingForPort) return
    this.#isWaitingForPort = true
    do await pause(POLL_INTERVAL_MS, undefined, { ref: false })
    while (!this.#isQuitting && !(await this.#server.ensureServerRunning(this.serverUrl)))
    this.#isWaitingForPort = false
    if (!this.#isQuitting) this.#replacePage(this.#firstPage)
  }

  get #firstPage(): string {
    if (this.#server.isPortTaken) return portTakenScreen(this.serverUrl)
    return process.env.QORVELIUM_TEST_URL || `${this.serverUrl}/desktop-login`
  }

  /** Loads a page and shows the window. If loading fails, `#loadFailed` replaces the page. */
  async loadAppUrl(address: string): Promise<void> {
    this.#isInTray = false
    const showTimer = setTimeout(() => this.#showHidden(), SHOW_TIMEOUT_MS)
    try {
      await this.mainWindow?.load(address)
    } catch (error) {
      console.error(`[QORVELIUM Desktop] ${address} could not be loaded:`, (error as Error).message)
    } finally {
      clearTimeout(showTimer)
      await this.#show()
    }
  }

  /**
   * Tests first whether the server answers: a computer that has left the network does not refuse connections,
   * and the page would load for minutes.
   */
  async reload(): Promise<void> {
    if (this.isClient && !(await isAnswering(this.serverUrl)))
      this.#loadFailed({ address: this.serverUrl, reason: 'No answer', isAborted: false })
    else await this.mainWindow?.reload()
  }

  openPage(path: string): Promise<void> {
    return this.loadAppUrl(this.serverUrl + path)
  }

  /**
   * Leads to the sign-in page if no user has signed in since the program started; that page continues to the
   * dashboard.
   */
  openDashboard(): Promise<void> {
    const isSignedIn = URL.parse(this.mainWindow?.address ?? '')?.pathname.startsWith('/app')
    return this.openPage(isSignedIn ? '/app/dashboard' : '/desktop-login')
  }

  /** Loads only addresses on the server, because `target` comes from a page. */
  async loadUrl(target: string): Promise<void> {
    if (!target) return
    const address = resolveOnServer(this.serverUrl, target)
    if (address) await this.loadAppUrl(address)
    else console.warn('[Security] Refused to load an address of another origin:', target)
  }

  openExternal(address: unknown): void {
    if (typeof address !== 'string' || !address) return
    const { protocol } = URL.parse(address) ?? {}
    if (!protocol) console.warn('[Security] Malformed URL in open-external rejected:', address)
    else if (isWebAddress(address)) this.shell.open(address).catch(logWarning('No browser could be opened'))
    else console.warn('[Security] Blocked unauthorized protocol in open-external:', protocol)
  }

  saveNetworkConfig(choice: NetworkChoice): SaveResult {
    const result = this.network.save(choice)
    if (result.success) this.#netConfig = this.network.load()
    return result
  }

  /**
   * Remembers the company of this session, so that this workstation executes the company's remote commands
   * and caches its records.
   */
  rememberCompany({ company, token }: DesktopSession, serverUrl: string): void {
    void this.desktopCentralClient.companySignedIn(company.id, token, serverUrl)
    this.#openLocalDatabase()
  }

  async quit(): Promise<void> {
    if (this.#isQuitting) return
    if (this.mainWindow) this.#windowState.saveWindowState(this.mainWindow)
    await this.#shutDown()
    this.shell.quit()
  }

  async relaunch(): Promise<void> {
    await this.#shutDown()
    this.shell.relaunch()
  }

  /**
   * Closes the window at once, then waits until the server has stopped. The next run could not tell a server
   * that is still running from another program, and would never stop it.
   */
  async #shutDown(): Promise<void> {
    this.#isQuitting = true
    clearInterval(this.#poll)
    this.#devWatcher?.stop()
    this.#devWatcher = undefined
    const closed = this.shell.close().catch(logWarning('The window is not closed'))
    await waitAtMost(CLOSE_TIMEOUT_MS, closed)
    await waitAtMost(STOP_TIMEOUT_MS, Promise.all([closed, this.#server.stopServer()]))
  }

  #windowEvents(called: WindowEvents['called']): WindowEvents {
    return {
      called,
      mayNavigate: (address) => {
        if (originOf(address) === originOf(this.serverUrl)) return true
        console.warn('[Security] Blocked off-origin navigation to:', address)
        if (isWebAddress(address)) this.openExternal(address)
        return false
      },
      newWindow: (address) => {
        if (isWebAddress(address)) this.openExternal(address)
      },
      loaded: () => {
        this.#showHidden()
        if (this.mainWindow) useTestToken(this.mainWindow).catch(logWarning('The test token is not used'))
      },
      loadFailed: (failure) => this.#loadFailed(failure),
      logged: (level, text, source) => console.log(`[RENDERER ${level}] ${text} (${source})`),
      changed: () => this.mainWindow && this.#windowState.saveWindowState(this.mainWindow),
      closed: () => {
        this.#isInTray = this.#hasTray
        // Without a tray icon, the window could not be opened again.
        if (!this.#hasTray) void this.quit()
      },
    }
  }

  #showHidden(): void {
    if (!this.mainWindow?.isVisible) void this.#show()
  }

  async #show(): Promise<void> {
    if (this.#isQuitting || this.#isInTray) return
    try {
      await this.mainWindow?.show()
    } catch (error) {
      logWarning('The window cannot be shown')(error as Error)
      if (!this.#hasTray) await this.quit()
    }
  }

  /**
   * A client of another workstation's server shows a page with ways to reach it. Otherwise the program waits
   * for its own server, and starts one if none is running.
   */
  #loadFailed({ address, reason, isAborted }: LoadFailure): void {
    console.error('[RENDERER did-fail-load]', reason, address)
    if (isAborted || this.#isQuitting || address.includes(LAN_PAGE)) return
    const page = join(this.root, 'public', LAN_PAGE)
    if (this.isClient && existsSync(page)) this.#replacePage(pathToFileURL(page).href)
    else {
      this.showConnectingScreen(address)
      void this.#server.ensureServerRunning(this.serverUrl).then(() => {
        if (!this.#server.isPortTaken) return
        this.#replacePage(this.#firstPage)
        void this.#openWhenPortIsFree()
      })
    }
  }

  showConnectingScreen(retryAddress: string): void {
    this.#replacePage(connectingScreen(retryAddress, `${this.serverUrl}/desktop-login`))
  }

  #replacePage(address: string): void {
    this.mainWindow?.load(address).catch(logWarning('The fallback screen is not shown'))
  }

  #watchSources(window: DesktopWindow): void {
    this.#devWatcher?.stop()
    this.#devWatcher = new DevWatcher(
      window,
      this.root,
      () => this.#server.restartServer(),
      () => this.relaunch(),
    )
    this.#devWatcher.start()
  }

  async setupSystemTray(): Promise<void> {
    const icons = [
      join(import.meta.dirname, 'build', 'icon.ico'),
      join(this.root, 'public', 'assets', 'logo.png'),
    ]
    const icon = (process.platform === 'win32' ? icons : icons.toReversed()).find((file) => existsSync(file))
    if (!icon) return
    try {
      await this.shell.createTray({
        icon,
        tooltip: `${APP_NAME} — تطبيق سطح المكتب وقاعدة البيانات المحلية`,
        items: trayItems(this),
        iconRemoved: () => this.#handleTrayGone(),
      })
      this.#hasTray = true
    } catch (error) {
      console.warn('Tray initialization skipped:', (error as Error).message)
    }
  }

  #handleTrayGone(): void {
    this.#hasTray = false
    if (this.#isInTray && !this.#isQuitting) void this.openWindow()
  }
}

async function waitAtMost(ms: number, work: Promise<unknown>): Promise<void> {
  let timer: NodeJS.Timeout | undefined
  const limit = new Promise((over) => {
    timer = setTimeout(over, ms)
  })
  await Promise.race([work, limit])
  clearTimeout(timer)
}

const logWarning =
  (what: string) =>
  (error: Error): void =>
    console.warn(`[QORVELIUM Desktop] ${what}:`, error.message)
