/*
 * Checks that a repair undone by a rollback is made again on the next call, and that it also fills
 * in the date and year of existing stock moves.
 */
import assert from 'node:assert/strict'
import { it } from 'node:test'
import { COMPANY } from '../../../tests/company.ts'
import { addYear } from '../../../tests/fiscal.ts'
import { closeDatabase, db } from '../../db/connections.ts'
import { insertRow } from '../../db/rows.ts'
import { ensureFiscalStockColumns } from './columns.ts'

const hasColumn = () =>
  db.get("SELECT 1 FROM pragma_table_info('erp_payments') WHERE name = 'applied_allocations'") !== undefined

it('adds missing columns permanently, even if the first attempt is rolled back', () => {
  db.exec('ALTER TABLE erp_payments DROP COLUMN applied_allocations')
  addYear(2026)
  insertRow('stock_moves', { id: 'sm_1', company_id: COMPANY, created_at: '2026-03-10 08:00:00' })
  // Repairs are remembered per connection, so the test needs a new one.
  closeDatabase()

  const undone = () =>
    db.transaction(() => {
      ensureFiscalStockColumns()
      // Proves that the column was really added before the rollback removed it.
      assert.ok(hasColumn())
      throw new Error('stop')
    })
  assert.throws(undone, /stop/)
  assert.ok(!hasColumn())

  ensureFiscalStockColumns()
  assert.ok(hasColumn())
  const { move_date, fiscal_year_id } = db.get('SELECT * FROM stock_moves') ?? {}
  // The date comes from created_at, and the year from that date.
  assert.deepEqual([move_date, fiscal_year_id], ['2026-03-10', 'fy_2026'])
})
