/*
 * Ensures the table for `STOCK_FRACTIONS` without computing any amounts; version 88 rebuilds it
 * and carries its rows over.
 */
import { ensureTable } from '../schema.ts'
import { STOCK_FRACTIONS } from '../stockDays.ts'
import type { Migration } from './registry.ts'

export const v77: Migration = {
  version: 77,
  name: '077_fractions_of_stock',
  description: 'Rounding differences between the value of the stock and the inventory accounts',
  up: (connection) => ensureTable(connection, STOCK_FRACTIONS),
}
