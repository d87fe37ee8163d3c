import type { Migration } from './registry.ts'

export const v214: Migration = {
  version: 214,
  name: '214_lines_by_name_and_category',
  description: 'Determines the statement lines of accounts again, except for those that a user has chosen',
  up: (connection) => {
    connection.run('UPDATE account_financial_mappings SET placed_as = NULL WHERE is_chosen = 0')
  },
}
