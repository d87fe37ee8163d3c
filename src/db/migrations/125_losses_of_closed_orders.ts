import { AMOUNT, ensureColumns } from '../schema.ts'
import type { Migration } from './registry.ts'

export const v125: Migration = {
  version: 125,
  name: '125_losses_of_closed_orders',
  description:
    'What the closing of a production order has written off, to be taken back with its last receipt',
  up(connection) {
    ensureColumns(connection, 'production_cost_variances', { flushed_cost: AMOUNT })
  },
}
