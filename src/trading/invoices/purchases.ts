import { safeAdd } from '../../../core/numbers.ts'
import { getCompanyLocalizationConfig } from '../../company/localization.ts'
import { db } from '../../db/connections.ts'
import type { Ctx } from '../../http/context.ts'
import { ensureReceivedDiscountAccount } from '../../ledger/chart/guaranteed.ts'
import { bringInAtCost, takeOutOfCost } from '../../stock/cost.ts'
import type { DocumentLine } from '../entries.ts'
import { partyAccount, taxAccount } from '../parties.ts'
import { SIDES } from '../sides.ts'
import { inventoryAccount } from '../warehouses.ts'
import { goodsOf, moveLine, packsIn, productOf, quantityOf } from './goods.ts'
import type { Invoice, InvoiceLine } from './invoices.ts'
import { landedUnitCosts } from './landedCost.ts'
import type { InvoiceRules } from './rules.ts'

export const PURCHASE_INVOICES: InvoiceRules = {
  rates: ['unit_cost', 'unit_price', 'unitCost'],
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
  beforeGoodsBack: averageOut,
  unitCostBack: ({ unit_cost, conversion_factor }, { cost_price }) =>
    unit_cost ? unit_cost / (conversion_factor || 1) : cost_price,
  entryLines,
}

function receiveGoods(ctx: Ctx, invoice: Invoice, lines: readonly InvoiceLine[]): number {
  const { decimals } = getCompanyLocalizationConfig(ctx.companyId)
  const { invoice_number: number, invoice_date: date } = invoice
  const unitCosts = landedUnitCosts(invoice, lines, decimals)
  for (const line of goodsOf(lines)) {
    const unitCost = unitCosts.get(line) as number
    // Asked of what was there before, so that the second line of a product starts from the first.
    const goods = { productId: productOf(ctx, line).id, quantity: quantityOf(line), unitCost, date }
    bringInAtCost(ctx, { ...goods, cause: 'postPurchaseInvoice' })
    moveLine(ctx, invoice, line, {
      type: 'IN',
      reference: SIDES.purchases.invoices.type,
      unitCost,
      notes: `إضافة مخزنية بموجب فاتورة مشتريات رقم ${number}${packsIn(line)}`,
      date,
    })
  }
  return 0
}

/** Takes what an invoice has brought in out of the average cost again. */
function averageOut(ctx: Ctx, invoice: Invoice, date: string): void {
  const goods = { date, cause: 'voidPurchaseInvoice', broughtBy: invoice.id }
  for (const receipt of broughtBy(ctx.companyId, invoice.id)) takeOutOfCost(ctx, { ...receipt, ...goods })
}

/** How much of each product a purchase has brought, and what all of that had cost when it arrived. */
export const broughtBy = (companyId: string, invoiceId: string) =>
  db.all<{ productId: string; quantity: number; value: number }>(
    `SELECT product_id AS productId, SUM(quantity) AS quantity, SUM(quantity * unit_cost) AS value FROM stock_moves
     WHERE company_id = ? AND reference_type = ? AND reference_id = ? GROUP BY product_id`,
    companyId,
    SIDES.purchases.invoices.type,
    invoiceId,
  )

function entryLines(companyId: string, invoice: Invoice): DocumentLine[] {
  const { invoice_number: number, total_amount: total, discount_amount: discount, tax_amount: tax } = invoice
  return [
    {
      account: () => inventoryAccount(companyId, invoice.warehouse_id),
      // With freight and customs, and before all discounts, which have an account of their own.
      debit: safeAdd(total, discount, -tax),
      memo: `إضافة مخزنية بموجب فاتورة مشتريات رقم ${number}`,
      always: true,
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
      always: true,
    },
  ]
}
