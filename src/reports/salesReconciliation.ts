import { sum } from '../../core/aggregates.ts'
import { addDays } from '../../core/dates.ts'
import { type DiscountedInvoice, discountShare } from '../../core/invoice.ts'
import { POSTED_INVOICE } from '../../core/invoiceStates.ts'
import { round } from '../../core/numbers.ts'
import { db } from '../db/connections.ts'
import type { Figures } from '../db/longList.ts'
import { and, inList, type SqlClause } from '../db/sql.ts'
import { sumInTurns, yieldToOthers } from '../http/turns.ts'
import { readAccounts } from '../ledger/chart/accountList.ts'
import { type Account, KNOWN_CODE } from '../ledger/chart/accounts.ts'
import { accountMovements, type EntryTypes } from '../ledger/journal/days.ts'
import { type Movement, movementsByAccount } from '../ledger/journal/scope.ts'
import { SIDES } from '../trading/sides.ts'
import { compareControl, onSide, plainAmount } from './amounts.ts'
import { controlAccounts } from './controls.ts'
import { accountsByCode, sumByCode } from './movements.ts'
import { partyTotals } from './reconciliationAudit.ts'
import type { ComparedPair, SalesReport } from './types.ts'

/** Sales accounts, without those for returns (411001) and allowed discounts (411002). */
const REVENUE = /^411(?!00[12]$)/
/** Output VAT. Charts without an account for input VAT deduct it from this one. */
const OUTPUT_VAT = '233002'
const SALES = ['SALES', 'SALES_INVOICE', 'SALES_RETURN']
/**
 * Entry types that count as documented. Opening and closing entries are included, because they contain no tax
 * of the period.
 */
const DOCUMENTED_TYPES = [...SALES, 'PURCHASE', 'PURCHASE_INVOICE', 'PURCHASE_RETURN', 'OPENING', 'CLOSING']

interface SalesScope {
  from: string
  to: string
  currency: string
  decimals: number
}

/**
 * Compares the ledger with customer balances and invoices. Always covers the whole company, whatever the
 * report's filters.
 */
