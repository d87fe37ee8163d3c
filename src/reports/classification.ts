/** Determines the line of the financial statements to which an account belongs by default. */
import { SECTIONS, type Section, type Side, type Statement, UNCLASSIFIED } from '../../core/statements.ts'
import { textOf } from '../../core/text.ts'
import type { Account } from '../ledger/chart/accounts.ts'
import type { AccountTree, TreeNode } from '../ledger/chart/accountTree.ts'
import { UNIVERSAL_CHART_OF_ACCOUNTS } from '../ledger/chart/templateChart.ts'

export interface AccountClassification {
  statement: Statement
  section: string
  line_item: string
  normal_balance: Side
  is_contra: 0 | 1
  display_order: number
  needs_review?: 1
}

type Described = Record<'type' | 'category' | 'code' | 'name_ar', string | null>

/** Removes Arabic articles, so that "ضريبة الدخل" and "ضريبة دخل" are equal. */
const withoutArticles = (name: string): string => name.replace(/(?<!\p{L})(و?)ال(?=\p{L})/gu, '$1')

interface Pattern {
  code?: RegExp
  category?: RegExp
  /** Also matches inside longer words: "بيع" in "مبيعات". Names are compared without articles. */
  name?: RegExp
}

/** Applies if any one of its patterns matches, or always if it has none. */
interface Rule extends Pattern {
  order: number
  section: string
  /** A second condition, which must hold as well. */
  and?: Pattern
  is_contra?: 1
  /** These two replace the values of the section. */
  line_item?: string
  normal_balance?: Side
}

const COST_OF_SALES: Pattern = { code: /^31/, category: /^COST_OF_(GOODS_SOLD|SALES)$/ }
const RETAINED: Pattern = { name: /مبقاة|مرحلة|أرباح سنوات سابقة/ }

/** Rules by account type. The first match applies. */
const RULES: Readonly<Record<string, readonly Rule[]>> = {
  REVENUE: [
    {
      order: 20,
      section: 'SALES_RETURNS',
      is_contra: 1,
      code: /^411001$/,
      name: /(مردود|مرتجع)(ات)? (و\S+ )?مبيعات/,
    },
    { order: 30, section: 'SALES_DISCOUNTS', is_contra: 1, code: /^411002$/, name: /خصم مسموح|خصم مبيعات/ },
    { order: 10, section: 'OPERATING_REVENUE', code: /^41|^4$/, category: /^OPERATING_REVENUE$/ },
    { order: 90, section: 'NON_OPERATING_INCOME' },
  ],
  EXPENSE: [
    {
      order: 42,
      section: 'COGS',
      ...COST_OF_SALES,
      and: { code: /^311004$/, name: /مردود مشتريات|خصم مكتسب/ },
      line_item: 'مردودات وخصومات المشتريات',
      normal_balance: 'CREDIT',
      is_contra: 1,
    },
    { order: 40, section: 'COGS', ...COST_OF_SALES },
    {
      order: 61,
      section: 'OPERATING_EXPENSES_ADMIN',
      code: /^321/,
      name: /رواتب|أجور/,
      line_item: 'الرواتب والأجور وملحقاتها',
    },
    {
      order: 62,
      section: 'OPERATING_EXPENSES_ADMIN',
      name: /^(?!.*(مجمع|مخصص)).*إهلاك/s,
      line_item: 'إهلاك الأصول الثابتة',
    },
    { order: 70, section: 'OPERATING_EXPENSES_SELLING', code: /^33/, name: /تسويق|بيع/ },
    {
      order: 95,
      section: 'NON_OPERATING_EXPENSE',
      code: /^34/,
      category: /^NON_OPERATING_EXPENSE$/,
      name: /أخرى متنوعة|فوائد بانكية|تمويل/,
    },
    { order: 110, section: 'TAX_EXPENSE', code: /^35/, name: /(ضريبة|ضرائب) (دخل|أرباح)/ },
    { order: 60, section: 'OPERATING_EXPENSES_ADMIN' },
  ],
  ASSET: [
    // These codes take precedence over names, because a customer's name can contain "bank", and a warehouse's name "cash".
    // "Cheques under collection - National Bank" is no cash yet.
    { order: 120, section: 'TRADE_RECEIVABLES', code: /^122/ },
    { order: 130, section: 'INVENTORY', code: /^12[34]/ },
    { order: 150, section: 'OTHER_CURRENT_ASSETS', code: /^127/ },
    { order: 220, section: 'ACCUMULATED_DEPRECIATION', is_contra: 1, name: /(مجمع|مخصص) إهلاك/ },
    { order: 210, section: 'FIXED_ASSETS', code: /^11/, category: /^(NON_CURRENT|FIXED)_ASSET$/ },
    {
      order: 110,
      section: 'CASH_AND_EQUIVALENTS',
      code: /^121/,
      category: /^(CASH|BANK)$/,
      name: /نقدية|بنك|خزينة/,
    },
    { order: 120, section: 'TRADE_RECEIVABLES', name: /مدينون|عملاء/ },
    { order: 130, section: 'INVENTORY', name: /مخزون|بضاعة/ },
    { order: 140, section: 'PREPAID_EXPENSES', code: /^126/, name: /مدفوعة مقدماً|تأمينات/ },
    { order: 150, section: 'OTHER_CURRENT_ASSETS' },
  ],
  LIABILITY: [
    {
      order: 220,
      section: 'ACCUMULATED_DEPRECIATION',
      code: /^221/,
      name: /مخصص إهلاك/,
      line_item: 'يخصم: مخصص ومجمع إهلاك المعدات والممتلكات',
      is_contra: 1,
    },
    { order: 350, section: 'NON_CURRENT_LIABILITIES', code: /^22/, category: /^NON_CURRENT_LIABILITY$/ },
    { order: 310, section: 'TRADE_PAYABLES', code: /^231/, name: /دائنون|موردين|موردون/ },
    { order: 320, section: 'TAXES_PAYABLE', code: /^23300[23]/, name: /ضريبة|زكاة/ },
    { order: 330, section: 'SHORT_TERM_LOANS', code: /^232/, name: /قروض قصيرة/ },
    { order: 340, section: 'OTHER_CURRENT_LIABILITIES' },
  ],
  EQUITY: [
    { order: 420, section: 'RETAINED_EARNINGS', ...RETAINED, and: { name: /خسائر/ }, is_contra: 1 },
    { order: 420, section: 'RETAINED_EARNINGS', ...RETAINED },
    { order: 410, section: 'CAPITAL_EQUITY' },
  ],
}

