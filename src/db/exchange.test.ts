import assert from 'node:assert/strict'
import { copyFileSync } from 'node:fs'
import { join } from 'node:path'
import { it } from 'node:test'
import { ADMIN, signIn } from '../../tests/harness.ts'
import { getSession } from '../access/sessions.ts'
import { logout } from '../access/signIn.ts'
import { onStartup, STARTUP_STEPS } from '../startup.ts'
import { closeDatabase, DEFAULT_DB_PATH, db } from './connections.ts'
import { replaceCompanyDatabase } from './exchange.ts'
import { appPaths } from './paths.ts'

it('replacing the database by an older copy updates its schema and ends all sessions, but a failed attempt keeps them', () => {
  const ended = signIn(ADMIN)
  const other = signIn(ADMIN)
  db.exec('CREATE TABLE kept (text TEXT); ALTER TABLE users DROP COLUMN locked_until')
  closeDatabase()
  const older = join(appPaths().home, 'older.db')
  copyFileSync(DEFAULT_DB_PATH, older)
  logout(ended)

  const failing = () =>
    replaceCompanyDatabase(() => {
      throw new Error('no such copy')
    })
  assert.throws(failing, /no such copy/)
  assert.ok(getSession(other))

  db.exec('DROP TABLE kept')
  replaceCompanyDatabase(() => copyFileSync(older, DEFAULT_DB_PATH))
  assert.deepEqual(db.all('SELECT * FROM kept'), [])
  assert.equal(db.get('SELECT locked_until FROM users WHERE id = ?', ADMIN)?.locked_until, null)
  assert.deepEqual([getSession(ended), getSession(other)], [null, null])

  const { length } = db.all('SELECT 1 FROM users')
  const token = signIn(ADMIN)
  replaceCompanyDatabase(() => {}, { keepsSessions: true })
  assert.equal(db.all('SELECT 1 FROM users').length, length)
  assert.ok(getSession(token))
})

it('replaced data pass all steps of the start, except those that the running server repeats anyway', () => {
  const ran = new Set<string>()
  for (const step of STARTUP_STEPS) onStartup(step, () => void ran.add(step))
  replaceCompanyDatabase(() => {})
  assert.deepEqual(
    STARTUP_STEPS.filter((step) => !ran.has(step)),
    ['notifications', 'backup'],
  )
})
