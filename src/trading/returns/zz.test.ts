import { it } from 'node:test'
import { COMPANY } from '../../../tests/harness.ts'
import { db } from '../../db/connections.ts'
import { SIDES } from '../sides.ts'
import { searchInvoicesForReturn } from './eligibility.ts'
import { getReturns, getReturn } from './reading.ts'
import { getInvoiceReturnableItems } from './returnable.ts'
it('x', () => {
  db.run(`INSERT INTO customers (id, company_id, code, name) WITH n(i) AS (SELECT 1 UNION ALL SELECT i+1 FROM n WHERE i<5000) SELECT 'c'||i, ?, 'C'||i, 'عميل '||i FROM n`, COMPANY)
  db.run(`INSERT INTO sales_invoices (id, company_id, invoice_number, invoice_date, customer_id, status, total_amount) WITH n(i) AS (SELECT 1 UNION ALL SELECT i+1 FROM n WHERE i<20000) SELECT 'i'||i, ?, 'INV-'||i, date('2025-01-01', '+'||(i/200)||' day'), 'c'||(i%5000+1), 'POSTED', 100 FROM n`, COMPANY)
  db.run(`INSERT INTO sales_invoice_lines (id, invoice_id, description, quantity) SELECT 'l'||id||x, id, 'x', 5 FROM sales_invoices, (SELECT 1 AS x UNION ALL SELECT 2 UNION ALL SELECT 3)`)
  db.run(`INSERT INTO sales_returns (id, company_id, return_number, original_invoice_id, original_invoice_number, return_date, status) SELECT 'r'||id, ?, 'SR-'||id, id, invoice_number, invoice_date, 'POSTED' FROM sales_invoices WHERE rowid%5=0`, COMPANY)
  db.run(`INSERT INTO sales_return_lines (id, return_id, description, quantity) SELECT 'rl'||id, id, 'x', 1 FROM sales_returns`)
  const time = (name: string, act: () => unknown) => { for (let k=0;k<2;k++){ const t = performance.now(); const r = act(); console.log(name, (performance.now()-t).toFixed(1), Array.isArray(r) ? r.length : '') } }
  const s = SIDES.sales
  const all = db.all.bind(db) 
  let shown = 0
  ;(db as any).all = (sql: string, ...p: any[]) => { if (shown++ < 2) console.log((all('EXPLAIN QUERY PLAN ' + sql, ...p) as any[]).map((r) => r.detail).join('\n')); return all(sql, ...p) }
  time('search', () => searchInvoicesForReturn(COMPANY, s, { limit: '25' }))
  time('search text', () => searchInvoicesForReturn(COMPANY, s, { limit: '25', q: 'عميل 77' }))
  time('search none', () => searchInvoicesForReturn(COMPANY, s, { limit: '25', q: 'غغغ' }))
  shown = 0
  time('list', () => getReturns(COMPANY, s, {fiscalYearId:'ALL', from_date: '2025-04-01', to_date: '2025-04-04'}))
  time('one', () => getReturn(COMPANY, s, 'ri500'))
  time('items', () => getInvoiceReturnableItems(COMPANY, s, 'i500'))
})
