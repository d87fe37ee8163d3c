/*
 * Adds the columns for chosen mappings and marks the existing ones that show signs of a choice.
 * With the mark, it saves the type and parent that the account has at that time. Both are
 * coalesced, since one null would make the joined text null, and a null `placed_as` means not yet
 * marked.
 */
import { ensureColumns } from '../schema.ts'
import type { Migration } from './registry.ts'

export const v92: Migration = {
  version: 92,
  name: '092_chosen_lines_of_statements',
  description: 'Marks accounts that a user has assigned to a line of the financial statements',
  up(connection) {
    ensureColumns(connection, 'account_financial_mappings', {
      is_chosen: 'INTEGER NOT NULL DEFAULT 0',
      placed_as: 'TEXT',
      awaits_review: 'INTEGER NOT NULL DEFAULT 0',
    })
    // A mapping was only ever updated if a user chose it. All others are derived again for each statement.
    connection.exec(`
      UPDATE account_financial_mappings AS mapping SET is_chosen = 1,
        placed_as = (SELECT COALESCE(type, '') || ' ' || COALESCE(parent_id, '') FROM accounts WHERE id = account_id)
      WHERE placed_as IS NULL AND (updated_at <> created_at OR EXISTS (
        SELECT 1 FROM audit_logs log WHERE log.company_id = mapping.company_id
          AND log.action = 'UPDATE_ACCOUNT_MAPPING' AND log.entity_id = mapping.account_id))`)
  },
}
