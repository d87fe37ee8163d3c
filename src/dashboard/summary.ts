import type { Counts } from './counts.ts'
import type { FiscalFigures } from './figures.ts'
import { WIDGET_CATALOG } from './widgets.ts'

/** How a company stands, whoever may see it. */
export interface CompanySummary {
  kpis: Record<string, number>
  counts: Counts
  /** Whether it has neither customers nor products nor sales. */
  isCleanState: boolean
}

/** What the figures of some widgets are called where they stand by themselves. */
const KPIS: Readonly<Record<string, string>> = {
  sales_revenue: 'monthlyRevenue',
  sales_receivables: 'accountsReceivable',
  warehouse_valuation: 'inventoryValuation',
  accounting_cash_on_hand: 'cashOnHand',
  accounting_bank_balances: 'bankBalances',
  accounting_payables: 'accountsPayable',
  accounting_operating_expenses: 'operatingExpenses',
  manufacturing_work_orders: 'activeWorkOrders',
}

export function keyFigures(values: readonly [widgetId: string, value: number][]): Record<string, number> {
  return Object.fromEntries(values.flatMap(([id, value]) => (KPIS[id] ? [[KPIS[id], value]] : [])))
}

export function getCompanySummary(figures: FiscalFigures): CompanySummary {
  const counts = {
    customers: figures.count('customers'),
    suppliers: figures.count('suppliers'),
    products: figures.count('products'),
    warehouses: figures.count('warehouses'),
    branches: figures.count('branches'),
    employees: figures.count('employees'),
    projects: figures.count('projects'),
    salesInvoices: figures.salesInvoices(),
    purchaseInvoices: figures.purchaseInvoices(),
    journalEntries: figures.allEntries(),
  }
  const { customers, products, salesInvoices } = counts
  return {
    kpis: keyFigures(
      WIDGET_CATALOG.filter(({ id }) => id in KPIS).map(({ id, compute }) => [id, compute(figures)]),
    ),
    counts,
    isCleanState: customers + products + salesInvoices === 0,
  }
}
