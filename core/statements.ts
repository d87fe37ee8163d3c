/*
 * The lines of the income statement and the balance sheet. Every account is assigned to one of these
 * sections, and everything that shows, adds up or exports a statement uses this table.
 */

export type Statement = 'INCOME_STATEMENT' | 'BALANCE_SHEET'

export type Side = 'DEBIT' | 'CREDIT'

export interface Section {
  key: string
  statement: Statement
  /** The side on which an account increases its line. */
  side: Side
  /** The name of the line in the API response. */
  line: string
  /** The path of a balance sheet line in the API response. */
  group?: readonly ['assets' | 'liabilities', 'current' | 'nonCurrent'] | readonly ['equity']
  labels: {
    /** Used where accounts are assigned to sections. */
    ar: string
    en: string
    /** Used on the statement itself. */
    screen: string
    /** Used in the workbook. */
    export: string
  }
}

type Group = NonNullable<Section['group']>

const income = (
  key: string,
  line: string,
  side: Side,
  ar: string,
  screen: string,
  en: string,
): Section & { group?: undefined } => ({
  key,
  statement: 'INCOME_STATEMENT',
  side,
  line,
  labels: { ar, en, screen, export: screen },
})

/** Declares the lines of one group of the balance sheet. Some lines have a shorter name in the workbook. */
const block = <const Path extends Group, const Line extends string>(
  group: Path,
  lines: readonly (readonly [
    key: string,
    line: Line,
    ar: string,
    en: string,
    screen: string,
    short?: string,
  ])[],
): (Section & { group: Path; line: Line })[] =>
  lines.map(([key, line, ar, en, screen, short = screen]) => ({
    key,
    statement: 'BALANCE_SHEET',
    side: group[0] === 'assets' && key !== 'ACCUMULATED_DEPRECIATION' ? 'DEBIT' : 'CREDIT',
    line,
    group,
    labels: { ar, en, screen, export: short },
  }))

