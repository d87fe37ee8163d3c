/** The financial statements and reports, as pages receive them. */
import type { LineIn, Side, Statement } from '../../core/statements.ts'
import type { FiscalYear } from '../ledger/fiscal/context.ts'

export interface Company {
  id: string
  name: string
  currency: string
}

/** Dates have the form `YYYY-MM-DD`. Both ends are included. */
export interface StatementFilters {
  /** "ALL" for all years. */
  fiscalYearId?: string
  periodId?: string
  dateFrom?: string
  dateTo?: string
  includeDrafts?: boolean
}

/** The scope that a statement actually covers. */
export interface StatementScope {
  fiscalYearId: FiscalYear['id'] | null
  fiscalYearName: string | null
  periodId: string | null
  periodName: string | null
  dateFrom: string
  dateTo: string
  includeDrafts: boolean
}

interface StatementAccount {
  id: string
  code: string
  name: string
  name_ar: string
  name_en: string | null
  type: string
  category: string | null
  is_contra: boolean
  normal_balance: Side
}

export interface IncomeAccount extends StatementAccount {
  period_debit: number
  period_credit: number
  /** The amount that the account adds to its line. Negative if it reduces the line. */
  net_amount: number
}

export interface BalanceAccount extends StatementAccount {
  closing_debit: number
  closing_credit: number
  /** Positive on the normal side of the account's type. */
  balance: number
}

export interface IncomeLine {
  key: string
  label_ar: string
  label_en: string
  amount: number
  /** Whether the line is deducted. */
  is_contra: boolean
  is_subtotal: boolean
  highlight?: true
  is_final?: true
  /** Missing on subtotals. */
  accounts?: IncomeAccount[]
}

export interface IncomeFigures {
  grossSales: number
  salesReturns: number
  salesDiscounts: number
  netSales: number
  cogs: number
  grossProfit: number
  otherOperatingRevenue: number
  adminExpenses: number
  sellingExpenses: number
  totalOperatingExpenses: number
  operatingProfit: number
  nonOperatingIncome: number
  nonOperatingExpenses: number
  profitBeforeTax: number
  taxExpense: number
  netProfit: number
}

export interface IncomeStatement {
  company: Company
  filters: StatementScope
  summary: { hasActivity: boolean } & IncomeFigures & { isNetProfit: boolean }
  sections: IncomeLine[]
  reconciliation: {
    isReconciled: boolean
    tbRevenueTotal: number
    tbExpenseTotal: number
    tbNetProfit: number
    difference: number
    message: string
    /**
     * Accounts that explain a difference, because their type and their statement line contradict each other.
     */
    accounts: MisplacedAccount[]
  }
}

export interface MisplacedAccount {
  id: string
  code: string
  name_ar: string
  /** Absolute value of the movement in the window. */
  amount: number
}

export interface BalanceLine {
  amount: number
  accounts: BalanceAccount[]
}

type Block<Path extends readonly string[]> = Record<LineIn<Path>, BalanceLine>

export interface BalanceSheet {
  company: Company
  filters: StatementScope
  equation: {
    totalAssets: number
    totalLiabilities: number
    totalEquity: number
    totalLiabilitiesAndEquity: number
    discrepancy: number
    isBalanced: boolean
    banner: { status: 'BALANCED' | 'OUT_OF_BALANCE'; message: string; discrepancy: number }
  }
  assets: {
    current: Block<['assets', 'current']> & { total: number }
    nonCurrent: Block<['assets', 'nonCurrent']> & { total: number }
    totalAssets: number
  }
  liabilities: {
    current: Block<['liabilities', 'current']> & { total: number }
    nonCurrent: Block<['liabilities', 'nonCurrent']> & { total: number }
    totalLiabilities: number
  }
  equity: Block<['equity']> & {
    currentPeriodProfit: { amount: number; note: string }
    totalEquity: number
  }
  hasActivity: boolean
}

export interface AccountMapping {
  id: string
  company_id: string
  account_id: string
  statement: Statement
  section: string
  line_item: string
  normal_balance: Side
  is_contra: number
  is_active: number
  display_order: number
  /** Whether a user has chosen the line. Otherwise it is derived from the account. */
  is_chosen: number
  /** The account's type and parent when the line was assigned. */
  placed_as: string | null
  /** Whether the account has changed since a user chose its line. */
  awaits_review: number
  created_at: string
  updated_at: string
}

export interface AccountMappingListEntry
  extends Omit<
    AccountMapping,
    'is_contra' | 'is_active' | 'is_chosen' | 'placed_as' | 'awaits_review' | 'created_at' | 'updated_at'
  > {
  is_contra: boolean
  is_active: boolean
  account_code: string
  account_name_ar: string
  account_name_en: string | null
  account_type: string
  account_category: string | null
  is_posting: number
  parent_id: string | null
  needs_review: boolean
}

