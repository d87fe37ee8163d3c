import assert from 'node:assert/strict'
import fs, { mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { syncBuiltinESMExports } from 'node:module'
import { dirname, join } from 'node:path'
import { afterEach, describe, it } from 'node:test'
import { separateFiles } from '../../tests/files.ts'
import { ADMIN, COMPANY, PASSWORD, signIn } from '../../tests/harness.ts'
import { authenticateDesktopUser } from '../access/desktopSignIn.ts'
import { getSession } from '../access/sessions.ts'
import { bringUpToDate } from '../db/bootstrap.ts'
import { Connection } from '../db/connection.ts'
import { centralDb, db, hasOwnPlatformFile } from '../db/connections.ts'
import { appPaths } from '../db/paths.ts'
import { insertRow, updateRow } from '../db/rows.ts'
import { sendHeartbeat } from '../http/events.ts'
// Adds the accounts that are missing in older data.
import '../ledger/chart/linked.ts'
import { registerTenant } from '../setup/signUp.ts'
import { createBackup } from './create.ts'
import { getDefaultBackupDir } from './places.ts'
import { prepareRestore } from './preparation.ts'
import { completeRestore, restoreBackup } from './restore.ts'
import { validateForRestore } from './validate.ts'

const { home } = appPaths()

const nameNow = () => db.get<{ name: string }>('SELECT name FROM companies WHERE id = ?', COMPANY)?.name
const rename = (name: string) => db.run('UPDATE companies SET name = ? WHERE id = ?', name, COMPANY)

function nameIn(file: string): unknown {
  const copy = new Connection(file, [])
  const name = copy.get('SELECT name FROM companies WHERE id = ?', COMPANY)?.name
  copy.close()
  return name
}

/** Backs up the company under the name `before` and then renames it to `after`. */
function backUp(before: string, after: string): string {
  rename(before)
  const { filePath } = createBackup(join(home, `${before}.qvlt`))
  rename(after)
  return filePath
}

describe('a restore', () => {
  it('restores the data, signs out all users and keeps a copy of the replaced data', () => {
    const file = backUp('earlier', 'later')
    const session = signIn(ADMIN)
    const { safetyBackupPath, companyName, accountsCount } = restoreBackup(file)
    assert.deepEqual([nameNow(), companyName, accountsCount], ['earlier', 'earlier', 0])
    assert.equal(getSession(session), null)
    assert.equal(dirname(safetyBackupPath), getDefaultBackupDir())
    assert.ok(db.get('SELECT 1 FROM sqlite_stat1'), 'the restored database has no table statistics')

    rename('latest')
    assert.equal(nameIn(safetyBackupPath), 'later')
    restoreBackup(safetyBackupPath)
    assert.equal(nameNow(), 'later')
  })

  it('refuses a backup without a company, after which no user could sign in', () => {
    const file = join(home, 'empty.db')
    const empty = new Connection(file, [])
    bringUpToDate(empty)
    empty.close()
    const check = validateForRestore(file, '', db.getActivePath())
    assert.match(check.valid ? '' : check.error, /لا توجد أي منشأة/)
    assert.throws(() => restoreBackup(file), /لا توجد أي منشأة/)
    assert.ok(nameNow())
  })

  it('replaces only the company file if the platform has a file of its own', () => {
    const file = backUp('shared', 'platform')
    separateFiles()
    const live = db.getActivePath()
    const platform = db.DEFAULT_DB_PATH
    rename('company')
    restoreBackup(file)
    assert.deepEqual([db.getActivePath(), nameNow(), nameIn(platform)], [live, 'shared', 'platform'])
  })

  it('lets the owner of a lost company sign up again, unless the company was suspended', () => {
    if (!hasOwnPlatformFile()) separateFiles()
    const signUp = (name: string) =>
      registerTenant(
        { fullName: name, email: `${name}@example.com`, password: PASSWORD, companyName: name },
        { ipAddress: '::1', userAgent: 'test' },
      ).company.id
    const elsewhere = { id: 'elsewhere', name: 'x', email: 'elsewhere@example.com', status: 'ACTIVE' }
    insertRow('companies', elsewhere, centralDb)
    insertRow('users', { id: 'away', company_id: 'elsewhere', email: elsewhere.email }, centralDb)
    const { filePath } = createBackup()
    signUp('late')
    const closed = signUp('closed')
    for (const file of [db, centralDb]) updateRow('companies', closed, { status: 'SUSPENDED' }, file)
    restoreBackup(filePath)
    const sign = { companyEmail: 'late@example.com', username: 'late', password: PASSWORD, clientIp: '::1' }
    assert.throws(() => authenticateDesktopUser(sign), { code: 'COMPANY_NOT_FOUND' })
    assert.ok(signUp('late') && authenticateDesktopUser(sign))
    assert.throws(() => signUp('closed'), /مستخدم لمنشأة أخرى/)
    assert.ok(centralDb.get("SELECT 1 FROM users WHERE id = 'away'"))
  })

  it('upgrades an older database and creates missing accounts of customers', () => {
    db.exec('DROP TABLE IF EXISTS stock_days; DROP TABLE IF EXISTS form_answers')
    db.exec('ALTER TABLE users DROP COLUMN locked_until')
    db.run('DELETE FROM schema_migrations WHERE version > 64')
    insertRow('customers', { id: 'cust', company_id: COMPANY, code: 'C1', name: 'مكتبة الأمل' })
    const { filePath, metadata } = createBackup()
    assert.equal(metadata.schemaVersion, 64)
    restoreBackup(filePath)
    assert.equal(db.get('SELECT locked_until FROM users')?.locked_until, null)
    assert.deepEqual(db.all('SELECT 1 FROM form_answers'), [])
    assert.ok(db.get("SELECT account_id FROM customers WHERE id = 'cust'")?.account_id)
  })

  it('replaces a damaged database', () => {
    const file = backUp('sound', 'damaged')
    const live = db.getActivePath()
    db.close()
    const damaged = readFileSync(live)
    damaged.fill('x', 4096)
    writeFileSync(live, damaged)
    restoreBackup(file)
    assert.equal(nameNow(), 'sound')
  })

  it('restores attachments under their plain names and keeps other files', () => {
    const folder = join(dirname(db.getActivePath()), 'attachments')
    mkdirSync(folder)
    writeFileSync(join(folder, 'contract.pdf'), 'old')
    const { filePath } = createBackup()
    const members = JSON.parse(readFileSync(filePath, 'utf8'))
    const [one, two] = ['one', 'two'].map((text) => Buffer.from(text).toString('base64'))
    const attachments = { '../../one.txt': one, 'C:\\data\\two.txt': two, '..': one, ...members.attachments }
    writeFileSync(filePath, JSON.stringify({ ...members, attachments }))
    writeFileSync(join(folder, 'contract.pdf'), 'new')
    writeFileSync(join(folder, 'later.pdf'), 'later')
    restoreBackup(filePath)
    assert.deepEqual(
      readdirSync(folder).map((name) => [name, readFileSync(join(folder, name), 'utf8')]),
      [
        ['contract.pdf', 'old'],
        ['later.pdf', 'later'],
        ['one.txt', 'one'],
        ['two.txt', 'two'],
      ],
    )
  })
})

describe('a restore that fails', () => {
  const { linkSync, copyFileSync, renameSync: move } = fs
  const originals = { linkSync, copyFileSync, renameSync: move }
  const live = () => db.getActivePath()
  const replace = (changes: Partial<typeof fs>) => {
    Object.assign(fs, changes)
    syncBuiltinESMExports()
  }
  afterEach(() => replace(originals))

  /** Simulates a failing disk: the restored database is in place but unreadable. Later moves call `then`. */
  function damageRestoredFile(then: typeof fs.renameSync): typeof fs.renameSync {
    let isDamaged = false
    return (from, to) => {
      if (isDamaged) then(from, to)
      else {
        move(from, to)
        writeFileSync(live(), 'x'.repeat(9000))
        isDamaged = true
      }
    }
  }
  const fail = () => {
    throw new Error('the disk has gone')
  }

  const backups = () => readdirSync(getDefaultBackupDir()).filter((name) => name.endsWith('.bak'))

  it('changes nothing if another database was opened meanwhile', () => {
    const prepared = prepareRestore(backUp('a', 'b'), '', live())
    const first = live()
    const second = join(home, 'second.db')
    copyFileSync(prepared.database, second)
    db.switchPath(second)
    rename('second')
    assert.throws(() => completeRestore(prepared), /لم يتم استبدال أي بيانات/)
    assert.equal(nameNow(), 'second')
    db.switchPath(first)
    assert.equal(nameNow(), 'b')
  })

  it('changes nothing if the backup cannot be upgraded', () => {
    rename('b')
    const file = join(home, 'ancient.db')
    const ancient = new Connection(file, [])
    ancient.exec(
      `CREATE TABLE companies (id TEXT PRIMARY KEY, name TEXT);
       CREATE TABLE users (id TEXT PRIMARY KEY, company_id, name, email, password_hash, status);
       CREATE TABLE accounts (id TEXT PRIMARY KEY, company_id, code, name);
       INSERT INTO companies VALUES ('a', 'A')`,
    )
    ancient.close()
    assert.throws(() => restoreBackup(file), /^Refusal: تعذر استعادة .*لا يمكن ترقية بيانات هذه النسخة/)
    assert.equal(nameNow(), 'b')
  })

  it('changes nothing if the safety copy cannot be made', () => {
    const file = backUp('a', 'b')
    const before = backups()
    replace({ linkSync: fail, copyFileSync: fail })
    assert.throws(
      () => restoreBackup(file),
      /^Refusal: تعذر إنشاء النسخة الاحتياطية الاحترازية قبل الاستعادة: the disk has gone\. تم إيقاف/,
    )
    assert.deepEqual([nameNow(), backups()], ['b', before])
  })

  it('changes nothing if the file cannot be replaced', () => {
    const file = backUp('a', 'b')
    const before = backups()
    const session = signIn(ADMIN)
    replace({ renameSync: fail })
    assert.throws(() => restoreBackup(file), /^Refusal: فشلت عملية استعادة البيانات: .*تم التراجع/)
    assert.deepEqual([nameNow(), backups()], ['b', before])
    assert.ok(getSession(session))
  })

  it('puts the previous data back, even on a full disk', () => {
    for (const copyFileSync of [fs.copyFileSync, fail]) {
      const file = backUp('a', 'b')
      const session = signIn(ADMIN)
      replace({ renameSync: damageRestoredFile(move), copyFileSync })
      assert.throws(() => restoreBackup(file), /^Refusal: فشلت عملية استعادة البيانات: .*تم التراجع/)
      assert.equal(nameNow(), 'b')
      assert.ok(getSession(session))
      rename('c')
      replace(originals)
    }
  })

  it('names the file with the previous data if it cannot be put back', () => {
    const file = backUp('a', 'b')
    const before = backups()
    replace({ renameSync: damageRestoredFile(fail) })
    const refusal = { code: 'ROLLBACK_FAILED', message: /محفوظة كاملة في الملف: .*\.bak$/ }
    assert.throws(() => restoreBackup(file), refusal)
    const [kept = ''] = backups().filter((name) => !before.includes(name))
    assert.equal(nameIn(join(getDefaultBackupDir(), kept)), 'b')
    // The periodic heartbeat must work without the database.
    sendHeartbeat()
  })
})
