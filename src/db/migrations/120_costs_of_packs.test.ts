import assert from 'node:assert/strict'
import { it } from 'node:test'
import { COMPANY } from '../../../tests/company.ts'
import { db } from '../connections.ts'
import { insertRow } from '../rows.ts'
import { v120 } from './120_costs_of_packs.ts'

it('migration 120 updates the pack cost of purchased products only', () => {
  for (const id of ['bought', 'new']) {
    const pack = { pack_unit: 'كرتونة', pieces_per_pack: 12, pack_cost_price: 60 }
    insertRow('products', { id, company_id: COMPANY, name: id, cost_price: 8.33333333, ...pack })
  }
  const move = { company_id: COMPANY, move_number: 'SM-1', type: 'IN', quantity: 12 }
  insertRow('stock_moves', {
    id: 'sm',
    product_id: 'bought',
    reference_type: 'PURCHASE_INVOICE',
    ...move,
  })
  v120.up(db.getDatabase())
  assert.deepEqual(db.all('SELECT id, pack_cost_price AS cost FROM products ORDER BY id'), [
    { id: 'bought', cost: 100 },
    { id: 'new', cost: 60 },
  ])
})