// biome-ignore format: a table is read by its columns
export const SECTIONS = [
  income('OPERATING_REVENUE', 'gross_sales', 'CREDIT', 'إيرادات المبيعات والنشاط الرئيسي', '1. إجمالي المبيعات', 'Gross Sales'),
  income('SALES_RETURNS', 'sales_returns', 'DEBIT', 'مردودات ومسموحات المبيعات', '2. يخصم: مردودات ومسموحات المبيعات', 'Sales Returns & Allowances'),
  income('SALES_DISCOUNTS', 'sales_discounts', 'DEBIT', 'خصم مسموح به (مبيعات)', '3. يخصم: خصم مسموح به (مبيعات)', 'Sales Discounts'),
  income('COGS', 'cogs', 'DEBIT', 'تكلفة البضاعة المباعة (تكلفة الإيرادات)', '5. يخصم: تكلفة البضاعة المباعة (تكلفة الإيرادات)', 'Cost of Goods Sold'),
  income('OTHER_OPERATING_REVENUE', 'other_operating_revenue', 'CREDIT', 'إيرادات تشغيلية أخرى', '7. إيرادات تشغيلية أخرى', 'Other Operating Revenue'),
  income('OPERATING_EXPENSES_ADMIN', 'admin_expenses', 'DEBIT', 'المصروفات الإدارية والعمومية', '8. أ. المصروفات الإدارية والعمومية', 'Administrative & General Expenses'),
  income('OPERATING_EXPENSES_SELLING', 'selling_expenses', 'DEBIT', 'المصروفات البيعية والتسويقية', '8. ب. المصروفات البيعية والتسويقية', 'Selling & Marketing Expenses'),
  income('NON_OPERATING_INCOME', 'non_operating_income', 'CREDIT', 'إيرادات أخرى غير تشغيلية', '10. أ. إيرادات أخرى غير تشغيلية', 'Non-Operating Income'),
  income('NON_OPERATING_EXPENSE', 'non_operating_expenses', 'DEBIT', 'مصروفات وأعباء أخرى غير تشغيلية', '10. ب. يخصم: مصروفات أخرى غير تشغيلية', 'Non-Operating Expenses'),
  income('TAX_EXPENSE', 'tax_expense', 'DEBIT', 'مصروف ضريبة الدخل', '12. يخصم: مصروف ضريبة الدخل', 'Income Tax Expense'),
  ...block(['assets', 'current'], [
    ['CASH_AND_EQUIVALENTS', 'cashAndEquivalents', 'النقدية وما في حكمها (الصناديق والبنوك)', 'Cash & Equivalents', 'النقدية وما في حكمها'],
    ['TRADE_RECEIVABLES', 'tradeReceivables', 'المدينون التجاريون (العملاء)', 'Trade Receivables', 'المدينون التجاريون (العملاء)'],
    ['INVENTORY', 'inventory', 'المخزون السلعي والبضائع', 'Inventory', 'المخزون السلعي'],
    ['PREPAID_EXPENSES', 'prepaidExpenses', 'مصروفات مدفوعة مقدماً', 'Prepaid Expenses', 'مصروفات مدفوعة مقدماً'],
    ['OTHER_CURRENT_ASSETS', 'otherCurrentAssets', 'أرصدة مدينة وأصول متداولة أخرى', 'Other Current Assets', 'أرصدة مدينة وأصول متداولة أخرى', 'أرصدة مدينة وأصول أخرى'],
  ]),
  ...block(['assets', 'nonCurrent'], [
    ['FIXED_ASSETS', 'fixedAssetsCost', 'الأصول الثابتة والممتلكات', 'Fixed Assets', 'الأصول الثابتة بالتكلفة'],
    ['ACCUMULATED_DEPRECIATION', 'accumulatedDepreciation', 'يخصم: مجمع إهلاك الأصول الثابتة', 'Accumulated Depreciation', 'يخصم: مجمع الإهلاك المتراكم'],
  ]),
  ...block(['liabilities', 'current'], [
    ['TRADE_PAYABLES', 'tradePayables', 'الدائنون التجاريون (الموردون)', 'Trade Payables', 'الدائنون التجاريون (الموردون)'],
    ['TAXES_PAYABLE', 'taxesPayable', 'الضرائب والمستحقات الحكومية', 'Taxes Payable', 'الضرائب والمستحقات الحكومية'],
    ['SHORT_TERM_LOANS', 'shortTermLoans', 'قروض وتسهيلات بنكية قصيرة الأجل', 'Short-Term Loans', 'قروض وتسهيلات بنكية قصيرة الأجل', 'قروض قصيرة الأجل'],
    ['OTHER_CURRENT_LIABILITIES', 'otherCurrentLiabilities', 'مصروفات مستحقة وأرصدة دائنة أخرى', 'Other Current Liabilities', 'مصروفات مستحقة وأرصدة دائنة أخرى', 'مصروفات مستحقة وأرصدة دائنة'],
  ]),
  ...block(['liabilities', 'nonCurrent'], [
    ['NON_CURRENT_LIABILITIES', 'longTermLiabilities', 'التزامات غير متداولة وقروض طويلة الأجل', 'Long-Term Liabilities', 'قروض والتزامات طويلة الأجل', 'قروض طويلة الأجل'],
  ]),
  ...block(['equity'], [
    ['CAPITAL_EQUITY', 'capitalAndOtherEquity', 'رأس المال وحقوق المساهمين', 'Capital & Other Equity', 'رأس المال وحقوق الشركاء'],
    ['RETAINED_EARNINGS', 'retainedEarnings', 'الأرباح (الخسائر) المرحلة والمبقاة', 'Retained Earnings', 'الأرباح (الخسائر) المرحلة والمبقاة', 'الأرباح (الخسائر) المرحلة'],
  ]),
] as const

/** The names of the lines in a group of the balance sheet. */
export type LineIn<Path extends readonly string[]> = Extract<
  (typeof SECTIONS)[number],
  { group: Readonly<Path> }
>['line']

/** The section of accounts that could not be classified. They appear on no line. */
export const UNCLASSIFIED = 'UNCLASSIFIED'

/** All sections to which an account can be assigned, with their Arabic names. */
export const FINANCIAL_SECTIONS: readonly { key: string; label: string }[] = [
  ...SECTIONS.map(({ key, labels }) => ({ key, label: labels.ar })),
  { key: UNCLASSIFIED, label: 'حساب غير مصنف (يحتاج مراجعة)' },
]

export const sectionsOf = (statement: Statement): Section[] =>
  SECTIONS.filter((section) => section.statement === statement)
