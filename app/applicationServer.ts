import { once } from 'node:events'
import { existsSync } from 'node:fs'
import { createServer } from 'node:net'
import { join } from 'node:path'
import { firstListeningAddress } from '../src/http/lan.ts'
import { identifyServer } from '../src/http/otherServers.ts'
import { requestServer } from './services/serverRequests.ts'
import type { DesktopShell, RunningProgram } from './shell/shell.ts'

interface ServerOptions {
  shell: DesktopShell
  root: string
  serverUrl: () => string
  centralApiUrl: () => string
  isClient: () => boolean
  isQuitting: () => boolean
}

const OWN_START_MS = 15_000
const REMOTE_ANSWER_MS = 8000
const PROBE_PAUSE_MS = 150
const STATUS_TIMEOUT_MS = 2000

/**
 * Starts the application server behind the window and restarts it after a crash. A server that is already
 * running is used instead, and never stopped.
 */
export class ApplicationServer {
  readonly #options: ServerOptions
  /** Set only if this program has started the server. */
  #process: RunningProgram | undefined
  #ensuring: Promise<boolean> | undefined
  /** Another program holds the server's port, so no server can be started. */
  isPortTaken = false

  constructor(options: ServerOptions) {
    this.#options = options
  }

  /** A call during a start waits for that start. */
  ensureServerRunning(serverUrl: string): Promise<boolean> {
    this.#ensuring ??= this.#ensure(serverUrl).finally(() => {
      this.#ensuring = undefined
    })
    return this.#ensuring
  }

  async #ensure(serverUrl: string): Promise<boolean> {
    if (await this.#isAnswering(serverUrl)) return true
    if (this.isPortTaken) return false
    if (this.#options.isClient()) {
      console.log(`[QORVELIUM Desktop] Connecting to the remote LAN server at ${serverUrl}`)
      return this.waitForServerReady(serverUrl, REMOTE_ANSWER_MS)
    }
    // While quitting, the server has just been stopped. A new one would outlive the program.
    if (this.#options.isQuitting()) return false
    // Do not start a second server while the first one is still starting.
    if (!this.#process) this.#start(serverUrl)
    return this.waitForServerReady(serverUrl)
  }

  /** Also updates `isPortTaken`. */
  async #isAnswering(serverUrl: string): Promise<boolean> {
    const answering = await identifyServer(serverUrl)
    const isTaken = answering ? answering === 'stranger' : this.isPortTaken && (await isPortInUse(serverUrl))
    this.isPortTaken = isTaken && !this.#options.isClient()
    return answering !== undefined && !this.isPortTaken
  }

  /**
   * Waits up to `limitMs`. While the program's own server process runs, there is no limit, because it first
   * migrates the company's data after an update.
   */
  async waitForServerReady(serverUrl: string, limitMs = OWN_START_MS): Promise<boolean> {
    const end = Date.now() + limitMs
    while (this.#process || Date.now() < end) {
      if (await this.#isAnswering(serverUrl)) return true
      await pause(PROBE_PAUSE_MS)
    }
    this.isPortTaken = !this.#options.isClient() && (await isPortInUse(serverUrl))
    return false
  }

  /** Logs whether the installation is set up, because that decides what the sign-in page shows. */
  async logSetupStatus(serverUrl: string): Promise<void> {
    try {
      const response = await requestServer(`${serverUrl}/api/setup/status`, { timeoutMs: STATUS_TIMEOUT_MS })
      const { data } = (await response.json()) as { data?: { isConfigured?: boolean } }
      console.log(
        data?.isConfigured === true
          ? '[QORVELIUM Desktop] Company is configured. Presenting unified desktop login.'
          : '[QORVELIUM Desktop] System not configured yet. Launching Desktop Login with empty fields.',
      )
    } catch (error) {
      console.warn('[QORVELIUM Desktop] The setup status is not known:', (error as Error).message)
    }
  }

  /** Stops the server only if this program has started it. */
  async stopServer(): Promise<void> {
    const ownProcess = this.#process
    this.#process = undefined
    await ownProcess?.stop()
  }

  async restartServer(): Promise<void> {
    console.log('[QORVELIUM Desktop] Stopping server process for restart...')
    await this.stopServer()
    if (!(await this.ensureServerRunning(this.#options.serverUrl())))
      throw new Error('Server failed to restart properly')
  }

  /** Restarts a server that has crashed, because other workstations use it too. */
  #handleExit(server: RunningProgram, code: number | null): void {
    console.log(`[QORVELIUM Server] Process exited with code ${code}`)
    if (this.#process !== server) return
    this.#process = undefined
    if (code !== 0) void this.ensureServerRunning(this.#options.serverUrl())
  }

  #start(serverUrl: string): void {
    const { shell, root, centralApiUrl } = this.#options
    const file = join(root, 'src', 'server.ts')
    if (!existsSync(file)) return
    console.log(`[QORVELIUM Desktop] Starting the server: ${file}`)
    try {
      const server = shell.startProgram({
        file,
        folder: root,
        env: {
          ...process.env,
          PORT: portOf(serverUrl),
          QORVELIUM_CENTRAL_API_URL: centralApiUrl(),
        },
        printed: (text) => console.log(`[QORVELIUM Server] ${text}`),
        failed: (text) => console.error(`[QORVELIUM Server Error] ${text}`),
        ended: (code) => this.#handleExit(server, code),
      })
      this.#process = server
    } catch (error) {
      console.error('[QORVELIUM Desktop] The server could not be started:', (error as Error).message)
    }
  }
}

/** The server has to listen on the port at which the window looks for it. */
const portOf = (serverUrl: string): string => (URL.canParse(serverUrl) && new URL(serverUrl).port) || '3000'

/**
 * Tries to open the port, because the program that holds it may not answer. Windows also reserves some ports
 * for itself.
 */
async function isPortInUse(serverUrl: string): Promise<boolean> {
  const server = createServer().listen(Number(portOf(serverUrl)), firstListeningAddress())
  try {
    await once(server, 'listening')
    return false
  } catch {
    return true
  } finally {
    server.close()
  }
}

const pause = (ms: number): Promise<void> => new Promise((over) => setTimeout(over, ms))
