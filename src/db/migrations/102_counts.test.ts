/*
 * Checks both parts of migration 102 on one product and one warehouse. The first test records
 * documents in two years, turns the tables back into their old format and expects the migration to
 * restore the same state. The second writes audit rows and checks which of them mark a cost as set
 * by hand. It builds on the data that the first one leaves, so their order matters.
 */
import assert from 'node:assert/strict'
import { it } from 'node:test'
import { addEntry, addYear } from '../../../tests/fiscal.ts'
import { COMPANY, ctxOf } from '../../../tests/harness.ts'
import { seedDefaultAccounts } from '../../ledger/chart/template.ts'
import { createDocument } from '../../stock/documents/drafts.ts'
import { postDocument } from '../../stock/documents/posting.ts'
import { reverseDocument } from '../../stock/documents/reversal.ts'
import { createStockMove } from '../../stock/moves/recording.ts'
import { createWarehouse } from '../../stock/warehouses/maintenance.ts'
import { db } from '../connections.ts'
import { insertRow } from '../rows.ts'
import { v102 } from './102_counts_as_differences.ts'

const ctx = ctxOf()
for (const year of [2025, 2026]) addYear(year, { is_active: year === 2026 ? 1 : 0 })
seedDefaultAccounts(COMPANY)
const store = createWarehouse(ctx, { name: 'المخزن' }).id
insertRow('products', { id: 'prd_tea', company_id: COMPANY, name: 'شاي', cost_price: 10 })

/**
 * Creates and posts a document with one line. The same warehouse is source and destination, so
 * that one helper serves receipts, issues and counts.
 */
function write(docType: string, documentDate: string, quantity: number): string {
  const places = { sourceWarehouseId: store, destinationWarehouseId: store }
  const items = [{ productId: 'prd_tea', quantity, unitCost: 10 }]
  const { id } = createDocument(ctx, { docType, documentDate, items, ...places })
  postDocument(ctx, id)
  return id
}

/**
 * Takes a snapshot of all that the migration has to restore; the last two queries are the total
 * quantities.
 */
const kept = () => [
  db.all('SELECT id, stock_change, found FROM stock_moves ORDER BY rowid'),
  db.all(`SELECT fiscal_year_id, day, held_in_year, worth_in_year, is_latest, last_move_id FROM stock_days
    ORDER BY product_id, warehouse_id, day`),
  db.all('SELECT stock_quantity FROM products'),
  db.all('SELECT quantity FROM warehouse_stock'),
]

it('migration 102 computes the differences found by stock counts, also in two years and with a cancelled count', () => {
  for (const year of [2025, 2026]) {
    write('RECEIPT', `${year}-03-01`, 100)
    write('COUNT', `${year}-03-10`, 90)
    // Dated before the count but written after it, so the count already exists when the stock
    // before it changes.
    write('ISSUE', `${year}-03-09`, 4)
    createStockMove(ctx, { productId: 'prd_tea', type: 'ADJUSTMENT', date: `${year}-04-10`, quantity: 80 })
  }
  const taken = write('COUNT', '2026-05-10', 70)
  write('ISSUE', '2026-05-09', 3)
  reverseDocument(ctx, taken, '')
  write('ISSUE', '2026-05-09', 1)
  const now = kept()
  // 2025 ends with 80 and 2026 with 80 - 3 - 1 = 76, as the cancelled count of 70 has no effect.
  // The old format below holds only the 76.
  assert.deepEqual(now.slice(2), [[{ stock_quantity: 156 }], [{ quantity: 156 }]])

  // Recreates the old format: counts had no `found`, and a cancelled count was marked as its own replacement.
  db.exec(`
    ALTER TABLE stock_moves ADD COLUMN is_swallowed INTEGER NOT NULL DEFAULT 0;
    UPDATE stock_moves SET stock_change = found, found = NULL WHERE found IS NOT NULL;
    UPDATE stock_moves SET quantity = stock_change, in_place_of = id
    WHERE reference_id IN (SELECT id FROM warehouse_documents WHERE doc_type = 'COUNT' AND reversal_document_id <> '');
    UPDATE products SET stock_quantity = 76;
    UPDATE warehouse_stock SET quantity = 76;
    DROP TABLE stock_days;
    CREATE TABLE stock_days (company_id, held REAL NOT NULL, is_counted INTEGER NOT NULL DEFAULT 0)`)
  v102.up(db.getDatabase())
  assert.deepEqual(kept(), now)
})

it('migration 102 marks a cost as set by hand only if an edit has changed it', () => {
  const edit = (id: string, values: object) =>
    insertRow('audit_logs', {
      id,
      company_id: COMPANY,
      action: 'UPDATE_PRODUCT',
      entity_id: 'prd_tea',
      created_at: '2026-03-01 10:00:00',
      ...values,
    })
  const saidCosts = () => {
    // The first test has removed `is_swallowed`, so these runs skip the conversion of old counts
    // but still mark costs.
    v102.up(db.getDatabase())
    return db.all('SELECT said_cost FROM product_costs WHERE said_cost IS NOT NULL')
  }
  // Earlier versions wrote all fields of the form.
  edit('renamed', { new_values: JSON.stringify({ name: 'شاي أسود', sku: 'P-1', cost_price: 10 }) })
  // A cost among the new values proves nothing, as there are no old values and no journal entry
  // for a new cost.
  assert.deepEqual(saidCosts(), [])
  edit('priced', { old_values: '{"cost_price":10}', new_values: '{"cost_price":12}' })
  // The mark takes the 10 from `product_costs`, not the 12 from the audit row.
  assert.deepEqual(saidCosts(), [{ said_cost: 10 }])

  db.exec(
    `DELETE FROM audit_logs WHERE id = 'priced'; UPDATE product_costs SET said_cost = NULL, said_since = NULL`,
  )
  // Shared by the edit and the journal entry, which must lie within a second of each other to be
  // matched.
  const typed = { created_at: '2026-03-02 10:00:00' }
  edit('priced without old values', { new_values: '{"name":"شاي","cost_price":10}', ...typed })
  // The same edit does not count until its journal entry exists.
  assert.deepEqual(saidCosts(), [])
  addEntry('2026-03-02', { reference_type: 'COST_CHANGE', reference_id: 'prd_tea', ...typed })
  assert.deepEqual(saidCosts(), [{ said_cost: 10 }])
})
