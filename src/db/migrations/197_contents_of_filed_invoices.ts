import { DECLARED_CONTENTS, IS_FILED } from '../einvoiceTables.ts'
import { ensureColumns } from '../schema.ts'
import type { Migration } from './registry.ts'

export const v197: Migration = {
  version: 197,
  name: '197_contents_of_filed_invoices',
  description: 'Stores what was filed of each invoice, to compare it with the books after a restore',
  up(connection) {
    ensureColumns(connection, 'eta_submissions', {
      filed_contents: 'TEXT',
      restored_as: 'TEXT',
    })
    // Few submissions have a value, and the rows are long.
    connection.exec(
      'CREATE INDEX IF NOT EXISTS idx_eta_sub_restored ON eta_submissions (company_id) WHERE restored_as IS NOT NULL',
    )
    // Filed invoices cannot be edited, so they still have the contents that were filed.
    connection.exec(
      `UPDATE eta_submissions SET filed_contents = ${DECLARED_CONTENTS} WHERE ${IS_FILED} AND filed_contents IS NULL`,
    )
  },
}
