import { sum } from '../../../core/aggregates.ts'
import { round } from '../../../core/numbers.ts'
import { bookDecimals } from '../../company/localization.ts'
import { db } from '../../db/connections.ts'
import type { Ctx } from '../../http/context.ts'
import { ensureCogsPostingAccount, ensureReceivedDiscountAccount } from '../../ledger/chart/guaranteed.ts'
import { resolveFiscalYearIdForDate } from '../../ledger/fiscal/context.ts'
import type { JournalEntry } from '../../ledger/journal/writer.ts'
import { COST_DECIMALS } from '../../stock/costByMoves.ts'
import { lastMoveOf } from '../../stock/days.ts'
import { productsMovedBy } from '../../stock/products/goods.ts'
import { causeOf, type ExpectedDifference, expectDifference } from '../../stock/transactionChanges.ts'
import type { DocumentLine } from '../entries.ts'
import { partyAccount, taxAccount } from '../parties.ts'
import { SIDES } from '../sides.ts'
import { inventoryAccount } from '../warehouses.ts'
import { type GoodsLine, goodsOf, moveLine, packsIn, productOf, quantityOf } from './goods.ts'
import { type Invoice, type InvoiceLine, linesOf } from './invoices.ts'
import { bookedAmounts, landedUnitCosts } from './landedCost.ts'
import type { GoodsBack, InvoiceRules } from './rules.ts'

export const PURCHASE_INVOICES: InvoiceRules = {
  priceFields: ['unit_cost', 'unit_price', 'unitCost'],
  unnamedLine: 'بند مشتريات / مواد خام',
  numberPrefix: 'purchasePrefix',
  texts: {
    warehouse: 'مخزن الاستلام',
    missing: 'Purchase invoice not found.',
    posted: 'فاتورة المشتريات مرحلة بالفعل.',
    paidAtCreation: (number) => `سداد فوري عند إنشاء فاتورة المشتريات رقم ${number}`,
    paidAtPosting: (number) => `سداد للمورد عند ترحيل الفاتورة رقم ${number}`,
    goodsVoided: (number) => `إخراج مخزني لإلغاء فاتورة مشتريات ${number}`,
    entryVoided: (number) => `عكس القيد لإلغاء فاتورة المشتريات ${number}`,
  },
  moveGoods: receiveGoods,
  prepareGoodsToReturn,
  entryLines,
}

function receiveGoods(ctx: Ctx, invoice: Invoice, lines: readonly InvoiceLine[]): number {
  const { invoice_number: number, invoice_date: date } = invoice
  const yearId = resolveFiscalYearIdForDate(ctx.companyId, date)
  const unitCosts = landedUnitCosts(invoice, lines)
  for (const line of goodsOf(lines)) {
    const unitCost = unitCosts.get(line) as number
    moveLine(ctx, invoice, line, {
      type: 'IN',
      referenceType: SIDES.purchases.invoices.type,
      unitCost,
      notes: `إضافة مخزنية بموجب فاتورة مشتريات رقم ${number}${packsIn(line)}`,
      date,
      yearId,
    })
  }
  if (invoice.discount_amount > 0) {
    const { goods } = bookedAmounts(invoice, lines)
    expectDifference(causeOf(ctx, date), discountDifference(invoice, -bookedAboveCost(goods, invoice)))
  }
  return 0
}

function prepareGoodsToReturn(ctx: Ctx, invoice: Invoice, day: string): GoodsBack[] {
  const costs = receivedUnitCosts(ctx.companyId, invoice.id)
  const difference = costs.size > 0 && discountToReverse(invoice)
  if (difference) expectDifference(causeOf(ctx, day), difference)
  return linesWithMovedGoods(invoice, linesOf(SIDES.purchases, invoice.id))
    .filter((line) => quantityOf(line) > 0)
    .map((line) => {
      const { product_id: productId } = line
      const goods = { productId, warehouseId: line.warehouse_id || invoice.warehouse_id }
      return {
        ...goods,
        quantity: quantityOf(line),
        unitCost: costs.get(productId) ?? productOf(ctx, line).cost_price,
        date: day,
        undoes: lastMoveOf(ctx.companyId, invoice.id, goods),
      }
    })
}

/** The lines that have actually moved goods, whether or not the product is a service by now. */
function linesWithMovedGoods({ company_id, id }: Invoice, lines: readonly InvoiceLine[]): GoodsLine[] {
  const moved = productsMovedBy(company_id, id)
  return lines.filter((line): line is GoodsLine => moved.has(line.product_id))
}

