import { sum } from '../../../core/aggregates.ts'
import { safeAdd } from '../../../core/numbers.ts'
import { bookDecimals } from '../../company/localization.ts'
import {
  ensureCogsPostingAccount,
  ensurePurchaseReturnsPostingAccount,
} from '../../ledger/chart/guaranteed.ts'
import type { DocumentLine } from '../entries.ts'
import { receivedUnitCosts } from '../invoices/purchases.ts'
import { taxAccount } from '../parties.ts'
import { SIDES } from '../sides.ts'
import { inventoryAccount } from '../warehouses.ts'
import { goodsOf } from './goods.ts'
import type { ReturnAnswer, ReturnLineAnswer } from './reading.ts'
import type { ReturnFacts, ReturnRules } from './rules.ts'

export const PURCHASE_RETURNS: ReturnRules = {
  numberPrefix: 'PR-',
  unnamedLine: 'صنف مردود مورد',
  usualReason: 'إرجاع بضاعة للمورد',
  texts: {
    noLines: 'يجب تحديد الأصناف والكميات المراد إرجاعها للمورد.',
    noQuantity: 'يجب تحديد كمية أكبر من صفر لصنف واحد على الأقل لإصدار مردود المشتريات.',
    goodsMoved: (number, invoice) => `صرف مخزني لمردود مشتريات رقم ${number} للمورد (فاتورة ${invoice})`,
    goodsMovedBack: (number) => `إدخال مخزني لعكس مردود مشتريات ${number}`,
    refunded: (number) => `استرداد نقدي فوري لمردود مشتريات رقم ${number}`,
  },
  goods: 'OUT',
  unitCosts({ company_id, original_invoice_id }) {
    const costs = receivedUnitCosts(company_id, original_invoice_id)
    return ({ product_id, current_product_cost }) =>
      costs.get(product_id as string) ?? current_product_cost ?? 0
  },
  entryLines,
}

function entryLines(
  companyId: string,
  returned: ReturnAnswer,
  { partyAccount, warehouseId }: ReturnFacts,
): DocumentLine[] {
  const { return_number: number, subtotal, tax_amount, total_amount, discount_amount, lines } = returned
  const goods = new Set<ReturnLineAnswer>(goodsOf(returned))
  const nonStock = sum(
    lines.filter((line) => !goods.has(line)),
    (line) => line.total_amount - line.tax_amount,
    bookDecimals(companyId),
  )
  return [
    {
      account: partyAccount,
      debit: total_amount,
      memo: `تخفيض استحقاق مورد بموجب مردود مشتريات رقم ${number}`,
      isAlwaysWritten: true,
    },
    {
      account: () =>
        warehouseId
          ? inventoryAccount(companyId, warehouseId)
          : ensurePurchaseReturnsPostingAccount(companyId),
      // The amount credited by the supplier, not the average cost of the goods. `settlement.ts` books the difference.
      credit: safeAdd(subtotal, -discount_amount, -nonStock),
      memo: `تخفيض مخزون لمردود مشتريات رقم ${number}`,
      isAlwaysWritten: !nonStock,
      absorbsRounding: true,
    },
    {
      account: () => ensureCogsPostingAccount(companyId),
      credit: nonStock,
      memo: `خدمات ومصروفات مستردة بموجب مردود مشتريات رقم ${number}`,
      absorbsRounding: true,
    },
    {
      account: () => taxAccount(companyId, SIDES.purchases),
      credit: tax_amount,
      memo: `عكس ضريبة مدخلات لمردود مشتريات رقم ${number}`,
    },
  ]
}
