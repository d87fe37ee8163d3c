import { ensureColumns } from '../schema.ts'
import type { Migration } from './registry.ts'

export const v200: Migration = {
  version: 200,
  name: '200_leave_days_set_by_hand',
  description: 'Marks leave balances whose accrued days a user has entered',
  up: (connection) =>
    ensureColumns(connection, 'employee_leave_balances', {
      is_accrual_set_by_hand: 'INTEGER NOT NULL DEFAULT 0',
    }),
}
