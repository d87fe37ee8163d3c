import type { Connection } from './connection.ts'
import { COMPANY, ensureTable, NOW, type Table } from './schema.ts'

/** Submissions of invoices to the tax authority, and a log of all requests to it. */
const ETA_TABLES: readonly Table[] = [
  {
    name: 'eta_submissions',
    columns: `id TEXT PRIMARY KEY,
      ${COMPANY},
      invoice_id TEXT NOT NULL REFERENCES sales_invoices(id) ON DELETE CASCADE,
      invoice_type TEXT NOT NULL DEFAULT 'I',
      status TEXT NOT NULL DEFAULT 'NOT_SUBMITTED',
      environment TEXT NOT NULL DEFAULT 'preprod',
      scheduled_at TEXT,
      submitted_at TEXT,
      submission_uuid TEXT,
      document_uuid TEXT,
      long_id TEXT,
      public_url TEXT,
      validation_errors TEXT,
      request_payload TEXT,
      response_payload TEXT,
      created_by TEXT,
      created_at ${NOW},
      updated_at ${NOW}`,
    indexes: [
      'idx_eta_sub_company (company_id)',
      'idx_eta_sub_invoice (invoice_id)',
      'idx_eta_sub_status (status)',
    ],
  },
  {
    name: 'eta_audit_logs',
    columns: `id TEXT PRIMARY KEY,
      ${COMPANY},
      action TEXT NOT NULL,
      status TEXT NOT NULL,
      details TEXT,
      user_id TEXT,
      user_name TEXT,
      created_at ${NOW}`,
    indexes: ['idx_eta_audit_company (company_id)'],
  },
]

export function initEtaTables(connection: Connection): void {
  for (const table of ETA_TABLES) ensureTable(connection, table)
}

/**
 * What an electronic document declares of its invoice, as JSON text. It is stored with each submission, so that restored
 * invoices can be compared with the filed ones. A change of this expression needs a migration that computes the
 * stored texts again.
 */
export const DECLARED_CONTENTS = `(
  SELECT json_array(invoice_date, IFNULL(customer_id, customer_name), total_amount, tax_amount, (
    SELECT json_group_array(
      json_array(product_id, quantity, base_quantity, unit_price, discount_amount, tax_rate) ORDER BY line.rowid)
    FROM sales_invoice_lines line WHERE line.invoice_id = invoice.id))
  FROM sales_invoices invoice WHERE invoice.id = eta_submissions.invoice_id)`

/** The submissions whose document the authority has. */
export const IS_FILED = "status IN ('SUBMITTED', 'VALID') AND document_uuid IS NOT NULL"
