import assert from 'node:assert/strict'
import { it } from 'node:test'
import { addYear } from '../../tests/fiscal.ts'
import { COMPANY, ctxOf } from '../../tests/harness.ts'
import { recomputeAccountDays } from '../db/accountDays.ts'
import { db } from '../db/connections.ts'
import { insertRow } from '../db/rows.ts'
import { seedDefaultAccounts } from '../ledger/chart/template.ts'
import { generateFiscalYearPeriods } from '../ledger/fiscal/generation.ts'
import { createJournalEntry } from '../ledger/journal/entries.ts'
import { createDocument } from '../stock/documents/drafts.ts'
import { postDocument } from '../stock/documents/posting.ts'
import { createWarehouse } from '../stock/warehouses/maintenance.ts'
import { reconciliationAudit } from './reconciliationAudit.ts'

const ctx = ctxOf()
generateFiscalYearPeriods(ctx, addYear(2026, { is_active: 1 }))
seedDefaultAccounts(COMPANY)
const warehouse = createWarehouse(ctx, { name: 'المخزن' }).id
insertRow('products', { id: 'tea', company_id: COMPANY, name: 'شاي', cost_price: 10 })

function write(docType: string, documentDate: string, quantity: number): string {
  const items = [{ productId: 'tea', quantity, unitCost: 10 }]
  const warehouses = { sourceWarehouseId: warehouse, destinationWarehouseId: warehouse }
  const { id } = createDocument(ctx, { docType, documentDate, items, ...warehouses })
  return postDocument(ctx, id).journalEntryId ?? ''
}

it('lists a stocktaking with a wrong entry until it is corrected', async () => {
  const stock = async () => (await reconciliationAudit(COMPANY, 2)).inventoryReconciliation
  write('RECEIPT', '2026-01-05', 200)
  const entry = write('COUNT', '2026-02-01', 190)
  assert.deepEqual([(await stock()).status, (await stock()).wrongCounts], ['RECONCILED', []])

  // As posted by an earlier version, which also included the stock of the year before.
  db.run('UPDATE journal_lines SET debit = debit * 21, credit = credit * 21 WHERE entry_id = ?', entry)
  recomputeAccountDays(db, COMPANY)
  const [count, ...others] = (await stock()).wrongCounts
  assert.deepEqual([count?.date, count?.found, count?.booked, others], ['2026-02-01', -100, -2100, []])

  const accountOf = (name = '') =>
    db.get<{ id: string }>(
      "SELECT id FROM accounts WHERE company_id = ? AND code || ' ' || name_ar = ?",
      COMPANY,
      name,
    )?.id ?? ''
  const { amount = 0, debit, credit } = count?.correction ?? {}
  createJournalEntry(ctx, {
    date: '2026-03-01',
    lines: [
      { account_id: accountOf(debit), debit: amount },
      { account_id: accountOf(credit), credit: amount },
    ],
    status: 'POSTED',
  })
  assert.deepEqual([(await stock()).status, (await stock()).wrongCounts], ['RECONCILED', []])
})
