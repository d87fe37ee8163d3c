/**
 * Runs through the change of year as an accountant does it. Balances are not carried over automatically, and
 * none may get lost.
 */
import assert from 'node:assert/strict'
import { it } from 'node:test'
import { sum } from '../../core/aggregates.ts'
import { assertBooksAgree, assertStockAgrees } from '../../tests/books.ts'
import { COMPANY, ctxOf } from '../../tests/harness.ts'
import { insertRow } from '../db/rows.ts'
import { getAccounts } from '../ledger/chart/accountList.ts'
import { getAccountByCode } from '../ledger/chart/accounts.ts'
import { seedDefaultAccounts } from '../ledger/chart/template.ts'
import { createFiscalYear } from '../ledger/fiscal/years.ts'
import { createJournalEntry } from '../ledger/journal/entries.ts'
import { getGeneralLedger } from '../ledger/journal/generalLedger.ts'
import { CUSTOMERS } from '../parties/kinds.ts'
import { getParties } from '../parties/parties.ts'
import { createDocument } from '../stock/documents/drafts.ts'
import { postDocument } from '../stock/documents/posting.ts'
import { createWarehouse } from '../stock/warehouses/maintenance.ts'
import { getWarehouseVoucherProducts } from '../stock/warehouses/stock.ts'
import { transferStock } from '../stock/warehouses/transfers.ts'
import { createInvoice } from '../trading/invoices/creation.ts'
import { SIDES } from '../trading/sides.ts'
import { createPayment, getPayment } from '../trading/vouchers/vouchers.ts'
import { getBalanceSheet } from './balanceSheet.ts'
import { getSalesAndCustomersReport } from './salesReport.ts'
import type { SalesFilters } from './types.ts'

const ctx = ctxOf()
const { sales, purchases } = SIDES
const on = (date: string) => Object.assign(ctx, { clientLocalDate: date })
const account = (code: string) => getAccountByCode(COMPANY, code)?.id as string

seedDefaultAccounts(COMPANY)
const main = createWarehouse(ctx, { name: 'المخزن' }).id
const shop = createWarehouse(ctx, { name: 'المعرض' }).id
const products = [12.67, 3.335, 140].map((cost, index) => {
  const id = `prd_${index}`
  insertRow('products', { id, company_id: COMPANY, sku: id, name: id, unit: 'piece' })
  return { id, cost }
})
for (const table of ['customers', 'suppliers'])
  for (const code of ['1', '2'])
    insertRow(table, { id: `${table}_${code}`, company_id: COMPANY, code, name: `${table} ${code}` })

/** Buys `quantity` of each product on credit. `raise` is a factor for the original price. */
const buy = (invoice_date: string, supplier: number, quantity: number, raise = 1) =>
  createInvoice(ctx, purchases, {
    invoice_date,
    supplier_id: `suppliers_${supplier}`,
    warehouse_id: main,
    auto_post: true,
    items: products.map(({ id, cost }) => ({
      product_id: id,
      quantity,
      unit_cost: cost * raise,
      tax_rate: 14,
    })),
  })

/** Lines of the balance sheet of a year, or of all years on a given day. */
function sheetOf(fiscalYearId: string, dateTo?: string, dateFrom?: string) {
  const filters = { fiscalYearId, dateTo, dateFrom }
  const { assets, liabilities, equity, equation } = getBalanceSheet(COMPANY, filters)
  assert.equal(equation.isBalanced, true)
  const lines = [assets.current, assets.nonCurrent, liabilities.current, liabilities.nonCurrent].flatMap(
    ({ total, ...block }) => Object.entries(block).map(([name, { amount }]) => [name, amount] as const),
  )
  return [...lines, ['equity', equity.totalEquity] as const]
}