export interface SalesFilters {
  fiscalYearId: string | null
  periodId: string | null
  customerId: string | null
  status: string | null
  dateFrom: string | null
  dateTo: string | null
}

export interface SalesCustomer {
  /** Null for invoices without a customer. */
  id: string | null
  code: string
  /** The name on the latest invoice. */
  name: string
  /** The customer's current name, if it differs. */
  current_name: string | null
  phone: string
  invoices_count: number
  gross_sales: number
  discounts: number
  net_sales: number
  taxes: number
  total_amount: number
  paid_amount: number
  remaining_amount: number
  current_ledger_balance: number
  current_ledger_balance_abs: number
  balance_nature: 'DEBIT' | 'CREDIT' | 'ZERO'
  balance_nature_ar: string
  balance_color: string
}

export interface SalesInvoice {
  id: string
  invoice_number: string
  customer_id: string | null
  customer_code: string
  customer_name: string | null
  /** The customer's current name, if it differs from the one on the invoice. */
  current_customer_name: string | null
  invoice_date: string
  due_date: string
  warehouse_name: string
  status: string
  subtotal: number
  tax_amount: number
  discount_amount: number
  total_amount: number
  paid_amount: number
  remaining_amount: number
}

export interface Comparison {
  status: 'RECONCILED' | 'DISCREPANCY'
  difference: number
}

/** A comparison with several candidates for both sides. These two were chosen. */
export interface ComparedPair extends Comparison {
  comparedLedger: number
  comparedDocuments: number
}

export interface SalesReport {
  company: Company
  filters: Omit<SalesFilters, 'dateFrom' | 'dateTo'> & { dateFrom: string; dateTo: string }
  summary: {
    totalInvoices: number
    postedInvoices: number
    draftInvoices: number
    paidInvoices: number
    cancelledInvoices: number
    grossSales: number
    discounts: number
    netSales: number
    taxes: number
    totalInvoiced: number
    totalPaid: number
    totalOutstanding: number
  }
  reconciliation: {
    isReconciled: boolean
    customerControl: Comparison & { glControlBalance: number; subsidiaryTotal: number; message: string }
    revenueReconciliation: ComparedPair & { glRevenueMovement: number; invoicedNetRevenue: number }
    taxReconciliation: ComparedPair & { glVatMovement: number; invoicedTax: number }
  }
  customers: SalesCustomer[]
  invoices: SalesInvoice[]
}

export interface TrialBalanceFilters {
  fiscalYearId: string | null
  fiscalYearName: string | null
  dateFrom: string
  dateTo: string
  reportType: string
  accountCodeFrom: string | null
  accountCodeTo: string | null
  accountType: string | null
  costCenterId: string | null
  showZeroAccounts: boolean
  includeDrafts: boolean
  level: string
}

export interface TrialBalanceRow {
  id: string
  code: string
  name: string
  name_ar: string
  name_en: string | null
  type: string
  category: string | null
  parent_id: string | null
  is_parent: number
  is_posting: number
  is_leaf: boolean
  depth: number
  normal_balance: Side
  opening_debit: number
  opening_credit: number
  period_debit: number
  period_credit: number
  closing_debit: number
  closing_credit: number
}

interface Differences {
  openingDifference: number
  periodDifference: number
  closingDifference: number
}

export interface BalanceCheck extends Differences {
  isBalanced: boolean
  isOpeningBalanced: boolean
  isPeriodBalanced: boolean
  isClosingBalanced: boolean
  banner: { status: 'BALANCED' | 'OUT_OF_BALANCE'; message: string } & Differences
}

export interface UnbalancedEntry {
  id: string
  entry_number: string
  date: string
  description: string | null
  reference_type: string | null
  sum_debit: number
  sum_credit: number
  diff: number
}

export interface ReconciliationAudit {
  isReconciled: boolean
  unbalancedEntriesCount: number
  unbalancedEntries: UnbalancedEntry[]
  customerReconciliation: Comparison & {
    glControlBalance: number
    subsidiaryTotal: number
    customerCount: number
  }
  supplierReconciliation: Comparison & {
    glControlBalance: number
    subsidiaryTotal: number
    supplierCount: number
  }
  inventoryReconciliation: Comparison & {
    glControlBalance: number
    operationalValuation: number
    productCount: number
    note: string
  }
}

export interface TrialBalanceStatement {
  company: Company & { decimals: number }
  /** Determines the opening balances. Null for all years. */
  year: Pick<FiscalYear, 'name' | 'start_date' | 'end_date'> | null
  filters: TrialBalanceFilters
  balanceCheck: BalanceCheck
  reconciliationAudit: ReconciliationAudit
  totals: {
    openingDebit: number
    openingCredit: number
    periodDebit: number
    periodCredit: number
    closingDebit: number
    closingCredit: number
  }
  rowsCount: number
  rows: TrialBalanceRow[]
}
