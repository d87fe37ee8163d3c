/** Correcting a posted document cancels it and posts another one, so users need the rights for both. */
import assert from 'node:assert/strict'
import { it } from 'node:test'
import { db } from '../src/db/connections.ts'
import { insertRow } from '../src/db/rows.ts'
import { generateFiscalYearPeriods } from '../src/ledger/fiscal/generation.ts'
import { issueMaterialsToProduction } from '../src/manufacturing/orders/issue.ts'
import { releaseProductionOrder } from '../src/manufacturing/orders/lifecycle.ts'
import { receiveFinishedGoods } from '../src/manufacturing/orders/receipt.ts'
import { createDocument } from '../src/stock/documents/drafts.ts'
import { postDocument } from '../src/stock/documents/posting.ts'
import { createProduct } from '../src/stock/products/creation.ts'
import type { OpeningGoods } from '../src/stock/products/openingGoods.ts'
import { createInvoice } from '../src/trading/invoices/creation.ts'
import type { InvoiceAnswer } from '../src/trading/invoices/reading.ts'
import { createReturn } from '../src/trading/returns/creation.ts'
import { SIDES, type TradeSide } from '../src/trading/sides.ts'
import { companyRoutes, linesOf, type Route, routeName } from './companyRoutes.ts'
import { COMPANY, ctxOf, startServer } from './harness.ts'
import { addBill, addOrder, STORE, stockUp } from './workshop.ts'

const ctx = ctxOf()
const { api } = await startServer()
generateFiscalYearPeriods(ctx, 'fy_2026')
insertRow('suppliers', { id: 'sup', company_id: COMPANY, code: 'S1', name: 'المطاحن' })
insertRow('customers', { id: 'cust', company_id: COMPANY, code: 'C1', name: 'مقهى النيل' })

/** Routes that correct posted documents. Others that turn out to do so are tested with them. */
const CORRECTING_ROUTES = linesOf(`
  POST products/:id/opening-goods
  POST warehouse-documents/:id/opening-goods
  PUT sales-invoices/:id/?
  POST sales-returns/:id/replace/?
  PUT purchase-invoices/:id/?
  POST purchase-returns/:id/replace/?
  POST production-orders/:id/reverse-receipt
`)

/** The rights that some of these routes deliberately don't require. */
const EXCEPTIONS: Readonly<Record<string, readonly string[]>> = {
  // All users who may edit sales may also correct posted ones.
  'PUT sales-invoices/:id/?': ['post', 'cancel'],
  // There is no right to cancel receipts.
  'POST products/:id/opening-goods': ['cancel'],
  'POST warehouse-documents/:id/opening-goods': ['cancel'],
  'POST production-orders/:id/reverse-receipt': ['cancel'],
}

/** Adds a user with all rights except those for one action. */
function clerkWithout(action: string): string {
  const id = `user_without_${action}`
  insertRow('users', { id, company_id: COMPANY, name: id, username: id, email: id, status: 'ACTIVE' })
  db.run(
    `INSERT INTO user_permissions (id, user_id, permission_id)
     SELECT ? || id, ?, id FROM permissions WHERE action <> ?`,
    id,
    id,
    action,
  )
  return id
}

/**
 * Posts one document of each kind, or writes drafts of those that have them. Returns their ids by the first part of
 * their path.
 */
