import type { Migration } from './registry.ts'

export const v40: Migration = {
  version: 40,
  name: '040_manufacturing_bom_printing_permissions',
  description: '',
  up() {},
}