export async function reconcileSales(
  companyId: string,
  { from, to, currency, decimals }: SalesScope,
): Promise<SalesReport['reconciliation']> {
  const rounded = (amount: number | undefined) => round(amount, decimals)
  await yieldToOthers()
  // No other request is served between these reads, so that the compared figures belong together.
  const { total: subsidiaryTotal, ...control } = controlAccounts(companyId, decimals).compare(
    '122',
    'DEBIT',
    partyTotals(companyId, SIDES.sales).total,
  )

  await yieldToOthers()
  const salesOf = (sumInvoices: (where: SqlClause) => Figures) =>
    sumInTurns(salesByDays(companyId, from, to, sumInvoices)) as Promise<Sales>
  const invoiced = await salesOf(sumsOf)
  // Invoice totals nearly always agree with the ledger. Reading the lines takes several times as long, so
  // this is done only if the totals differ.
  const agrees = taxPairs(invoiced, decimals).some(isReconciled)
  const sold = agrees
    ? invoiced
    : await salesOf((where) => ({ ...sumsOf(where), taxAfterDiscount: taxOfLines(where, decimals) }))
  const glRevenueMovement = rounded(sold.revenue)
  const invoicedNetRevenue = rounded(sold.net)
  const revenue = comparisons(
    [rounded(sold.revenue - sold.undoneRevenue)],
    [rounded(sold.gross), invoicedNetRevenue],
    decimals,
  ).reduce((a, b) => (b.difference < a.difference ? b : a))

  const tax = firstAgreeing(taxPairs(sold, decimals))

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

/** Invoices that are read in one step. A step may contain more, because its last day is completed. */
const INVOICES_PER_STEP = 5000

/**
 * Yields the sales according to the ledger and to invoices, in parts that must be added up. Each part reads both for the
 * same days, so that they belong together even if something is posted between two parts.
 */
function* salesByDays(
  companyId: string,
  from: string,
  to: string,
  sumInvoices: (where: SqlClause) => Figures,
): Generator<Figures> {
  const accounts = readAccounts(companyId)
  let last = ''
  do {
    const first = last ? addDays(last, 1) : from
    const left = ofDays(companyId, first, to)
    const next = db.get<{ day: string }>(
      `SELECT DATE(invoice_date) AS day FROM sales_invoices WHERE ${left.sql} ORDER BY invoice_date LIMIT 1 OFFSET ?`,
      ...left.params,
      INVOICES_PER_STEP,
    )
    last = next?.day ?? to
    const posted = and(ofDays(companyId, first, last), inList('status', POSTED_INVOICE))
    yield { ...sumInvoices(posted), ...bookedSales(companyId, accounts, first, last) }
  } while (last < to)
}

const ofDays = (companyId: string, from: string, to: string): SqlClause => ({
  sql: 'company_id = ? AND invoice_date BETWEEN ? AND ?',
  params: [companyId, from, to],
})

function bookedSales(companyId: string, accounts: readonly Account[], from: string, to: string) {
  const accountIds = accountsByCode(accounts, (code) => code === OUTPUT_VAT || REVENUE.test(code)).map(
    ({ id }) => id,
  )
  const moved = (types: EntryTypes) => accountMovements(companyId, { from, to, types, accountIds })
  const vatOf = (movements: ReturnType<typeof moved>) =>
    sumByCode(accounts, movements, (code) => code === OUTPUT_VAT)
  // Closing entries empty the revenue accounts, so they are left out.
  const open = moved({ except: ['CLOSING'] })
  const vat = vatOf(open)
  // Only credits count, because payments to the tax office are debits.
  const vatWithoutDocument =
    vatOf(moved({ except: DOCUMENTED_TYPES })).credit - reversedVatCredit(companyId, from, to)
  const revenueOf = (movements: ReturnType<typeof moved>) =>
    onSide(
      'CREDIT',
      sumByCode(accounts, movements, (code) => REVENUE.test(code)),
    )
  const undone = halfCancelledSales(companyId, from, to)
  return {
    // Opening entries contain earlier sales, which have no invoices here.
    revenue: revenueOf(moved({ except: ['CLOSING', 'OPENING'] })),
    undoneRevenue: revenueOf(undone),
    undoneVat: onSide('CREDIT', vatOf(undone)),
    vat: onSide('CREDIT', vat),
    creditedVat: vat.credit,
    documentedVat: onSide('CREDIT', vatOf(moved({ only: SALES }))) + vatWithoutDocument,
    taxOfReturns: taxOfReturns(companyId, from, to),
  }
}

/**
 * Compares all pairs. Documents have been posted in different ways over time, so one matching pair is enough.
 */
const comparisons = (ledger: readonly number[], books: readonly number[], decimals: number): ComparedPair[] =>
  ledger.flatMap((booked) => books.map((documented) => comparePair(booked, documented, decimals)))

const comparePair = (comparedLedger: number, comparedDocuments: number, decimals: number): ComparedPair => ({
  ...compareControl(comparedLedger, comparedDocuments, decimals),
  comparedLedger,
  comparedDocuments,
})

const isReconciled = ({ status }: Pick<ComparedPair, 'status'>): boolean => status === 'RECONCILED'

/** The first pair that agrees, or else the first one, which shows the difference. */
const firstAgreeing = (all: readonly ComparedPair[]): ComparedPair =>
  all.find(isReconciled) ?? (all[0] as ComparedPair)

/**
 * Pairs of tax amounts from the ledger and from documents. The tax of invoice lines is compared last, and
 * only if it has been read.
 */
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

const sumsOf = ({ sql, params }: SqlClause) =>
  db.get(
    `SELECT TOTAL(total_amount - tax_amount) AS net, TOTAL(tax_amount) AS tax,
       TOTAL(total_amount - tax_amount) + TOTAL(discount_amount) AS gross
     FROM sales_invoices invoice WHERE ${sql}`,
    ...params,
  ) as Record<'net' | 'gross' | 'tax', number>

/** The tax of the invoice lines, less the part that the discounts of the invoices take off. */
function taxOfLines({ sql, params }: SqlClause, decimals: number): number {
  const invoices = db.all<DiscountedInvoice>(
    `SELECT invoice.discount_amount AS discount, subtotal, TOTAL(line.discount_amount) AS lineDiscounts,
       IIF(COUNT(line.id), TOTAL(line.tax_amount), invoice.tax_amount) AS lineTaxes
     FROM sales_invoices invoice LEFT JOIN sales_invoice_lines line ON line.invoice_id = invoice.id
     WHERE ${sql} GROUP BY invoice.rowid`,
    ...params,
  )
  const taxOf = (invoice: DiscountedInvoice) =>
    Math.max(0, round(invoice.lineTaxes - discountShare(invoice, decimals).tax, decimals))
  return sum(invoices, taxOf, 4)
}

/**
 * VAT credits of reversed entries and their reversals, which amount to no tax. Few entries are reversed, so
 * the query starts with them instead of all lines of the account. CROSS JOIN keeps that order.
 */
function reversedVatCredit(companyId: string, from: string, to: string): number {
  const documented = inList('reversed.reference_type', [...DOCUMENTED_TYPES, 'REVERSAL'])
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
 * Movements of cancelled sales documents where only the original or only the reversal lies within the dates,
 * such as a December invoice that was voided in January. Cancelled documents count in no month, so the ledger
 * has to leave out these movements.
 */
const halfCancelledSales = (companyId: string, from: string, to: string): Map<string, Movement> => {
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
