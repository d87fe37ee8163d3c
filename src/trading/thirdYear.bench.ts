/** Checks that everyday work does not get slower in a company with three years of data. */
import { sum } from '../../core/aggregates.ts'
import { reportTime } from '../../tests/bench.ts'
import { startServer } from '../../tests/harness.ts'
import { reportResponseTimes } from '../../tests/responseTimes.ts'
import {
  addBill,
  addPastYears,
  addReleasedOrder,
  createFirstYear,
  productLines,
  warehouses,
} from '../../tests/threeYears.ts'
import { ctxOf } from '../../tests/users.ts'
import { analyzeTables, checkpointWal } from '../db/connections.ts'
import { getAccountByCode } from '../ledger/chart/accounts.ts'
import { createJournalEntry } from '../ledger/journal/entries.ts'
import { issueMaterialsToProduction } from '../manufacturing/orders/issue.ts'
import { CUSTOMERS } from '../parties/kinds.ts'
import { createParty } from '../parties/maintenance.ts'
import { createDocument } from '../stock/documents/drafts.ts'
import { postDocument } from '../stock/documents/posting.ts'
import { reverseDocument } from '../stock/documents/reversal.ts'
import { createInvoice } from './invoices/creation.ts'
import { updateInvoice } from './invoices/editing.ts'
import { SIDES } from './sides.ts'
import { createPayment } from './vouchers/creation.ts'

const ctx = ctxOf()
const today = ctx.clientLocalDate
const LONG_AGO = '2026-01-20'
const ROUNDS = 12

let done = 0
const sale = () => ({
  customer_id: 'customers_77',
  warehouse_id: warehouses[0],
  invoice_date: today,
  auto_post: true,
  items: productLines(3, done++, { quantity: 1, unit_price: 30 }),
})
const sell = () => createInvoice(ctx, SIDES.sales, sale())

function draft(docType: string, lines: number, documentDate = today, quantity = 2): string {
  const items = productLines(lines, done++, {}).map(({ product_id: productId }) => ({
    productId,
    quantity,
    unitCost: 10,
  }))
  const [source, destination] =
    docType === 'RECEIPT' ? [undefined, warehouses[0]] : [warehouses[0], warehouses[1]]
  const usedWarehouses = {
    sourceWarehouseId: source,
    destinationWarehouseId: docType === 'COUNT' ? undefined : destination,
  }
  return createDocument(ctx, { docType, documentDate, ...usedWarehouses, items }).id
}

function posted(...asked: Parameters<typeof draft>): string {
  const id = draft(...asked)
  postDocument(ctx, id)
  return id
}

/** Runs `prepare` first, without measuring it. */
const act =
  <Needed>(prepare: () => Needed, carryOut: (needed: Needed) => unknown) =>
  () => {
    const needed = prepare()
    return timeOf(() => carryOut(needed))
  }

/** CPU time in milliseconds, so that other programs on the machine don't affect it. */
function timeOf(work: () => unknown): number {
  const before = process.threadCpuUsage()
  work()
  const { user, system } = process.threadCpuUsage(before)
  return (user + system) / 1000
}

createFirstYear()
const bomId = addBill('prd_2')
const nothing = () => {}
const account = (code: string) => getAccountByCode(ctx.companyId, code)?.id ?? ''

const ACTS: Readonly<Record<string, () => number>> = {
  'A sale': act(nothing, sell),
  'A corrected sale': act(sell, ({ id }) => updateInvoice(ctx, SIDES.sales, id, sale())),
  'A purchase': act(nothing, () => {
    const items = productLines(3, done++, { quantity: 10, unit_cost: 30 })
    const purchase = { supplier_id: 'suppliers_77', warehouse_id: warehouses[0], invoice_date: today }
    createInvoice(ctx, SIDES.purchases, { ...purchase, auto_post: true, items })
  }),
  'A voucher of the busiest customer': act(nothing, () =>
    createPayment(ctx, { type: 'CUSTOMER_RECEIPT', party_id: 'customers_1', amount: 10, date: today }),
  ),
  'A payment to the busiest supplier': act(nothing, () =>
    createPayment(ctx, { type: 'SUPPLIER_PAYMENT', party_id: 'suppliers_1', amount: 10, date: today }),
  ),
  'A new customer': act(nothing, () => createParty(ctx, CUSTOMERS, { name: `عميل ${done++}` })),
  'An entry by hand': act(nothing, () => {
    const lines = [
      { account_id: account('322000'), debit: 10 },
      { account_id: account('121000'), credit: 10 },
    ]
    createJournalEntry(ctx, { date: today, description: 'مصروف', status: 'POSTED', lines })
  }),
  'A receipt of 10 lines': act(
    () => draft('RECEIPT', 10),
    (id) => postDocument(ctx, id),
  ),
  'A transfer of 10 lines': act(
    () => draft('TRANSFER', 10),
    (id) => postDocument(ctx, id),
  ),
  'Materials for an order': act(
    () => addReleasedOrder(bomId, today),
    (id) => issueMaterialsToProduction(ctx, id, { date: today }),
  ),
  'A count of 40 lines': act(
    () => draft('COUNT', 40, today, 700),
    (id) => postDocument(ctx, id),
  ),
  'The reversal of a receipt from months ago': act(
    () => posted('RECEIPT', 10, LONG_AGO),
    (id) => reverseDocument(ctx, id, 'خطأ'),
  ),
}

/** The average of several runs, because the CPU clock has a low resolution. */
function mean(one: () => number): number {
  // The server does this every second in a thread of its own.
  checkpointWal()
  return sum(Array.from({ length: ROUNDS }, one)) / ROUNDS
}
const meansOf = (one: () => number): number[] => Array.from({ length: 3 }, () => mean(one))

// Warm up the JIT compiler.
for (const one of Object.values(ACTS)) mean(one)
const inNewCompany = Object.values(ACTS).map((one) => Math.min(...meansOf(one)))
addPastYears()
// Merge the log and update the query planner's statistics, as would have happened over the years.
checkpointWal()
analyzeTables({ isAtRest: true })
for (const [i, [name, one]] of Object.entries(ACTS).entries()) {
  const before = inNewCompany[i] as number
  reportTime(`${name} in the third year`, meansOf(one), Math.max(1.2 * before, before + 3))
}
const server = await startServer()
await reportResponseTimes(server)
await server.stop()
