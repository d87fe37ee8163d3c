/*
 * Adds two text columns to stock moves without filling them, so moves from before have null in
 * both.
 */
import { ensureColumns } from '../schema.ts'
import type { Migration } from './registry.ts'

export const v91: Migration = {
  version: 91,
  name: '091_places_in_the_day',
  description: 'Stock moves of a corrected document take the place of the original ones within the day',
  up: (connection) => ensureColumns(connection, 'stock_moves', { in_place_of: 'TEXT', out_since: 'TEXT' }),
}
