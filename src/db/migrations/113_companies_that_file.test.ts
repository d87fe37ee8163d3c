import assert from 'node:assert/strict'
import { it } from 'node:test'
import { COMPANY, OTHER_COMPANY } from '../../../tests/company.ts'
import { addInvoice } from '../../einvoice/invoices.fixture.ts'
import { db } from '../connections.ts'
import { insertRow } from '../rows.ts'
import { v113 } from './113_companies_that_file.ts'

it('migration 113 enables e-invoicing for companies that have submitted invoices since they last changed the setting', () => {
  const file = (id: string, created_at: string) =>
    insertRow('eta_submissions', { id, company_id: COMPANY, invoice_id: addInvoice(), created_at })
  const isOn = () => {
    v113.up(db.getDatabase())
    return db.all("SELECT company_id, setting_value FROM company_settings WHERE setting_key = 'eta_enabled'")
  }
  const setting = { setting_key: 'eta_enabled', setting_value: 'false' }
  insertRow('company_settings', {
    id: 'own',
    company_id: COMPANY,
    ...setting,
    updated_at: '2026-03-01 08:00:00',
  })
  insertRow('company_settings', { id: 'other', company_id: OTHER_COMPANY, ...setting })

  file('before', '2026-02-01 08:00:00')
  assert.deepEqual(
    isOn().map((row) => row.setting_value),
    ['false', 'false'],
  )
  file('since', '2026-04-01 08:00:00')
  assert.deepEqual(isOn(), [
    { company_id: COMPANY, setting_value: 'true' },
    { company_id: OTHER_COMPANY, setting_value: 'false' },
  ])
})
