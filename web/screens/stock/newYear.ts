import type { ProductAnswer } from '../../../src/stock/products/products.ts'
import { moduleData } from '../../frame/index.ts'
import { type Html, html } from '../../kit/index.ts'
import { session } from '../../shell/session.ts'

/**
 * Explains why stock is 0 at the start of a fiscal year that follows another: receipts have to bring the goods in.
 * Empty for the first year.
 */
export function newYearNote(): string {
  const year = session.currentEffectiveFiscalYear
  return year?.follows_another
    ? `تبدأ كل سنة مالية (المعروضة: ${year.name}) ببضاعة تُدخل بسند إضافة؛ أرصدة السنوات السابقة محفوظة في سنواتها.`
    : ''
}

/** The same explanation in the toolbar of the product list, while some product has stock in another year only. */
export function otherYearStockNote(): Html {
  const products = (moduleData.products ?? []) as readonly ProductAnswer[]
  const areElsewhere = products.some((product) => !product.stock_quantity && product.raw_stock_quantity > 0)
  const text = areElsewhere && newYearNote()
  return html`${text && html`<p class="toolbar-line text-soft">${text}</p>`}`
}

/** Stock that last year has left in a warehouse and that no receipt has brought into this year. */
export const leftOverText = (quantity: number): string =>
  `بقي منه ${quantity} من السنة المالية السابقة ولم يُدخل إلى هذه السنة بعد`
