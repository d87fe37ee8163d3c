import { ensureTable } from '../schema.ts'
import { LEFT_GOODS } from '../stockDays.ts'
import type { Migration } from './registry.ts'

export const v87: Migration = {
  version: 87,
  name: '087_goods_of_years_left',
  description: 'What products cost in a year that the company has left for another one',
  up: (connection) => ensureTable(connection, LEFT_GOODS),
}
