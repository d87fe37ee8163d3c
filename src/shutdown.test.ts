import assert from 'node:assert/strict'
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { copyFileSync, existsSync } from 'node:fs'
import { connect } from 'node:net'
import { join } from 'node:path'
import { it } from 'node:test'
import { COMPANY, startServer, type TestServer, tokenOf } from '../tests/harness.ts'
import { notOnWindows, WINDOWS_NODE_ARGS } from '../tests/platform.ts'
import { Connection } from './db/connection.ts'
import { closeDatabase, DEFAULT_DB_PATH } from './db/connections.ts'
import { appPaths } from './db/paths.ts'

const SIGNALS: Record<string, (server: TestServer) => unknown> = {
  SIGTERM: ({ process }) => process.kill('SIGTERM'),
  SIGINT: ({ process }) => process.kill('SIGINT'),
}
const WAYS: typeof SIGNALS = {
  ...(notOnWindows.skip ? {} : SIGNALS),
  'a message from its host': ({ process }) => process.send('shutdown'),
  'the end of its host': ({ process }) => process.disconnect(),
}

it('shuts down with all data in the database file, even while clients are connected', async () => {
  const token = tokenOf()
  for (const [way, end] of Object.entries(WAYS)) {
    // The log file stays as long as another process has the database open.
    closeDatabase()
    const server = await startServer()
    const customer = { name: `عميل ${way}` }
    assert.ok((await server.api('POST', 'tenant/customers', customer)).success)
    const stream = await fetch(`${server.url}/api/events/subscribe?token=${token}`)
    // Browsers open connections before they need them.
    const silent = connect(Number(new URL(server.url).port), '127.0.0.1')
    await once(silent, 'connect')
    silent.on('error', () => {})

    const ended = once(server.process, 'exit')
    end(server)
    await stream.text()
    assert.deepEqual(await ended, [0, null], way)
    assert.equal(existsSync(`${DEFAULT_DB_PATH}-wal`), false)

    const copy = join(appPaths().home, `${way}.db`)
    copyFileSync(DEFAULT_DB_PATH, copy)
    const file = new Connection(copy, [])
    assert.ok(file.get('SELECT 1 FROM customers WHERE company_id = ? AND name = ?', COMPANY, customer.name))
    assert.ok(file.get('SELECT 1 FROM sqlite_stat1'), 'The statistics for the query planner must be stored.')
    file.close()
  }
})

it('on Windows the server also shuts down cleanly when its console is closed', notOnWindows, async () => {
  const script = `
    const { prepareShutdown } = await import(${JSON.stringify(import.meta.resolve('./shutdown.ts'))})
    const server = (await import('node:http')).createServer().listen(0, '127.0.0.1', () => console.log('ready'))
    prepareShutdown(server)`
  const child = spawn(process.execPath, [...WINDOWS_NODE_ARGS, '--input-type=module', '-e', script])
  await once(child.stdout, 'data')
  child.kill('SIGHUP')
  assert.deepEqual(await once(child, 'exit'), [0, null])
})
