import { once } from 'node:events'
import { existsSync } from 'node:fs'
import { createServer } from 'node:net'
import { join } from 'node:path'
import { whoAnswers } from '../src/http/otherServers.ts'
import { hostFetch } from './services/hostFetch.ts'
import type { DesktopShell, RunningProgram } from './shell/shell.ts'

interface Workplace {
  shell: DesktopShell
  /** The folder of the whole program. */
  root: string
  serverUrl: () => string
  centralApiUrl: () => string
  isClient: () => boolean
}

const OWN_START_MS = 15_000
const REMOTE_ANSWER_MS = 8000
const PROBE_PAUSE_MS = 150
const STATUS_TIMEOUT_MS = 2000

/** The server behind the window. One that was there before is used and left alone. */
export class ApplicationServer {
  readonly #workplace: Workplace
  /** The server that this program has started itself. */
  #process: RunningProgram | undefined
  #ensuring: Promise<boolean> | undefined
  /** Another program has the port of the server, so none can be started. */
  isKeptOut = false

  constructor(workplace: Workplace) {
    this.#workplace = workplace
  }

  /** Whoever asks while a server is starting waits for that one. */
  ensureServerRunning(serverUrl: string): Promise<boolean> {
    this.#ensuring ??= this.#ensure(serverUrl).finally(() => {
      this.#ensuring = undefined
    })
    return this.#ensuring
  }

  async #ensure(serverUrl: string): Promise<boolean> {
    if (await this.#isAnswering(serverUrl)) return true
    if (this.isKeptOut) return false
    if (this.#workplace.isClient()) {
      console.log(`[QORVELIUM Desktop] Connecting to the remote LAN server at ${serverUrl}`)
      return this.waitForServerReady(serverUrl, REMOTE_ANSWER_MS)
    }
    // One that takes long to start must not get a second one beside it.
    if (!this.#process) this.#start(serverUrl)
    return this.waitForServerReady(serverUrl)
  }

  async #isAnswering(serverUrl: string): Promise<boolean> {
    const answering = await whoAnswers(serverUrl)
    const hasPort = answering ? answering === 'stranger' : this.isKeptOut && (await isTaken(serverUrl))
    this.isKeptOut = hasPort && !this.#workplace.isClient()
    return answering !== undefined && !this.isKeptOut
  }

  /** After an update its own server first brings the company's data up to date: it is waited for as long as it lives. */
  async waitForServerReady(serverUrl: string, limitMs = OWN_START_MS): Promise<boolean> {
    const end = Date.now() + limitMs
    while (this.#process || Date.now() < end) {
      if (await this.#isAnswering(serverUrl)) return true
      await pause(PROBE_PAUSE_MS)
    }
    this.isKeptOut = !this.#workplace.isClient() && (await isTaken(serverUrl))
    return false
  }

  /** Whoever reads the log learns why the sign-in page looks as it does. */
  async noteSetupStatus(serverUrl: string): Promise<void> {
    try {
      const response = await hostFetch(`${serverUrl}/api/setup/status`, { timeoutMs: STATUS_TIMEOUT_MS })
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

  /** Ends the server that this program has started, if there is one. */
  async stopServer(): Promise<void> {
    const own = this.#process
    this.#process = undefined
    await own?.stop()
  }

  async restartServer(): Promise<void> {
    console.log('[QORVELIUM Desktop] Stopping server process for restart...')
    await this.stopServer()
    if (!(await this.ensureServerRunning(this.#workplace.serverUrl())))
      throw new Error('Server failed to restart properly')
  }

  /** One that has crashed is started anew, since the other workstations work with it too. */
  #ended(server: RunningProgram, code: number | null): void {
    console.log(`[QORVELIUM Server] Process exited with code ${code}`)
    if (this.#process !== server) return
    this.#process = undefined
    if (code !== 0) void this.ensureServerRunning(this.#workplace.serverUrl())
  }

  #start(serverUrl: string): void {
    const { shell, root, centralApiUrl } = this.#workplace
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
        ended: (code) => this.#ended(server, code),
      })
      this.#process = server
    } catch (error) {
      console.error('[QORVELIUM Desktop] The server could not be started:', (error as Error).message)
    }
  }
}

/** The server listens where it is looked for. */
const portOf = (serverUrl: string): string => (URL.canParse(serverUrl) && new URL(serverUrl).port) || '3000'

/** Whoever has the port may say nothing, or nothing that a browser understands. Windows keeps some for itself. */
async function isTaken(serverUrl: string): Promise<boolean> {
  const server = createServer().listen(Number(portOf(serverUrl)), process.env.HOST || undefined)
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
