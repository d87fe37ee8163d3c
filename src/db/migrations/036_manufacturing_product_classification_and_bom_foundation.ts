import type { Migration } from './registry.ts'

export const v36: Migration = {
  version: 36,
  name: '036_manufacturing_product_classification_and_bom_foundation',
  description: '',
  up() {},
}