/**
 * How much less the goods of an invoice have cost than the amount booked for them. Discounts are the reason: they have
 * their own account.
 */
const bookedAboveCost = (booked: number, { company_id, id }: Invoice): number =>
  round(booked - sum(receivedGoods(company_id, id), 'value', 4), bookDecimals(company_id))

function discountDifference(invoice: Invoice, worth: number): ExpectedDifference {
  const { company_id, warehouse_id, invoice_number } = invoice
  return {
    worth,
    inventoryAccountId: inventoryAccount(company_id, warehouse_id).id,
    against: {
      accountId: ensureReceivedDiscountAccount(company_id).id,
      memo: `خصم من تكلفة البضاعة لفاتورة المشتريات رقم ${invoice_number}`,
    },
  }
}

/**
 * The difference that discounts made between the goods and their inventory account, to be taken back when the purchase
 * is undone. If an earlier version has booked it as cost of sales, this needs nothing here.
 */
function discountToReverse(invoice: Invoice): ExpectedDifference | undefined {
  const { id, company_id, warehouse_id, discount_amount } = invoice
  const lines = linesOf(SIDES.purchases, id)
  const { goods, nonStock } = bookedAmounts(invoice, lines, linesWithMovedGoods(invoice, lines))
  const entry = db.get<Pick<JournalEntry, 'discount_kept_in'>>(
    `SELECT discount_kept_in FROM journal_entries
     WHERE company_id = ? AND reference_id = ? AND reference_type = ? AND status = 'POSTED'`,
    company_id,
    id,
    SIDES.purchases.invoiceEntry,
  )
  if (entry?.discount_kept_in === 'INVENTORY')
    return {
      worth: bookedAboveCost(goods + nonStock, invoice),
      inventoryAccountId: inventoryAccount(company_id, warehouse_id).id,
    }
  return discount_amount > 0 && !entry?.discount_kept_in
    ? discountDifference(invoice, bookedAboveCost(goods, invoice))
    : undefined
}

/**
 * The quantity and value that a purchase has brought in, by product. The unary plus keeps SQLite from reading all moves
 * of the company in the order of the product index.
 */
export const receivedGoods = (companyId: string, invoiceId: string) =>
  db.all<{ productId: string; quantity: number; value: number }>(
    `SELECT product_id AS productId, SUM(quantity) AS quantity, SUM(quantity * unit_cost) AS value FROM stock_moves
     WHERE company_id = ? AND reference_type = ? AND reference_id = ? GROUP BY +product_id`,
    companyId,
    SIDES.purchases.invoices.type,
    invoiceId,
  )

/**
 * The unit cost at which a purchase has brought in each product, including freight, customs and discounts. Returned
 * goods leave at this cost, even if the supplier refunds another amount.
 */
export const receivedUnitCosts = (companyId: string, invoiceId: string): Map<string, number> =>
  new Map(
    receivedGoods(companyId, invoiceId).map(({ productId, quantity, value }) => [
      productId,
      round(value / quantity, COST_DECIMALS),
    ]),
  )

function entryLines(companyId: string, invoice: Invoice): DocumentLine[] {
  const { invoice_number: number, total_amount: total, discount_amount: discount, tax_amount: tax } = invoice
  const { goods, nonStock } = bookedAmounts(invoice, linesOf(SIDES.purchases, invoice.id))
  return [
    {
      account: () => inventoryAccount(companyId, invoice.warehouse_id),
      // Includes freight and customs. Discounts are credited separately below.
      debit: goods,
      memo: `إضافة مخزنية بموجب فاتورة مشتريات رقم ${number}`,
      isAlwaysWritten: !nonStock,
    },
    {
      account: () => ensureCogsPostingAccount(companyId),
      debit: nonStock,
      memo: `خدمات ومصروفات بموجب فاتورة مشتريات رقم ${number}`,
    },
    {
      account: () => taxAccount(companyId, SIDES.purchases),
      debit: tax,
      memo: `ضريبة مدخلات فاتورة مشتريات رقم ${number}`,
    },
    {
      account: () => ensureReceivedDiscountAccount(companyId),
      credit: discount,
      memo: `خصم مكتسب بموجب فاتورة مشتريات رقم ${number}`,
    },
    {
      account: () => partyAccount(companyId, SIDES.purchases, invoice.supplier_id),
      credit: total,
      memo: `استحقاق مورد فاتورة مشتريات رقم ${number}`,
      isAlwaysWritten: true,
    },
  ]
}
