import assert from 'node:assert/strict'
import { copyFileSync, mkdirSync, readdirSync, readFileSync, utimesSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { describe, it } from 'node:test'
import { COMPANY, PLATFORM_ADMIN, signIn, startServer } from '../../../tests/harness.ts'
import { FILE_NAME_QUOTE } from '../../../tests/platform.ts'
import { centralDb, db } from '../../db/connections.ts'
import { computeFileHash } from '../../db/files.ts'
import { appPaths } from '../../db/paths.ts'
import type { ManualBackup, RestoreResponse } from './backups.ts'
import type { KeptBackup } from './latestBackup.ts'
import type { SuperAdminSettingsPayload } from './payload.ts'

const server = await startServer()
const folder = join(appPaths().dataDir, 'backups')

const office = <T>(method: string, path: string, body?: object) =>
  server.api<T>(method, `superadmin/settings${path}`, body, PLATFORM_ADMIN)

const latest = async () => (await office<SuperAdminSettingsPayload>('GET', '')).data.system.last_backup

const download = (name: string) =>
  fetch(`${server.url}/api/superadmin/settings/backup/download/${name}`, {
    headers: { Authorization: `Bearer ${signIn(PLATFORM_ADMIN)}` },
  })

const acts = (action: string) =>
  centralDb
    .all<{ new_values: string }>('SELECT new_values FROM superadmin_audit_logs WHERE action = ?', action)
    .map(({ new_values }) => JSON.parse(new_values))

const file = { name: '', content: Buffer.alloc(0) }

describe('a manual backup', () => {
  it('becomes the newest backup and is marked as verified', async () => {
    assert.equal(await latest(), null)
    const { data, message } = await office<ManualBackup>('POST', '/backup')
    file.name = data.filename
    file.content = readFileSync(data.filePath)
    assert.match(message, /بنجاح والتحقق من سلامتها/)
    assert.match(file.name, /^QORVELIUM_Backup_.*\.qvlt$/)
    const backup = await latest()
    assert.deepEqual(
      [backup?.filename, backup?.sizeBytes, backup?.checksum, backup?.status],
      [file.name, file.content.length, computeFileHash(data.filePath), 'ناجحة وسليمة (Verified)'],
    )
    assert.deepEqual(acts('SUPER_ADMIN_MANUAL_BACKUP'), [{ destination: data.filePath, status: 'SUCCESS' }])
  })

  it('can be downloaded by its name in any alphabet', async () => {
    const named = `نسخة ${FILE_NAME_QUOTE}الشركة${FILE_NAME_QUOTE}.bak`
    copyFileSync(join(folder, file.name), join(folder, named))
    const names: [asked: string, header: string][] = [
      [file.name, `attachment; filename="${file.name}"`],
      [
        encodeURIComponent(`../x/${named}`),
        `attachment; filename="____ ________.bak"; filename*=UTF-8''${encodeURIComponent(named)}`,
      ],
    ]
    for (const [asked, header] of names) {
      const answer = await download(asked)
      assert.deepEqual([answer.status, answer.headers.get('content-disposition')], [200, header])
      assert.equal(answer.headers.get('cache-control'), 'no-store')
      assert.ok(file.content.equals(Buffer.from(await answer.arrayBuffer())))
    }
  })

  it('refuses to download anything but files of the backup folder', async () => {
    mkdirSync(join(folder, 'audit_logs'), { recursive: true })
    for (const name of [
      'audit_logs',
      'x%2F..',
      '..%2Fqorvelium.db',
      'nothing.qvlt',
      '%00',
      '%E0%A4%A',
      '%2F',
    ])
      assert.equal((await download(name)).status, 404, name)
  })

  it('stays the newest when a backup with older data is copied into the folder', async () => {
    const time = /(?<="timestamp": ")[^"]+/
    const older = file.content.toString('latin1').replace(time, '2026-01-01T00:00:00.000Z')
    writeFileSync(join(folder, 'zz-copied.qvlt'), older, 'latin1')
    const { filename, timestamp } = (await latest()) ?? {}
    assert.notEqual(filename, 'zz-copied.qvlt')
    assert.equal(timestamp, time.exec(file.content.toString('latin1'))?.[0])
  })

  it('is distinguished from a damaged one', async () => {
    const damaged = join(folder, 'damaged.qvlt')
    writeFileSync(damaged, file.content.subarray(0, 5000))
    // A damaged backup has no readable creation time, so the file date counts. The disk's clock may differ
    // from ours.
    utimesSync(damaged, new Date(), new Date())
    const backup = await latest()
    assert.deepEqual([backup?.filename, backup?.status], ['damaged.qvlt', 'غير صالحة للاستعادة (Invalid)'])
  })
})

describe('restoring', () => {
  const restore = (body: object) => office<RestoreResponse>('POST', '/restore', body)

  it('lists every backup of the folder, the one with the newest data first', async () => {
    const { data } = await office<KeptBackup[]>('GET', '/backups')
    assert.deepEqual(
      [data[0]?.filename, data.at(-1)?.filename, data.length],
      ['damaged.qvlt', 'zz-copied.qvlt', 4],
    )
  })

  it('refuses a missing, unknown or damaged backup', async () => {
    const refused: [object, RegExp][] = [
      [{}, /يرجى تحديد اسم ملف النسخة الاحتياطية أو رفع ملف النسخة/],
      [{ filename: '', backupBase64: '' }, /يرجى تحديد/],
      [{ filename: ['x'] }, /نصاً/],
      [{ filename: '../qorvelium.db' }, /^ملف النسخة الاحتياطية "qorvelium\.db" غير موجود/],
      [{ filename: 'audit_logs' }, /غير موجود/],
      [{ filename: 'damaged.qvlt' }, /^ملف النسخة الاحتياطية غير صالح: ./],
      [{ backupBase64: 'bm90aGluZw==' }, /^ملف النسخة الاحتياطية غير صالح: ./],
    ]
    for (const [body, message] of refused) {
      const answer = await restore(body)
      assert.equal(answer.status, 400)
      assert.match(answer.message, message)
    }
    assert.deepEqual(acts('DATABASE_RESTORED'), [])
  })

  it('restores the uploaded file and ends all sessions', async () => {
    const name = () => db.get('SELECT name FROM companies WHERE id = ?', COMPANY)?.name
    const before = name()
    db.run("UPDATE companies SET name = 'x' WHERE id = ?", COMPANY)
    // The restore replaces the file, which this process has open as well.
    db.close()
    const { status, data, message } = await restore({ backupBase64: file.content.toString('base64') })
    assert.deepEqual(
      [status, message],
      [200, 'تمت استعادة قاعدة بيانات المنصة المركزية بنجاح والتحقق من سلامتها.'],
    )
    assert.equal(name(), before)
    // The audit log keeps entries that are newer than the backup.
    assert.equal(acts('SUPER_ADMIN_MANUAL_BACKUP').length, 1)
    const [act] = acts('DATABASE_RESTORED')
    assert.match(act.source, /^qorvelium_upload_restore_\d+_[\da-f]{8}\.qvlt$/)
    assert.ok(data.details.safetyBackupPath.endsWith(act.safety_backup))
    assert.ok(!readdirSync(tmpdir()).includes(act.source))
    assert.equal((await office('GET', '')).status, 401)
  })
})
