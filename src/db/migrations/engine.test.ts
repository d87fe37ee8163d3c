import assert from 'node:assert/strict'
import { join } from 'node:path'
import { beforeEach, describe, it } from 'node:test'
import { openBackup } from '../../backup/opening.ts'
import { createSafetyBackup } from '../../backup/safetyCopy.ts'
import { Connection } from '../connection.ts'
import { db } from '../connections.ts'
import { appPaths } from '../paths.ts'
import { migrationEngine, setSafetyCopyFunction } from './engine.ts'
import { MIGRATIONS, type Migration } from './registry.ts'

/** Replaces the real migrations by ones that create a table each. */
function register(...versions: number[]): void {
  const steps = versions.map((version) => ({
    version,
    name: `step_${version}`,
    description: '',
    up: (connection: Connection) => connection.exec(`CREATE TABLE made_${version} (id)`),
  }))
  ;(MIGRATIONS as Migration[]).splice(0, MIGRATIONS.length, ...steps)
}

const { getMigrationStatus, runMigrations } = migrationEngine
const tables = (file: Connection) =>
  file.all("SELECT name FROM sqlite_schema WHERE name LIKE 'made%'").map(({ name }) => name)
const versions = (list: readonly { version: number }[] = []) => list.map(({ version }) => version)

describe('migrations', () => {
  let file: Connection
  beforeEach(() => {
    file = new Connection(':memory:', [])
    register(1, 2, 3)
  })

  it('are applied once and in order', () => {
    const first = runMigrations(file, {})
    assert.deepEqual([first.previousVersion, first.currentVersion, first.backupCreated], [0, 3, null])
    assert.deepEqual(versions(first.appliedMigrations), [1, 2, 3])
    assert.deepEqual(runMigrations(file), {
      success: true,
      message: 'قاعدة البيانات محدثة بالكامل (لا توجد ترقيات معلقة).',
      currentVersion: 3,
      appliedCount: 0,
      backupCreated: null,
    })
    assert.equal(
      getMigrationStatus(file).applied[0]?.checksum,
      '45c6cfd563058abcb8dfe7d95991c1e663ced5e52223ec17e2a9f0d56183c8ca',
    )
  })

  it('that fail are rolled back, end the run and are tried again', () => {
    file.exec('CREATE TABLE made_2 (id)')
    assert.throws(() => runMigrations(file, {}), /\(step_2\).*: table made_2 already exists/)
    assert.deepEqual(versions(getMigrationStatus(file).pending), [2, 3])
    file.exec('DROP TABLE made_2')
    assert.equal(runMigrations(file, {}).previousVersion, 1)
    assert.deepEqual(tables(file), ['made_1', 'made_2', 'made_3'])
  })

  it('applied by another build are kept, and missing lower versions are applied', () => {
    migrationEngine.initMigrationTable(file)
    file.exec("INSERT INTO schema_migrations (version, name) VALUES (2, 'renamed'), (99, 'foreign')")
    const { isUpToDate, pendingCount, currentVersion, targetVersion } = getMigrationStatus(file)
    assert.deepEqual([isUpToDate, pendingCount, currentVersion, targetVersion], [false, 2, 99, 3])
    const { appliedMigrations, message } = runMigrations(file, {})
    assert.deepEqual(versions(appliedMigrations), [1, 3])
    assert.equal(message, 'تم تطبيق 2 ترقية بنجاح على قاعدة البيانات. الإصدار الحالي: v99')
    assert.equal(getMigrationStatus(file).appliedCount, 4)
  })

  it('throw the original error if the file is locked', () => {
    const path = join(appPaths().home, 'busy.db')
    const one = new Connection(path, [])
    const other = new Connection(path, ['busy_timeout = 0'])
    migrationEngine.initMigrationTable(one)
    one.transaction(() => assert.throws(() => runMigrations(other, {}), { code: 'SQLITE_BUSY' }))
  })

  it('are skipped if another process has applied them meanwhile', () => {
    const path = join(appPaths().home, 'two.db')
    const one = new Connection(path, [])
    const other = new Connection(path, [])
    setSafetyCopyFunction(() => {
      runMigrations(other, {})
      return { filePath: path }
    })
    assert.equal(runMigrations(one).currentVersion, 3)
    setSafetyCopyFunction(createSafetyBackup)
    assert.equal(getMigrationStatus(one).appliedCount, 3)
  })

  it('create a safety copy by default, and continue if that fails', (test) => {
    const warn = test.mock.method(console, 'warn', () => {})
    register(901)
    const { backupCreated } = runMigrations(db.getDatabase())
    assert.ok(backupCreated)
    const unpacked = join(appPaths().home, 'unpacked.db')
    openBackup(backupCreated, '', db.getActivePath(), unpacked)
    const copy = new Connection(unpacked, [])
    assert.deepEqual(tables(copy), [])
    assert.equal(copy.all('SELECT * FROM companies').length, 2)
    copy.close()

    register(902)
    setSafetyCopyFunction(() => {
      throw new Error('disk full')
    })
    const result = runMigrations(db.getDatabase())
    setSafetyCopyFunction(createSafetyBackup)
    assert.deepEqual([result.appliedCount, result.backupCreated], [1, null])
    assert.deepEqual(warn.mock.calls[0]?.arguments, [
      '[Migrations] Warning: Could not create pre-migration backup:',
      'disk full',
    ])
  })
})
