import type { Migration } from './registry.ts'

export const v41: Migration = {
  version: 41,
  name: '041_manufacturing_bom_output_unit',
  description: '',
  up() {},
}
