import assert from 'node:assert/strict'
import { it } from 'node:test'
import { COMPANY, OTHER_COMPANY } from '../../../tests/company.ts'
import { db } from '../connections.ts'
import { insertRow } from '../rows.ts'
import { v128 } from './128_returns_by_id_of_invoice.ts'

it('migration 128 replaces an invoice number in returns by the id of the invoice of the same company', () => {
  for (const side of ['sales', 'purchase']) {
    const invoices: [id: string, company_id: string, invoice_number: string][] = [
      ['abroad', OTHER_COMPANY, 'N-1'],
      ['one', COMPANY, 'N-1'],
      // Its number equals the id of another invoice.
      ['two', COMPANY, 'one'],
    ]
    for (const [id, company_id, invoice_number] of invoices)
      insertRow(`${side}_invoices`, { id, company_id, invoice_number })
    for (const named of ['N-1', 'one', 'gone'])
      insertRow(`${side}_returns`, {
        id: `of ${named}`,
        company_id: COMPANY,
        return_number: named,
        return_date: '2026-03-01',
        original_invoice_id: named,
        original_invoice_number: named,
      })
    db.transaction(() => v128.up(db.getDatabase()))
    assert.deepEqual(
      db.all(`SELECT id, original_invoice_id AS invoice FROM ${side}_returns ORDER BY rowid`),
      [
        { id: 'of N-1', invoice: 'one' },
        { id: 'of one', invoice: 'one' },
        { id: 'of gone', invoice: 'gone' },
      ],
    )
  }
})
