import assert from 'node:assert/strict'
import { join } from 'node:path'
import { it } from 'node:test'
import { ADMIN, CLERK, OTHER_ADMIN, signIn, startServer, tokenOf } from '../../tests/harness.ts'
import { db } from '../db/connections.ts'
import { appPaths } from '../db/paths.ts'
import { type BackupCreationResult, createBackup } from './create.ts'
import { getDefaultBackupDir } from './places.ts'
import type { RestoreResult } from './restore.ts'
import type { BackupProgress } from './stages.ts'

const { api, url } = await startServer()
const { home } = appPaths()

it('creates, checks and restores a backup while other requests are served', async () => {
  const events = await fetch(`${url}/api/events/subscribe`, {
    headers: { Authorization: `Bearer ${tokenOf(CLERK)}` },
  })
  const destinationPath = join(home, 'نسخة.qvlt')
  const news: BackupProgress[] = []
  const make = async () => {
    let isMade = false
    const making = api<BackupCreationResult>('POST', 'storage/backup/create', { destinationPath }).finally(
      () => {
        isMade = true
      },
    )
    while (!isMade) {
      const { data } = await api<BackupProgress | null>('GET', 'storage/progress')
      if (data) news.push(data)
    }
    return making
  }
  let made = await make()
  // On a busy machine the backup may end before its progress is read.
  while (made.success && news.length === 0) made = await make()
  assert.deepEqual([made.status, made.data.filePath, made.message], [200, destinationPath, made.data.message])
  const percents = news.map(({ percent }) => percent)
  assert.ok(news.every(({ operation, label }) => operation === 'backup' && label))
  assert.deepEqual(
    percents,
    percents.toSorted((one, other) => one - other),
  )
  assert.ok(percents.every((percent) => percent >= 0 && percent <= 100))

  const customer = await api('POST', 'tenant/customers', { name: 'بعد النسخة' })
  assert.ok(customer.success)
  const checked = await api('POST', 'storage/backup/validate', { filePath: destinationPath })
  assert.deepEqual(
    [checked.status, checked.message],
    [200, 'تم التحقق من سلامة هيكل وجداول وسجلات النسخة الاحتياطية بنجاح.'],
  )
  // A program that has the database open would go on writing into the replaced file.
  const refused = await api('POST', 'storage/backup/restore', { filePath: destinationPath })
  assert.match(refused.message, /مفتوحة في برنامج آخر/)
  db.close()
  const restore = () => api<RestoreResult>('POST', 'storage/backup/restore', { filePath: destinationPath })
  // Of two simultaneous restores, the second is refused: its user has not seen the data that it would
  // replace.
  const both = await Promise.all([restore(), restore()])
  const [restored, second] = both.sort((one, other) => one.status - other.status)
  assert.equal(second?.status, 409)
  assert.deepEqual([restored?.status, restored?.data.companyName], [200, 'شركة النيل للتجارة والتوزيع'])
  assert.equal((await api('GET', 'storage/progress')).status, 401)
  assert.deepEqual(db.all('SELECT 1 FROM customers'), [])

  let heard = ''
  for await (const part of events.body ?? []) {
    heard += Buffer.from(part)
    if (heard.includes('DATABASE_RESTORED')) break
  }
  assert.match(heard, /"type":"RECORD_MUTATED","module":"system".*"entityType":"database"/)
})

it('refuses invalid requests with an explanation, and users without the right', async () => {
  // The restore of the first test has ended the sessions.
  const ask = async (path: string, body: object, userId = ADMIN) => {
    const response = await fetch(`${url}/api/storage/${path}`, {
      method: 'POST',
      headers: { Authorization: `Bearer ${signIn(userId)}`, 'Content-Type': 'application/json' },
      body: JSON.stringify(body),
    })
    const { message } = (await response.json()) as { message: string }
    return `${response.status} ${message}`
  }
  // A browser sends only the name of a file, which here lies in the backup folder.
  createBackup(join(getDefaultBackupDir(), 'منسوخة.qvlt'))
  assert.match(await ask('backup/validate', { filePath: 'منسوخة.qvlt' }), /^200 /)
  const MISSING = 'ملف النسخة الاحتياطية المحدد غير موجود على القرص.'
  assert.equal(await ask('backup/validate', {}), `400 ${MISSING}`)
  assert.equal(await ask('backup/restore', {}), `500 تعذر استعادة النسخة الاحتياطية: ${MISSING}`)
  const unknown = await ask('backup/validate', { filePath: 'من القرص.qvlt' })
  assert.ok(unknown.startsWith(`400 ${MISSING}`) && unknown.includes(getDefaultBackupDir()), unknown)
  const served = join(appPaths().publicDir, 'x.qvlt')
  assert.match(await ask('backup/create', { destinationPath: served }), /^500 .*متاح للتنزيل/)
  assert.match(await ask('backup/create', { destinationPath: 'x.qvlt' }), /^400 .*المسار الكامل/)
  assert.equal(await ask('migrate', {}), '400 يرجى تحديد مسار المجلد الجديد.')
  assert.match(await ask('migrate', { newPath: appPaths().dataDir }), /^400 المجلد المحدد هو نفس المجلد/)
  assert.equal(await ask('open-folder', { folderPath: join(home, 'x') }), '404 المجلد المطلوب غير موجود.')
  // Folders can be opened on Windows only.
  assert.match(await ask('open-folder', {}), process.platform === 'win32' ? /^200 / : /^400 /)
  for (const path of [
    'migrate',
    'backup',
    'backup/create',
    'backup/validate',
    'backup/restore',
    'open-folder',
  ])
    for (const stranger of [CLERK, OTHER_ADMIN]) assert.match(await ask(path, {}, stranger), /^403 /, path)
  const attempts = db.all(
    "SELECT 1 FROM audit_logs WHERE action = 'UNAUTHORIZED_ATTEMPT' AND user_id = ?",
    CLERK,
  )
  assert.equal(attempts.length, 6)
})
