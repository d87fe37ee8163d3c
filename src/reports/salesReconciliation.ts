import { isDeepStrictEqual } from 'node:util'
import { sum } from '../../core/aggregates.ts'
import { addDays, daysBetween } from '../../core/dates.ts'
import { discountShare } from '../../core/invoice.ts'
import { BOOKED_INVOICE } from '../../core/invoiceStates.ts'
import { round } from '../../core/numbers.ts'
import { bookDecimals } from '../company/localization.ts'
import { db } from '../db/connections.ts'
import { type Figures, LongList } from '../db/longList.ts'
import { and, inList, type SqlClause } from '../db/sql.ts'
import { ROUNDED } from '../db/stockDays.ts'
import { addedUp, letOthersIn } from '../http/turns.ts'
import { KNOWN_CODE } from '../ledger/chart/accounts.ts'
import { readAccounts } from '../ledger/chart/tree.ts'
import { accountMovements, type EntryTypes } from '../ledger/journal/days.ts'
import { type Movement, movementsByAccount } from '../ledger/journal/scope.ts'
import { SIDES } from '../trading/sides.ts'
import { compareControl, onSide, plainAmount } from './amounts.ts'
import { controlAccounts } from './controls.ts'
import { accountsByCode, sumByCode } from './journal.ts'
import { booksOf } from './reconciliationAudit.ts'
import type { ComparedPair, SalesReport } from './types.ts'

/** Returns and allowed discounts have accounts of their own among those of the sales. */
const REVENUE = /^411(?!00[12]$)/
/** In a chart without an account for it, the tax on purchases is deducted from this one. */
const OUTPUT_VAT = '233002'
const SALES = ['SALES', 'SALES_INVOICE', 'SALES_RETURN']
/** What earlier years have left is no tax of this one, so the turn of the year books as little past them as they do. */
const DOCUMENTS = [...SALES, 'PURCHASE', 'PURCHASE_INVOICE', 'PURCHASE_RETURN', 'OPENING', 'CLOSING']

interface Sold {
  from: string
  to: string
  currency: string
  decimals: number
}

/** Sets the ledger against what customers owe and what has been invoiced, of the whole company whatever is listed. */
export async function reconcileSales(
  companyId: string,
  { from, to, currency, decimals }: Sold,
): Promise<SalesReport['reconciliation']> {
  const rounded = (amount: number | undefined) => round(amount, decimals)
  await letOthersIn()
  // What is compared is read at one moment.
  const { total: subsidiaryTotal, ...control } = controlAccounts(companyId, decimals).compare(
    '122',
    'DEBIT',
    booksOf(companyId, SIDES.sales).total,
  )

  await letOthersIn()
  const invoiced = await salesOf(companyId, from, to, invoicesOf)
  // Hardly a ledger needs the lines as well, and to read them takes several times as long.
  const agrees = taxPairs(invoiced, decimals).some(isReconciled)
  const sold = agrees ? invoiced : await salesOf(companyId, from, to, invoicesWithLines)
  const glRevenueMovement = rounded(sold.revenue)
  const invoicedNetRevenue = rounded(sold.net)
  const revenue = comparisons(
    [rounded(sold.revenue - sold.undoneRevenue)],
    [rounded(sold.gross), invoicedNetRevenue],
    decimals,
  ).reduce((a, b) => (b.difference < a.difference ? b : a))

  const tax = agreeing(taxPairs(sold, decimals))

  return {
    isReconciled: [control, revenue, tax].every(isReconciled),
    customerControl: {
      ...control,
      subsidiaryTotal,
      message:
        control.status === 'RECONCILED'
          ? 'أرصدة حسابات مراقبة العملاء بدفتر الأستاذ مطابقة تماماً لإجمالي كشوف حسابات العملاء.'
          : `يوجد فارق بين دفتر الأستاذ وكشوف العملاء بقيمة (${plainAmount(control.difference, currency)}).`,
    },
    revenueReconciliation: { ...revenue, glRevenueMovement, invoicedNetRevenue },
    taxReconciliation: { ...tax, glVatMovement: rounded(sold.vat), invoicedTax: rounded(sold.tax) },
  }
}

type Sales = Figures & ReturnType<typeof bookedSales>

/**
 * What the ledger and the invoices say of the same sales. To add up the invoices takes several turns: where something has been
 * booked meanwhile, each half of the days is read by itself, down to a single day, which is one turn.
 */
async function salesOf(companyId: string, from: string, to: string, documents: Documents): Promise<Sales> {
  const booked = bookedSales(companyId, from, to)
  const sales = { ...(await addedUp(documents(companyId, from, to))), ...booked }
  if (from === to || isDeepStrictEqual(booked, bookedSales(companyId, from, to))) return sales
  const middle = addDays(from, Math.floor(daysBetween(from, to) / 2))
  const halves = [
    await salesOf(companyId, from, middle, documents),
    await salesOf(companyId, addDays(middle, 1), to, documents),
  ]
  const names = Object.keys(sales) as (keyof Sales)[]
  return Object.fromEntries(names.map((name) => [name, sum(halves, name, 4)])) as Sales
}

