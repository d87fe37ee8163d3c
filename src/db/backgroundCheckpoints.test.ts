import assert from 'node:assert/strict'
import { copyFileSync, existsSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { it, mock } from 'node:test'
import { setTimeout as pause } from 'node:timers/promises'
import { Worker } from 'node:worker_threads'
import Database from 'better-sqlite3'
import { waitUntil } from '../../tests/waiting.ts'
import type { CheckpointRequest } from './backgroundCheckpoints.ts'
import { Connection } from './connection.ts'
import { checkpointInBackground, closeDatabase, DEFAULT_DB_DIR, db, getActiveDbPath } from './connections.ts'

const path = getActiveDbPath()
const write = (value: string) =>
  db.run(
    'INSERT INTO company_settings (id, company_id, setting_key) SELECT ?, id, ? FROM companies LIMIT 1',
    value,
    value,
  )

it('a copy of the open database file contains recent writes after a background checkpoint', async () => {
  write('merged')
  const copy = join(DEFAULT_DB_DIR, 'copy.db')
  await waitUntil(async () => {
    checkpointInBackground()
    await pause(20)
    copyFileSync(path, copy)
    const file = new Connection(copy, [])
    try {
      return file.get("SELECT 1 FROM company_settings WHERE id = 'merged'") !== undefined
    } finally {
      file.close()
    }
  })
})

it('closing a database during a background checkpoint leaves a complete file that can be replaced', async () => {
  for (let i = 0; i < 60; i++) {
    // While a backup reads, the log cannot be merged. It is synced instead.
    const reader = i % 2 ? new Database(path, { readonly: true }) : undefined
    reader?.exec('BEGIN; SELECT 1 FROM companies')
    write(`closed ${i}`)
    checkpointInBackground()
    // So that the thread has not started yet, is busy, or has finished.
    if (i % 3) await pause(i % 10)
    reader?.close()
    closeDatabase()
    // SQLite only deletes the log if no other connection is open.
    assert.deepEqual([i, existsSync(`${path}-wal`)], [i, false])
    copyFileSync(path, `${path}.before`)
  }
  assert.equal(
    db.get<{ rows: number }>("SELECT COUNT(*) AS rows FROM company_settings WHERE id LIKE 'closed%'")?.rows,
    60,
  )
})

it('syncs the log while a reader keeps it from being merged, as a long backup does', async () => {
  const reader = new Database(path, { readonly: true })
  reader.exec('BEGIN; SELECT 1 FROM companies')
  write('during the backup')
  // Runs the thread's own code, and reports the files that it syncs.
  const script = `
    const fs = require('node:fs')
    const { parentPort } = require('node:worker_threads')
    const { fsyncSync } = fs
    fs.fsyncSync = (file) => {
      fsyncSync(file)
      parentPort.postMessage(fs.fstatSync(file).ino)
    }
    require('node:module').syncBuiltinESMExports()
    import(${JSON.stringify(import.meta.resolve('./checkpointThread.ts'))})`
  const workerData = new Int32Array(new SharedArrayBuffer(12))
  const thread = new Worker(script, { eval: true, workerData, execArgv: [] })
  const synced: number[] = []
  thread.on('message', (file) => synced.push(file))
  thread.postMessage({ paths: [path], closings: 0 } satisfies CheckpointRequest)
  await waitUntil(() => synced.length > 0)
  assert.deepEqual(synced, [statSync(`${path}-wal`).ino])
  await thread.terminate()
  reader.close()
})

it('closing a database does not hang if the checkpoint thread has ended unexpectedly', async () => {
  const post = mock.method(Worker.prototype, 'postMessage')
  write('beginning')
  checkpointInBackground()
  const thread = post.mock.calls[0]?.this as Worker
  // Keeps the thread busy for a while.
  db.run("UPDATE company_settings SET setting_value = HEX(RANDOMBLOB(20000000)) WHERE id = 'beginning'")
  checkpointInBackground()
  await pause(50)
  await thread.terminate()
  closeDatabase()
  assert.equal(existsSync(`${path}-wal`), false)
})
