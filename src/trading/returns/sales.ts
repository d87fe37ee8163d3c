import {
  ensureAllowedDiscountAccount,
  ensureCogsPostingAccount,
  ensureSalesReturnsPostingAccount,
} from '../../ledger/chart/guaranteed.ts'
import type { DocumentLine } from '../entries.ts'
import { taxAccount } from '../parties.ts'
import { SIDES } from '../sides.ts'
import { inventoryAccount } from '../warehouses.ts'
import type { ReturnAnswer, ReturnLineAnswer } from './reading.ts'
import type { ReturnFacts, ReturnRules } from './rules.ts'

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
  unitCosts: () => unitCost,
  entryLines,
}

function unitCost({ unit_cost, current_product_cost }: ReturnLineAnswer): number {
  return unit_cost || current_product_cost || 0
}

function entryLines(
  companyId: string,
  returned: ReturnAnswer,
  { partyAccount, warehouseId, worth }: ReturnFacts,
): DocumentLine[] {
  const { return_number: number, subtotal, tax_amount, total_amount, discount_amount } = returned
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
      absorbsRounding: true,
    },
    {
      account: () => ensureAllowedDiscountAccount(companyId),
      credit: discount_amount,
      memo: `عكس خصم مسموح به لمردود مبيعات رقم ${number}`,
    },
    {
      account: () => inventoryAccount(companyId, warehouseId),
      debit: worth,
      memo: `إرجاع مخزني لمردود مبيعات رقم ${number}`,
    },
    {
      account: () => ensureCogsPostingAccount(companyId),
      credit: worth,
      memo: `تخفيض تكلفة البضاعة المباعة لمردود مبيعات رقم ${number}`,
    },
  ]
}
