import assert from 'node:assert/strict'
import { createCipheriv, createHash, hkdfSync, scryptSync } from 'node:crypto'
import fs, { existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { describe, it, type TestContext } from 'node:test'
import { COMPANY } from '../../tests/company.ts'
import { replaceFs } from '../../tests/files.ts'
import { FILE_NAME_QUOTE, simulateWindows } from '../../tests/platform.ts'
import { Connection } from '../db/connection.ts'
import { db } from '../db/connections.ts'
import { computeFileHash } from '../db/files.ts'
import { appPaths } from '../db/paths.ts'
import { hardwareFingerprintService } from '../setup/fingerprint.ts'
import { createBackup } from './create.ts'
import { restoreBackup } from './restore.ts'
import { createSafetyBackup } from './safetyCopy.ts'
import { validateBackupFile } from './validate.ts'

const { home, dataDir, publicDir, downloadsDir } = appPaths()
const live = db.getActivePath()
const at = (name: string) => join(home, name)

const attachments = join(dataDir, 'attachments')
const LIMIT = 15 * 1024 ** 2
mkdirSync(join(attachments, 'folder'), { recursive: true })
const CONTRACT = `عقد ${FILE_NAME_QUOTE}1${FILE_NAME_QUOTE}.pdf`
writeFileSync(join(attachments, CONTRACT), 'contract')
writeFileSync(join(attachments, 'large.bin'), Buffer.alloc(LIMIT - 1))
writeFileSync(join(attachments, 'too large.bin'), Buffer.alloc(LIMIT))
fs.symlinkSync(at('nowhere'), join(attachments, 'a broken link'), 'junction')

const validBackup = createBackup(at('sound.qvlt'))
const members = JSON.parse(readFileSync(validBackup.filePath, 'utf8'))

/** The valid package with some members replaced. */
function packageWith(changes: object, name = 'changed.qvlt'): string {
  writeFileSync(at(name), JSON.stringify({ ...members, ...changes }))
  return at(name)
}

/** A database file that differs from the packed one by this statement. */
function databaseWith(sql: string, name = 'changed.db'): string {
  writeFileSync(at(name), Buffer.from(members.dbBase64, 'base64'))
  const copy = new Connection(at(name), [])
  copy.exec(sql)
  copy.close()
  return at(name)
}

/** Lets writes fail as on a full disk if they are longer than `freeBytes`. */
function fillDisk(test: TestContext, freeBytes = 1000): void {
  const { writeFileSync: write } = fs
  replaceFs(test, {
    writeFileSync(file: string, content: string | Buffer) {
      const isFull = content.length > freeBytes
      write(file, isFull ? '' : content)
      if (isFull) throw Object.assign(new Error('ENOSPC: no space left'), { code: 'ENOSPC' })
    },
  })
}

/**
 * Reports a file as locked by another program, as Windows does. The clock runs ahead, so that retries end at
 * once.
 */
function lockFile(test: TestContext, held: string): void {
  simulateWindows(test)
  const { openSync } = fs
  replaceFs(test, {
    openSync(file: string, flags: string) {
      if (file === held)
        throw Object.assign(new Error(`EBUSY: resource busy or locked, open '${file}'`), {
          code: 'EBUSY',
          path: file,
        })
      return openSync(file, flags)
    },
  })
  let now = Date.now()
  test.mock.method(Date, 'now', () => {
    now += 10_000
    return now
  })
}

describe('a package', () => {
  it('is a JSON document with the whole database and the small attachments', () => {
    assert.equal(readFileSync(validBackup.filePath, 'utf8'), JSON.stringify(members, null, 2))
    assert.deepEqual(Object.keys(members), [
      'format',
      'version',
      'encryption',
      'timestamp',
      'appVersion',
      'dbEngine',
      'metadata',
      'attachments',
      'checksum',
      'dbBase64',
    ])
    const database = Buffer.from(members.dbBase64, 'base64')
    const sha256 = createHash('sha256').update(database).digest('hex')
    assert.deepEqual(
      [
        members.checksum,
        members.metadata.sha256,
        members.metadata.dbSize,
        validBackup.checksum,
        validBackup.sizeBytes,
      ],
      [sha256, sha256, database.length, sha256, fs.statSync(validBackup.filePath).size],
    )
    const { companyId, tableCounts } = members.metadata
    assert.deepEqual([companyId, tableCounts.users], [COMPANY, db.all('SELECT 1 FROM users').length])
    assert.deepEqual(Object.keys(members.attachments).sort(), ['large.bin', CONTRACT])
    assert.equal(Buffer.from(members.attachments[CONTRACT], 'base64').toString(), 'contract')
  })

  it('waits for an attachment that another program has locked, and names those that are left out', (test) => {
    const missing = (warning: string) =>
      ['folder', 'a broken link', 'large.bin', 'too large.bin', CONTRACT].filter((name) =>
        warning.includes(`\u2066${name}\u2069`),
      )
    assert.deepEqual(missing(validBackup.warning), ['folder', 'a broken link', 'too large.bin'])

    simulateWindows(test)
    const { readFileSync: read } = fs
    let tries = 0
    const held = (file: string, ...more: never[]) => {
      if (String(file).endsWith(CONTRACT) && ++tries < 3)
        throw Object.assign(new Error('EBUSY'), { code: 'EBUSY' })
      return read(file, ...more)
    }
    replaceFs(test, { readFileSync: held })
    assert.deepEqual(missing(createBackup(at('held.qvlt')).warning), missing(validBackup.warning))
    assert.equal(tries, 3)
  })

  it('contains committed changes only, and does not wait for an open transaction', () => {
    db.transaction(() => {
      db.run("UPDATE companies SET name = 'half-way'")
      const check = validateBackupFile(createBackup().filePath)
      assert.ok(check.valid)
      assert.equal(check.companyName, 'شركة النيل للتجارة والتوزيع')
      db.run("UPDATE companies SET name = 'شركة النيل للتجارة والتوزيع' WHERE id = ?", COMPANY)
    })
  })
})

it('a backup without a chosen name never replaces an earlier one', () => {
  const files = [createSafetyBackup('test'), createBackup(), createBackup()].map(({ filePath }) => filePath)
  assert.equal(new Set(files).size, 3)
  for (const file of files) assert.ok(existsSync(file))
})

describe('a destination', () => {
  writeFileSync(at('notes.txt'), 'important')
  mkdirSync(downloadsDir, { recursive: true })
  const refused: Record<string, [target: string, message: RegExp]> = {
    'in a folder that cannot exist': [at('notes.txt/x/a.qvlt'), /^تعذر حفظ النسخة .*notes\.txt/],
    'that can be downloaded without sign-in': [join(publicDir, 'a.qvlt'), /متاح للتنزيل/],
    'among the installers': [join(downloadsDir, '..', 'downloads', 'a.qvlt'), /متاح للتنزيل/],
    'that is another file': [at('notes.txt'), /ليس نسخة احتياطية/],
    'that is the database in use': [live, /ليس نسخة احتياطية/],
  }
  for (const [what, [target, message]] of Object.entries(refused)) {
    it(`${what} is refused`, () => {
      db.checkpointWal()
      const before = [computeFileHash(live), computeFileHash(at('notes.txt')), readdirSync(home)]
      assert.throws(() => createBackup(target), { name: 'Refusal', status: 500, message })
      assert.deepEqual([computeFileHash(live), computeFileHash(at('notes.txt')), readdirSync(home)], before)
    })
  }

  for (const freeBytes of [1000, 0])
    it(`keeps the earlier backup and leaves no partial file if the disk has ${freeBytes} bytes left`, (test) => {
      const before = [computeFileHash(validBackup.filePath), readdirSync(home)]
      fillDisk(test, freeBytes)
      assert.throws(() => createBackup(validBackup.filePath), /لا توجد مساحة كافية/)
      assert.deepEqual([computeFileHash(validBackup.filePath), readdirSync(home)], before)
    })

  it('can be an earlier backup or a folder', () => {
    assert.equal(createBackup(validBackup.filePath).filePath, validBackup.filePath)
    mkdirSync(at('stick'))
    assert.match(createBackup(at('stick')).filePath, /stick.QORVELIUM_Backup_[\d-]{10}_[\d-]{8}\.qvlt$/)
  })
})

describe('a file', () => {
  const text = readFileSync(validBackup.filePath, 'latin1')
  const file = (name: string, content: string | Buffer) => {
    writeFileSync(at(name), content, 'latin1')
    return at(name)
  }
  const DAMAGED = 'صيغة ملف النسخة الاحتياطية تالفة أو غير صالحة (ليست ملف .qvlt سليم).'
  const FOREIGN = 'الملف المحدد ليس نسخة احتياطية صالحة لنظام VUVIDAZUR AZE.'
  const CHECKSUM = /^فشل التحقق من سلامة النسخة الاحتياطية: رمز التحقق/
  const unusable: Record<string, [file: string, message: string | RegExp]> = {
    'that is missing': [at('nowhere'), 'ملف النسخة الاحتياطية المحدد غير موجود على القرص.'],
    'without a name': ['', 'ملف النسخة الاحتياطية المحدد غير موجود على القرص.'],
    'that is a folder': [home, 'ملف النسخة الاحتياطية المحدد غير موجود على القرص.'],
    'that is empty': [file('empty.qvlt', ''), DAMAGED],
    'that is a photo': [file('photo.jpg', Buffer.from('ffd8ffe000104a4649460001', 'hex')), DAMAGED],
    'that was cut off': [file('cut.qvlt', text.slice(0, -100_000)), DAMAGED],
    'with a list': [file('list.json', '[1, 2]'), FOREIGN],
    'of another program': [packageWith({ format: 'OTHER' }, 'other.qvlt'), FOREIGN],
    'of a later version': [packageWith({ version: '9', encryption: 'X' }, 'later.qvlt'), /غير مدعوم/],
    'without a database': [packageWith({ dbBase64: '' }, 'none.qvlt'), /لا يحتوي على بيانات/],
    'with one letter changed': [
      file(
        'letter.qvlt',
        text.replace(/(.)(?=.{9}"\s*}\s*$)/s, (letter) => (letter === 'A' ? 'B' : 'A')),
      ),
      CHECKSUM,
    ],
    'with something else inside': [
      packageWith({ checksum: undefined, dbBase64: Buffer.alloc(9000, 'x').toString('base64') }, 'else.qvlt'),
      /^خطأ أثناء فحص محتوى النسخة الاحتياطية: /,
    ],
    'that names the same string several times': [
      packageWith({ attachments: { a: { from: 0, to: 2e6 }, b: { from: 0, to: 2e7 } } }, 'again.qvlt'),
      DAMAGED,
    ],
    'without users': [
      databaseWith('PRAGMA foreign_keys = OFF; DROP TABLE users', 'users.db'),
      /جدول users الأساسي/,
    ],
    'that is the database in use': [live, /المستخدمة حالياً/],
    'with a damaged database': [damagedDatabase(), /^فشل الفحص الهيكلي|^خطأ أثناء فحص/],
  }

  function damagedDatabase(): string {
    const bytes = Buffer.from(members.dbBase64, 'base64')
    for (let page = 20; page < 400; page += 3) bytes.fill(7, page * 4096, page * 4096 + 2000)
    return file('damaged.db', bytes)
  }

  for (const [what, [path, message]] of Object.entries(unusable)) {
    it(`${what} is neither valid nor restored`, () => {
      db.checkpointWal()
      const before = [computeFileHash(live), readdirSync(dataDir)]
      const check = validateBackupFile(path)
      assert.ok(!check.valid)
      if (typeof message === 'string') assert.equal(check.error, message)
      else assert.match(check.error, message)
      const refusal = { status: 500, message: `تعذر استعادة النسخة الاحتياطية: ${check.error}` }
      assert.throws(() => restoreBackup(path), refusal)
      assert.deepEqual([computeFileHash(live), readdirSync(dataDir)], before)
    })
  }

  it('that another program has locked is refused with an explanation', (test) => {
    lockFile(test, validBackup.filePath)
    assert.throws(
      () => restoreBackup(validBackup.filePath),
      /^Refusal: تعذر استعادة [^a-z]*الملف \u2066[^\u2069]*sound\.qvlt\u2069 مفتوح في برنامج آخر/,
    )
  })

  it('is not restored if the disk has no room for it', (test) => {
    replaceFs(test, { statfsSync: () => ({ blocks: 1e9, bavail: 1, bsize: 4096 }) })
    for (const path of [validBackup.filePath, databaseWith('SELECT 1', 'room.db')])
      assert.throws(() => restoreBackup(path), /لا توجد مساحة كافية/)
  })

  it('is valid as a database, as a package without a checksum, and with other spacing', () => {
    const files = [
      databaseWith('SELECT 1', 'safety.bak'),
      packageWith({ checksum: undefined }),
      validBackup.filePath,
    ]
    for (const path of files) {
      const check = validateBackupFile(path)
      assert.ok(check.valid, path)
      assert.deepEqual([check.companyId, check.fileSizeBytes], [COMPANY, members.metadata.dbSize])
    }
  })

  it('is checked without views that were added to its database', () => {
    const path = databaseWith(
      'ALTER TABLE journal_entries RENAME TO kept; CREATE VIEW journal_entries AS SELECT id FROM companies',
      'view.db',
    )
    const check = validateBackupFile(path)
    assert.equal(check.valid && check.journalsCount, 0)
  })

  it('includes changes that are still in the write-ahead log', () => {
    const path = databaseWith('PRAGMA journal_mode = WAL', 'killed.db')
    const open = new Connection(path, [])
    open.exec("UPDATE companies SET name = 'the latest'")
    for (const part of ['', '-wal']) fs.copyFileSync(path + part, at(`left.db${part}`))
    open.close()
    const check = validateBackupFile(at('left.db'))
    assert.equal(check.valid && check.companyName, 'the latest')
  })
})

describe('an encrypted package of the first version', () => {
  const TEXTS = { LABEL: 'LABEL:', SALT: 'SALT', PASSWORD: 'usual', PURPOSE: 'purpose' }

  function encrypted(password: string): string {
    const { fingerprint, machineGuid, volumeSerial } = hardwareFingerprintService.getDeviceFingerprint()
    const device = `${TEXTS.LABEL}${fingerprint}:${machineGuid}:${volumeSerial}`
    const salt = createHash('sha256').update(password).digest()
    const base = scryptSync(device, TEXTS.SALT, 32, { N: 16384, r: 8, p: 1 })
    const key = Buffer.from(hkdfSync('sha256', base, salt, TEXTS.PURPOSE, 32))
    const iv = Buffer.alloc(12, 1)
    const cipher = createCipheriv('aes-256-gcm', key, iv)
    const plain = JSON.stringify({ dbBase64: members.dbBase64, metadata: { note: 'kept' } })
    const ciphertext = Buffer.concat([cipher.update(plain), cipher.final()]).toString('base64')
    const [authTag, nonce] = [cipher.getAuthTag(), iv].map((bytes) => bytes.toString('base64'))
    writeFileSync(
      at('old.qvlt'),
      JSON.stringify({
        format: members.format,
        version: '1.0.0',
        encryption: 'AES',
        ciphertext,
        iv: nonce,
        authTag,
      }),
    )
    return at('old.qvlt')
  }

  const asksForPassword = (file: string, password?: string) => {
    const check = validateBackupFile(file, password)
    return !check.valid && check.requiresPassword === true && check.isLegacyEncrypted === true
  }

  it('opens with its password if the texts for its key are set', () => {
    assert.ok(asksForPassword(encrypted('secret'), 'secret'))
    for (const [name, text] of Object.entries(TEXTS)) process.env[`QORVELIUM_OLD_BACKUP_${name}`] = text
    const check = validateBackupFile(encrypted('secret'), 'secret')
    assert.ok(check.valid)
    assert.deepEqual([check.metadata.note, check.metadata.isLegacyEncrypted], ['kept', true])
    assert.ok(asksForPassword(at('old.qvlt'), 'wrong'))
    assert.ok(asksForPassword(at('old.qvlt')))
    assert.ok(validateBackupFile(encrypted(TEXTS.PASSWORD)).valid)
    assert.ok(!existsSync(at('old.qvlt.part')))
  })
})
