/** After the server process was killed, the next start finds a consistent database. */
import assert from 'node:assert/strict'
import { once } from 'node:events'
import { it } from 'node:test'
import { db } from '../src/db/connections.ts'
import { insertRow } from '../src/db/rows.ts'
import { assertBooksAgree } from './books.ts'
import './documentKinds.ts'
import { COMPANY, startServer, tokenOf } from './harness.ts'

const REQUESTS = 30
const RESPONSES_BEFORE_KILL = 5

insertRow('customers', { id: 'cust', company_id: COMPANY, code: 'C1', name: 'مكتبة الأمل' })
insertRow('warehouses', { id: 'wh', company_id: COMPANY, code: 'W1', name: 'المخزن', is_default: 1 })
for (const id of ['prd_1', 'prd_2', 'prd_3'])
  insertRow('products', { id, company_id: COMPANY, sku: id, name: id, unit: 'piece', cost_price: 6 })
insertRow('company_settings', {
  id: 'negative',
  company_id: COMPANY,
  setting_key: 'allow_negative_stock',
  setting_value: 'true',
})
// Create the session before the server writes to the same file.
tokenOf()

const items = ['prd_1', 'prd_2', 'prd_3'].map((product_id) => ({ product_id, quantity: 2, unit_price: 10 }))

/** Finds incomplete sales, and balances or quantities that differ from the sales. */
const INCOMPLETE_DOCUMENTS = `
  SELECT invoice.id FROM sales_invoices invoice WHERE status <> 'POSTED'
    OR (SELECT COUNT(*) FROM sales_invoice_lines WHERE invoice_id = invoice.id) <> 3
    OR (SELECT COUNT(*) FROM stock_moves WHERE reference_id = invoice.id) <> 3
    OR (SELECT COUNT(*) FROM journal_entries WHERE reference_id = invoice.id) <> 1
  UNION ALL
  SELECT id FROM customers WHERE ABS(balance - (SELECT TOTAL(total_amount) FROM sales_invoices)) > 0.001
  UNION ALL
  SELECT id FROM products WHERE stock_quantity <> (SELECT COUNT(*) * -2 FROM sales_invoices)`

it('keeps every confirmed sale, and only complete ones, when the server is killed', async () => {
  for (let round = 1; round <= 3; round++) {
    const server = await startServer()
    const confirmed: string[] = []
    const sell = async () => {
      const sale = { customer_id: 'cust', auto_post: true, items }
      const { success, data } = await server.api<{ id: string }>('POST', 'tenant/sales-invoices', sale)
      assert.ok(success)
      confirmed.push(data.id)
      if (confirmed.length === RESPONSES_BEFORE_KILL) server.process.kill('SIGKILL')
    }
    const ended = once(server.process, 'exit')
    await Promise.allSettled(Array.from({ length: REQUESTS }, sell))
    await ended

    // The next start recovers the write-ahead log that the killed process has left.
    await (await startServer()).stop()
    assert.deepEqual(db.all(INCOMPLETE_DOCUMENTS), [])
    assertBooksAgree(`kill ${round}`)
    for (const id of confirmed) assert.ok(db.get('SELECT 1 FROM sales_invoices WHERE id = ?', id), id)
    assert.ok(confirmed.length >= RESPONSES_BEFORE_KILL && confirmed.length < REQUESTS)
  }
})
