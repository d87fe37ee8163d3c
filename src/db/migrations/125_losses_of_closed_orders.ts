import { AMOUNT, ensureColumns } from '../schema.ts'
import type { Migration } from './registry.ts'

export const v125: Migration = {
  version: 125,
  name: '125_losses_of_closed_orders',
  description: 'The costs that closing a production order has written off, so that they can be reversed',
  up(connection) {
    ensureColumns(connection, 'production_cost_variances', { flushed_cost: AMOUNT })
  },
}