/** The default statement line of an account. */
export function classifyAccount(account: Described): AccountClassification {
  const marks = {
    code: textOf(account.code),
    category: textOf(account.category).toUpperCase(),
    name: withoutArticles(textOf(account.name_ar)),
  }
  const passes = ({ code, category, name }: Pattern) =>
    (!code && !category && !name) ||
    code?.test(marks.code) ||
    category?.test(marks.category) ||
    name?.test(marks.name)
  const rule = RULES[textOf(account.type).toUpperCase()]?.find((one) => passes(one) && passes(one.and ?? {}))
  if (!rule)
    return {
      statement: 'INCOME_STATEMENT',
      section: UNCLASSIFIED,
      line_item: 'حساب غير مصنف (يحتاج مراجعة)',
      normal_balance: 'DEBIT',
      is_contra: 0,
      display_order: 999,
      needs_review: 1,
    }
  const section = SECTIONS.find(({ key }) => key === rule.section) as Section
  return {
    statement: section.statement,
    section: section.key,
    line_item: rule.line_item ?? section.labels.ar,
    normal_balance: rule.normal_balance ?? section.side,
    is_contra: rule.is_contra ?? 0,
    display_order: rule.order,
  }
}

type ChartAccount = TreeNode & Described & Partial<Pick<Account, 'known_as'>>

/** Empty for accounts that a user has added, because their codes say nothing about their purpose. */
const codeOf = ({ code, known_as }: ChartAccount): string => known_as ?? textOf(code)

const STANDARD_NAMES = new Map(UNIVERSAL_CHART_OF_ACCOUNTS.map(({ code, name_ar }) => [code, name_ar]))

/**
 * The default statement line of an account in the chart. Accounts that a user has added or moved count by the code of their
 * group. Accounts of the standard chart keep their line if a company renames them.
 */
export function classifyInChart<One extends ChartAccount>(
  account: One,
  tree: AccountTree<One>,
): AccountClassification {
  const code = [...tree.path(account)]
    .map(codeOf)
    .reduceRight((group, own) => (own.startsWith(group) ? own : group), '')
  const name_ar = STANDARD_NAMES.get(codeOf(account))
  return classifyAccount({ ...account, code, ...(name_ar && { name_ar, category: null }) })
}
