import assert from 'node:assert/strict'
import fs, { copyFileSync, mkdirSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { beforeEach, describe, it } from 'node:test'
import { ADMIN, COMPANY, PASSWORD } from '../../tests/company.ts'
import { replaceFs } from '../../tests/files.ts'
import { getSession } from '../access/sessions.ts'
import type { SessionDetails } from '../access/types.ts'
import { settings } from '../company/settings.ts'
import { centralDb, closeDatabase, DEFAULT_DB_PATH, db } from '../db/connections.ts'
import { companyDbFile, type DataConfig, dataConfigService } from '../db/dataLocation.ts'
import { appPaths } from '../db/paths.ts'
import { completeFirstRun } from './firstRun.ts'
import { getSetupStatus } from './status.ts'

const CALLER = { ipAddress: '10.0.0.7', userAgent: 'test' }
const { home, dataDir, configFile } = appPaths()
const folder = (name: string) => join(home, name)

const ADMIN_FORM = { fullName: ' منى فهمي ', username: ' Mona ', password: 'Ofoq-2026' }
const OFOQ = { nameAr: ' شركة الأفق ', email: 'Info@Ofoq.example ', currency: 'KWD', address: 'الكويت' }

const run = (place: string, given: { company?: object; admin?: object; force?: boolean } = {}) =>
  completeFirstRun(
    {
      storage: { dataPath: folder(place) },
      company: { ...OFOQ, ...given.company },
      admin: { ...ADMIN_FORM, ...given.admin },
      force: given.force,
    },
    CALLER,
  )

const count = (table: string, companyId: string) =>
  db.get<{ n: number }>(`SELECT COUNT(*) AS n FROM ${table} WHERE company_id = ?`, companyId)?.n

const PRISTINE = folder('pristine.db')
closeDatabase()
copyFileSync(DEFAULT_DB_PATH, PRISTINE)

/** Puts a copy of the prepared company into a folder, with the changes that a test needs. */
function prepareFolder(place: string, ...changes: string[]): void {
  const file = join(folder(place), 'qorvelium.db')
  mkdirSync(dirname(file))
  copyFileSync(PRISTINE, file)
  db.switchPath(file)
  for (const change of changes) db.exec(change)
  db.switchPath(DEFAULT_DB_PATH)
}

/** Returns the server to its state before any setup. */
function resetServer(): void {
  closeDatabase()
  copyFileSync(PRISTINE, DEFAULT_DB_PATH)
  db.switchPath(DEFAULT_DB_PATH)
  rmSync(configFile, { force: true })
  dataConfigService.config = dataConfigService.loadConfig()
  getSetupStatus()
}
beforeEach(resetServer)

describe('a first run', () => {
  it('has the company on the disk before config.json names its folder, so that it survives a power cut', (test) => {
    const { renameSync } = fs
    const atThatTime = folder('at that time.db')
    replaceFs(test, {
      renameSync: (from: string, to: string) => {
        // Without the log, which is not on the disk yet.
        if (to === configFile) copyFileSync(db.getActivePath(), atThatTime)
        renameSync(from, to)
      },
    })
    const { company } = run('on the disk')
    db.switchPath(atThatTime)
    assert.equal(count('branches', company.id), 1)
  })

  it('creates a company in which its administrator can work at once and after the next start', () => {
    const { token, company, user, recovered, dataPath } = run('ofoq')
    assert.deepEqual(
      [recovered, dataPath, user.username, user.name],
      [false, folder('ofoq'), 'mona', 'منى فهمي'],
    )
    assert.match(company.id, /^comp_[0-9a-f]{16}$/)
    assert.deepEqual(
      [company.name, company.email, company.currency],
      ['شركة الأفق', 'info@ofoq.example', 'KWD'],
    )

    const session = getSession(token) as SessionDetails
    assert.deepEqual([session.user.id, session.roles[0]?.code], [user.id, 'COMPANY_ADMIN'])
    assert.ok(session.user.last_login_at, 'The setup must count as a sign-in.')
    assert.deepEqual([session.company?.slug, session.company?.legal_name], ['tenant', 'شركة الأفق'])
    assert.ok(Number(count('accounts', company.id)) > 100)
    assert.equal(count('company_settings', company.id), 20)
    assert.partialDeepStrictEqual(settings.read(company.id), {
      currency: 'KWD',
      default_tax_rate: '14.0',
      number_decimal_places: '3',
      setup_completed: 'true',
      manufacturing_gl_posting_enabled: 'true',
    })
    const branch = db.get('SELECT code, address, is_main FROM branches WHERE company_id = ?', company.id)
    assert.deepEqual({ ...branch }, { code: 'HQ-01', address: 'الكويت', is_main: 1 })
    assert.equal(
      db.get("SELECT ip_address FROM audit_logs WHERE action = 'FIRST_RUN_WIZARD_COMPLETED'")?.ip_address,
      '10.0.0.7',
    )

    const config = dataConfigService.loadConfig()
    assert.deepEqual([config.isConfigured, config.activeCompanyId], [true, company.id])
    assert.equal(companyDbFile(String(config.dataPath)), db.getActivePath())
    assert.ok(centralDb.get('SELECT 1 FROM sessions WHERE token = ? AND company_id = ?', token, company.id))
  })

  it("records the program's own folder by its usual path, so that it is found after a move of the program", () => {
    symlinkSync(home, folder('link'), 'junction')
    run('link/data', { force: true })
    assert.equal(dataConfigService.loadConfig().dataPath, dataDir)
  })

  const refusals: [string, object, RegExp][] = [
    ['a company without a name', { company: { nameAr: ' ' } }, /^\[خطوة 1: بيانات الشركة\] اسم الشركة/],
    ['an incomplete mail address', { company: { email: 'info@ofoq' } }, /صيغة البريد الإلكتروني/],
    ['a short user name', { admin: { username: ' ab ' } }, /3 أحرف على الأقل/],
    ['a short password', { admin: { password: 'abcdef ' } }, /8 أحرف أو أكثر/],
  ]
  for (const [name, given, message] of refusals)
    it(`refuses ${name}`, () => {
      assert.throws(() => run('refused', given), { name: 'Refusal', message })
      assert.equal(companyDbFile(folder('refused')), undefined)
    })
})

/** The company in a prepared folder, as its administrator enters it. */
const NILE = {
  company: {
    nameAr: 'شركة النيل',
    email: 'INFO@nile.example.com',
    currency: 'USD',
    address: '',
    taxNumber: '77',
  },
  admin: { fullName: 'سلمى', username: 'admin', password: PASSWORD },
}

describe('a failed first run leaves the server as it was', () => {
  const unlessAdded = (table: string) =>
    `CREATE TRIGGER stop BEFORE INSERT ON ${table} BEGIN SELECT RAISE(ABORT, 'disk is full'); END`
  const setStatus = (table: string, id: string, status: string) =>
    `UPDATE ${table} SET status = '${status}' WHERE id = '${id}'`

  const cases: [string, changes: string[], given: typeof NILE | object, message: RegExp][] = [
    ['the folder holds others', [], {}, /^\[خطوة 2: حماية البيانات\].*\(شركة النيل .*holds others 2\)/],
    [
      'the company is suspended',
      [setStatus('companies', COMPANY, 'SUSPENDED')],
      NILE,
      /^تم إيقاف حساب المؤسسة/,
    ],
    [
      'the company is deleted',
      [
        `INSERT INTO company_deletion_tombstones (id, company_id, company_name) VALUES ('t', '${COMPANY}', 'x')`,
      ],
      NILE,
      /^تم حذف هذه المنشأة/,
    ],
    [
      'the password is wrong',
      [],
      { ...NILE, admin: { ...NILE.admin, password: 'wrong-one' } },
      /^اسم المستخدم أو كلمة المرور غير صحيحة\.$/,
    ],
    [
      'the user is no administrator',
      [],
      { ...NILE, admin: { ...NILE.admin, username: 'clerk' } },
      /^اسم المستخدم أو كلمة المرور/,
    ],
    [
      'the administrator is disabled',
      [setStatus('users', ADMIN, 'DISABLED')],
      NILE,
      /^اسم المستخدم أو كلمة المرور/,
    ],
    ['a row cannot be written', [unlessAdded('accounts')], NILE, /disk is full/],
    [
      'the chart is incomplete',
      [1, 2, 3, 4].map(
        (root) => `INSERT INTO accounts (id, company_id, code) VALUES ('${root}', '${COMPANY}', '${root}')`,
      ),
      NILE,
      /دليل الحسابات غير مكتمل \(4 حساباً فقط\)/,
    ],
    ['the session cannot be written', [unlessAdded('sessions')], NILE, /disk is full/],
  ]
  const assertUntouched = (config: DataConfig) => {
    assert.equal(db.getActivePath(), DEFAULT_DB_PATH)
    for (const { updatedAt, ...said } of [dataConfigService.config, dataConfigService.loadConfig()])
      assert.deepEqual({ ...said, updatedAt: config.updatedAt }, config)
    assert.equal(db.get('SELECT 1 FROM companies WHERE email = ?', 'info@ofoq.example'), undefined)
  }
  for (const [name, changes, given, message] of cases)
    it(`when ${name}`, () => {
      prepareFolder(name, ...changes)
      const { config } = dataConfigService
      assert.throws(() => run(name, given), { name: 'Refusal', message })
      assertUntouched(config)
    })

  it('when the file in the folder is no database', () => {
    mkdirSync(folder('broken'))
    writeFileSync(
      join(folder('broken'), 'qorvelium.db'),
      'a letter to the tax office, and by no means a database',
    )
    const { config } = dataConfigService
    assert.throws(() => run('broken'), { name: 'Refusal', message: /تالف أو ليس قاعدة بيانات/ })
    assertUntouched(config)
  })

  it('when config.json cannot be written or does not contain what was written', (t) => {
    mkdirSync(`${configFile}.new`)
    const { config } = dataConfigService
    assert.throws(() => run('unwritten'), /تعذر حفظ ملف إعدادات النظام/)
    assertUntouched(config)
    rmSync(`${configFile}.new`, { recursive: true })

    const reading = t.mock.method(dataConfigService, 'loadConfig', () => ({}))
    assert.throws(() => run('unwritten'), /تعذر حفظ ملف إعدادات النظام/)
    reading.mock.restore()
    assertUntouched(config)

    assert.equal(run('unwritten').recovered, true, 'The next attempt must complete the setup.')
  })
})

describe('a first run in a folder that already contains the company', () => {
  it('adds missing data and keeps what the company has set itself', () => {
    prepareFolder(
      'nile',
      `INSERT INTO company_settings (id, company_id, setting_key, setting_value) VALUES ('s', '${COMPANY}', 'default_tax_rate', '5')`,
      `UPDATE companies SET phone = '0100' WHERE id = '${COMPANY}'`,
    )
    const { recovered, company, user } = run('nile', NILE)
    assert.deepEqual([recovered, company.id, company.currency, user.id], [true, COMPANY, 'EGP', ADMIN])
    assert.deepEqual(
      settings.read(COMPANY, ['default_tax_rate', 'invoice_prefix', 'currency', 'tax_number']),
      { default_tax_rate: '5', invoice_prefix: 'INV-', currency: 'EGP', tax_number: '77' },
    )
    assert.equal(settings.read(COMPANY, 'manufacturing_gl_posting_enabled'), null)
    const stored = db.get('SELECT name, phone, slug, tax_number FROM companies WHERE id = ?', COMPANY)
    assert.deepEqual({ ...stored }, { name: 'شركة النيل', phone: '0100', slug: 'nile', tax_number: '77' })
    const accounts = count('accounts', COMPANY)
    assert.equal(count('branches', COMPANY), 1)

    resetServer()
    assert.equal(run('nile', NILE).recovered, true)
    assert.deepEqual([count('accounts', COMPANY), count('branches', COMPANY)], [accounts, 1])
  })

  it('finds the right one of several companies, and takes no user from another', () => {
    prepareFolder('several')
    const admin = { ...NILE.admin, email: `admin@${COMPANY}.example.com` }
    const second = run('several', { admin, force: true })
    assert.notEqual(second.user.id, ADMIN)
    assert.equal(db.get('SELECT company_id FROM users WHERE id = ?', ADMIN)?.company_id, COMPANY)

    resetServer()
    const again = run('several', { admin })
    assert.deepEqual([again.recovered, again.company.id], [true, second.company.id])
  })

  it('updates the file of an earlier version or of an interrupted setup', () => {
    prepareFolder(
      'old',
      'DROP TABLE company_deletion_tombstones',
      'ALTER TABLE users DROP COLUMN locked_until',
    )
    assert.equal(run('old', NILE).recovered, true)
    mkdirSync(folder('empty'))
    writeFileSync(join(folder('empty'), 'qorvelium.db'), '')
    assert.equal(run('empty').recovered, false)
  })
})
