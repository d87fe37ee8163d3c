/** Revenue, cost and profit of each product. */
import type { ProductProfitabilityRow } from '../../../src/manufacturing/costing/profitability.ts'
import { moneyText } from '../../engines/index.ts'
import {
  callApi,
  callOnClick,
  failureCard,
  type Html,
  html,
  latest,
  render,
  renderTable,
} from '../../kit/index.ts'
import { formatProductUnit } from '../stock/units.ts'
import { GROSS_MARGIN, MARKUP } from './reports/wording.ts'

export async function renderProfitability(view: HTMLElement): Promise<void> {
  const isLatest = latest(view)
  const answer = await callApi<ProductProfitabilityRow[]>('GET', 'tenant/costing/product-profitability')
  if (!isLatest() || !view.isConnected) return
  if (!answer.ok) {
    const retry = callOnClick('switchMfgTab', 'costing')
    return render(view, failureCard(answer, retry, 'خطأ في تحميل تقارير التكاليف:'))
  }
  render(
    view,
    html`<section class="card list">
      <div class="report-box">
        <h3 class="card-title">تحليل ربحية المنتجات وهوامش الربح الفعلية (Product Profitability & Margins)</h3>
        <p class="text-soft">تعتمد الحسابات على تكلفة البضاعة المباعة الفعلية بنظام المتوسط المرجح WAC مع التمييز المحاسبي الدقيق بين هامش الربح الإجمالي ونسبة الإضافة (Markup).</p>
      </div>
      <div class="table-wrap" id="profitability-table"></div>
    </section>`,
  )
  const place = view.querySelector('#profitability-table') as HTMLElement
  renderTable(place, { rows: answer.data, drawTable, drawRow })
}

const drawTable = (rows: readonly ProductProfitabilityRow[]): Html =>
  html`<table class="table">
    <thead><tr><th>المنتج</th><th class="num">الوحدات المباعة</th><th class="num">صافي الإيراد</th
      ><th class="num">تكلفة البضاعة المباعة (COGS)</th><th class="num">مجمل الربح</th
      ><th class="num">هامش الربح (${GROSS_MARGIN})</th><th class="num">نسبة الإضافة (${MARKUP})</th></tr></thead>
    <tbody>${rows.map(drawRow)}${
      rows.length === 0 &&
      html`<tr><td class="table-empty" colspan="7">لا توجد مبيعات مسجلة للمنتجات في الفترة المحددة.</td></tr>`
    }</tbody>
  </table>`

function drawRow(row: ProductProfitabilityRow): Html {
  const { productName, sku, unitsSold, unit, netRevenue, costOfGoodsSold, grossProfit } = row
  return html`<tr>
    <td><span class="strong">${productName}</span>${sku && html` <bdi class="text-soft">(${sku})</bdi>`}</td>
    <td class="nowrap">${unitsSold} ${formatProductUnit(unit)}</td>
    <td class="num">${moneyText(netRevenue)}</td>
    <td class="num">${moneyText(costOfGoodsSold)}</td>
    <td class="num strong ${grossProfit >= 0 ? 'text-success' : 'text-danger'}">${moneyText(grossProfit)}</td>
    <td class="num">${row.grossMarginPercentage}%</td>
    <td class="num">${row.markupPercentage}%</td>
  </tr>`
}
