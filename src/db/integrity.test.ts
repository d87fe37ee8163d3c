import assert from 'node:assert/strict'
import { closeSync, fstatSync, openSync, writeSync } from 'node:fs'
import { it } from 'node:test'
import { closeDatabase, DEFAULT_DB_PATH, db } from './connections.ts'
import { checkIntegrity } from './integrity.ts'

it('the integrity check runs once until the database is closed, and detects damage', async () => {
  const first = checkIntegrity()
  assert.equal(checkIntegrity(), first)
  assert.equal(await first, 'ok')

  closeDatabase()
  const interrupted = checkIntegrity()
  assert.notEqual(interrupted, first)
  closeDatabase()
  assert.equal(await interrupted, 'ok')

  db.exec('CREATE TABLE scans (image BLOB); INSERT INTO scans VALUES (randomblob(100000))')
  closeDatabase()
  const file = openSync(DEFAULT_DB_PATH, 'r+')
  writeSync(file, Buffer.alloc(4096, 255), 0, 4096, fstatSync(file).size - 4096)
  closeSync(file)
  assert.notEqual(await checkIntegrity(), 'ok')
})
