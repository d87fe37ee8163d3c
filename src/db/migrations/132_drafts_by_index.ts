import type { Migration } from './registry.ts'

export const v132: Migration = {
  version: 132,
  name: '132_drafts_by_index',
  description: 'Drops the index on the status of journal entries, which one on drafts replaces',
  // The index for drafts is created with the table.
  up: (connection) => {
    connection.run('DROP INDEX IF EXISTS idx_journal_entries_status')
  },
}