function writeDocuments({ areDrafts = false } = {}): Record<string, string> {
  const product = createProduct(ctx, { name: 'شاي', cost_price: 0, warehouse_id: STORE }).id
  const items = [{ productId: product, quantity: 40, unitCost: 5 }]
  const head = { docType: 'RECEIPT', documentDate: '2026-02-01', destinationWarehouseId: STORE }
  const receive = () => createDocument(ctx, { ...head, items }).id
  const receipt = receive()
  postDocument(ctx, receipt)
  const trade = (side: TradeSide, party: object) => {
    const invoice = (auto_post = true) =>
      createInvoice(ctx, side, {
        ...party,
        warehouse_id: STORE,
        invoice_date: '2026-03-01',
        auto_post,
        items: [{ product_id: product, quantity: 8, [side.priceColumn]: 10 }],
      })
    const { id: original_invoice_id, lines } = invoice()
    const returned = createReturn(ctx, side, {
      original_invoice_id,
      return_date: '2026-03-02',
      auto_post: !areDrafts,
      lines: [{ original_line_id: lines[0]?.id, loose_quantity: 4 }],
    })
    return [invoice(!areDrafts).id, returned.id] as [string, string]
  }
  const [purchase, purchaseReturn] = trade(SIDES.purchases, { supplier_id: 'sup' })
  const [sale, saleReturn] = trade(SIDES.sales, { customer_id: 'cust' })
  for (const material of ['prd_flour', 'prd_bag']) stockUp(material, 100)
  const { id: made } = addOrder(addBill(), 10)
  releaseProductionOrder(ctx, made)
  issueMaterialsToProduction(ctx, made, {})
  receiveFinishedGoods(ctx, made, { quantity: 10 })
  return {
    products: product,
    'warehouse-documents': areDrafts ? receive() : receipt,
    'purchase-invoices': purchase,
    'purchase-returns': purchaseReturn,
    'sales-invoices': sale,
    'sales-returns': saleReturn,
    'production-orders': made,
  }
}

/** A copy of a record with half of each quantity. */
const withHalfQuantities = (record: unknown): unknown =>
  JSON.parse(JSON.stringify(record), (name, value) =>
    /quantity/.test(name) && typeof value === 'number' ? value / 2 : value,
  )

/**
 * The body that a page would send to correct a document, made from the record at the same path or its parent.
 */
async function correctionOf(path: string): Promise<object> {
  for (const address of [path, path.slice(0, path.lastIndexOf('/'))]) {
    const { success, data } = await api<Record<string, unknown>>('GET', `tenant/${address}`)
    if (!success || !data) continue
    const record = withHalfQuantities(data) as Record<string, unknown>
    const lines = Array.isArray(record) ? record : (record.lines ?? record.items)
    return { ...record, lines, items: lines, quantity: 4, auto_post: true, reason: 'تصحيح' }
  }
  return {}
}

const lastRow = (table: string) => db.get<{ row: number }>(`SELECT MAX(rowid) AS row FROM ${table}`)?.row ?? 0

/** Returns a function that tells whether a document has been corrected since. */
function watchBooks(): () => boolean {
  const move = lastRow('stock_moves')
  const entry = lastRow('journal_entries')
  return () =>
    db.get(
      // A correction moves a product back and forth, or replaces a cancelled entry by a posted one.
      `SELECT product_id FROM stock_moves WHERE rowid > ? AND type <> 'TRANSFER'
       GROUP BY product_id HAVING MIN(stock_change) < 0 AND MAX(stock_change) > 0
       UNION ALL SELECT je.id FROM journal_entries je JOIN journal_entries old ON old.reference_id = je.reference_id
       WHERE je.rowid > ? AND je.status = 'POSTED' AND old.status = 'CANCELLED'`,
      move,
      entry,
    ) !== undefined
}

const books = () =>
  ['stock_moves', 'journal_entries', 'journal_lines', ...new Set(Object.keys(documents))]
    .map((table) => JSON.stringify(db.all(`SELECT * FROM ${table.replaceAll('-', '_')} ORDER BY rowid`)))
    .join('\n')

let documents = writeDocuments()
const clerks = ['post', 'cancel'].map((action) => ({ action, id: clerkWithout(action) }))

const kindOf = ([, path]: Route): string => path.split('/', 1)[0] ?? ''

/** The path of a route for the current document of its kind. */
const addressOf = (route: Route): string =>
  route[1]
    .replace(/\(([^|)]+)[^)]*\)/, '$1')
    .replace('/?', '')
    .replace(':id', documents[kindOf(route)] ?? '')

