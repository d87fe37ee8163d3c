/*
 * Passes `ensureIndexes` the index definitions of three tables, each a name followed by its
 * column. No columns of the tables are given, so this step does not define them.
 */
import { ensureIndexes } from '../schema.ts'
import type { Migration } from './registry.ts'

export const v1: Migration = {
  version: 1,
  name: '001_baseline_v1_0_0',
  description: 'Indexes for finding accounts, users and companies',
  up(connection) {
    ensureIndexes(connection, {
      name: 'accounts',
      indexes: ['idx_accounts_code (code)', 'idx_accounts_type (type)'],
    })
    ensureIndexes(connection, { name: 'users', indexes: ['idx_users_email (email)'] })
    ensureIndexes(connection, { name: 'companies', indexes: ['idx_companies_slug (slug)'] })
  },
}
