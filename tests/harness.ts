import { type ChildProcess, type ChildProcessByStdio, spawn } from 'node:child_process'
import { once } from 'node:events'
import { join } from 'node:path'
import type { Readable } from 'node:stream'
import { after } from 'node:test'
import { ADMIN, TODAY } from './company.ts'
import { assertNoPageErrors } from './pages.ts'
import { tokenOf } from './users.ts'

export * from './company.ts'
export * from './pages.ts'
export * from './users.ts'

// Stopped when the file ends. If a test started them in a hook, they would otherwise end with the hook.
const running: { stop(): Promise<void> }[] = []
after(() => Promise.all(running.map((one) => one.stop())))
// The last hook: after one that fails, no other runs, and a server that is not stopped would keep the file from ending.
after(assertNoPageErrors)

export interface Answer<T = unknown> {
  status: number
  success: boolean
  message: string
  code?: string
  data: T
}

export interface TestServer {
  url: string
  process: ChildProcess
  /**
   * Calls the API by the path below /api/, on `TODAY`. The caller is the company's administrator, another user by his id,
   * or not signed in if `userId` is null.
   */
  api<T>(method: string, path: string, body?: unknown, userId?: string | null): Promise<Answer<T>>
  /** The text that the server has printed so far. */
  output(): string
  stop(): Promise<void>
}

/** Starts a server on a free port, with the home folder of this test file. It is stopped when the file ends. */
export async function startServer(env: Record<string, string> = {}): Promise<TestServer> {
  const { QORVELIUM_TEST_SERVER = 'src/server.ts' } = process.env
  const NODE_OPTIONS = `${process.env.NODE_OPTIONS ?? ''} ${env.NODE_OPTIONS ?? ''}`
  const child = spawn(process.execPath, [QORVELIUM_TEST_SERVER], {
    cwd: join(import.meta.dirname, '..'),
    env: { ...process.env, HOST: '127.0.0.1', PORT: '0', ...env, NODE_OPTIONS },
    stdio: ['ignore', 'pipe', 'pipe', 'ipc'],
  }) as ChildProcessByStdio<null, Readable, Readable>
  let output = ''
  const url = await new Promise<string>((resolve, reject) => {
    const listen = (chunk: Buffer) => {
      output += chunk
      const port = /Local Workstation: http:\/\/localhost:(\d+)/.exec(output)?.[1]
      if (port) resolve(`http://127.0.0.1:${port}`)
    }
    child.stdout.on('data', listen)
    child.stderr.on('data', listen)
    child.on('exit', (code) => reject(new Error(`The server ended with ${code}:\n${output}`)))
  })
  const stop = async () => {
    if (child.exitCode !== null || child.signalCode !== null) return
    const ended = once(child, 'exit')
    // On Windows, a signal would kill the server while its databases are open.
    if (child.connected) child.send('shutdown', () => {})
    await ended
  }
  running.push({ stop })

  return {
    url,
    process: child,
    output: () => output,
    stop,
    async api<T>(method: string, path: string, body?: unknown, userId: string | null = ADMIN) {
      const response = await fetch(`${url}/api/${path}`, {
        method,
        headers: {
          'X-Client-Local-Date': TODAY,
          'X-Client-Timezone': 'Africa/Cairo',
          ...(userId ? { Authorization: `Bearer ${tokenOf(userId)}` } : {}),
          ...(body === undefined ? {} : { 'Content-Type': 'application/json' }),
        },
        body: body === undefined ? undefined : JSON.stringify(body),
      })
      return { ...((await response.json()) as Answer<T>), status: response.status }
    },
  }
}
