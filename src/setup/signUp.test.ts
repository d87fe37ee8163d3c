import assert from 'node:assert/strict'
import { describe, it } from 'node:test'
import { separateFiles } from '../../tests/files.ts'
import { COMPANY, ctxOf } from '../../tests/harness.ts'
import { openCompanyNamed } from '../access/companies.ts'
import { getSession } from '../access/sessions.ts'
import type { SessionDetails } from '../access/types.ts'
import { updateCompanyProfile } from '../company/profile.ts'
import { settings } from '../company/settings.ts'
import { centralDb, db } from '../db/connections.ts'
import { insertRow } from '../db/rows.ts'
import { registerTenant, registerTenantInBackground } from './signUp.ts'

const signUp = (given: object = {}) =>
  registerTenant(
    {
      fullName: 'سارة',
      email: 'sara@example.com',
      password: 'Sara-2026',
      companyName: 'شركة النور',
      ...given,
    },
    { ipAddress: '10.0.0.7', userAgent: 'test' },
  )

describe('a sign-up', () => {
  it('creates a company and signs in its administrator for a day', () => {
    const { token, expiresAt, company, user } = signUp({
      email: ' Sara.M+x@Example.com ',
      timezone: 'Arab Standard Time',
    })
    assert.match(company.id, /^comp_[0-9a-f]{12}$/)
    assert.ok(Math.abs(Date.parse(expiresAt) - Date.now() - 86_400_000) < 60_000)
    const session = getSession(token) as SessionDetails
    assert.deepEqual(
      [session.user.username, session.user.email, session.roles[0]?.code],
      ['sara.mx', 'sara.m+x@example.com', 'COMPANY_ADMIN'],
    )
    assert.deepEqual([session.company?.timezone, session.company?.address], ['Asia/Riyadh', ''])
    assert.equal(Object.keys(settings.read(company.id)).length, 9)
    assert.equal(
      db.get('SELECT address FROM branches WHERE company_id = ?', company.id)?.address,
      'المقر الرئيسي',
    )
    assert.equal(
      db.get('SELECT user_id FROM notifications WHERE company_id = ?', company.id)?.user_id,
      user.id,
    )
    assert.equal(
      db.get("SELECT entity_id FROM audit_logs WHERE action = 'TENANT_SIGNUP'")?.entity_id,
      company.id,
    )
  })

  it('gives amounts the decimals of the currency', () => {
    for (const [currency, decimals] of [
      ['EGP', '2'],
      ['kwd', '3'],
      ['TND', '3'],
      ['', '2'],
    ] as const) {
      const { company } = signUp({
        email: `office${currency}@example.com`,
        companyName: `Office ${currency}`,
        currency,
      })
      assert.equal(settings.read(company.id, 'number_decimal_places'), decimals, currency)
    }
  })

  it('is refused if the same address has created many companies recently', async (t) => {
    process.env.INQUIRY_RATE_LIMIT_DEV_MAX = '2'
    t.after(() => delete process.env.INQUIRY_RATE_LIMIT_DEV_MAX)
    const from = (ipAddress: string, name: string, password = 'Sara-2026') =>
      registerTenantInBackground(
        { fullName: name, email: `${name}@many.example`, password, companyName: name },
        { ipAddress, userAgent: 'test' },
      )
    await assert.rejects(from('10.0.0.8', 'a', 'short'), /كلمة المرور/)
    for (const name of ['a', 'b']) assert.ok((await from('10.0.0.8', name)).token)
    await assert.rejects(from('10.0.0.8', 'c'), { status: 429 })
    assert.ok((await from('10.0.0.9', 'c')).token)
  })

  it('gives each company a unique slug', () => {
    const slug = (companyName: string, n: number) =>
      signUp({ companyName, email: `n${n}@example.com` }).company.slug
    assert.deepEqual(
      [slug('  Nile Trading & Co. ', 1), slug('شركة', 2), slug('مؤسسة', 3)],
      ['nile-trading-co', 'tenant-1', 'tenant-2'],
    )
  })

  const refusals: [string, object, string][] = [
    ['a name', { fullName: ' ' }, 'الاسم الكامل مطلوب.'],
    ['a mail address', { email: '' }, 'البريد الإلكتروني مطلوب.'],
    ['a whole mail address', { email: 'sara@example' }, 'يرجى إدخال بريد إلكتروني صالح ومكتمل.'],
    ['a long password', { password: 'abcdefg' }, 'يجب ألا تقل كلمة المرور عن 8 أحرف.'],
    ['a company', { companyName: [] }, 'اسم المنشأة مطلوب.'],
    [
      'a new mail address',
      { email: 'SARA.m+x@example.com' },
      'يوجد حساب مسجل بالفعل بهذا البريد الإلكتروني. يرجى تسجيل الدخول بدلاً من ذلك.',
    ],
  ]
  for (const [name, given, message] of refusals)
    it(`needs ${name}`, () => assert.throws(() => signUp(given), { name: 'Refusal', message }))

  it('refuses a name with which users of another company sign in', () => {
    const email = 'office@nile.example.com'
    db.run('UPDATE companies SET email = ? WHERE id = ?', email, COMPANY)
    assert.throws(() => signUp({ email: email.toUpperCase() }), /مستخدم لمنشأة أخرى/)

    const { company, user } = signUp({ email: 'later@example.com', companyName: 'Later' })
    const later = ctxOf(user.id)
    const { slug } = db.get<{ slug: string }>('SELECT slug FROM companies WHERE id = ?', COMPANY) ?? {}
    for (const name of [email, slug])
      assert.throws(() => updateCompanyProfile(later, { email: name }), /مستخدم لمنشأة أخرى/)
    // Files of earlier versions may contain two companies with the same name.
    db.run('UPDATE companies SET email = ? WHERE id = ?', email, company.id)
    assert.equal(openCompanyNamed(email).id, COMPANY)
  })

  it('takes over a record that the platform has entered, but never a company with data', () => {
    const enter = (id: string) =>
      insertRow('companies', { id, name: `قديم ${id}`, email: `${id}@example.com`, status: 'ACTIVE' })
    for (const id of ['entered', 'with-branch', 'with-books']) enter(id)
    insertRow('branches', { id: 'left', company_id: 'with-branch', code: 'HQ-01', name: 'x' })
    const day = { date: '2026-01-01', entry_number: '1', status: 'POSTED' }
    insertRow('journal_entries', { id: 'left', company_id: 'with-books', ...day })
    for (const id of ['with-branch', 'with-books'])
      assert.throws(() => signUp({ email: `${id}@example.com` }), /مستخدم لمنشأة أخرى/, id)

    assert.equal(signUp({ email: 'entered@example.com' }).company.id, 'entered')
    const taken = db.all<{ entity_id: string; old_values: string }>(
      "SELECT entity_id, old_values FROM superadmin_audit_logs WHERE action = 'COMPANY_CLAIMED'",
    )
    assert.deepEqual(taken, [{ entity_id: 'entered', old_values: JSON.stringify({ name: 'قديم entered' }) }])
  })

  it('that fails leaves no data behind', () => {
    const companies = () => db.get<{ n: number }>('SELECT COUNT(*) AS n FROM companies')?.n
    const before = companies()
    db.exec("CREATE TRIGGER stop BEFORE INSERT ON notifications BEGIN SELECT RAISE(ABORT, 'full'); END")
    assert.throws(() => signUp(), /full/)
    assert.equal(companies(), before)
    db.exec('DROP TRIGGER stop')
  })

  it('is copied to the platform file at once', () => {
    separateFiles()
    const { token, company } = signUp({ email: 'new@example.com' })
    const known =
      'SELECT company_id FROM sessions JOIN companies ON companies.id = company_id WHERE token = ?'
    assert.deepEqual(centralDb.get(known, token), { company_id: company.id })
  })
})
