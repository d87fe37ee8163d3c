import { repairColumns } from '../columnRepairs.ts'
import { ensureIndexes, ensureTable, NOW } from '../schema.ts'
import { withFailureLog } from './withFailureLog.ts'

export const v48 = withFailureLog({
  version: 48,
  name: '048_persistent_notifications_and_audit',
  description: 'Notifications for a whole company, with a read mark for each user',
  up(connection) {
    repairColumns(connection)
    ensureTable(connection, {
      name: 'notification_reads',
      columns: `notification_id TEXT NOT NULL,
        user_id TEXT NOT NULL,
        read_at ${NOW},
        PRIMARY KEY (notification_id, user_id)`,
    })
    ensureIndexes(connection, {
      name: 'notifications',
      indexes: [
        'idx_notifications_comp_dedup (company_id, dedup_key)',
        'idx_notifications_comp_user (company_id, user_id, read_at)',
        'idx_notifications_created (created_at)',
      ],
    })
  },
})
