import { recomputeSaleCosts, SALE_COST_CHANGES } from '../saleCosts.ts'
import { ensureColumns, ensureTable } from '../schema.ts'
import { moveEnteredCosts } from './187_days_of_entered_costs.ts'
import type { Migration } from './registry.ts'

export const v181: Migration = {
  version: 181,
  name: '181_costs_of_sold_goods',
  description:
    'Corrections of the cost of goods sold for each product; drops an unused index of answers to forms',
  up(connection) {
    ensureTable(connection, SALE_COST_CHANGES)
    ensureColumns(connection, 'product_costs', { saved_on_unsold: 'REAL' })
    // `recomputeSaleCosts` reads the table.
    moveEnteredCosts(connection)
    recomputeSaleCosts(connection)
    connection.run('DROP INDEX IF EXISTS idx_form_answers_created')
  },
}
