import type { Migration } from './registry.ts'
import { ADMINISTRATOR, addRights, GENERAL_MANAGER, PRODUCTION } from './rights.ts'

export const v40: Migration = {
  version: 40,
  name: '040_manufacturing_bom_printing_permissions',
  description: 'Rights to print bills of materials',
  up(connection) {
    addRights(
      connection,
      {
        'manufacturing.bom.print_list': 'Grants permission to print BOM list within manufacturing',
        'manufacturing.bom.print_details':
          'Grants permission to print BOM recipe details and cost breakdown within manufacturing',
        'manufacturing.bom.print': 'Grants permission to print BOMs within manufacturing',
      },
      [ADMINISTRATOR, GENERAL_MANAGER, PRODUCTION],
    )
  },
}
