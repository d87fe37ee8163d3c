/** What the monthly chart can compare. */

export interface Series {
  /** Its amount in a month; the number of its documents stands beside it. */
  amount: 'sales' | 'purchases' | 'expenses'
  legend: string
  caption: string
  /** What is counted. */
  documents: string
  colour: string
  /** The same for texts on a dark ground. */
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
  /** Drawn side by side in each month. */
  series: readonly Series[]
  /** The total that stands beside that of the sales. */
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
