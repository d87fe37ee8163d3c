import assert from 'node:assert/strict'
import { copyFileSync, rmSync, symlinkSync } from 'node:fs'
import { join } from 'node:path'
import { beforeEach, describe, it } from 'node:test'
import { ctxOf } from '../../tests/harness.ts'
import { healTenantToCentral } from '../access/companyCopies.ts'
import { authenticateDesktopUser } from '../access/desktopSignIn.ts'
import { acceptOpenBooks, recordLastWork } from '../access/latestBooks.ts'
import { hashPassword } from '../access/passwords.ts'
import { getSession } from '../access/sessions.ts'
import { logAudit } from '../audit/recorder.ts'
import { createBackup } from '../backup/create.ts'
import { resetBusinessData } from '../backup/reset.ts'
import { restoreBackup } from '../backup/restore.ts'
import { updateCompanyUser } from '../company/userMaintenance.ts'
import { centralDb, closeDatabase, DEFAULT_DB_PATH, db } from '../db/connections.ts'
import { dataConfigService } from '../db/dataLocation.ts'
import { copyDirectorySync } from '../db/files.ts'
import { appPaths } from '../db/paths.ts'
import { insertRow } from '../db/rows.ts'
import type { Ctx } from '../http/context.ts'
import { chooseBooks } from './booksChoice.ts'
import { completeFirstRun } from './firstRun.ts'
import { reopenCompany } from './reopen.ts'
import { registerTenant } from './signUp.ts'
import type { BooksChoice } from './types.ts'

const { home } = appPaths()
const [books, copy] = [join(home, 'books'), join(home, 'copy')]
const fileIn = (folder: string) => join(folder, 'database', 'qorvelium.db')
const companyEmail = 'info@ofoq.example'
const ADMIN = { username: 'mona', password: 'Ofoq-2026' }
const ADMIN_ROLE = 'role_company_admin'
const HASH = hashPassword(ADMIN.password)

const caller = { ipAddress: '10.0.0.7', userAgent: 'test' }
const { id: companyId } = completeFirstRun(
  {
    storage: { dataPath: books },
    company: { nameAr: 'شركة الأفق', email: companyEmail },
    admin: { fullName: 'منى فهمي', ...ADMIN },
  },
  caller,
).company

const signIn = (user = ADMIN) =>
  authenticateDesktopUser({ companyEmail, ...user, clientIp: '10.0.0.7' }).token
const choose = (choice?: string, user = ADMIN) =>
  chooseBooks({ body: { companyEmail, ...user, choice }, ipAddress: '10.0.0.7' } as unknown as Ctx)
const addCustomer = () =>
  logAudit({ companyId, action: 'CUSTOMER_CREATED', module: 'SALES', entityType: 'Customer' })
const work = () => {
  recordLastWork()
  addCustomer()
  recordLastWork()
}
/** Copies the open folder, as users do while the program is closed. */
const copyTo = (from: string, to: string) => {
  closeDatabase()
  rmSync(to, { recursive: true, force: true })
  copyDirectorySync(from, to)
}

/** Adds a user after the copy was made. */
const hire = (username: string, role?: string) => {
  insertRow('users', { id: username, company_id: companyId, name: username, username, password_hash: HASH })
  if (role) insertRow('user_roles', { id: username, user_id: username, role_id: role })
  healTenantToCentral(companyId)
  return { username, password: ADMIN.password }
}

beforeEach(() => {
  db.switchPath(fileIn(books))
  acceptOpenBooks()
  work()
  copyTo(books, copy)
  work()
})

