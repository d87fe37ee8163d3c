import { ensureColumns } from '../schema.ts'
import type { Migration } from './registry.ts'

const appliedAt = (version: number): string =>
  `(SELECT applied_at FROM schema_migrations WHERE version = ${version})`

/** The texts of lines that only the current way of booking purchases writes. */
const DIFFERENCE = 'خصم من تكلفة البضاعة لفاتورة المشتريات رقم '
const SERVICES = 'خدمات ومصروفات بموجب فاتورة مشتريات رقم '

export const v183: Migration = {
  version: 183,
  name: '183_places_of_purchase_discounts',
  description: 'Marks purchases whose discount earlier versions have left in another account',
  up(connection) {
    ensureColumns(connection, 'journal_entries', { discount_kept_in: 'TEXT' })
    // The lines are checked too, because the clock can have been wrong when a migration was applied.
    connection.run(
      `UPDATE journal_entries AS purchase
       SET discount_kept_in = IIF(created_at < ${appliedAt(76)}, 'INVENTORY', 'COST')
       WHERE reference_type = 'PURCHASE' AND created_at < ${appliedAt(88)}
         AND NOT EXISTS (SELECT 1 FROM journal_lines WHERE entry_id = purchase.id AND INSTR(memo, ?) = 1)
         AND reference_id NOT IN (
           SELECT invoice.id FROM journal_entries difference
             JOIN journal_lines line ON line.entry_id = difference.id AND INSTR(line.memo, ?) = 1
             JOIN purchase_invoices invoice ON invoice.company_id = difference.company_id
               AND invoice.invoice_number = SUBSTR(line.memo, ?)
           WHERE difference.reference_type = 'COST_CHANGE')`,
      SERVICES,
      DIFFERENCE,
      DIFFERENCE.length + 1,
    )
  },
}
