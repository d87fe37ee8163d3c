import assert from 'node:assert/strict'
import {
  copyFileSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  rmSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs'
import { join } from 'node:path'
import { beforeEach, it } from 'node:test'
import { PLATFORM_ADMIN } from '../../tests/company.ts'
import { replaceFs } from '../../tests/files.ts'
import { waitUntil } from '../../tests/waiting.ts'
import { db } from '../db/connections.ts'
import { appPaths } from '../db/paths.ts'
import { insertRow } from '../db/rows.ts'
import type { Row } from '../db/sql.ts'
import { checkAndRunDailyBackup, getBackupStatus, startDailyBackups } from './daily.ts'
import { getDefaultBackupDir } from './places.ts'
import { validateBackupFile } from './validate.ts'

const HOUR = 3600
const folder = getDefaultBackupDir()

function put(name: string, ageHours: number, content = ''): void {
  const time = Date.now() / 1000 - ageHours * HOUR
  writeFileSync(join(folder, name), content)
  utimesSync(join(folder, name), time, time)
}

const audits = () => db.all("SELECT * FROM audit_logs WHERE action = 'AUTOMATED_DAILY_BACKUP_CREATED'")
const set = (key: string, value: string) =>
  db.run(
    'UPDATE superadmin_settings SET setting_value = ?, user_id = ? WHERE setting_key = ?',
    value,
    PLATFORM_ADMIN,
    key,
  )

beforeEach(() => {
  for (const name of readdirSync(folder)) rmSync(join(folder, name), { recursive: true })
})

it('reports the age of the newest backup, whether manual or automatic', () => {
  const shortStatus = () => {
    const { hasRecentBackup, daysSinceLastBackup, totalBackups, latestFilename, warning } = getBackupStatus()
    return [hasRecentBackup, daysSinceLastBackup, totalBackups, latestFilename, warning?.slice(0, 24) ?? null]
  }
  put('safety.bak', 1)
  assert.deepEqual(shortStatus(), [false, null, 0, undefined, 'تنبيه أمني: لا توجد أي ن'])
  put('older.qvlt', 80)
  put('QORVELIUM_Backup_x.qvlt', 47)
  assert.deepEqual(shortStatus(), [false, 1, 2, 'QORVELIUM_Backup_x.qvlt', 'تنبيه: مضى أكثر من 1 يوم'])
  // A backup dated in the future and a broken link must not prevent the next backup.
  put('future.qvlt', -24 * 400)
  symlinkSync('nowhere', join(folder, 'broken.qvlt'), 'junction')
  assert.deepEqual(shortStatus(), [false, 1, 2, 'QORVELIUM_Backup_x.qvlt', 'تنبيه: مضى أكثر من 1 يوم'])
  put('copy.db', 35)
  assert.deepEqual(shortStatus(), [true, 1, 3, 'copy.db', null])
})

it('creates a backup if none is recent, and keeps the seven newest daily ones and all manual ones', async () => {
  put('safety.bak', 1)
  put('QORVELIUM_Backup_old.qvlt', 24 * 400)
  const daily = (age: number) => `QORVELIUM_AutoDaily_${age}.qvlt`
  for (const age of [29, 40, 41, 42, 43, 44, 45, 46]) put(daily(age), 24 * age)
  const [made, second] = await Promise.all([checkAndRunDailyBackup(), checkAndRunDailyBackup()])
  assert.ok(made && !second)
  assert.match(made.fileName, /^QORVELIUM_AutoDaily_\d{4}-\d\d-\d\d_\d\d-\d\d\.qvlt$/)
  assert.ok(validateBackupFile(made.filePath).valid)
  assert.deepEqual(
    readdirSync(folder).sort(),
    [made.fileName, ...[29, 40, 41, 42, 43, 44].map(daily), 'QORVELIUM_Backup_old.qvlt', 'safety.bak'].sort(),
  )
  const [{ company_id, entity_id, new_values } = {}] = audits()
  const { checksum, sizeBytes } = made
  assert.deepEqual(
    [company_id, entity_id, new_values],
    [null, made.fileName, JSON.stringify({ checksum, sizeBytes })],
  )
  assert.equal(await checkAndRunDailyBackup(), undefined)
})

it('deletes the oldest daily backups if they have filled the disk, unless that would not make enough room', async (test) => {
  let bavail = 0
  replaceFs(test, { statfsSync: () => ({ blocks: 1e9, bavail, bsize: 1 }) })
  const keptAges = async () => {
    for (const age of [50, 60, 70, 80]) put(`QORVELIUM_AutoDaily_${age}.qvlt`, age, 'a backup')
    await checkAndRunDailyBackup()
    const kept = readdirSync(folder).flatMap((name) => /AutoDaily_(\d\d)\.qvlt/.exec(name)?.[1] ?? [])
    for (const name of readdirSync(folder)) rmSync(join(folder, name))
    return kept
  }
  assert.deepEqual(await keptAges(), ['50', '60'])
  bavail = 8
  assert.deepEqual(await keptAges(), ['50', '60', '70'])
  bavail = -20
  assert.deepEqual(await keptAges(), ['50', '60', '70', '80'])
})

it('waits until there is a company, and backs up each database soon after it is opened', async (test) => {
  test.mock.timers.enable({ apis: ['setTimeout', 'setInterval'] })
  const branches = db.all<Row>('SELECT * FROM branches')
  const before = audits().length
  db.run('DELETE FROM branches')
  startDailyBackups()
  test.mock.timers.tick(60_000)
  assert.equal(await checkAndRunDailyBackup(), undefined)
  assert.deepEqual(readdirSync(folder), [])
  for (const branch of branches) insertRow('branches', branch)
  test.mock.timers.tick(30_000)
  await waitUntil(() => audits().length > before)
  assert.ok(getBackupStatus().hasRecentBackup)

  // The server opens the database of a company in another folder.
  const first = db.getActivePath()
  const second = join(mkdtempSync(join(appPaths().home, 'second-')), 'qorvelium.db')
  db.checkpointWal()
  copyFileSync(first, second)
  db.switchPath(second)
  assert.equal(getBackupStatus().hasRecentBackup, false)
  test.mock.timers.tick(30_000)
  test.mock.timers.reset()
  await waitUntil(() => audits().length > before + 1)
  assert.ok(getBackupStatus().hasRecentBackup)
  db.switchPath(first)
})

it('follows the settings of the back office', async () => {
  set('auto_backup_enabled', '0')
  assert.equal(await checkAndRunDailyBackup(), undefined)
  set('auto_backup_enabled', '1')
  set('backup_retention_days', '1')
  put('QORVELIUM_AutoDaily_old.qvlt', 24 * 8)
  assert.equal(getBackupStatus().retentionDays, 1)
  assert.ok(await checkAndRunDailyBackup())
  assert.equal(readdirSync(folder).length, 1)
})

it('tries again after a failure, which is not recorded in the audit log', async (test) => {
  const error = test.mock.method(console, 'error', () => {})
  const before = audits().length
  rmSync(folder, { recursive: true })
  writeFileSync(folder, 'in the way')
  assert.equal(await checkAndRunDailyBackup(), undefined)
  assert.match(String(error.mock.calls[0]?.arguments), /Failed to create automated daily backup/)
  assert.equal(audits().length, before)
  rmSync(folder)
  mkdirSync(folder)
  assert.ok(await checkAndRunDailyBackup())
})
