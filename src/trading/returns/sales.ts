import { sum } from '../../../core/aggregates.ts'
import { round } from '../../../core/numbers.ts'
import { getCompanyLocalizationConfig } from '../../company/localization.ts'
import type { Account } from '../../ledger/chart/accounts.ts'
import {
  ensureAllowedDiscountAccount,
  ensureCogsPostingAccount,
  ensureSalesReturnsPostingAccount,
} from '../../ledger/chart/guaranteed.ts'
import type { DocumentLine } from '../entries.ts'
import { taxAccount } from '../parties.ts'
import { SIDES } from '../sides.ts'
import { inventoryAccount } from '../warehouses.ts'
import { goodsOf, quantityOf } from './goods.ts'
import type { ReturnAnswer, ReturnLineAnswer } from './reading.ts'
import type { ReturnRules } from './rules.ts'

export const SALES_RETURNS: ReturnRules = {
  numberPrefix: 'SR-',
  unnamedLine: 'صنف مردود',
  usualReason: 'طلب العميل إرجاع البضاعة',
  texts: {
    noLines: 'يجب تحديد الأصناف والكميات المراد إرجاعها.',
    noQuantity: 'يجب تحديد كمية أكبر من صفر لصنف واحد على الأقل لإصدار المردود.',
    goodsMoved: (number, invoice) => `إرجاع مخزني بموجب مردود مبيعات رقم ${number} (فاتورة ${invoice})`,
    goodsMovedBack: (number) => `صرف مخزني لعكس مردود مبيعات ${number}`,
    refunded: (number) => `سداد نقدي فوري لمردود مبيعات رقم ${number}`,
  },
  goods: 'IN',
  unitCost,
  entryLines,
}

function unitCost({ unit_cost, current_product_cost }: ReturnLineAnswer): number {
  return unit_cost || current_product_cost || 0
}

/** What the goods are worth in stock. */
function costOf(companyId: string, returned: ReturnAnswer): number {
  const { decimals } = getCompanyLocalizationConfig(companyId)
  const costs = goodsOf(returned).map((line) => round(quantityOf(line) * unitCost(line), decimals))
  return sum(costs, undefined, decimals)
}

function entryLines(
  companyId: string,
  returned: ReturnAnswer,
  partyAccount: Account,
  warehouseId: string | undefined,
): DocumentLine[] {
  const { return_number: number, subtotal, tax_amount, total_amount, discount_amount } = returned
  const cost = costOf(companyId, returned)
  return [
    {
      account: () => ensureSalesReturnsPostingAccount(companyId),
      debit: subtotal,
      memo: `مردود مبيعات إشعار دائن رقم ${number}`,
    },
    {
      account: () => taxAccount(companyId, SIDES.sales),
      debit: tax_amount,
      memo: `عكس ضريبة مبيعات لمردود رقم ${number}`,
    },
    {
      account: partyAccount,
      credit: total_amount,
      memo: `تخفيض حساب العميل بموجب مردود مبيعات رقم ${number}`,
      absorbs: true,
    },
    {
      account: () => ensureAllowedDiscountAccount(companyId),
      credit: discount_amount,
      memo: `عكس خصم مسموح به لمردود مبيعات رقم ${number}`,
    },
    {
      account: () => inventoryAccount(companyId, warehouseId),
      debit: cost,
      memo: `إرجاع مخزني لمردود مبيعات رقم ${number}`,
    },
    {
      account: () => ensureCogsPostingAccount(companyId),
      credit: cost,
      memo: `تخفيض تكلفة البضاعة المباعة لمردود مبيعات رقم ${number}`,
    },
  ]
}
