import type { AccountType } from './accounts.ts'

/** Flags of accounts that only group others, and of accounts that take entries. */
export const GROUP = { is_parent: 1, is_posting: 0 } as const
export const POSTING = { is_parent: 0, is_posting: 1 } as const

/** An account that postings rely on, with the values for creating it if a company's chart lacks it. */
export interface Guaranteed {
  names: readonly [arabic: string, english: string]
  type: AccountType
  category: string
  /**
   * Code of the parent, which is then guaranteed too; or several codes, of which the first existing one is
   * used.
   */
  below?: GuaranteedCode | readonly string[]
  /** A group if missing. */
  posting?: true
  /** A system account if missing. */
  is_system?: 0
  /**
   * What is corrected on an existing account: always its parent, its parent only if it has none, or its
   * parent and names.
   */
  restores?: 'parent' | 'missing parent' | 'parent and names'
  /** Accounts that serve the same purpose in some charts, by known code or by name pattern. */
  standIns?: { codes?: readonly string[]; names: readonly string[] }
}

export type GuaranteedCode =
  | '3'
  | '12'
  | '122'
  | '122000'
  | '122001'
  | '123'
  | '1250'
  | '23'
  | '231'
  | '231000'
  | '231001'
  | '2310000'
  | '233'
  | '233000'
  | '233001'
  | '235'
  | '311'
  | '311004'
  | '311006'
  | '411001'
  | '411002'
  | '5030'
  | '512001'

const CURRENT_ASSET = { type: 'ASSET', category: 'CURRENT_ASSET' } as const
const CURRENT_LIABILITY = { type: 'LIABILITY', category: 'CURRENT_LIABILITY' } as const
const REVENUE = { type: 'REVENUE', category: 'OPERATING_REVENUE' } as const

export const GUARANTEED: Readonly<Record<GuaranteedCode, Guaranteed>> = {
  '3': { names: ['المصروفات', 'Expenses'], type: 'EXPENSE', category: 'OPERATING_EXPENSE' },
  '12': { names: ['أصول متداولة', 'Current Assets'], ...CURRENT_ASSET, below: ['1'] },
  '122': { names: ['مدينون تجاريون', 'Trade Debtors & Receivables'], ...CURRENT_ASSET, below: ['12'] },
  '122000': {
    names: ['عملاء محليون', 'Local Customers'],
    ...CURRENT_ASSET,
    below: '122',
    restores: 'parent and names',
  },
  '122001': {
    names: ['عملاء خارجيون', 'External Customers'],
    ...CURRENT_ASSET,
    below: '122',
    restores: 'parent and names',
  },
  '123': { names: ['المخزون', 'Inventory'], ...CURRENT_ASSET, below: '12', is_system: 0 },
  '1250': {
    names: ['إنتاج تحت التشغيل (Work in Progress)', 'Work in Progress (WIP)'],
    ...CURRENT_ASSET,
    below: ['124', '12'],
    posting: true,
    standIns: { codes: ['113401'], names: [] },
  },
  '23': { names: ['إلتزامات متداولة', 'Current Liabilities'], ...CURRENT_LIABILITY, below: ['2'] },
  '231': { names: ['دائنون تجاريون', 'Trade Creditors & Payables'], ...CURRENT_LIABILITY, below: ['23'] },
  '231000': {
    names: ['موردون محليون', 'Local Suppliers'],
    ...CURRENT_LIABILITY,
    below: '231',
    restores: 'parent',
  },
  '231001': {
    names: ['موردون خارجيون', 'Foreign Suppliers'],
    ...CURRENT_LIABILITY,
    below: '231',
    restores: 'parent',
  },
  '2310000': {
    names: ['موردون محليون (متنوعون)', 'Local Suppliers (Sundry)'],
    ...CURRENT_LIABILITY,
    below: '231000',
    posting: true,
  },
  '233': {
    names: ['مصاريف مستحقة وأرصدة دائنة أخري', 'Accrued Expenses & Other Credit Balances'],
    ...CURRENT_LIABILITY,
    below: ['23'],
  },
  '233000': {
    names: ['مصروفات مستحقة', 'Accrued Expenses'],
    ...CURRENT_LIABILITY,
    below: '233',
    posting: true,
    standIns: { codes: ['233', '2100', '2110', '231000'], names: [] },
  },
  '233001': {
    names: ['دفعات مقدمة من العملاء', 'Advances from Customers'],
    ...CURRENT_LIABILITY,
    below: '233',
  },
  '235': {
    names: ['الموظفين', 'Employees Payable'],
    ...CURRENT_LIABILITY,
    below: '23',
    restores: 'missing parent',
  },
  '311': {
    names: ['تكلفة المبيعات والمشتريات', 'Cost of Sales'],
    type: 'EXPENSE',
    category: 'COST_OF_GOODS_SOLD',
    below: '3',
  },
  '311006': {
    names: ['تكلفة البضاعة المباعة', 'Cost of Goods Sold'],
    type: 'EXPENSE',
    category: 'COST_OF_GOODS_SOLD',
    below: '311',
    posting: true,
  },
  '311004': {
    names: ['مردود المشتريات', 'Purchase Returns'],
    type: 'EXPENSE',
    category: 'COST_OF_SALES',
    below: ['311', '31', '51'],
    posting: true,
    standIns: { names: ['%مردود%مشتريات%'] },
  },
  '411001': {
    names: ['مردود مبيعات الفرع الرئيسي', 'Sales Returns - Main Branch'],
    ...REVENUE,
    below: ['411', '41'],
    posting: true,
    standIns: { names: ['%مردود%مبيعات%'] },
  },
  '411002': {
    names: ['خصم مسموح به - الفرع الرئيسي', 'Allowed Discount - Main Branch'],
    ...REVENUE,
    below: ['411', '41'],
    posting: true,
    standIns: { codes: ['412001', '412'], names: ['%خصم مسموح به%', '%خصم المبيعات%'] },
  },
  '5030': {
    names: ['انحرافات وخسائر تصنيع وتالف (Manufacturing Variance & Scrap)', 'Manufacturing Variance & Scrap'],
    type: 'EXPENSE',
    category: 'COST_OF_SALES',
    below: ['311', '3'],
    posting: true,
    standIns: { codes: ['311005', '524001'], names: [] },
  },
  '512001': {
    names: ['خصم مكتسب - مشتريات', 'Discounts Received - Purchases'],
    type: 'REVENUE',
    category: 'OTHER_INCOME',
    below: ['512', '51', '5', '42', '4'],
    posting: true,
    standIns: { codes: ['512', '422001', '510002'], names: ['%خصم مكتسب%', '%خصم المشتريات%'] },
  },
}
