import { COMPANY } from '../../tests/company.ts'
import { db } from '../db/connections.ts'
import { insertRow } from '../db/rows.ts'
import type { Row } from '../db/sql.ts'

let count = 0

/** A posted invoice, with additional values for it and its lines. */
export function addInvoice(invoice: Row = {}, lines: readonly Row[] = [{}]): string {
  const id = `sinv_${++count}`
  insertRow('sales_invoices', {
    id,
    company_id: COMPANY,
    invoice_number: `INV-${count}`,
    invoice_date: '2026-03-01',
    status: 'POSTED',
    subtotal: 100,
    tax_amount: 14,
    total_amount: 114,
    ...invoice,
  })
  for (const [position, line] of lines.entries())
    insertRow('sales_invoice_lines', {
      id: `${id}_${position}`,
      invoice_id: id,
      description: 'خدمة',
      quantity: 1,
      unit_price: 100,
      tax_rate: 14,
      ...line,
    })
  return id
}

export function addProduct(product: Row): string {
  const id = `prd_${++count}`
  insertRow('products', { id, company_id: COMPANY, name: 'زيت', unit: 'piece', ...product })
  return id
}

/** Restores the company of the tests, without settings and invoices. */
export function resetCompany(changes: Row = {}): void {
  db.run('DELETE FROM company_settings')
  db.run('DELETE FROM eta_audit_logs')
  db.run('DELETE FROM sales_invoices')
  const { country = 'Egypt', currency = 'EGP', tax_number = null } = changes
  db.run(
    'UPDATE companies SET country = ?, currency = ?, tax_number = ? WHERE id = ?',
    country,
    currency,
    tax_number,
    COMPANY,
  )
}
