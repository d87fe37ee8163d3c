import { ensureColumns } from '../schema.ts'
import type { Migration } from './registry.ts'

export const v124: Migration = {
  version: 124,
  name: '124_payments_of_drafts',
  description: 'Payments entered with draft invoices',
  up(connection) {
    for (const table of ['sales_invoices', 'purchase_invoices'])
      ensureColumns(connection, table, { draft_payment: 'TEXT' })
  },
}
