/** Shown instead of the chart if nothing has been posted. */
import type { MonthlyAnalyticsSummary } from '../../../src/dashboard/monthlyAnalytics.ts'
import { moneyText } from '../../engines/index.ts'
import { type Html, html, statusCard } from '../../kit/index.ts'
import { screenLink } from '../../shell/routes.ts'

export function emptyChart(summary: MonthlyAnalyticsSummary): Html {
  return html`<div class="no-months">
    ${statusCard({
      state: 'empty',
      title: 'لا توجد بيانات مرحلة لعرض التحليل خلال هذه الفترة.',
      text: 'يتم احتساب فواتير المبيعات والمشتريات والمصروفات المعتمدة والمرحلة تلقائياً أولاً بأول.',
    })}
    ${draftNotice(summary)}
  </div>`
}

/** Mentions draft invoices, because the chart is often empty only until they are posted. */
function draftNotice(summary: MonthlyAnalyticsSummary): Html | false {
  const { draftSalesCount, draftSalesTotal, draftPurchasesCount, draftPurchasesTotal } = summary
  const drafts = [
    draftSalesCount > 0 && `${draftSalesCount} فاتورة مبيعات (${moneyText(draftSalesTotal)})`,
    draftPurchasesCount > 0 && `${draftPurchasesCount} فاتورة مشتريات (${moneyText(draftPurchasesTotal)})`,
  ].filter(Boolean)
  return (
    drafts.length > 0 &&
    html`<div class="draft-notice">
      <strong>تنبيه: توجد فواتير محفوظة كـ "مسودة" ولم تُرحّل بعد:</strong>
      <p>${drafts.join(' و ')}. قم بالضغط على زر <b>ترحيل</b> في قسم الفواتير لتنعكس فوراً في الأداء الشهري والقيود.</p>
      ${draftSalesCount > 0 && screenLink('#/sales', 'الانتقال لفواتير المبيعات لإتمام الترحيل ↗')}
    </div>`
  )
}
