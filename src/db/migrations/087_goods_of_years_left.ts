/*
 * Leaves the database unchanged; version 88 drops the table `left_goods`.
 */
import type { Migration } from './registry.ts'

export const v87: Migration = {
  version: 87,
  name: '087_goods_of_years_left',
  description: 'Has no effect any more: since version 88, the costs of all fiscal years are kept',
  up() {},
}
