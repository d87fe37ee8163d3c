/** Whatever a restore was doing when the server was killed, the next start finds the old books or the new ones. */
import assert from 'node:assert/strict'
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import fs from 'node:fs'
import { syncBuiltinESMExports } from 'node:module'
import { availableParallelism } from 'node:os'
import { join } from 'node:path'
import { it } from 'node:test'
import { ADMIN, COMPANY } from '../../tests/company.ts'
import { notOnWindows } from '../../tests/platform.ts'
import { signIn } from '../../tests/users.ts'
import { Connection } from '../db/connection.ts'
import { db } from '../db/connections.ts'
import { insertRow } from '../db/rows.ts'
import { createBackup } from './create.ts'
import { restoreBackup } from './restore.ts'

const { KILL_AT, BACKUP = '' } = process.env

/** What changes the disk, or what is kept on it. */
const STEPS = ['copyFileSync', 'fsyncSync', 'linkSync', 'mkdirSync', 'renameSync', 'rmSync'] as const

/** Ends this process on the spot when it comes to a step. */
function dieAt(step: number): void {
  let count = 0
  // What happens within a transaction is kept at its end.
  const isWithin = (place: unknown) => place instanceof Connection && place.inTransaction
  const guarded = (call: (...args: never[]) => unknown) =>
    function (this: unknown, ...args: never[]) {
      if (!isWithin(this) && ++count === step) process.kill(process.pid, 'SIGKILL')
      return call.apply(this, args)
    }
  for (const name of STEPS) Object.assign(fs, { [name]: guarded(fs[name] as () => void) })
  syncBuiltinESMExports()
  for (const name of ['checkpoint', 'close', 'transaction'] as const)
    Object.assign(Connection.prototype, { [name]: guarded(Connection.prototype[name] as () => void) })
}

function writeBooks(name: string, customers: number): void {
  db.run('UPDATE companies SET name = ? WHERE id = ?', name, COMPANY)
  for (let i = 0; i < customers; i++)
    insertRow('customers', { id: `${name}_${i}`, company_id: COMPANY, code: `${name}_${i}`, name })
}

const OLD = { name: 'old', customers: 3, sessions: 1 }
/** Sessions that have been ended since must not come back with a backup. */
const NEW = { name: 'new', customers: 2, sessions: 0 }

function booksIn(file: string) {
  const books = new Connection(file, [])
  try {
    assert.equal(books.get('PRAGMA integrity_check')?.integrity_check, 'ok')
    return books.get(
      `SELECT name, (SELECT COUNT(*) FROM customers WHERE name = companies.name) AS customers,
         (SELECT COUNT(*) FROM sessions) AS sessions
       FROM companies WHERE id = ?`,
      COMPANY,
    )
  } finally {
    books.close()
  }
}

if (KILL_AT) {
  writeBooks(OLD.name, OLD.customers)
  dieAt(Number(KILL_AT))
  restoreBackup(BACKUP)
} else {
  const { startServer } = await import('../../tests/harness.ts')
  it('a restore that is killed at any step leaves whole books and no rubbish', {
    ...notOnWindows,
    timeout: 600_000,
  }, async () => {
    writeBooks(NEW.name, NEW.customers)
    signIn(ADMIN)
    const home = process.env.QORVELIUM_HOME as string
    const { filePath } = createBackup(join(home, 'backup.qvlt'))
    db.run('DELETE FROM customers')
    db.close()

    /** Gives the books that are found after a restore has been killed at a step; none once it has come to its end. */
    const afterDeathAt = async (step: number) => {
      const place = join(home, `killed_${step}`)
      fs.cpSync(join(home, 'data'), join(place, 'data'), { recursive: true })
      const env = { ...process.env, QORVELIUM_HOME: place, KILL_AT: String(step), BACKUP: filePath }
      const [code, signal] = await once(
        spawn(process.execPath, [import.meta.filename], { env, stdio: 'ignore' }),
        'exit',
      )
      assert.ok(code === 0 || signal === 'SIGKILL', `step ${step} ended with ${code}`)
      const server = await startServer({ QORVELIUM_HOME: place })
      const { data } = await server.api<{ company: { name: string } }>('GET', 'lan/status', undefined, null)
      await server.stop()
      const books = booksIn(join(place, 'data', 'qorvelium.db'))
      assert.equal(data.company.name, books?.name)
      assert.deepEqual(fs.readdirSync(join(place, 'data')).sort(), ['backups', 'qorvelium.db'])
      for (const name of fs.readdirSync(join(place, 'data', 'backups')))
        assert.deepEqual(booksIn(join(place, 'data', 'backups', name)), OLD, `safety copy at step ${step}`)
      fs.rmSync(place, { recursive: true })
      return signal ? books : undefined
    }

    const found: unknown[] = []
    for (let step = 1, isDone = false; !isDone; step += availableParallelism()) {
      const steps = Array.from({ length: availableParallelism() }, (_, i) => step + i)
      const books = await Promise.all(steps.map(afterDeathAt))
      isDone = books.includes(undefined)
      found.push(...books.filter((one) => one !== undefined))
    }
    const change = found.findIndex((books) => (books as typeof OLD).name === NEW.name)
    assert.ok(change > 10 && change < found.length - 3, `the books change at ${change} of ${found.length}`)
    assert.deepEqual(found, [...Array(change).fill(OLD), ...Array(found.length - change).fill(NEW)])
  })
}
