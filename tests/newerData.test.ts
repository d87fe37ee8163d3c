/**
 * An older version of the program, such as one started by an old shortcut, refuses data that a newer version
 * has migrated.
 */
import assert from 'node:assert/strict'
import { cpSync, mkdirSync, renameSync } from 'node:fs'
import { join } from 'node:path'
import { it } from 'node:test'
import { createBackup } from '../src/backup/create.ts'
import { restoreBackup } from '../src/backup/restore.ts'
import { validateBackupFile } from '../src/backup/validate.ts'
import { Connection } from '../src/db/connection.ts'
import { db } from '../src/db/connections.ts'
import { computeFileHash } from '../src/db/files.ts'
import { MIGRATIONS } from '../src/db/migrations/registry.ts'
import { appPaths } from '../src/db/paths.ts'
import { examineFolder } from '../src/setup/existingCompany.ts'
import { completeFirstRun } from '../src/setup/firstRun.ts'
import { COMPANY, startServer } from './harness.ts'

const { home } = appPaths()
const OLDER = /هذا البرنامج أقدم من هذه البيانات/

/**
 * Copies the company's database into a folder of its own and records a migration there. Returns the folder.
 */
function folderWith(name: string, version: number, file = join(home, name, 'qorvelium.db')): string {
  mkdirSync(join(file, '..'), { recursive: true })
  db.checkpointWal()
  cpSync(db.getActivePath(), file)
  const copy = new Connection(file, [])
  copy.run("INSERT INTO schema_migrations (version, name) VALUES (?, 'unknown')", version)
  copy.close()
  return join(home, name)
}

const FORM = {
  company: { nameAr: 'شركة النيل', email: 'info@nile.example.com' },
  admin: { fullName: 'منى فهمي', username: 'mona', password: 'Ofoq-2026' },
}

const laterVersion = (MIGRATIONS.at(-1)?.version ?? 0) + 1
// One migration was removed from the program, so its number is missing before this one.
const versionAfterGap =
  MIGRATIONS.findLast(({ version }, at) => MIGRATIONS[at - 1]?.version !== version - 1)?.version ?? 0

it('refuses to open newer data, and changes neither of the two databases', async () => {
  const company = folderWith('company', laterVersion)
  const platform = folderWith('platform', laterVersion, join(home, 'platform', 'data', 'qorvelium.db'))
  const known = folderWith('known', versionAfterGap - 1)
  const starts: Record<string, string>[] = [
    { QORVELIUM_DATA_DIR: company },
    { QORVELIUM_HOME: platform, QORVELIUM_DATA_DIR: known },
    { QORVELIUM_HOME: platform },
  ]
  const files = [
    join(company, 'qorvelium.db'),
    join(known, 'qorvelium.db'),
    join(platform, 'data', 'qorvelium.db'),
  ]
  const before = files.map(computeFileHash)
  for (const env of starts) {
    const server = await startServer(env)
    const page = await fetch(`${server.url}/desktop-login`)
    assert.deepEqual([page.status, OLDER.test(await page.text())], [503, true], JSON.stringify(env))
    const { status, message } = await server.api('GET', 'setup/status')
    assert.deepEqual([status, OLDER.test(message)], [503, true])
    await server.stop()
  }
  assert.deepEqual(files.map(computeFileHash), before)
})

it('says how to return to the data from before an update', async () => {
  const own = { QORVELIUM_HOME: join(home, 'back') }
  const file = join(own.QORVELIUM_HOME, 'data', 'qorvelium.db')
  folderWith('back', laterVersion, file)
  const backup = join(own.QORVELIUM_HOME, 'data', 'backups', 'QORVELIUM_BeforeUpdate_v1.qvlt')
  createBackup(backup)
  const refusing = await startServer(own)
  const page = await (await fetch(refusing.url)).text()
  for (const told of [backup, `ولا تحذفه: <bdi dir="ltr">${file}`, 'first-run', 'استعادة نسخة احتياطية'])
    assert.ok(page.replaceAll('&amp;', '&').includes(told), told)
  await refusing.stop()

  renameSync(file, join(home, 'newer.db'))
  const server = await startServer(own)
  const setup = await server.api<{ token: string }>('POST', 'setup/first-run', FORM, null)
  const restored = await fetch(`${server.url}/api/storage/backup/restore`, {
    method: 'POST',
    headers: { 'Content-Type': 'application/json', Authorization: `Bearer ${setup.data.token}` },
    body: JSON.stringify({ filePath: backup }),
  })
  assert.equal(restored.status, 200, await restored.text())
  await server.stop()
})

it('refuses to restore a newer backup or to open its folder, and keeps the current data', () => {
  const folder = folderWith('later', laterVersion)
  const file = join(folder, 'qorvelium.db')
  const check = validateBackupFile(file)
  assert.match(check.valid ? '' : check.error, OLDER)
  assert.throws(() => restoreBackup(file), { name: 'Refusal', message: OLDER })
  assert.throws(() => examineFolder(folder), { name: 'Refusal', message: OLDER })
  const form = { ...FORM, storage: { dataPath: folder } }
  assert.throws(() => completeFirstRun(form, { ipAddress: '::1', userAgent: 'test' }), { message: OLDER })
  assert.ok(db.get('SELECT 1 FROM companies WHERE id = ?', COMPANY))
})

it('accepts data with a migration that was removed since, and makes a backup before it runs missing ones', async () => {
  const folder = folderWith('earlier', versionAfterGap - 1)
  const file = new Connection(join(folder, 'qorvelium.db'), [])
  file.run('DELETE FROM schema_migrations WHERE version = ?', laterVersion - 1)
  file.close()
  const server = await startServer({ QORVELIUM_DATA_DIR: folder })
  assert.equal((await server.api('GET', 'setup/status')).status, 200)
  const made = /safety backup created at: (.*)/.exec(server.output())?.[1]
  await server.stop()
  const kept = validateBackupFile(made ?? '')
  assert.ok(kept.valid)
  assert.notEqual(kept.schemaVersion, laterVersion - 1)
  const again = await startServer({ QORVELIUM_DATA_DIR: folder })
  assert.doesNotMatch(again.output(), /safety backup/)
})
