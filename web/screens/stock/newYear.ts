import type { ProductAnswer } from '../../../src/stock/products/products.ts'
import { moduleData } from '../../frame/index.ts'
import { type Html, html } from '../../kit/index.ts'
import { session } from '../../shell/session.ts'

/** A new year begins without goods, and nobody should believe that his are lost. The first year has nothing to say. */
export function aboutNewYear(): string {
  const year = session.currentEffectiveFiscalYear
  return year?.follows_another
    ? `تبدأ كل سنة مالية (المعروضة: ${year.name}) ببضاعة تُدخل بسند إضافة؛ أرصدة السنوات السابقة محفوظة في سنواتها.`
    : ''
}

/** The same beside the search for products, as long as the goods of some lie in another year. */
export function goodsElsewhere(): Html {
  const products = (moduleData.products ?? []) as readonly ProductAnswer[]
  const areElsewhere = products.some((product) => !product.stock_quantity && product.raw_stock_quantity > 0)
  const text = areElsewhere && aboutNewYear()
  return html`${text && html`<p class="toolbar-line text-soft">${text}</p>`}`
}

/** Said of a product that lies in its warehouse since last year, and that no receipt has brought into this one. */
export const leftOverText = (quantity: number): string =>
  `بقي منه ${quantity} من السنة المالية السابقة ولم يُدخل إلى هذه السنة بعد`
