import assert from 'node:assert/strict'
import { it } from 'node:test'
import { COMPANY } from '../../tests/company.ts'
import { db } from '../db/connections.ts'
import { getCompanyLocalizationConfig } from './localization.ts'
import { settings } from './settings.ts'

it('gives defaults for missing settings', () => {
  assert.deepEqual(getCompanyLocalizationConfig('nobody'), {
    company: {},
    currency: 'EGP',
    timezone: 'Africa/Cairo',
    country: '',
    isEgypt: true,
    decimals: 2,
    defaultTaxRate: 14,
    dateFormat: 'DD/MM/YYYY',
    fiscalYearStart: '01-01',
    invoicePrefix: 'INV-',
    purchasePrefix: 'PO-',
    productionPrefix: 'PRD-',
  })
})

it("reads the company's settings, and gives defaults for invalid ones", () => {
  db.run("UPDATE companies SET currency = ' sar ', country = 'Saudi Arabia' WHERE id = ?", COMPANY)
  settings.write(COMPANY, 'invoice_prefix', 'BILL', 'documents')
  const { currency, isEgypt, invoicePrefix } = getCompanyLocalizationConfig(COMPANY)
  assert.deepEqual([currency, isEgypt, invoicePrefix], ['SAR', false, 'BILL-'])

  for (const [decimalPlaces, taxRate, ...expected] of [
    ['3.7', ' 12.5 ', 3, 12.5],
    ['7', '0', 4, 0],
    ['-1', '-5', 0, 14],
    ['abc', '14%', 2, 14],
    ['', ' ', 2, 14],
  ] as const) {
    settings.write(COMPANY, 'number_decimal_places', decimalPlaces, 'numbers')
    settings.write(COMPANY, 'default_tax_rate', taxRate, 'numbers')
    const { decimals, defaultTaxRate } = getCompanyLocalizationConfig(COMPANY)
    assert.deepEqual([decimals, defaultTaxRate], expected)
  }
})
