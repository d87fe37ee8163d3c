/** Like `inventoryValue.test.ts`, but with a database that was updated from one of the first versions. */
import assert from 'node:assert/strict'
import { it } from 'node:test'
import { recomputeAccountDays } from '../src/db/accountDays.ts'
import { db } from '../src/db/connections.ts'
import { migrationEngine } from '../src/db/migrations/engine.ts'
import { performRandomAction } from './random.ts'
import {
  ACTIONS,
  limitVoidedPurchases,
  performRandomActions,
  postNextYearEarly,
  setUpNextYear,
  switchToEarlierYear,
} from './randomBusiness.ts'

/**
 * Restores the state that the first versions left: no entries for cost differences, and one cost of a product
 * for all years.
 */
function removeCostDifferences(): void {
  db.exec(`
    UPDATE accounts AS account SET balance = balance - (SELECT TOTAL(debit - credit) FROM journal_lines line
      JOIN journal_entries je ON je.id = entry_id WHERE account_id = account.id AND reference_type = 'COST_CHANGE')
      * IIF(type IN ('ASSET', 'EXPENSE'), 1, -1);
    DELETE FROM journal_entries WHERE reference_type = 'COST_CHANGE';
    UPDATE journal_entries SET created_at = DATETIME(created_at, '-1 day');
    DROP TABLE product_costs;
    DROP TABLE stock_fractions;
    DELETE FROM schema_migrations WHERE version >= 76`)
  recomputeAccountDays(db)
}

it('stock value and inventory accounts agree after each action, while the company works in the earlier year', async () => {
  const performActions = (steps: number) => Array.from({ length: steps }, () => performRandomAction(ACTIONS))
  performActions(250)
  postNextYearEarly(100)
  setUpNextYear()
  performActions(400)
  switchToEarlierYear()
  removeCostDifferences()
  const books = () => db.get('SELECT COUNT(*), MAX(rowid) FROM journal_entries')
  const before = books()
  migrationEngine.runMigrations(db.getDatabase())
  assert.deepEqual(books(), before)
  // Voiding an old purchase would also remove the differences that its discounts and services left in the
  // accounts.
  const { last } = db.get<{ last: number }>('SELECT MAX(rowid) AS last FROM purchase_invoices') ?? {}
  const isOfGoods = `NOT EXISTS (SELECT 1 FROM purchase_invoice_lines WHERE invoice_id = purchase_invoices.id
    AND product_id NOT IN (SELECT product_id FROM stock_moves WHERE reference_id = invoice_id))`
  limitVoidedPurchases(`discount_amount = 0 AND ${isOfGoods} OR rowid > ${last}`)
  await performRandomActions(200)
})
