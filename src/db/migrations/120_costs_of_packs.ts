import { decimalPlaces, round } from '../../../core/numbers.ts'
import type { Migration } from './registry.ts'

interface Pack {
  id: string
  cost: number
  pieces: number
  places: unknown
}

export const v120: Migration = {
  version: 120,
  name: '120_costs_of_packs',
  description: 'The cost of a pack follows from the current cost of its pieces',
  up(connection) {
    const packs = connection.all<Pack>(
      `SELECT id, cost_price AS cost, pieces_per_pack AS pieces,
         (SELECT setting_value FROM company_settings
          WHERE company_id = products.company_id AND setting_key = 'number_decimal_places') AS places
       FROM products WHERE pieces_per_pack > 1 AND cost_price > 0 AND pack_cost_price > 0
         AND id IN (SELECT product_id FROM stock_moves WHERE reference_type = 'PURCHASE_INVOICE')`,
    )
    for (const { id, cost, pieces, places } of packs)
      connection.run(
        'UPDATE products SET pack_cost_price = ? WHERE id = ?',
        round(cost * pieces, decimalPlaces(places)),
        id,
      )
  },
}