/** All routes that change a single document. */
const documentRoutes = companyRoutes.filter(
  (route) => route[0] !== 'GET' && route[1].includes(':id') && kindOf(route) in documents,
)

/** Sends a correction of a posted document. Returns whether it was carried out. */
async function tryCorrection(route: Route, userId?: string): Promise<boolean> {
  const [method] = route
  const address = addressOf(route)
  const body = await correctionOf(address)
  const before = books()
  const wasCorrected = watchBooks()
  const { status } = await api(method, `tenant/${address}`, body, userId)
  const isCorrected = wasCorrected()
  if (status === 403) assert.equal(books(), before, routeName(route))
  if (books() !== before) documents = writeDocuments()
  return isCorrected
}

it('refuses to correct a posted document without the rights to post and to cancel', async () => {
  const corrections: string[] = []
  const open: [string, string[]][] = []
  for (const route of documentRoutes) {
    const passed: string[] = []
    for (const { action, id } of clerks) if (await tryCorrection(route, id)) passed.push(action)
    if (passed.length > 0) open.push([routeName(route), passed])
    if (await tryCorrection(route)) corrections.push(routeName(route))
  }
  assert.deepEqual(Object.fromEntries(open), EXCEPTIONS)
  const untried = CORRECTING_ROUTES.filter((route) => !corrections.includes(route))
  assert.deepEqual(untried, [])
})

it('lets users who may only edit change the terms of a purchase and the opening stock of a product', async () => {
  const [clerk] = clerks
  const purchase = `tenant/purchase-invoices/${documents['purchase-invoices']}`
  const { data } = await api<InvoiceAnswer>('GET', purchase)
  const terms = { due_date: '2026-05-01', notes: 'يسدد على دفعتين' }
  const changed = await api<InvoiceAnswer>('PUT', purchase, { ...terms, items: data.lines }, clerk?.id)
  assert.partialDeepStrictEqual(changed.data, { ...terms, id: data.id, total_amount: data.total_amount })

  const goods = { name: 'بن', cost_price: 5, stock_quantity: 10, warehouse_id: STORE }
  const opening = `tenant/products/${createProduct(ctx, goods).id}/opening-goods`
  const [entered] = (await api<OpeningGoods[]>('GET', opening)).data
  const lines = [{ id: entered?.id, quantity: 12 }]
  const corrected = await api<OpeningGoods[]>('POST', opening, { lines }, clerk?.id)
  assert.equal(corrected.data[0]?.quantity, 12, corrected.message)
})

const costOf = (id = ''): number | undefined =>
  db.get<{ cost: number }>('SELECT cost_price AS cost FROM products WHERE id = ?', id)?.cost

/** A copy of a record in which only the costs are left. */
const costsIn = (record: object): object =>
  JSON.parse(JSON.stringify(record), (name, value) =>
    /cost/i.test(name) || typeof value === 'object' ? value : undefined,
  )

it('answers with the costs that products have after a document was posted, corrected or cancelled', async () => {
  const repricing = new Set<string>()
  for (const areDrafts of [true, false]) {
    documents = writeDocuments({ areDrafts })
    for (const route of documentRoutes) {
      const { products } = documents
      const before = costOf(products)
      const address = addressOf(route)
      const body = await correctionOf(address)
      const { success, data } = await api<{ id?: string } | null>(route[0], `tenant/${address}`, body)
      if (!success) continue
      if (data?.id) {
        const { data: read } = await api<object>('GET', `tenant/${kindOf(route)}/${data.id}`)
        assert.partialDeepStrictEqual(read, costsIn(data), routeName(route))
      }
      if (costOf(products) !== before) repricing.add(routeName(route))
      documents = writeDocuments({ areDrafts })
    }
  }
  const untried = ['post', 'replace', '(void|cancel)'].filter(
    (act) => !repricing.has(`POST purchase-returns/:id/${act}/?`),
  )
  assert.deepEqual(untried, [])
})
