import assert from 'node:assert/strict'
import { describe, it } from 'node:test'
import { Connection } from '../connection.ts'
import { migrationEngine } from './engine.ts'
import { MIGRATIONS, type Migration } from './registry.ts'

describe('migrations', () => {
  it('are applied once and in order; a failing one is undone, ends the run and is tried again', () => {
    const file = new Connection(':memory:', [])
    const run = () => migrationEngine.runMigrations(file, { autoBackup: false })
    const step = (version: number, up: Migration['up']): Migration => ({
      version,
      name: `step_${version}`,
      up,
    })
    let broken = true
    const steps = [
      step(9001, (connection) => connection.exec('CREATE TABLE one (id)')),
      step(9002, (connection) => {
        connection.exec('CREATE TABLE two (id)')
        if (broken) throw new Error('no space')
      }),
      step(9003, (connection) => connection.exec('CREATE TABLE three (id)')),
    ]
    ;(MIGRATIONS as Migration[]).splice(0, MIGRATIONS.length, ...steps)

    assert.throws(run, /\(step_9002\).*no space/)
    const tables = () => file.all('SELECT name FROM sqlite_schema').map(({ name }) => name)
    assert.deepEqual(tables(), ['schema_migrations', 'one'])

    broken = false
    const { previousVersion, currentVersion, appliedMigrations } = run()
    assert.deepEqual([previousVersion, currentVersion], [9001, 9003])
    assert.deepEqual(
      appliedMigrations.map(({ version }) => version),
      [9002, 9003],
    )
    assert.equal(run().appliedCount, 0)
    assert.equal(
      file.get('SELECT checksum FROM schema_migrations')?.checksum,
      'e8f86d7f5bb3f34b7e7545e55578e4c484e5cb5e816bdc4b334469cdad594701',
    )
  })
})
