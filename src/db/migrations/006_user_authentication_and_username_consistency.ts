/*
 * Gives users a username column, indexes it together with the permission lookups, and finally
 * fills in missing names. The column has to exist before either the indexes or the backfill can
 * refer to it.
 */
import { fillUserNames } from '../backfills.ts'
import { repairColumns } from '../columnRepairs.ts'
import { ensureIndexes } from '../schema.ts'
import type { Migration } from './registry.ts'

export const v6: Migration = {
  version: 6,
  name: '006_user_authentication_and_username_consistency',
  description: 'A user name for every user; indexes on user names and permissions',
  up(connection) {
    repairColumns(connection, { users: ['username'] })
    ensureIndexes(connection, {
      name: 'users',
      indexes: ['idx_users_username (username)', 'idx_users_company_username (company_id, username)'],
    })
    ensureIndexes(connection, {
      name: 'user_permissions',
      indexes: [
        'idx_user_permissions_user (user_id)',
        'idx_user_permissions_comp_user (company_id, user_id)',
      ],
    })
    // Runs last, since it writes to the column that the first step may just have added.
    fillUserNames(connection, { orName: true })
  },
}
