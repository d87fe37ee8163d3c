import { ensureColumns } from '../schema.ts'
import type { Migration } from './registry.ts'

export const v91: Migration = {
  version: 91,
  name: '091_places_in_the_day',
  description:
    'What corrects a document takes its place in the day, and what had left before is known to have',
  up: (connection) => ensureColumns(connection, 'stock_moves', { in_place_of: 'TEXT', out_since: 'TEXT' }),
}
