/** A restore copies every row of a backup, but none of its table definitions. */
import assert from 'node:assert/strict'
import { copyFileSync } from 'node:fs'
import { join } from 'node:path'
import { it } from 'node:test'
import { COMPANY } from '../../tests/company.ts'
import { fillTables } from '../../tests/otherCompany.ts'
import { PROCESSED_COMMANDS } from '../db/builtInTables.ts'
import { type AnyRow, Connection } from '../db/connection.ts'
import { db } from '../db/connections.ts'
import { appPaths } from '../db/paths.ts'
import { insertRow } from '../db/rows.ts'
import { ensureTable } from '../db/schema.ts'
import type { Row } from '../db/sql.ts'
import { createBackup } from './create.ts'
import { restoreBackup } from './restore.ts'

const definitions = () => db.all("SELECT name, sql FROM sqlite_schema WHERE type = 'table' ORDER BY name")

/** The rows that a restore must not change. It deletes sessions and adds audit entries. */
function rows(): Map<unknown, AnyRow[]> {
  const tables = definitions().filter(({ name }) => !/^sqlite_|session|audit/.test(String(name)))
  const all = (name: unknown) => db.all(`SELECT rowid AS place, * FROM "${name}"`)
  return new Map(tables.map(({ name }) => [name, all(name).map(({ updated_at, ...row }) => row)]))
}

/** A copy of the present database in which the definition of one table is changed. */
function backupWithChangedTable(table: string, change: (sql: string) => string): string {
  const file = join(appPaths().home, 'redefined.db')
  db.checkpointWal()
  copyFileSync(db.getActivePath(), file)
  const copy = new Connection(file, ['foreign_keys = OFF', 'legacy_alter_table = ON'])
  const { sql } = copy.get<{ sql: string }>('SELECT sql FROM sqlite_schema WHERE name = ?', table) ?? {
    sql: '',
  }
  assert.notEqual(change(sql), sql)
  copy.exec(`ALTER TABLE ${table} RENAME TO before; ${change(sql)};
    INSERT INTO ${table} SELECT * FROM before; DROP TABLE before`)
  copy.close()
  return file
}

it('restores every row of every table', () => {
  ensureTable(db.getDatabase(), PROCESSED_COMMANDS)
  insertRow(PROCESSED_COMMANDS.name, {
    id: 'done',
    command_type: 'x',
    company_id: COMPANY,
    target_user_id: 'x',
    status: 'APPLIED',
  })
  fillTables()
  restoreBackup(createBackup().filePath)
  // Each restore stores its time for electronic invoicing.
  const forgetRestore = () => db.run("DELETE FROM company_settings WHERE setting_key = 'eta_restored_at'")
  forgetRestore()
  const before = rows()
  const filled = [...before.values()].filter((found) => found.length > 0)
  assert.ok(filled.length > 0.8 * before.size, `${filled.length} of ${before.size}`)
  restoreBackup(createBackup().filePath)
  forgetRestore()
  for (const [table, found] of rows()) assert.deepEqual(found, before.get(table), String(table))
})

it('ignores changed table definitions in the backup', () => {
  const before = definitions()
  const endless = `CHECK (printf('%.*c', 3000, 'a') NOT GLOB '${'*a'.repeat(50)}*b')`
  for (const [table, change] of [
    ['customers', (sql: string) => sql.replace(/\)\s*$/, `, ${endless})`)],
    ['users', (sql: string) => sql.replace(/(is_primary_super_admin INTEGER) DEFAULT 0/, '$1 DEFAULT 1')],
  ] as const)
    restoreBackup(backupWithChangedTable(table, change))
  assert.deepEqual(definitions(), before)
})

it('accepts rows that violate a present unique index', () => {
  db.exec('DROP INDEX idx_employees_unique_code')
  const first = db.get<Row>('SELECT * FROM employees')
  insertRow('employees', { ...first, id: 'twin' })
  restoreBackup(createBackup().filePath)
  assert.ok(db.get("SELECT 1 FROM employees WHERE id = 'twin'"))
})