it('a new year opens with the closing balances, even if goods are bought before the old stock is entered', async () => {
  const old = createFiscalYear(ctx, { name: '2026', start_date: '2026-01-01', end_date: '2026-12-31' }).id
  createJournalEntry(ctx, {
    date: '2026-01-01',
    reference_type: 'OPENING',
    status: 'POSTED',
    lines: [
      { account_id: account('121000'), debit: 50_000 },
      { account_id: account('211000'), credit: 50_000 },
    ],
  })
  buy('2026-02-01', 1, 30)
  buy('2026-06-01', 2, 17, 1.1)
  transferStock(ctx, {
    fromWarehouseId: main,
    toWarehouseId: shop,
    date: '2026-07-01',
    items: products.map(({ id }) => ({ productId: id, quantity: 9 })),
  })
  for (const customer of [1, 2])
    createInvoice(ctx, sales, {
      invoice_date: '2026-08-01',
      customer_id: `customers_${customer}`,
      warehouse_id: main,
      auto_post: true,
      items: products.map(({ id, cost }) => ({
        product_id: id,
        quantity: 7,
        unit_price: cost * 2,
        tax_rate: 14,
      })),
    })
  createPayment(ctx, {
    type: 'CUSTOMER_RECEIPT',
    party_id: 'customers_1',
    amount: 1234.56,
    date: '2026-09-01',
  })
  createPayment(ctx, {
    type: 'SUPPLIER_PAYMENT',
    party_id: 'suppliers_1',
    amount: 999.99,
    date: '2026-09-01',
  })
  const closing = sheetOf(old)

  on('2027-01-04')
  const year = createFiscalYear(ctx, {
    name: '2027',
    start_date: '2027-01-01',
    end_date: '2027-12-31',
    is_active: true,
  }).id
  buy('2027-01-04', 2, 5, 1.5)
  const ofJanuary = new Map(sheetOf(year))
  const together = closing.map(([name, amount]) => [name, sum([amount, ofJanuary.get(name) ?? 0])])
  assert.deepEqual(sheetOf('ALL', '2027-01-31'), together)

  on('2027-01-13')
  for (const warehouse of [main, shop])
    for (const { id, cost_price, left_stock } of getWarehouseVoucherProducts(COMPANY, warehouse)) {
      const items = [{ productId: id, quantity: left_stock, unitCost: cost_price }]
      const receipt = {
        docType: 'RECEIPT',
        destinationWarehouseId: warehouse,
        documentDate: '2027-01-13',
        items,
      }
      postDocument(ctx, createDocument(ctx, receipt).id)
    }
  assert.deepEqual(sheetOf('ALL', '2027-01-31'), together, 'entering the old stock does not count it twice')
  const brought = getAccounts(COMPANY, null, { fiscalYearId: old }).filter(
    ({ is_posting, type, code, net_debit }) =>
      is_posting && net_debit && ['ASSET', 'LIABILITY'].includes(type) && !code.startsWith('123'),
  )
  const capital = sum(brought, 'net_debit')
  createJournalEntry(ctx, {
    date: '2027-01-13',
    reference_type: 'OPENING',
    status: 'POSTED',
    lines: [
      ...brought.map(({ id, net_debit }) => ({
        account_id: id,
        debit: Math.max(0, net_debit),
        credit: Math.max(0, -net_debit),
      })),
      { account_id: account('211000'), debit: Math.max(0, -capital), credit: Math.max(0, capital) },
    ],
  })

  const opening = sheetOf(year).map(([name, amount]) => [name, sum([amount, -(ofJanuary.get(name) ?? 0)])])
  assert.deepEqual(opening, closing)
  assert.deepEqual(sheetOf('ALL', '2027-12-31'), sheetOf(year))
  assert.deepEqual(sheetOf('', '2027-12-31', '2026-05-01'), sheetOf(year))
  assert.deepEqual(sheetOf('ALL', '2026-12-31'), closing)
  for (const code of ['121000', '122', '123', '231']) {
    const ledgers = [year, 'ALL'].map((fiscalYearId) =>
      getGeneralLedger(COMPANY, { fiscalYearId, accountId: account(code), dateTo: '2027-12-31' }),
    )
    const [ofYear, ofAll] = await Promise.all(ledgers)
    assert.equal(ofAll?.closingBalance, ofYear?.closingBalance, code)
    const [shown] = ofAll?.accounts.filter(({ id }) => id === account(code)) ?? []
    assert.equal(shown?.balance ?? ofAll?.closingBalance, ofAll?.closingBalance, code)
  }

  const { id } = createPayment(ctx, { type: 'CUSTOMER_RECEIPT', party_id: 'customers_1', amount: 100 })
  const report = await getSalesAndCustomersReport(COMPANY, { customerId: 'customers_1' } as SalesFilters)
  assert.deepEqual(
    [getPayment(COMPANY, id)?.party_balance, report.customers[0]?.current_ledger_balance],
    [1155.28, 1155.28],
  )
  const { status, subsidiaryTotal } = report.reconciliation.customerControl
  const inList = getParties(COMPANY, CUSTOMERS)
  assert.deepEqual([status, subsidiaryTotal], ['RECONCILED', sum(inList, 'balance')])
  assertBooksAgree()
  assertStockAgrees()
})

it("a receipt that contains more than last year's stock adds only the difference", () => {
  on('2028-01-02')
  createFiscalYear(ctx, { name: '2028', start_date: '2028-01-01', end_date: '2028-12-31', is_active: true })
  const assets = () =>
    getBalanceSheet(COMPANY, { fiscalYearId: 'ALL', dateTo: '2028-12-31' }).assets.totalAssets
  const before = assets()
  insertRow('products', { id: 'new', company_id: COMPANY, sku: 'new', name: 'new', unit: 'piece' })
  const left = getWarehouseVoucherProducts(COMPANY, main).filter(({ left_stock }) => left_stock > 0)
  const receipt = createDocument(ctx, {
    docType: 'RECEIPT',
    destinationWarehouseId: main,
    documentDate: '2028-01-01',
    items: [
      ...left.map(({ id, cost_price, left_stock }, i) => ({
        productId: id,
        quantity: left_stock + (i ? 0 : 1),
        unitCost: i ? cost_price : 10,
      })),
      { productId: 'new', quantity: 1, unitCost: 7 },
    ],
  })
  postDocument(ctx, receipt.id)
  assert.equal(assets() - before, 17)
})
