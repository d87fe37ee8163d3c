/** Totals of the months, and the growth of sales. */
import type { MonthlyAnalyticsSummary } from '../../../src/dashboard/monthlyAnalytics.ts'
import { moneyText } from '../../engines/index.ts'
import { type Html, html } from '../../kit/index.ts'
import type { Metric } from './metrics.ts'

const TOTALS = {
  sales: { title: 'إجمالي المبيعات', amount: 'totalSales', documents: 'فاتورة مبيعات' },
  purchases: { title: 'إجمالي المشتريات', amount: 'totalPurchases', documents: 'فاتورة شراء' },
  expenses: { title: 'إجمالي المصروفات', amount: 'totalExpenses', documents: 'سند صرف' },
} as const

export function monthTotals(
  summary: MonthlyAnalyticsSummary,
  besides: Metric['besides'],
  period: string,
): Html {
  const sums = (['sales', besides] as const).map((kind) => {
    const { title, amount, documents } = TOTALS[kind]
    const count = summary[`${amount}Count`]
    return total(`${title} (${period})`, moneyText(summary[amount]), `${count} ${documents}`)
  })
  return html`${sums}${growth(summary)}`
}

const ARROWS = { up: '↑ ', down: '↓ ', neutral: '' }

function growth(summary: MonthlyAnalyticsSummary): Html {
  const { salesGrowthDirection: direction, salesGrowthLabel: label, previousSales, totalSales } = summary
  const before =
    previousSales > 0
      ? html`السابقة: <span class="num">${moneyText(previousSales)}</span>`
      : totalSales > 0
        ? 'فترة مقارنة أولى'
        : 'لا توجد مبيعات سابقة'
  return total('نمو المبيعات (عن الفترة السابقة)', `${ARROWS[direction]}${label || '—'}`, before, direction)
}

export function total(title: string, value: string, note: string | Html = '', direction = ''): Html {
  return html`<div class="month-total"><p class="figure-label">${title}</p
    ><p class="month-value" data-direction="${direction}"><bdi>${value}</bdi></p><p class="figure-note">${note}</p></div>`
}
