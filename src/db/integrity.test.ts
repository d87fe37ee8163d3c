import assert from 'node:assert/strict'
import { copyFileSync, truncateSync } from 'node:fs'
import { join } from 'node:path'
import { it } from 'node:test'
import { closeDatabase, DEFAULT_DB_PATH, db } from './connections.ts'
import { checkIntegrity } from './integrity.ts'
import { appPaths } from './paths.ts'

it('a database is read through once for all who ask, until it is closed', async () => {
  const first = checkIntegrity()
  assert.equal(checkIntegrity(), first)
  assert.equal(await first, 'ok')

  closeDatabase()
  const interrupted = checkIntegrity()
  assert.notEqual(interrupted, first)
  closeDatabase()
  assert.match(await interrupted, /^error: /)

  const damaged = join(appPaths().home, 'damaged.db')
  copyFileSync(DEFAULT_DB_PATH, damaged)
  truncateSync(damaged, 200 * 4096)
  db.switchPath(damaged)
  assert.notEqual(await checkIntegrity(), 'ok')
  db.switchPath(DEFAULT_DB_PATH)
})
