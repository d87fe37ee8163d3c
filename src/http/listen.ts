import { spawn } from 'node:child_process'
import type { RequestListener, Server } from 'node:http'
import type { AddressInfo } from 'node:net'
import { type LanAddress, lanAddresses } from './lan.ts'
import { whoAnswers } from './otherServers.ts'

/** Imported, it would bring along all that it offers, a client for web sockets too, which takes a tenth of the start. */
const { createServer } = process.getBuiltinModule('node:http')

/** An installer may take long to arrive. */
const SLOWEST_REQUEST_MS = 60 * 60_000

/** Whoever reads a screen before he goes on finds his connection still open. */
const LONGEST_IDLE_MS = 60_000

/** After an update the program that is there may still be busy with its books, and answers nobody. */
const LONGEST_START_MS = 60_000

/** Why a port cannot be had. Windows keeps some for itself, without saying for what. */
const TAKEN: Partial<Record<string, string>> = {
  EADDRINUSE: 'is already occupied by another process',
  EACCES: 'is reserved by the system',
}

const RULE = '='.repeat(64)

/**
 * Opens the port. Without one the program is of no use, so a failure ends it, before it has touched anybody's data. Whoever
 * asks for something waits until `answerWith` says who answers.
 */
export function listen(): Promise<Server> {
  const port = Number.parseInt(process.env.PORT || '3000', 10)
  const server = createServer({ requestTimeout: SLOWEST_REQUEST_MS, keepAliveTimeout: LONGEST_IDLE_MS })
  server.on('request', keepWaiting)
  const end = async (error: NodeJS.ErrnoException) => {
    const reason = TAKEN[error.code ?? '']
    if (
      error.code === 'EADDRINUSE' &&
      opensBrowser() &&
      (await whoAnswers(`http://localhost:${port}`, LONGEST_START_MS)) === 'program'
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
      console.error('[FATAL] Server error:', error)
    }
    process.exit(1)
  }
  server.on('error', end)
  try {
    // Without a name this machine is reached by both kinds of addresses. Browsers try the newer kind first.
    server.listen(port, process.env.HOST || undefined)
  } catch (error) {
    // A number that is no port is refused before anything is tried.
    void end(error as Error)
  }
  return new Promise((isOpen) => server.on('listening', () => isOpen(server)))
}

type Asked = Parameters<RequestListener>

const waiting: Asked[] = []

const keepWaiting = (...asked: Asked): unknown => waiting.push(asked)

/** From now on `front` answers, also those who have been waiting. */
export function answerWith(server: Server, front: RequestListener): void {
  server.off('request', keepWaiting).on('request', front)
  for (const asked of waiting.splice(0)) server.emit('request', ...asked)
  welcome((server.address() as AddressInfo).port)
}

function welcome(port: number): void {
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
