import assert from 'node:assert/strict'
import { it } from 'node:test'
import { COMPANY, OTHER_COMPANY } from '../../tests/company.ts'
import { insertRow } from '../db/rows.ts'
import { generateNextDocNumber, normalizeDocPrefix } from './numbering.ts'

const next = (prefix: string | null, segment = '2025') =>
  generateNextDocNumber(COMPANY, 'sales_invoices', 'invoice_number', prefix, segment, 'INV-')

let invoices = 0
function addInvoices(companyId: string, ...numbers: string[]): void {
  for (const invoice_number of numbers)
    insertRow('sales_invoices', { id: `sinv_${++invoices}`, company_id: companyId, invoice_number })
}

it('continues from the highest number with the same prefix and date', () => {
  assert.equal(next(null), 'INV-2025-0001')
  addInvoices(COMPANY, 'INV-2025-0007', 'INV-2025-0012', 'INV-2025-12A', 'inv-2025-0050', 'XNV-2025-0070')
  addInvoices(OTHER_COMPANY, 'INV-2025-0090')
  assert.equal(next('INV'), 'INV-2025-0013')
  assert.equal(next('INV', '2026'), 'INV-2026-0001')
  assert.equal(next('_NV'), '_NV-2025-0001')
  assert.equal(next('%'), '%-2025-0001')
  addInvoices(COMPANY, 'INV-2025-9999')
  assert.equal(next('INV'), 'INV-2025-10000')
  addInvoices(COMPANY, 'INV-2025-10000')
  assert.equal(next('INV'), 'INV-2025-10001')
})

it('adds a separator to prefixes, and refuses to number other tables', () => {
  assert.deepEqual(
    ['BILL', ' INV/ ', 'F#', 'A:', 7, '', null].map((prefix) => normalizeDocPrefix(prefix)),
    ['BILL-', 'INV/', 'F#', 'A:', '7-', 'DOC-', 'DOC-'],
  )
  assert.throws(() => generateNextDocNumber(COMPANY, 'users', 'id', 'X', '2025'), {
    message: 'Unsupported document numbering target: users.id',
  })
})
