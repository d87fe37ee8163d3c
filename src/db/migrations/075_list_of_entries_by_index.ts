/*
 * Replaces one index of journal entries with another, which starts with company and date and can
 * therefore still serve lookups by these two alone.
 */
import type { Migration } from './registry.ts'

export const v75: Migration = {
  version: 75,
  name: '075_list_of_entries_by_index',
  description: 'The index for listing journal entries also covers their type and year',
  up: (connection) => {
    connection.run('DROP INDEX IF EXISTS idx_journal_entries_company_date')
    connection.run(
      `CREATE INDEX IF NOT EXISTS idx_journal_entries_listed
       ON journal_entries (company_id, date, reference_type, fiscal_year_id)`,
    )
  },
}