/** What the ledger says of the sales of some days, and of their tax. */
function bookedSales(companyId: string, from: string, to: string) {
  const accounts = readAccounts(companyId)
  const accountIds = accountsByCode(accounts, (code) => code === OUTPUT_VAT || REVENUE.test(code)).map(
    ({ id }) => id,
  )
  const moved = (types: EntryTypes) => accountMovements(companyId, { from, to, types, accountIds })
  const vatOf = (movements: ReturnType<typeof moved>) =>
    sumByCode(accounts, movements, (code) => code === OUTPUT_VAT)
  // The closing of a year empties the accounts of the sales, which have taken place all the same.
  const open = moved({ except: ['CLOSING'] })
  const vat = vatOf(open)
  // What is paid to the tax office stands on the other side of the account.
  const pastDocuments = vatOf(moved({ except: DOCUMENTS })).credit - creditTakenBack(companyId, from, to)
  const revenueOf = (movements: ReturnType<typeof moved>) =>
    onSide(
      'CREDIT',
      sumByCode(accounts, movements, (code) => REVENUE.test(code)),
    )
  const undone = undoneElsewhere(companyId, from, to)
  return {
    // What was sold before the books were opened has no invoices in them.
    revenue: revenueOf(moved({ except: ['CLOSING', 'OPENING'] })),
    undoneRevenue: revenueOf(undone),
    undoneVat: onSide('CREDIT', vatOf(undone)),
    vat: onSide('CREDIT', vat),
    creditedVat: vat.credit,
    documentedVat: onSide('CREDIT', vatOf(moved({ only: SALES }))) + pastDocuments,
    taxOfReturns: taxOfReturns(companyId, from, to),
  }
}

/** Documents have been booked in several ways; the ledger agrees if it holds any of them. */
const comparisons = (ledger: readonly number[], books: readonly number[], decimals: number): ComparedPair[] =>
  ledger.flatMap((booked) => books.map((documented) => comparePair(booked, documented, decimals)))

const comparePair = (comparedLedger: number, comparedDocuments: number, decimals: number): ComparedPair => ({
  ...compareControl(comparedLedger, comparedDocuments, decimals),
  comparedLedger,
  comparedDocuments,
})

const isReconciled = ({ status }: Pick<ComparedPair, 'status'>): boolean => status === 'RECONCILED'

/** The comparison that agrees. Where none does, the first says by how much. */
const agreeing = (all: readonly ComparedPair[]): ComparedPair =>
  all.find(isReconciled) ?? (all[0] as ComparedPair)

/** The tax of the ledger against that of the documents. What lines say of it comes last, and only if they have been read. */
function taxPairs(sold: Sales, decimals: number): ComparedPair[] {
  const { vat, creditedVat, tax = 0, taxAfterDiscount } = sold
  const rounded = (amount: number) => round(amount, decimals)
  const documented = comparePair(
    rounded(sold.documentedVat - sold.undoneVat),
    rounded(rounded(tax) - sold.taxOfReturns),
    decimals,
  )
  const pairs = comparisons(
    [rounded(vat), rounded(creditedVat)],
    [rounded(tax), rounded(taxAfterDiscount ?? 0)],
    decimals,
  )
  return [documented, ...(taxAfterDiscount === undefined ? pairs.slice(0, 1) : pairs)]
}

interface DiscountedInvoice {
  discount: number
  subtotal: number
  /** What the lines themselves say. */
  line_discount: number
  line_tax: number
}

/** What the invoices of some days that are in the books add up to, part by part. */
type Documents = (companyId: string, from: string, to: string) => Iterable<Figures>

const ofDays = (companyId: string, from: string, to: string): SqlClause => ({
  sql: 'company_id = ? AND invoice_date BETWEEN ? AND ?',
  params: [companyId, from, to],
})

/** So many are added up at once, with the others of the last day. */
const INVOICES_IN_TURN = 10_000

function* invoicesOf(companyId: string, from: string, to: string): Generator<Figures> {
  const isBooked = inList('status', BOOKED_INVOICE)
  let done = ''
  do {
    const until = (last: string) =>
      and(ofDays(companyId, done || from, last), { sql: 'invoice_date <> ?', params: [done] })
    const left = until(to)
    const next = db.get<{ day: string }>(
      `SELECT invoice_date AS day FROM sales_invoices WHERE ${left.sql} ORDER BY day LIMIT 1 OFFSET ?`,
      ...left.params,
      INVOICES_IN_TURN,
    )
    const last = next?.day ?? to
    yield sumsOf(and(until(last), isBooked))
    done = last
  } while (done < to)
}

