import assert from 'node:assert/strict'
import { it } from 'node:test'
import { COMPANY, OTHER_COMPANY } from '../../tests/company.ts'
import { db } from '../db/connections.ts'
import { settings } from './settings.ts'

it('stores one value for each company and name', () => {
  settings.write(COMPANY, 'logo_place', 'top', 'print')
  settings.write(OTHER_COMPANY, 'logo_place', 'none', 'print')
  db.run("UPDATE company_settings SET updated_at = '2020-01-01 00:00:00' WHERE company_id = ?", COMPANY)
  settings.write(COMPANY, 'logo_place', 'bottom', 'print')
  assert.deepEqual(settings.read(COMPANY, ['logo_place', 'unknown']), { logo_place: 'bottom', unknown: null })

  const row = db.get('SELECT * FROM company_settings WHERE id = ?', `${COMPANY}_logo_place`)
  assert.equal(row?.setting_group, 'print')
  assert.notEqual(row?.updated_at, '2020-01-01 00:00:00')

  settings.remove(COMPANY, 'logo_place')
  assert.equal(settings.read(COMPANY, 'logo_place'), null)
  assert.equal(settings.read(OTHER_COMPANY, 'logo_place'), 'none')
})
