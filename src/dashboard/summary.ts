import type { Counts } from './counts.ts'
import type { FiscalFigures } from './figures.ts'
import { WIDGET_CATALOG } from './widgets.ts'

/** Figures of the whole company, without regard to a user's rights. */
export interface CompanySummary {
  kpis: Record<string, number>
  counts: Counts
  isCleanState: boolean
}

/** Names of widget values in `kpis`, by widget id. */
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
