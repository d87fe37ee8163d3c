import assert from 'node:assert/strict'
import { beforeEach, describe, it } from 'node:test'
import { AUTHORITATIVE_CONTACT_DEFAULTS as DEFAULTS } from '../../core/contact.ts'
import { ADMIN, COMPANY, ctxOf, PLATFORM_ADMIN, startServer } from '../../tests/harness.ts'
import { settings } from '../company/settings.ts'
import { db } from '../db/connections.ts'
import { type AuthoritativeContact, getAuthoritativeContact, updateContactSettings } from './contact.ts'
import { getSanitizedDiagnostics } from './diagnostics.ts'

const ctx = ctxOf()
const save = (sent: object) => updateContactSettings(ctx, { ...sent })
const lastAudit = () => db.get('SELECT * FROM audit_logs ORDER BY rowid DESC LIMIT 1')

beforeEach(() => {
  db.run('DELETE FROM company_settings')
  db.run("UPDATE companies SET phone = '', address = 'شارع النيل' WHERE id = ?", COMPANY)
})

describe('the contact of a company', () => {
  it('comes from its settings, else from its profile, else from the vendor', () => {
    const { companyName, location, phone, supportPhone, locationAr } = getAuthoritativeContact(COMPANY)
    assert.deepEqual(
      [companyName, location, phone, supportPhone, locationAr],
      [
        'شركة النيل للتجارة والتوزيع',
        'شارع النيل',
        DEFAULTS.phone,
        DEFAULTS.supportPhone,
        DEFAULTS.locationAr,
      ],
    )

    const set = save({ contact_location: ' الجيزة ', contact_phone: '(02) 2555-0143', support_phone: null })
    assert.deepEqual(
      [set.location, set.phone, set.supportPhone],
      ['الجيزة', '(02) 2555-0143', DEFAULTS.supportPhone],
    )
    assert.equal(save({ contact_location: '' }).location, 'شارع النيل')
    assert.equal(settings.read(COMPANY, 'support_phone'), '')
  })

  it('accepts only valid phone numbers and mail addresses, or none', () => {
    for (const [sent, message] of [
      [{ contact_phone: '123' }, /هاتف التواصل.*محلية/],
      [{ contact_phone: 25550143 }, /هاتف التواصل/],
      [{ support_phone: 'abc', contact_email: 'x' }, /هاتف الدعم/],
      [{ contact_email: 'x', contact_location: 'الجيزة' }, /البريد الإلكتروني للتواصل/],
      [{ support_email: 'a@b.c' }, /البريد الإلكتروني للدعم/],
    ] as const)
      assert.throws(() => save(sent), message)
    assert.deepEqual(settings.read(COMPANY), {})
  })

  it('is recorded in the audit log with the changed details only', () => {
    save({ support_hours: 'صباحاً', currency: 'USD' })
    save({ support_hours: 'مساءً' })
    const { action, old_values, new_values } = lastAudit() ?? {}
    assert.deepEqual(
      [action, old_values, new_values],
      ['UPDATE_CONTACT_SETTINGS', '{"support_hours":"صباحاً"}', '{"support_hours":"مساءً"}'],
    )
    assert.deepEqual(settings.read(COMPANY), { support_hours: 'مساءً' })
  })

  it('is that of the vendor for users without a company', async () => {
    const { api } = await startServer()
    const { data } = await api<AuthoritativeContact>(
      'GET',
      'tenant/contact-settings',
      undefined,
      PLATFORM_ADMIN,
    )
    assert.deepEqual(data, { ...DEFAULTS, status: 'OFFICIAL_SUPPORT_ACTIVE' })
    const changed = await api<AuthoritativeContact>('PUT', 'tenant/contact-settings', {
      contact_phone: '19999999',
    })
    assert.equal(changed.data.phone, '19999999')
  })
})

describe('the diagnostics', () => {
  it('count the records of a company without revealing its data', async () => {
    const { environment, tenant } = await getSanitizedDiagnostics(ctx.user)
    assert.equal(environment.databaseIntegrity, 'HEALTHY')
    assert.deepEqual(tenant, {
      companyId: 'comp_nil...',
      userRole: 'مدير الشركة (Company Admin)',
      recordSummary: { products: 0, invoices: 0, users: 2 },
    })
    const text = JSON.stringify(await getSanitizedDiagnostics(ctx.user))
    for (const secret of [COMPANY, ADMIN, ctx.user.name, ctx.user.email, process.env.QORVELIUM_HOME])
      assert.ok(secret && !text.includes(secret), secret ?? '')
  })

  it('are available to users without a company', async () => {
    const { tenant, supportContact } = await getSanitizedDiagnostics(ctxOf(PLATFORM_ADMIN).user)
    assert.deepEqual([tenant.companyId, tenant.recordSummary], ['N/A', null])
    assert.equal(supportContact.phone, DEFAULTS.phone)
  })
})
