import assert from 'node:assert/strict'
import { it } from 'node:test'
import { COMPANY } from '../../../tests/company.ts'
import { db } from '../connections.ts'
import { insertRow } from '../rows.ts'
import { v116 } from './116_paid_at_once.ts'

it('migration 116 recognises a voucher created with its invoice by the time', () => {
  const company_id = COMPANY
  insertRow('accounts', { id: 'cash', company_id, code: '121901', name_ar: 'الخزينة', type: 'ASSET' })
  insertRow('sales_invoices', {
    id: 'sold',
    company_id,
    invoice_number: 'INV-1',
    invoice_date: '2026-03-01',
    status: 'PAID',
    posted_at: '2026-03-01 10:00:00',
  })
  for (const [id, created_at, type] of [
    ['at_once', '2026-03-01 10:00:01', 'CUSTOMER_RECEIPT'],
    ['later', '2026-03-01 10:00:40', 'CUSTOMER_RECEIPT'],
    ['other', '2026-03-01 10:00:00', 'SUPPLIER_PAYMENT'],
  ] as const)
    insertRow('erp_payments', {
      id,
      company_id,
      voucher_number: id,
      type,
      party_name: 'النيل',
      amount: 1,
      date: '2026-03-01',
      account_id: 'cash',
      invoice_id: 'sold',
      created_at,
    })
  v116.up(db.getDatabase())
  assert.deepEqual(db.all('SELECT id FROM erp_payments WHERE paid_at_once = 1'), [{ id: 'at_once' }])
})