/** The same, and the tax that their lines say. */
const invoicesWithLines: Documents = (companyId, from, to) =>
  new LongList({
    table: 'sales_invoices invoice',
    by: 'invoice.invoice_date',
    scope: ofDays(companyId, from, to),
    filters: [inList('status', BOOKED_INVOICE)],
    read: readDiscounted,
    sums(where) {
      const decimals = bookDecimals(companyId)
      const { discounted, taxed } = taxOfLines(where, decimals)
      const invoices = discounted ? readDiscounted(where) : []
      const taxAfterDiscount = taxed + sum(invoices, (invoice) => taxWithoutDiscount(invoice, decimals), 4)
      return { ...sumsOf(where), taxAfterDiscount }
    },
  }).figures()

const sumsOf = ({ sql, params }: SqlClause) =>
  db.get(
    `SELECT TOTAL(total_amount - tax_amount) AS net, TOTAL(tax_amount) AS tax,
       TOTAL(total_amount - tax_amount) + TOTAL(discount_amount) AS gross
     FROM sales_invoices invoice WHERE ${sql}`,
    ...params,
  ) as Record<'net' | 'gross' | 'tax', number>

const TAXED = `SELECT invoice.discount_amount AS discount, subtotal, TOTAL(line.discount_amount) AS line_discount,
    IIF(COUNT(line.id), TOTAL(line.tax_amount), invoice.tax_amount) AS line_tax
  FROM sales_invoices invoice LEFT JOIN sales_invoice_lines line ON line.invoice_id = invoice.id`

/** That of discounted invoices is left to `taxWithoutDiscount`. Most have no discount, and need no look at each of them. */
const taxOfLines = ({ sql, params }: SqlClause, decimals: number) =>
  db.get(
    `SELECT TOTAL(IIF(discount > 0, 0, MAX(0, ${ROUNDED('line_tax', '?')}))) AS taxed, TOTAL(discount > 0) AS discounted
     FROM (${TAXED} WHERE ${sql} GROUP BY invoice.rowid)`,
    10 ** decimals,
    10 ** decimals,
    ...params,
  ) as Record<'taxed' | 'discounted', number>

const readDiscounted = ({ sql, params }: SqlClause): DiscountedInvoice[] =>
  db.all<DiscountedInvoice>(
    `${TAXED} WHERE (${sql}) AND invoice.discount_amount > 0 GROUP BY invoice.rowid`,
    ...params,
  )

/** The tax of the lines without its share in the discount of the whole invoice. */
function taxWithoutDiscount(invoice: DiscountedInvoice, decimals: number): number {
  const { discount, line_discount: lineDiscounts, line_tax: lineTaxes, subtotal } = invoice
  const { tax } = discountShare({ subtotal, discount, lineDiscounts, lineTaxes }, decimals)
  return Math.max(0, round(lineTaxes - tax, decimals))
}

/**
 * Entries that were reversed, and what reverses them, have booked no tax in the end. Few are, so the search begins with
 * them (a CROSS JOIN keeps its order) and not with all lines of the account.
 */
function creditTakenBack(companyId: string, from: string, to: string): number {
  const documented = inList('reversed.reference_type', [...DOCUMENTS, 'REVERSAL'])
  const found = db.get<{ credit: number }>(
    `SELECT TOTAL(line.credit) AS credit
     FROM journal_entries reversed
     CROSS JOIN journal_entries entry ON entry.id IN (reversed.id, reversed.reversal_entry_id)
     CROSS JOIN journal_lines line ON line.entry_id = entry.id
     JOIN accounts account ON account.id = line.account_id AND ${KNOWN_CODE('account')} = ?
     WHERE reversed.reversal_entry_id > '' AND +reversed.company_id = ? AND entry.date BETWEEN ? AND ?
       AND (${documented.sql}) IS NOT TRUE`,
    OUTPUT_VAT,
    companyId,
    from,
    to,
    ...documented.params,
  )
  return found?.credit ?? 0
}

/**
 * What is left in some days of documents that were undone on a day outside of them, or the other way round: such as December's
 * invoice that is voided in January. Their documents count in none.
 */
const undoneElsewhere = (companyId: string, from: string, to: string): Map<string, Movement> => {
  const documented = inList('reversed.reference_type', SALES)
  return movementsByAccount({
    sql: `je.id IN (
      SELECT IIF(reversed.date BETWEEN ? AND ?, reversed.id, reversal.id)
      FROM journal_entries reversed CROSS JOIN journal_entries reversal ON reversal.id = reversed.reversal_entry_id
      WHERE reversed.reversal_entry_id > '' AND +reversed.company_id = ? AND (${documented.sql}) IS TRUE
        AND (reversed.date BETWEEN ? AND ?) <> (reversal.date BETWEEN ? AND ?))`,
    params: [from, to, companyId, ...documented.params, from, to, from, to],
  })
}

const taxOfReturns = (companyId: string, from: string, to: string): number =>
  db.get<{ tax: number }>(
    `SELECT TOTAL(tax_amount) AS tax FROM sales_returns
     WHERE company_id = ? AND status = 'POSTED' AND return_date BETWEEN ? AND ?`,
    companyId,
    from,
    to,
  )?.tax ?? 0