describe('an old copy of the books', () => {
  it('is closed to all users until an administrator chooses the latest books', async () => {
    const clerk = hire('clerk')
    const token = signIn()
    copyTo(books, join(home, 'complete'))
    db.switchPath(fileIn(join(home, 'complete')))
    assert.ok(getSession(token), 'A complete copy, such as one on a new disk, can be used.')

    db.switchPath(fileIn(copy))
    assert.equal(getSession(token), null)
    assert.throws(signIn, { code: 'OLD_BOOKS' })
    assert.throws(() => signIn(clerk), { code: 'OLD_BOOKS_OPEN' })
    await assert.rejects(choose('open', clerk), { status: 403 })
    const { latest, open } = (await choose()) as BooksChoice
    assert.deepEqual([latest.folder, latest.state, open?.folder], [books, 'READY', copy])
    assert.ok(String(latest.workedUntil) > String(open?.workedUntil))
    await choose('latest')
    assert.equal(db.getActivePath(), fileIn(books))
    assert.ok(signIn(clerk))
    assert.equal(dataConfigService.loadConfig().dataPath, books)
    assert.equal(await choose(), null)
  })

  it('is recognized even if the program was killed right after the work that it lacks', () => {
    copyTo(books, copy)
    addCustomer()
    closeDatabase()
    recordLastWork()
    db.switchPath(fileIn(copy))
    assert.throws(signIn, { code: 'OLD_BOOKS' })
  })

  it('can be chosen only by the present administrators, and its users keep their present rights', async () => {
    const [former, demoted] = [hire('former', ADMIN_ROLE), hire('demoted', ADMIN_ROLE)]
    const promoted = hire('promoted', 'role_sales')
    copyTo(books, copy)
    const heir = hire('heir', ADMIN_ROLE)
    const ctx = ctxOf(heir.username)
    updateCompanyUser(ctx, former.username, { status: 'DISABLED' })
    updateCompanyUser(ctx, demoted.username, { roleId: 'role_sales' })
    updateCompanyUser(ctx, promoted.username, { roleId: ADMIN_ROLE })
    work()
    copyTo(copy, books)
    db.switchPath(fileIn(books))

    await assert.rejects(choose('open', former), { code: 'INVALID_PASSWORD' })
    await assert.rejects(choose('open', demoted), { status: 403 })
    assert.equal((await choose('open', promoted))?.latest.state, 'REPLACED')
    const roleOf = (user: typeof ADMIN) =>
      authenticateDesktopUser({ companyEmail, ...user, clientIp: '' }).user.role
    assert.deepEqual([heir, promoted, demoted].map(roleOf), [ADMIN_ROLE, ADMIN_ROLE, 'role_sales'])
    assert.throws(() => signIn(former), { name: 'Refusal' })
  })

  it('is left to the owner of the server if customers share it, and takes no new customers', async () => {
    const signUp = (name: string) => {
      const user = { email: `${name}@example.com`, password: ADMIN.password }
      registerTenant({ ...user, fullName: name, companyName: name }, caller)
      return { companyEmail: user.email, username: name, password: user.password }
    }
    const guest = signUp('guest')
    copyTo(books, copy)
    work()
    db.switchPath(fileIn(copy))
    assert.throws(() => signIn(guest), { code: 'OLD_BOOKS_OPEN', message: /المالكة لهذا الخادم/ })
    await assert.rejects(choose('open', guest), { status: 403 })
    assert.throws(() => signUp('late'), /غير مفتوحة/)
    await choose('latest')
    assert.ok(signIn(guest))
    signUp('late')
  })

  it('is known to lie in the place of the latest books, also if its path is spelled differently', async () => {
    copyTo(copy, books)
    const linked = join(home, 'linked')
    symlinkSync(books, linked, 'junction')
    db.switchPath(fileIn(linked))
    assert.equal((await choose())?.latest.state, 'REPLACED')
  })

  it('is the program file itself if the configuration is lost, and then has no books to go on with', async () => {
    db.switchPath(DEFAULT_DB_PATH)
    assert.throws(signIn, { code: 'OLD_BOOKS' })
    assert.equal((await choose('open'))?.open, null)
    assert.throws(signIn, { code: 'OLD_BOOKS' })
    await choose('latest')
    assert.ok(signIn())
  })

  it('is also recognized there if only an earlier version has worked with the books', async () => {
    const setVendor = (status: string) =>
      centralDb.run('UPDATE users SET status = ? WHERE is_super_admin = 1', status)
    db.switchPath(DEFAULT_DB_PATH)
    db.run('DELETE FROM latest_books')
    assert.ok(signIn(), "On the vendor's server, this can be a new company.")
    closeDatabase()
    setVendor('DISABLED')
    assert.throws(signIn, { code: 'OLD_BOOKS' })
    assert.equal((await choose('open'))?.latest.state, 'UNKNOWN')
    assert.ok(signIn())
    closeDatabase()
    assert.ok(signIn())
    setVendor('ACTIVE')
  })

  it('can be chosen for good if it is the program file, and the drive with the latest books is lost', async () => {
    closeDatabase()
    copyFileSync(fileIn(copy), DEFAULT_DB_PATH)
    db.switchPath(fileIn(books))
    acceptOpenBooks()
    work()
    closeDatabase()
    rmSync(books, { recursive: true })
    db.switchPath(DEFAULT_DB_PATH)
    assert.equal((await choose('open'))?.latest.state, 'MISSING')
    closeDatabase()
    assert.ok(signIn())
    copyTo(copy, books)
  })
})

it('recognizes old copies from before an update, and complete ones', () => {
  copyTo(books, copy)
  addCustomer()
  // Earlier versions keep no records of the work.
  db.run('DELETE FROM work_periods')
  centralDb.run('DELETE FROM latest_books')
  copyTo(books, join(home, 'complete'))
  recordLastWork()
  db.switchPath(fileIn(join(home, 'complete')))
  assert.ok(signIn())
  db.switchPath(fileIn(copy))
  assert.throws(signIn, { code: 'OLD_BOOKS' })
})

it('takes no complete copy for an old one after another was opened', () => {
  copyTo(books, copy)
  reopenCompany({ storage: { dataPath: copy }, admin: ADMIN }, caller)
  recordLastWork()
  db.switchPath(fileIn(books))
  assert.ok(signIn())
})

it('takes no restored, emptied or shortened books for an old copy', () => {
  const backup = createBackup(join(home, 'early.qvlt')).filePath
  work()
  restoreBackup(backup)
  assert.ok(signIn())
  const adminId = db.get<{ id: string }>('SELECT id FROM users WHERE username = ?', ADMIN.username)?.id ?? ''
  resetBusinessData(ctxOf(adminId, { confirmation: 'حذف بيانات العمليات' }))
  work()
  db.run('DELETE FROM audit_logs')
  recordLastWork()
  closeDatabase()
  assert.ok(signIn())
})

it('takes no books for old only because a copy of them was opened and backed up automatically', () => {
  copyTo(books, copy)
  db.switchPath(fileIn(copy))
  recordLastWork()
  logAudit({
    userId: 'system',
    action: 'AUTOMATED_DAILY_BACKUP_CREATED',
    module: 'SYSTEM',
    entityType: 'Backup',
  })
  recordLastWork()
  db.switchPath(fileIn(books))
  assert.ok(signIn())
})

it('lets users work if their actions cannot be read, as in a damaged database', () => {
  const token = signIn()
  db.exec('ALTER TABLE audit_logs RENAME TO damaged')
  recordLastWork()
  closeDatabase()
  assert.ok(getSession(token))
})
