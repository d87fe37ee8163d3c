import { sum } from '../../../core/aggregates.ts'
import { safeAdd } from '../../../core/numbers.ts'
import { bookDecimals } from '../../company/localization.ts'
import type { Ctx } from '../../http/context.ts'
import { type Account, getOrCreateAccount } from '../../ledger/chart/accounts.ts'
import { ensureAllowedDiscountAccount, ensureCogsPostingAccount } from '../../ledger/chart/guaranteed.ts'
import { resolveFiscalYearIdForDate } from '../../ledger/fiscal/context.ts'
import type { DocumentLine } from '../entries.ts'
import { firstAccount, partyAccount, taxAccount } from '../parties.ts'
import { SIDES } from '../sides.ts'
import { inventoryAccount } from '../warehouses.ts'
import { goodsOf, moveLine, packsIn, productOf, updateLeavingQuantity } from './goods.ts'
import type { Invoice, InvoiceLine } from './invoices.ts'
import { portionsOut } from './portions.ts'
import type { GoodsBack, InvoiceRules } from './rules.ts'

export const SALES_INVOICES: InvoiceRules = {
  priceFields: ['unit_price'],
  unnamedLine: 'منتج / خدمة مبيعات',
  numberPrefix: 'invoicePrefix',
  texts: {
    warehouse: 'مخزن الصرف',
    missing: 'Sales invoice not found.',
    posted: 'الفاتورة مرحلة بالفعل.',
    paidAtCreation: (number) => `تحصيل فوري عند إصدار الفاتورة رقم ${number}`,
    paidAtPosting: (number) => `تحصيل عند ترحيل الفاتورة رقم ${number}`,
    goodsVoided: (number) => `إرجاع مخزني لإلغاء فاتورة مبيعات ${number}`,
    entryVoided: (number) => `عكس القيد لإلغاء الفاتورة ${number}`,
  },
  moveGoods: issueGoods,
  prepareGoodsToReturn,
  entryLines,
}

function issueGoods(ctx: Ctx, invoice: Invoice, lines: readonly InvoiceLine[]): number {
  const { invoice_number: number, invoice_date: date } = invoice
  const yearId = resolveFiscalYearIdForDate(ctx.companyId, date)
  const costs = goodsOf(lines).map((sold) => {
    const line = updateLeavingQuantity(invoice, sold)
    const { cost_price: unitCost } = productOf(ctx, line)
    return moveLine(ctx, invoice, line, {
      type: 'OUT',
      referenceType: SIDES.sales.invoices.type,
      unitCost,
      notes: `صرف مخزني مبيعات بموجب الفاتورة رقم ${number}${packsIn(line)}`,
      date,
      yearId,
    })
  })
  return sum(costs, undefined, bookDecimals(ctx.companyId))
}

/** Returned goods keep the cost at which they left. */
function prepareGoodsToReturn(_ctx: Ctx, invoice: Invoice, date: string): GoodsBack[] {
  return portionsOut(invoice).map(({ productId, warehouseId, quantity, unitCost, moveId }) => {
    return { productId, warehouseId, quantity, unitCost, date, undoes: moveId }
  })
}

function entryLines(companyId: string, invoice: Invoice, cost: number): DocumentLine[] {
  const { invoice_number: number, total_amount: total, discount_amount: discount, tax_amount: tax } = invoice
  return [
    {
      account: () => partyAccount(companyId, SIDES.sales, invoice.customer_id),
      debit: total,
      memo: `استحقاق عميل فاتورة رقم ${number}`,
      isAlwaysWritten: true,
    },
    {
      account: () => ensureAllowedDiscountAccount(companyId),
      debit: discount,
      memo: `خصم مسموح به فاتورة مبيعات رقم ${number}`,
    },
    {
      account: () => revenueAccount(companyId),
      // Before discounts and without tax, whether or not the prices include it.
      credit: safeAdd(total, discount, -tax),
      memo: `إيرادات مبيعات فاتورة رقم ${number}`,
      isAlwaysWritten: true,
    },
    {
      account: () => taxAccount(companyId, SIDES.sales),
      credit: tax,
      memo: `ضريبة مبيعات فاتورة رقم ${number}`,
    },
    {
      account: () => ensureCogsPostingAccount(companyId),
      debit: cost,
      memo: `تكلفة بضاعة مباعة فاتورة رقم ${number}`,
    },
    {
      account: () => inventoryAccount(companyId, invoice.warehouse_id),
      credit: cost,
      memo: `صرف مخزني فاتورة مبيعات رقم ${number}`,
    },
  ]
}

const revenueAccount = (companyId: string): Account =>
  firstAccount(companyId, ['411000', '411', '4010'], () =>
    getOrCreateAccount(companyId, {
      code: '411000',
      name_ar: 'مبيعات المنتجات والبضائع',
      type: 'REVENUE',
      category: 'OPERATING_REVENUE',
    }),
  )
