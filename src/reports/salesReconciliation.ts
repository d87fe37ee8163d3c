import { sum } from '../../core/aggregates.ts'
import { discountShare } from '../../core/invoice.ts'
import { BOOKED_INVOICE } from '../../core/invoiceStates.ts'
import { round } from '../../core/numbers.ts'
import { bookDecimals } from '../company/localization.ts'
import { db } from '../db/connections.ts'
import { LongList } from '../db/longList.ts'
import { inList, type SqlClause } from '../db/sql.ts'
import { totalsOf } from '../http/turns.ts'
import { readAccounts } from '../ledger/chart/tree.ts'
import { owedWithoutParty } from '../trading/parties.ts'
import { SIDES } from '../trading/sides.ts'
import { compareControl, onSide, plainAmount } from './amounts.ts'
import { controlAccounts } from './controls.ts'
import { sumByCode, sumLines } from './journal.ts'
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
  customers: readonly { balance: number }[]
}

/** Sets the ledger against what customers owe and what has been invoiced, of the whole company whatever is listed. */
export async function reconcileSales(
  companyId: string,
  { from, to, currency, decimals, customers }: Sold,
): Promise<SalesReport['reconciliation']> {
  const rounded = (amount: number | undefined) => round(amount, decimals)
  const accounts = readAccounts(companyId)
  const { total: subsidiaryTotal, ...control } = controlAccounts(companyId, decimals).compare(
    '122',
    'DEBIT',
    sum(customers, 'balance', 4) + owedWithoutParty(companyId, SIDES.sales),
  )

  const invoiced = await totalsOf(bookedInvoices(companyId, from, to))
  // The closing of a year empties the accounts of the sales, which have taken place all the same.
  const moved = sumLines(companyId, { from, to, types: { except: ['CLOSING'] } })
  const glRevenueMovement = rounded(
    onSide(
      'CREDIT',
      sumByCode(accounts, moved, (code) => REVENUE.test(code)),
    ),
  )
  const invoicedNetRevenue = rounded(invoiced.net)
  const revenue = comparisons(
    [glRevenueMovement],
    [rounded(invoiced.gross), invoicedNetRevenue],
    decimals,
  ).reduce((a, b) => (b.difference < a.difference ? b : a))

  const vatOf = (movements: typeof moved) => sumByCode(accounts, movements, (code) => code === OUTPUT_VAT)
  const vat = vatOf(moved)
  const glVatMovement = rounded(onSide('CREDIT', vat))
  const vatOfSales = onSide('CREDIT', vatOf(sumLines(companyId, { from, to, types: { only: SALES } })))
  // What is paid to the tax office stands on the other side of the account.
  const pastDocuments =
    vatOf(sumLines(companyId, { from, to, types: { except: DOCUMENTS } })).credit -
    creditTakenBack(companyId, from, to)
  const invoicedTax = rounded(invoiced.tax)
  const tax = agreeing([
    comparePair(
      rounded(vatOfSales + pastDocuments),
      rounded(invoicedTax - taxOfReturns(companyId, from, to)),
      decimals,
    ),
    ...comparisons(
      [glVatMovement, rounded(vat.credit)],
      [invoicedTax, rounded(invoiced.taxAfterDiscount)],
      decimals,
    ),
  ])

  return {
    isReconciled: [control, revenue, tax].every(({ status }) => status === 'RECONCILED'),
    customerControl: {
      ...control,
      subsidiaryTotal,
      message:
        control.status === 'RECONCILED'
          ? 'أرصدة حسابات مراقبة العملاء بدفتر الأستاذ مطابقة تماماً لإجمالي كشوف حسابات العملاء.'
          : `يوجد فارق بين دفتر الأستاذ وكشوف العملاء بقيمة (${plainAmount(control.difference, currency)}).`,
    },
    revenueReconciliation: { ...revenue, glRevenueMovement, invoicedNetRevenue },
    taxReconciliation: { ...tax, glVatMovement, invoicedTax },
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

/** The comparison that agrees. Where none does, the first says by how much. */
const agreeing = (all: readonly ComparedPair[]): ComparedPair =>
  all.find(({ status }) => status === 'RECONCILED') ?? (all[0] as ComparedPair)

interface BookedInvoice {
  net: number
  discount: number
  tax: number
  subtotal: number
  /** What the lines themselves say. */
  line_discount: number
  line_tax: number
}

/** All invoices that are in the books, with what the ledger should have of them. */
const bookedInvoices = (companyId: string, from: string, to: string) =>
  new LongList({
    table: 'sales_invoices invoice',
    by: 'invoice.invoice_date',
    scope: { sql: 'company_id = ? AND invoice_date BETWEEN ? AND ?', params: [companyId, from, to] },
    filters: [inList('status', BOOKED_INVOICE)],
    read: readBooked,
    sums: (where) => {
      const invoices = readBooked(where)
      const decimals = bookDecimals(companyId)
      return {
        net: sum(invoices, 'net', 4),
        gross: sum(invoices, ({ net, discount }) => net + discount, 4),
        tax: sum(invoices, 'tax', 4),
        taxAfterDiscount: sum(invoices, (invoice) => taxAfterDiscount(invoice, decimals), 4),
      }
    },
  })

function readBooked({ sql, params }: SqlClause): BookedInvoice[] {
  return db.all<BookedInvoice>(
    `SELECT invoice.total_amount - invoice.tax_amount AS net, invoice.discount_amount AS discount,
       invoice.tax_amount AS tax, subtotal, TOTAL(line.discount_amount) AS line_discount,
       IIF(COUNT(line.id), TOTAL(line.tax_amount), invoice.tax_amount) AS line_tax
     FROM sales_invoices invoice LEFT JOIN sales_invoice_lines line ON line.invoice_id = invoice.id
     WHERE ${sql} GROUP BY invoice.id`,
    ...params,
  )
}

/** The tax of the lines without its share in the discount of the whole invoice. */
function taxAfterDiscount(invoice: BookedInvoice, decimals: number): number {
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
     JOIN accounts account ON account.id = line.account_id AND account.code = ?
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

const taxOfReturns = (companyId: string, from: string, to: string): number =>
  db.get<{ tax: number }>(
    `SELECT TOTAL(tax_amount) AS tax FROM sales_returns
     WHERE company_id = ? AND status = 'POSTED' AND return_date BETWEEN ? AND ?`,
    companyId,
    from,
    to,
  )?.tax ?? 0
