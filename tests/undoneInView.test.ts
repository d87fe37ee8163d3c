/** Documents of a fiscal year that is only in view are undone on the day that their dialogs propose. */
import assert from 'node:assert/strict'
import { it } from 'node:test'
import { db } from '../src/db/connections.ts'
import { insertRow } from '../src/db/rows.ts'
import type { ProposedDay } from '../src/ledger/fiscal/cancellationDay.ts'
import { makeActive } from '../src/ledger/fiscal/context.ts'
import { generateFiscalYearPeriods } from '../src/ledger/fiscal/generation.ts'
import { createJournalEntry } from '../src/ledger/journal/entries.ts'
import { issueMaterialsToProduction } from '../src/manufacturing/orders/issue.ts'
import { releaseProductionOrder } from '../src/manufacturing/orders/lifecycle.ts'
import { receiveFinishedGoods } from '../src/manufacturing/orders/receipt.ts'
import { createDocument } from '../src/stock/documents/drafts.ts'
import { postDocument } from '../src/stock/documents/posting.ts'
import { createStockMove } from '../src/stock/moves/recording.ts'
import { createInvoice } from '../src/trading/invoices/creation.ts'
import { createReturn } from '../src/trading/returns/creation.ts'
import { SIDES, type TradeSide } from '../src/trading/sides.ts'
import { createPayment } from '../src/trading/vouchers/vouchers.ts'
import { assertBooksAgree } from './books.ts'
import { companyRoutes } from './companyRoutes.ts'
import { addYear } from './fiscal.ts'
import { COMPANY, ctxOf, startServer, TODAY } from './harness.ts'
import { addBill, addOrder, BAG, FLOUR, SALT, STORE } from './workshop.ts'

const DAY = '2025-12-10'
const LAST_DAY = '2025-12-31'
const ctx = ctxOf()
for (const id of [addYear(2025), 'fy_2026']) generateFiscalYearPeriods(ctx, id)
makeActive(COMPANY, 'fy_2025')
for (const productId of [FLOUR, BAG, SALT])
  createStockMove(ctx, { type: 'IN', productId, warehouseId: STORE, quantity: 1000, date: '2025-12-01' })

insertRow('suppliers', { id: 'sup', company_id: COMPANY, code: 'S1', name: 'المطاحن' })
const payment = { type: 'SUPPLIER_PAYMENT', party_id: 'sup', amount: 5, date: DAY }

const trade = (side: TradeSide) =>
  createInvoice(ctx, side, {
    auto_post: true,
    invoice_date: DAY,
    warehouse_id: STORE,
    items: [{ product_id: SALT, quantity: 10, [side.priceColumn]: 5 }],
  })

function giveBack(side: TradeSide): string {
  const { id, lines } = trade(side)
  const line = { original_line_id: lines[0]?.id, loose_quantity: 2 }
  return createReturn(ctx, side, { original_invoice_id: id, return_date: DAY, post_now: true, lines: [line] })
    .id
}

function receive(): string {
  const items = [{ productId: SALT, quantity: 5, unitCost: 1 }]
  const receipt = { docType: 'RECEIPT', documentDate: DAY, destinationWarehouseId: STORE, items }
  const { id } = createDocument(ctx, receipt)
  postDocument(ctx, id)
  return id
}

function produce(): string {
  const { id } = addOrder(addBill(), 10, { startDate: DAY })
  releaseProductionOrder(ctx, id)
  issueMaterialsToProduction(ctx, id, { date: DAY })
  return id
}

function finish(): string {
  const id = produce()
  receiveFinishedGoods(ctx, id, { quantity: 10, date: DAY })
  return id
}

function writeEntry(more = {}): string {
  const [debit, credit] = db.all<{ id: string }>(
    "SELECT id FROM accounts WHERE is_posting = 1 AND is_parent = 0 AND type = 'EQUITY'",
  )
  const lines = [
    { account_id: debit?.id ?? '', debit: 5 },
    { account_id: credit?.id ?? '', credit: 5 },
  ]
  return createJournalEntry(ctx, { date: DAY, description: 'قيد', status: 'POSTED', lines, ...more }).id
}

/**
 * By path: a document of last year, and the day on which it is undone. Goods stay in their year, because the new one has not
 * opened with them. Money comes back today.
 */
const DOCUMENTS: Readonly<Record<string, readonly [id: string, day: string, more?: object]>> = {
  'sales-invoices/:id/void': [trade(SIDES.sales).id, LAST_DAY],
  'sales-returns/:id/void': [giveBack(SIDES.sales), LAST_DAY],
  'purchase-invoices/:id/void': [trade(SIDES.purchases).id, LAST_DAY],
  'purchase-returns/:id/void': [giveBack(SIDES.purchases), LAST_DAY],
  'payments/:id/void': [createPayment(ctx, payment).id, TODAY],
  'journal-entries/:id/reverse': [writeEntry(), TODAY],
  'warehouse-documents/:id/reverse': [receive(), LAST_DAY],
  'production-orders/:id/cancel': [produce(), TODAY],
  'production-orders/:id/reverse-issue': [produce(), DAY, { productId: FLOUR }],
  'production-orders/:id/reverse-receipt': [finish(), LAST_DAY],
}

/** Records without entries or goods, and pay, which cannot be undone while another year is in view. */
const OTHERS = /^(hr|attendance|leave-requests|payroll|costing|eta)\//

const { api } = await startServer()

it('undoes every kind of document on the proposed day while its year is in view', async () => {
  makeActive(COMPANY, 'fy_2026')
  await api('POST', 'tenant/fiscal-years/fy_2025/view')
  const undoing = companyRoutes
    .filter(
      ([method, path]) =>
        method === 'POST' && /\/[^/]*(void|cancel|reverse)/.test(path) && !OTHERS.test(path),
    )
    .map(([, path]) => path.replace(/\((\w+)\|.*/, '$1'))
  assert.deepEqual(undoing.toSorted(), Object.keys(DOCUMENTS).sort())

  for (const [path, [id, day, more]] of Object.entries(DOCUMENTS)) {
    const record = path.replace(/:id.*/, id)
    // The other actions on production orders have no choice of a day.
    if (!/cancel$|issue$/.test(path)) {
      const proposed = await api<{ day: string }>('GET', `tenant/${record}/cancellation-day`)
      assert.equal(proposed.data.day, day, path)
    }
    const written = db.get<{ row: number }>('SELECT MAX(rowid) AS row FROM journal_entries')?.row
    const undone = await api('POST', `tenant/${path.replace(':id', id)}`, { reason: 'خطأ', ...more })
    assert.ok(undone.success, `${path}: ${undone.message}`)
    const days = db.all('SELECT DISTINCT date FROM journal_entries WHERE rowid > ?', written)
    assert.deepEqual(days, [{ date: day }], path)
  }
  assertBooksAgree()
})

it('proposes today for vouchers of last year unless this year has opened without them', async () => {
  await api('POST', 'tenant/fiscal-years/fy_2026/view')
  const propose = async ({ id }: { id: string }) => {
    const { data } = await api<ProposedDay>('GET', `tenant/payments/${id}/cancellation-day`)
    return [data.day, data.isYearSeparate]
  }
  const early = createPayment(ctx, payment)
  assert.deepEqual(await propose(early), [TODAY, false], 'without opening balances, any day is right')
  writeEntry({ date: '2026-01-01', reference_type: 'OPENING' })
  assert.deepEqual(await propose(early), [TODAY, true])
  assert.deepEqual(await propose(createPayment(ctx, payment)), [LAST_DAY, true])
})
