import assert from 'node:assert/strict'
import { beforeEach, describe, it } from 'node:test'
import { addYear, clearCalendar } from '../../tests/fiscal.ts'
import { COMPANY, ctxOf, PLATFORM_ADMIN } from '../../tests/harness.ts'
import { db } from '../db/connections.ts'
import '../ledger/fiscal/companySettings.ts'
import { viewFiscalYear } from '../ledger/fiscal/activeYear.ts'
import type { EffectiveYear } from '../ledger/fiscal/context.ts'
import { getCompanySettings, updateCompanySettings } from './companySettings.ts'
import { getCompanyProfile, updateCompanyProfile } from './profile.ts'
import { settings } from './settings.ts'

const ctx = ctxOf()
const save = (changes: object) => updateCompanySettings(ctx, { ...changes })
const stored = () => settings.read(COMPANY)
const profile = () => getCompanyProfile(COMPANY)
const lastAudit = () => {
  const row = db.get('SELECT * FROM audit_logs ORDER BY rowid DESC LIMIT 1') ?? {}
  return [row.action, JSON.parse(String(row.old_values)), JSON.parse(String(row.new_values))]
}

beforeEach(() => {
  clearCalendar()
  db.run('DELETE FROM company_settings')
  db.run("UPDATE companies SET currency = 'EGP', country = 'Egypt', timezone = '', updated_at = '2020'")
})

describe('company settings', () => {
  it("contain no secrets, and take currency, time zone and country from the company's row", () => {
    for (const key of ['tx_protection_password_hash', 'eta_client_secret', 'eta_token_pin', 'eta_client_id'])
      settings.write(COMPANY, key, 'x', 'security')
    assert.deepEqual(getCompanySettings(COMPANY), {
      eta_client_id: 'x',
      tx_protection_has_password: true,
      currency: 'EGP',
      timezone: 'Africa/Cairo',
      country: 'Egypt',
      is_egypt: true,
    })
  })

  it("store texts, update the company's row, and ignore values that cannot be changed here", () => {
    save({ date_format: 'YYYY-MM-DD', invoice_prefix: null })
    assert.deepEqual([stored(), profile()?.updated_at], [{ date_format: 'YYYY-MM-DD' }, '2020'])

    const map = save({
      currency: ' sar ',
      country: ' ',
      number_decimal_places: 3,
      tx_protection_enabled: 'true',
      tx_protection_password_hash: 'x',
      eta_client_secret: 'x',
      is_egypt: false,
    })
    assert.deepEqual([map.currency, map.tx_protection_enabled], ['SAR', undefined])
    assert.deepEqual(stored(), { date_format: 'YYYY-MM-DD', number_decimal_places: '3' })
    assert.deepEqual([profile()?.currency, profile()?.timezone], ['SAR', 'Africa/Cairo'])
    assert.deepEqual(lastAudit(), [
      'UPDATE_SETTINGS',
      { currency: 'EGP', country: 'Egypt', is_egypt: true },
      { currency: 'SAR', country: 'Egypt', is_egypt: true, number_decimal_places: '3' },
    ])
    assert.throws(() => save({ currency: 'USD', date_format: {} }), /date_format/)
    assert.equal(profile()?.currency, 'SAR')
  })

  it('select the current fiscal year, but not a closed one', () => {
    addYear(2024, { is_closed: 1 })
    addYear(2025, { is_active: 1 })
    addYear(2026)
    const yearsOf = (map: Readonly<Record<string, unknown>>) => {
      const { is_viewing } = map.effective_fiscal_year as EffectiveYear
      return [
        map.current_fiscal_year_id,
        map.effective_fiscal_year_id,
        is_viewing,
        map.viewing_fiscal_year_id,
      ]
    }
    viewFiscalYear(ctx, 'fy_2024')
    const viewing = getCompanySettings(COMPANY)
    assert.deepEqual(yearsOf(viewing), ['fy_2025', 'fy_2024', true, 'fy_2024'])
    assert.deepEqual(yearsOf(save({ current_fiscal_year_id: 'fy_2024' })), yearsOf(viewing))
    assert.equal(stored().current_fiscal_year_id, 'fy_2024')

    const working = ['fy_2025', 'fy_2025', false, undefined]
    assert.deepEqual(yearsOf(save(viewing)), working)
    assert.deepEqual(stored(), { current_fiscal_year_id: 'fy_2025' })
    assert.deepEqual(yearsOf(save({ current_fiscal_year_id: 'fy_2026' })).slice(0, 2), ['fy_2026', 'fy_2026'])
  })

  it('are changed together or not at all', () => {
    addYear(2025)
    db.exec(`CREATE TEMP TRIGGER stop BEFORE UPDATE ON fiscal_years BEGIN SELECT RAISE(ABORT, 'stop'); END`)
    const changes = { currency: 'USD', date_format: 'x', current_fiscal_year_id: 'fy_2025' }
    assert.throws(() => save(changes), /stop/)
    db.exec('DROP TRIGGER stop')
    assert.deepEqual([stored(), profile()?.currency], [{}, 'EGP'])
  })

  it('cannot be changed by a user without a company', () => {
    assert.throws(() => updateCompanySettings(ctxOf(PLATFORM_ADMIN), { date_format: 'x' }), { status: 403 })
  })
})

it('the address with which all users sign in stays one that the sign-in page accepts', () => {
  const { email } = profile() ?? {}
  for (const sent of ['', 'info@nile', 'info@nile.com,'])
    assert.throws(() => updateCompanyProfile(ctx, { email: sent }), { name: 'Refusal' })
  assert.equal(profile()?.email, email)
})

it('the company profile keeps required values that are sent empty, and clears other ones', () => {
  updateCompanyProfile(ctx, { legal_name: 'النيل ش.م.م', phone: '0100', tax_number: 123 })
  const { name } = profile() ?? {}
  const after = updateCompanyProfile(ctx, {
    name: ' ',
    legal_name: '',
    phone: '',
    country: '  ',
    currency: 'usd',
  })
  assert.deepEqual(
    [after.name, after.legal_name, after.phone, after.tax_number, after.country, after.currency],
    [name, 'النيل ش.م.م', '', '123', 'Egypt', 'USD'],
  )
  const [action, before, now] = lastAudit()
  assert.deepEqual(
    [action, before.phone, now.phone, now.legalName],
    ['UPDATE_PROFILE', '0100', '', 'النيل ش.م.م'],
  )
  // The settings page always sends currency and time zone, even if only the tax rate has changed.
  const records = () => db.all("SELECT 1 FROM audit_logs WHERE action = 'UPDATE_PROFILE'").length
  const recorded = records()
  updateCompanyProfile(ctx, { currency: 'USD', timezone: undefined })
  assert.equal(records(), recorded)
})
