/**
 * Kills a restore at each of its steps and checks that the next start finds either the old data or the
 * restored data, and that the administrator can sign in.
 */
import assert from 'node:assert/strict'
import { execFileSync, spawnSync } from 'node:child_process'
import fs from 'node:fs'
import { syncBuiltinESMExports } from 'node:module'
import { availableParallelism } from 'node:os'
import { join } from 'node:path'
import { it } from 'node:test'
import { ADMIN, CLERK, COMPANY, PASSWORD } from '../../tests/company.ts'
import { notOnWindows } from '../../tests/platform.ts'
import { signIn } from '../../tests/users.ts'
import { Connection } from '../db/connection.ts'
import { centralDb, db } from '../db/connections.ts'
import { insertRow } from '../db/rows.ts'
import { createBackup } from './create.ts'
import { attachmentsDir } from './places.ts'
import { restoreBackup } from './restore.ts'

const { QORVELIUM_HOME: home = '', DEATHS, BACKUP = '' } = process.env

/** The calls that change the disk or flush it. */
const STEPS = ['copyFileSync', 'fsyncSync', 'linkSync', 'mkdirSync', 'renameSync', 'rmSync'] as const

/**
 * Copies the disk before each step, because exactly that is left of a process that is killed there. A copy
 * that equals the previous one is deleted.
 */
function saveStates(folder: string): () => void {
  let last = 0
  const folderOf = (step: number) => join(folder, String(step))
  const saveState = () => {
    const next = folderOf(last + 1)
    // With -a, hard links stay hard links.
    execFileSync('cp', ['-a', home, next])
    const isSame = last > 0 && spawnSync('diff', ['-rq', folderOf(last), next]).status === 0
    if (isSame) execFileSync('rm', ['-r', next])
    else last++
  }
  // The changes of a transaction reach the disk when it ends.
  const isInTransaction = (place: unknown) => place instanceof Connection && place.inTransaction
  const withSavedState = (call: (...args: never[]) => unknown) =>
    function (this: unknown, ...args: never[]) {
      if (!isInTransaction(this)) saveState()
      return call.apply(this, args)
    }
  for (const name of STEPS) Object.assign(fs, { [name]: withSavedState(fs[name] as () => void) })
  syncBuiltinESMExports()
  for (const name of ['checkpoint', 'close', 'transaction'] as const)
    Object.assign(Connection.prototype, { [name]: withSavedState(Connection.prototype[name] as () => void) })
  return saveState
}

function writeBooks(name: string, customers: number): void {
  db.run('UPDATE companies SET name = ? WHERE id = ?', name, COMPANY)
  for (let i = 0; i < customers; i++)
    insertRow('customers', { id: `${name}_${i}`, company_id: COMPANY, code: `${name}_${i}`, name })
}

const OLD = { name: 'old', customers: 3, sessions: 1, clerk: 'ACTIVE' }
/**
 * A restore deletes the sessions of the backup, because they may have ended since. The platform has suspended the clerk
 * after the backup.
 */
const NEW = { name: 'new', customers: 2, sessions: 0, clerk: 'SUSPENDED' }

function booksIn(file: string) {
  const books = new Connection(file, [])
  try {
    assert.equal(books.get('PRAGMA integrity_check')?.integrity_check, 'ok')
    return books.get(
      `SELECT name, (SELECT COUNT(*) FROM customers WHERE name = companies.name) AS customers,
         (SELECT COUNT(*) FROM sessions WHERE ip_address IS NOT '127.0.0.1') AS sessions, (SELECT status FROM users WHERE id = ?) AS clerk
       FROM companies WHERE id = ?`,
      CLERK,
      COMPANY,
    )
  } finally {
    books.close()
  }
}

/** The folder with the books, beside that of the program's own data. */
const booksOf = (place: string) => join(place, 'books', 'database')
const environmentOf = (place: string) => ({
  QORVELIUM_HOME: place,
  QORVELIUM_DATA_DIR: join(place, 'books'),
})

if (DEATHS) {
  writeBooks(OLD.name, OLD.customers)
  centralDb.run("UPDATE users SET status = 'SUSPENDED' WHERE id = ?", CLERK)
  const saveLastState = saveStates(DEATHS)
  restoreBackup(BACKUP)
  saveLastState()
} else {
  const { startServer } = await import('../../tests/harness.ts')
  it('leaves complete data and no temporary files when a restore is killed at any step', {
    ...notOnWindows,
    timeout: 600_000,
  }, async () => {
    writeBooks(NEW.name, NEW.customers)
    signIn(ADMIN)
    const attachments = attachmentsDir(db.getActivePath())
    fs.mkdirSync(attachments)
    fs.writeFileSync(join(attachments, 'invoice.pdf'), NEW.name)
    const { filePath } = createBackup(join(home, 'backup.qvlt'))
    fs.writeFileSync(join(attachments, 'invoice.pdf'), OLD.name)
    db.run('DELETE FROM customers')
    db.close()

    const place = join(home, 'restored')
    const states = join(home, 'killed')
    fs.mkdirSync(states)
    fs.cpSync(join(home, 'data'), join(place, 'data'), { recursive: true })
    fs.cpSync(join(home, 'data', 'qorvelium.db'), join(booksOf(place), 'qorvelium.db'))
    fs.cpSync(attachments, join(booksOf(place), 'attachments'), { recursive: true })
    const env = { ...process.env, ...environmentOf(place), DEATHS: states, BACKUP: filePath }
    execFileSync(process.execPath, [import.meta.filename], { env, stdio: 'ignore' })

    /** Starts a server on the disk as it was left at a step, and returns the data that it finds. */
    const dataAfterKillAt = async (step: number) => {
      const place = join(states, String(step))
      const server = await startServer(environmentOf(place))
      const { data } = await server.api<{ company: { name: string } }>('GET', 'lan/status', undefined, null)
      const admin = { companyEmail: 'info@nile.example.com', username: 'admin', password: PASSWORD }
      const { success, message } = await server.api('POST', 'license/desktop-login', admin, null)
      await server.stop()
      assert.ok(success, `sign-in after step ${step}: ${message}`)
      const books = booksIn(join(booksOf(place), 'qorvelium.db'))
      assert.equal(data.company.name, books?.name)
      assert.deepEqual(fs.readdirSync(booksOf(place)).sort(), ['attachments', 'backups', 'qorvelium.db'])
      const attachment = join(booksOf(place), 'attachments', 'invoice.pdf')
      assert.equal(fs.readFileSync(attachment, 'utf8'), books?.name, `attachment at step ${step}`)
      const copies = join(booksOf(place), 'backups')
      for (const name of fs.readdirSync(copies))
        assert.deepEqual(booksIn(join(copies, name)), OLD, `safety copy at step ${step}`)
      return books
    }

    const steps = fs.readdirSync(states).map((_, i) => i + 1)
    const found: unknown[] = []
    while (steps.length > 0)
      found.push(...(await Promise.all(steps.splice(0, availableParallelism()).map(dataAfterKillAt))))
    const change = found.findIndex((books) => (books as typeof OLD).name === NEW.name)
    assert.ok(change > 10 && change < found.length - 3, `the books change at ${change} of ${found.length}`)
    assert.deepEqual(found, [...Array(change).fill(OLD), ...Array(found.length - change).fill(NEW)])
  })
}
