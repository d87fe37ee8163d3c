/*
 * Holds version 8 with a step that changes nothing.
 */
import type { Migration } from './registry.ts'

export const v8: Migration = {
  version: 8,
  name: '008_phase3_advanced_inventory_manufacturing_costing',
  description: '',
  up() {},
}
