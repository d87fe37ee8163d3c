/** The last loaded trial balance, and the parts that screen, print and workbook share. */
import { groupDigits } from '../../../../core/numbers.ts'
import type { TrialBalanceRow, TrialBalanceStatement } from '../../../../src/reports/types.ts'
import { type Choice, type Html, html } from '../../../kit/index.ts'
import { daysOutsideYear } from '../../fiscal/outsideYear.ts'

declare module '../../../kit/act.ts' {
  interface ErpModules {
    /** The requested filters and the last answer. Cleared when the fiscal year changes. */
    _trialBalanceReport?: { asked: Record<string, string>; report?: TrialBalanceStatement } | null
  }
}

export const TITLE = 'ميزان المراجعة (Trial Balance)'

/** The first choice of each list is the default. */
export const REPORT_TYPES: readonly Choice[] = [
  { id: 'adjusted', name: 'ميزان المراجعة المعدل (Adjusted)' },
  { id: 'unadjusted', name: 'ميزان المراجعة قبل التسويات (Unadjusted)' },
  { id: 'post_closing', name: 'ميزان المراجعة بعد الإقفال (Post-Closing)' },
  { id: 'adjusting_only', name: 'قيود التسوية فقط (Adjusting Only)' },
]

export const LEVELS: readonly Choice[] = [
  { id: 'all', name: 'كافة المستويات (شجرة تفصيلية كاملة)' },
  { id: '1', name: 'المستوى 1 (الأصول، الخصوم، الملكية، الإيرادات، المصروفات)' },
  { id: '2', name: 'المستوى 2 (المجموعات الرئيسية للحسابات)' },
  { id: '3', name: 'المستوى 3 (الحسابات العامة والفرعية)' },
]

export const ACCOUNT_TYPES: readonly Choice[] = [
  { id: '', name: 'جميع أنواع الحسابات' },
  { id: 'ASSET', name: 'الأصول (Assets)' },
  { id: 'LIABILITY', name: 'الخصوم (Liabilities)' },
  { id: 'EQUITY', name: 'حقوق الملكية (Equity)' },
  { id: 'REVENUE', name: 'الإيرادات (Revenue)' },
  { id: 'EXPENSE', name: 'المصروفات والتكاليف (Expenses)' },
]

export const nameIn = (choices: readonly Choice[], id: string): string =>
  (choices.find((choice) => choice.id === id) ?? choices[0])?.name ?? ''

/**
 * Describes which accounts the report covers. Empty for all of them. In a partial report, debits and credits
 * need not be equal.
 */
export function partOf({ filters }: TrialBalanceStatement): string {
  const { accountType, accountCodeFrom: from, accountCodeTo: to, costCenterId } = filters
  return [
    accountType && nameIn(ACCOUNT_TYPES, accountType),
    from && `الأكواد من ${from}`,
    to && `الأكواد حتى ${to}`,
    costCenterId && 'حركات مركز تكلفة واحد',
  ]
    .filter(Boolean)
    .join('، ')
}

/**
 * A warning if the year does not contain all days of the report, or an empty text. Movements are right then, but opening
 * balances are those of another year.
 */
export function openingWarning({ year, filters }: TrialBalanceStatement): string {
  return daysOutsideYear(year, filters) === 'none'
    ? ''
    : `بعض هذه الأيام أو كلها يقع خارج السنة المالية المختارة (${year?.name}). حركات الفترة صحيحة، لكن الأرصدة الافتتاحية والختامية ليست أرصدة السنة التي تقع فيها هذه الأيام.`
}

export const totalLabel = (report: TrialBalanceStatement): string =>
  partOf(report) ? 'إجمالي الحسابات المعروضة' : 'الإجمالي العام لميزان المراجعة (Grand Totals)'

/** Pairs of columns, each with a debit and a credit side. */
export const GROUPS = ['الأرصدة الافتتاحية', 'حركات الفترة الحالية', 'الأرصدة الختامية'] as const

/** The columns of amounts, with the names of value and total in the server's answer. */
export const COLUMNS = [
  { key: 'opening_debit', total: 'openingDebit' },
  { key: 'opening_credit', total: 'openingCredit' },
  { key: 'period_debit', total: 'periodDebit', look: 'text-success' },
  { key: 'period_credit', total: 'periodCredit', look: 'text-success' },
  { key: 'closing_debit', total: 'closingDebit' },
  { key: 'closing_credit', total: 'closingCredit' },
] as const

/** Without the currency, which the report shows separately. */
export const amountText = (amount: number, { company }: TrialBalanceStatement): string =>
  groupDigits(amount, company.decimals)

/** A dash is easier to read than a zero in a table with many columns. */
export const amountOrDash = (amount: number, report: TrialBalanceStatement): string =>
  amount === 0 ? '—' : amountText(amount, report)

export const amountCells = (row: TrialBalanceRow, report: TrialBalanceStatement): Html[] =>
  COLUMNS.map(({ key, ...column }) => {
    const look = row[key] > 0 ? 'look' in column && column.look : 'text-soft'
    return html`<td class="num ${look}">${amountOrDash(row[key], report)}</td>`
  })

export const totalCells = (report: TrialBalanceStatement): Html[] =>
  COLUMNS.map(({ total }) => html`<td class="num">${amountOrDash(report.totals[total], report)}</td>`)

export const englishName = ({ name_ar, name_en }: TrialBalanceRow): Html =>
  html`${name_en && name_en !== name_ar && html` <small class="text-soft"><bdi>(${name_en})</bdi></small>`}`

export const DRAFTS = html`<b>تنبيه المعاينة التجريبية:</b> تم تضمين القيود غير المرحلة (المسودات) في هذا التقرير. هذه الأرقام للمعاينة التقديرية فقط وليست رسمية أو نهائية.`
