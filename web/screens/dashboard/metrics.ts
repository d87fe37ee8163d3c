/** The data series of the monthly chart. */

export interface Series {
  /** Name of the amount in a month. The number of documents is in the member with `Count` appended. */
  amount: 'sales' | 'purchases' | 'expenses'
  legend: string
  caption: string
  /** The noun after the number of documents. */
  documents: string
  colour: string
  /** The colour of texts on a dark background. */
  tint: string
}

const SALES: Series = {
  amount: 'sales',
  legend: 'المبيعات المعتمدة',
  caption: 'المبيعات المعتمدة',
  documents: 'فواتير بيع',
  colour: '#2563EB',
  tint: '#93C5FD',
}
const PURCHASES: Series = {
  amount: 'purchases',
  legend: 'المشتريات المعتمدة',
  caption: 'المشتريات المعتمدة',
  documents: 'فواتير شراء',
  colour: '#10B981',
  tint: '#6EE7B7',
}
const EXPENSES: Series = {
  amount: 'expenses',
  legend: 'المصروفات التشغيلية',
  caption: 'المصروفات التشغيلية',
  documents: 'سندات صرف',
  colour: '#EF4444',
  tint: '#FCA5A5',
}
const SALES_ALONE: Series = {
  ...SALES,
  legend: 'صافي المبيعات الشهرية',
  caption: 'صافي المبيعات',
  documents: 'فواتير مرحلة ومسددة',
  colour: '#3B82F6',
}

export interface Metric {
  name: string
  series: readonly Series[]
  /** The total shown next to that of sales. */
  besides: 'purchases' | 'expenses'
}

export const METRICS = {
  sales_purchases: { name: 'المبيعات والمشتريات', series: [SALES, PURCHASES], besides: 'purchases' },
  sales_expenses: { name: 'المبيعات والمصروفات', series: [SALES, EXPENSES], besides: 'expenses' },
  net_sales: { name: 'صافي المبيعات', series: [SALES_ALONE], besides: 'purchases' },
} satisfies Record<string, Metric>

export type MetricKey = keyof typeof METRICS

export const PERIODS = { '6m': 'آخر 6 أشهر', '12m': 'آخر 12 شهرًا', fy: 'السنة المالية الحالية' }

export type PeriodKey = keyof typeof PERIODS
