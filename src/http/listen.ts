import { spawn } from 'node:child_process'
import { once } from 'node:events'
import type { RequestListener, Server } from 'node:http'
import { type AddressInfo, createServer as createTcpServer, type Server as TcpServer } from 'node:net'
import { setTimeout as pause } from 'node:timers/promises'
import {
  currentAddressOf,
  firstListeningAddress,
  LOOPBACK,
  onlyHost,
  reachableAddresses,
  setOpenedAddress,
} from './lan.ts'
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

/** How often the server checks whether the address in `HOST` has changed. */
const ADDRESS_CHECK_MS = 10_000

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
  const openPort = (opened: TcpServer, address: string | undefined, onOpened?: () => void) => {
    try {
      opened.listen(port, address, onOpened)
    } catch (error) {
      // `listen` throws at once if the number is no valid port.
      void end(error as Error)
    }
  }
  // Without a host name, the server listens on IPv4 and IPv6. Browsers try IPv6 first.
  const open = () => openPort(server, firstListeningAddress())
  if (process.platform !== 'win32') open()
  // Windows opens a port at one address even if another program has it at all addresses, and would lead that
  // program's clients here.
  else if (onlyHost())
    void identifyServer(`http://${LOOPBACK}:${port}`, OTHER_SERVER_TIMEOUT_MS).then((other) =>
      other ? end(Object.assign(new Error(other), { code: 'EADDRINUSE' })) : open(),
    )
  // Windows also opens a port at all addresses if another server has it at one. Servers with `HOST` always have it at
  // `LOOPBACK`.
  else {
    const probe = createTcpServer().on('error', end)
    openPort(probe, LOOPBACK, () => probe.close(open))
  }
  return new Promise((resolve) =>
    server.on('listening', () => {
      const host = onlyHost()
      if (host) void acceptOtherComputers(server, host)
      resolve(server)
    }),
  )
}

/**
 * Opens the port at the address in `HOST`, and follows its changes: the network may be connected after the start, and
 * a router may give this computer another address. Without such an address, the server works on this computer alone.
 */
async function acceptOtherComputers(server: Server, host: string): Promise<void> {
  const { port } = server.address() as AddressInfo
  let opened: { address: string; listener?: TcpServer } = { address: LOOPBACK }
  let failure = ''
  for (; server.listening; await pause(ADDRESS_CHECK_MS, undefined, { ref: false })) {
    const address = await currentAddressOf(host)
    if (address === opened.address) continue
    try {
      if (!address) throw new Error('unknown name')
      const listener = createTcpServer({ allowHalfOpen: true, noDelay: true }, (socket) =>
        server.emit('connection', socket),
      ).listen(port, address)
      await once(listener, 'listening')
      opened.listener?.close()
      opened = { address, listener }
      setOpenedAddress(address)
      console.log(`[Server] Other computers reach this one at http://${address}:${port}/`)
    } catch (error) {
      const { message } = error as Error
      if (message !== failure)
        console.warn(`[Server] HOST is "${host}", where other computers cannot reach this one:`, message)
      failure = message
    }
  }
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
  console.log(banner(port))
  if (opensBrowser()) openBrowser(`http://localhost:${port}/`)
}

const opensBrowser = (): boolean => process.env.OPEN_BROWSER === '1' || process.argv.includes('--open')

function banner(port: number): string {
  return [
    RULE,
    '       VUVIDAZUR AZE — Complete Business Management Engine       ',
    `   Local Workstation: http://localhost:${port}/`,
    ...reachableAddresses().map(
      ({ address, name }) => `   LAN Network Access: http://${address}:${port}/ (${name})`,
    ),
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
