import type { Migration } from './registry.ts'

export const v87: Migration = {
  version: 87,
  name: '087_goods_of_years_left',
  description: 'What products cost in a year that the company has left: kept for each year since version 88',
  up() {},
}
