import assert from 'node:assert/strict'
import fs, { copyFileSync, existsSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { it, mock } from 'node:test'
import Database from 'better-sqlite3'
import { replaceFs } from '../../tests/files.ts'
import { waitUntil } from '../../tests/waiting.ts'
import { checkpointCount, startCheckpoint } from './backgroundCheckpoints.ts'
import { Connection } from './connection.ts'
import { appPaths } from './paths.ts'

const { home } = appPaths()

/** Runs `work` on a new database, then copies its files as a power cut would leave them. */
async function cutPower(name: string, work: (file: Connection, merge: () => Promise<void>) => Promise<void>) {
  const path = join(home, `${name}.db`)
  const file = new Connection(path, ['journal_mode = WAL', 'wal_autocheckpoint = 0'])
  const merge = async () => {
    const before = checkpointCount()
    startCheckpoint([path])
    await waitUntil(() => checkpointCount() > before)
  }
  file.exec('CREATE TABLE entries (id INTEGER PRIMARY KEY, text TEXT)')
  await work(file, merge)
  const left = join(home, `${name}-left.db`)
  for (const part of ['', '-wal']) copyFileSync(path + part, left + part)
  file.close()
  return { path, left }
}

const write = (file: Connection, count: number) => {
  for (let i = 0; i < count; i++) file.run('INSERT INTO entries (text) VALUES (?)', 'x'.repeat(3000))
}
const countIn = (path: string) => {
  const file = new Connection(path, [])
  assert.deepEqual(file.all('PRAGMA integrity_check'), [{ integrity_check: 'ok' }])
  const rows = file.get('SELECT COUNT(*) AS count FROM entries')
  file.close()
  return rows?.count
}

it('after a power cut, the log completes its own database and leaves other copies alone', async (test) => {
  const warn = mock.method(console, 'warn', () => {})
  const yesterday = join(home, 'yesterday.db')
  const { path, left } = await cutPower('books', async (file, merge) => {
    write(file, 10)
    await merge()
    copyFileSync(file.path, yesterday)
    for (let i = 0; i < 3; i++) {
      write(file, 20)
      await merge()
    }
    // Only changes an existing row, so that nothing but the number makes SQLite write the first page.
    file.run("UPDATE entries SET text = 'late' WHERE id = 1")
  })
  const logOfLeft = join(home, 'left.wal')
  copyFileSync(`${left}-wal`, logOfLeft)
  const newer = new Connection(path, ['journal_mode = WAL'])
  write(newer, 5)
  newer.close()
  assert.equal(countIn(left), 70)
  assert.equal(warn.mock.callCount(), 0)
  for (const [copy, count] of [
    [yesterday, 10],
    [path, 75],
  ] as const) {
    const replaced = `${copy}-replaced.db`
    copyFileSync(copy, replaced)
    copyFileSync(logOfLeft, `${replaced}-wal`)
    assert.equal(countIn(replaced), count)
    assert.ok(!existsSync(`${replaced}-wal`))
  }
  assert.equal(readdirSync(home).filter((name) => name.includes('-foreign-log-')).length, 2)

  const locked = join(home, 'locked.db')
  copyFileSync(yesterday, locked)
  copyFileSync(logOfLeft, `${locked}-wal`)
  // As if another program had locked the log.
  const { renameSync } = fs
  replaceFs(test, {
    renameSync: () => {
      throw new Error('locked')
    },
  })
  assert.throws(() => countIn(locked), /locked/)
  replaceFs(test, { renameSync })
  assert.equal(countIn(locked), 10)
})

it('a log is applied even if the last frame or the first page of the database was only half written', async () => {
  const { left } = await cutPower('killed', async (file, merge) => {
    write(file, 10)
    await merge()
    write(file, 20)
    // Writes only the first page.
    file.numberLog()
  })
  const log = readFileSync(`${left}-wal`)
  // SQLite writes the header of a frame first. Until the page follows, an older one is in its place.
  writeFileSync(`${left}-wal`, log.fill(0, log.length - 4096))
  const damaged = join(home, 'damaged.db')
  for (const part of ['', '-wal']) copyFileSync(left + part, damaged + part)
  writeFileSync(damaged, Buffer.alloc(4096), { flag: 'r+' })
  assert.deepEqual([countIn(left), countIn(damaged)], [30, 30])
})

it('the number of a log never falls, even if two processes write at once', () => {
  const path = join(home, 'shared.db')
  const [file, other] = [
    new Connection(path, ['journal_mode = WAL']),
    new Connection(path, ['busy_timeout = 0']),
  ]
  const { pragma } = Database.prototype
  const read = mock.method(
    Database.prototype,
    'pragma',
    function (this: Database.Database, sql: string, options?: Database.PragmaOptions) {
      const result = pragma.call(this, sql, options)
      read.mock.restore()
      // The other process has to wait until the number that was read here is increased.
      assert.throws(() => other.numberLog(), { code: 'SQLITE_BUSY' })
      return result
    },
  )
  file.numberLog()
  assert.equal(read.mock.callCount(), 1)
  other.close()
  file.close()
})
