import { spawn } from 'node:child_process'
import type { RequestListener, Server } from 'node:http'
import { type AddressInfo, createServer as createTcpServer } from 'node:net'
import { type LanAddress, lanAddresses } from './lan.ts'
import { identifyServer } from './otherServers.ts'

/**
 * Not imported, because that would also load the other exports of the module, such as its WebSocket client,
 * and take a tenth of the startup time.
 */
const { createServer } = process.getBuiltinModule('node:http')

/** Uploading an installer can take this long. */
const REQUEST_TIMEOUT_MS = 60 * 60_000

/** Keeps the connection open while the user reads the page. */
const KEEP_ALIVE_MS = 60_000

/** After an update, the running server may be busy with migrations for this long and not respond. */
const OTHER_SERVER_TIMEOUT_MS = 60_000

/** Error codes for an unavailable port. Windows reserves some ports for itself. */
const PORT_ERRORS: Partial<Record<string, string>> = {
  EADDRINUSE: 'is already occupied by another process',
  EACCES: 'is reserved by the system',
}

const RULE = '='.repeat(64)

/**
 * Opens the port before any data is touched, and ends the process if that fails. Requests wait until
 * `setRequestListener` sets their listener.
 */
export function listen(): Promise<Server> {
  const port = Number.parseInt(process.env.PORT || '3000', 10)
  const server = createServer({ requestTimeout: REQUEST_TIMEOUT_MS, keepAliveTimeout: KEEP_ALIVE_MS })
  server.on('request', queueRequest)
  const end = async (error: NodeJS.ErrnoException) => {
    const reason = PORT_ERRORS[error.code ?? '']
    if (
      error.code === 'EADDRINUSE' &&
      opensBrowser() &&
      (await identifyServer(`http://localhost:${port}`, OTHER_SERVER_TIMEOUT_MS)) === 'program'
    ) {
      console.log(
        `The program is running already, on port ${port}. To start another version of it, end it first.`,
      )
      openBrowser(`http://localhost:${port}/`)
      process.exit(0)
    }
    if (reason) {
      console.error(`\n${RULE}\n[FATAL] Port ${port} ${reason}.`)
      console.error(
        `Free it or name another one in PORT, then start again with "start.bat" or npm start.\n${RULE}\n`,
      )
    } else {
      console.error('[FATAL] Server error:', error.message)
    }
    process.exit(1)
  }
  server.on('error', end)
  try {
    // Without a host name, the server listens on IPv4 and IPv6. Browsers try IPv6 first.
    server.listen(port, process.env.HOST || undefined)
  } catch (error) {
    // `listen` throws at once if the number is no valid port.
    void end(error as Error)
  }
  return new Promise((resolve) =>
    server.on('listening', () => {
      if (process.env.HOST) listenLocally(server)
      resolve(server)
    }),
  )
}

/**
 * If `HOST` names the address of a network card, this computer's own window and browser still look for the server at
 * `localhost`. The port is taken there if `HOST` includes it, or by another server with its own `HOST`.
 */
function listenLocally(server: Server): void {
  createTcpServer({ allowHalfOpen: true, noDelay: true }, (socket) => server.emit('connection', socket))
    .on('error', () => {})
    .listen((server.address() as AddressInfo).port, '127.0.0.1')
    .unref()
}

type RequestArguments = Parameters<RequestListener>

const queuedRequests: RequestArguments[] = []

const queueRequest = (...args: RequestArguments): unknown => queuedRequests.push(args)

/** Sets the request listener, which also gets the requests received so far. */
export function setRequestListener(server: Server, front: RequestListener): void {
  server.off('request', queueRequest).on('request', front)
  for (const args of queuedRequests.splice(0)) server.emit('request', ...args)
  announceServer((server.address() as AddressInfo).port)
}

function announceServer(port: number): void {
  console.log(banner(port, lanAddresses()))
  if (opensBrowser()) openBrowser(`http://localhost:${port}/`)
}

const opensBrowser = (): boolean => process.env.OPEN_BROWSER === '1' || process.argv.includes('--open')

function banner(port: number, addresses: LanAddress[]): string {
  return [
    RULE,
    '       VUVIDAZUR AZE — Complete Business Management Engine       ',
    `   Local Workstation: http://localhost:${port}/`,
    ...addresses.map(({ address, name }) => `   LAN Network Access: http://${address}:${port}/ (${name})`),
    RULE,
  ].join('\n')
}

function openBrowser(url: string): void {
  const [program = '', ...args] = {
    win32: ['cmd', '/c', 'start', '', url],
    darwin: ['open', url],
  }[process.platform as string] ?? ['xdg-open', url]
  spawn(program, args, { stdio: 'ignore', detached: true })
    .on('error', () => console.warn(`[Server] No browser could be opened; the start page is ${url}`))
    .unref()
}
