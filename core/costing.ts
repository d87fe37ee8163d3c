import { countIf, type List, sum, sumIf, sumProduct } from './aggregates.ts'
import { parseToUtcDate } from './dates.ts'
import { numberOrZero, positiveOrZero, ratio, round, safeDivide } from './numbers.ts'

/*
 * Money is rounded to two decimals, unless a function takes `decimals`, and the cost of a unit to four.
 * Values come unchecked from rows and requests; a value that is no number counts as 0. Half of the functions
 * have no callers in the program.
 */

/** The weighted average cost of a unit after a receipt, not rounded. Negative stock counts as 0. */
export function averageCost(
  stock: number,
  unitCost: number,
  incoming: number,
  incomingUnitCost: number,
): number {
  const held = Math.max(0, stock)
  return safeDivide(held * unitCost + incoming * incomingUnitCost, held + incoming, incomingUnitCost)
}

/**
 * The weighted average cost after a receipt, rounded, with the new quantity and its value. Takes unchecked
 * values.
 */
export function calculateWeightedAverageCost(receipt: {
  currentStock?: unknown
  currentUnitCost?: unknown
  incomingQuantity?: unknown
  incomingUnitCost?: unknown
}) {
  const stock = positiveOrZero(receipt.currentStock)
  const incoming = positiveOrZero(receipt.incomingQuantity)
  const incomingCost = positiveOrZero(receipt.incomingUnitCost)
  const average = averageCost(stock, positiveOrZero(receipt.currentUnitCost), incoming, incomingCost)
  const newStock = stock + incoming
  const newUnitCost = newStock > 0 ? round(average, 4) : incomingCost
  return { newStock: round(newStock), newUnitCost, totalValuation: round(newStock * newUnitCost) }
}

export function calculateInventoryValuation(
  products?: List<{ stock_quantity?: unknown; cost_price?: unknown }>,
): number {
  return sumProduct(products, 'stock_quantity', 'cost_price')
}

/** Suggests a reorder up to the maximum as soon as the available quantity is down to the minimum. */
export function calculateStockAvailability(stock: {
  stockQuantity?: unknown
  reservedQuantity?: unknown
  minQuantity?: unknown
  maxQuantity?: unknown
}) {
  const stockOnHand = numberOrZero(stock.stockQuantity)
  const reservedQuantity = numberOrZero(stock.reservedQuantity)
  const availableQuantity = Math.max(0, stockOnHand - reservedQuantity)
  const reorderRequired = availableQuantity <= numberOrZero(stock.minQuantity)
  const missing = Math.max(0, numberOrZero(stock.maxQuantity) - availableQuantity)
  return {
    stockOnHand,
    reservedQuantity,
    availableQuantity,
    reorderRequired,
    suggestedReorderQuantity: reorderRequired ? missing : 0,
  }
}

/** A line of a bill of materials, with the material's stock on hand. */
export interface BomItem {
  /** For one unit of the product; 1 if missing. */
  quantity?: unknown
  /** In per cent of the required quantity. */
  scrap_percentage?: unknown
  unit_cost?: unknown
  /** Used if `unit_cost` is missing. */
  cost_price?: unknown
  stock_quantity?: unknown
}

export function calculateManufacturingOrderCost<Item extends BomItem>(order: {
  bomItems?: readonly Item[]
  plannedQuantity?: unknown
  laborCostPerUnit?: unknown
  overheadCostPerUnit?: unknown
}) {
  const plannedQuantity = Math.max(1, numberOrZero(order.plannedQuantity))
  const components = (order.bomItems ?? []).map((item) => componentOf(item, plannedQuantity))
  const materialCost = sum(components, 'lineCost')
  const totalLaborCost = round(numberOrZero(order.laborCostPerUnit) * plannedQuantity)
  const totalOverheadCost = round(numberOrZero(order.overheadCostPerUnit) * plannedQuantity)
  const totalProductionCost = round(materialCost + totalLaborCost + totalOverheadCost)
  const shortagesCount = countIf(components, (component) => component.hasShortage)
  return {
    plannedQuantity,
    components,
    materialCost,
    totalLaborCost,
    totalOverheadCost,
    totalProductionCost,
    unitProductionCost: round(safeDivide(totalProductionCost, plannedQuantity), 4),
    hasMaterialShortages: shortagesCount > 0,
    shortagesCount,
  }
}

function componentOf<Item extends BomItem>(item: Item, plannedQuantity: number) {
  const standardRequirement = (numberOrZero(item.quantity) || 1) * plannedQuantity
  const scrapAllowance = round((standardRequirement * numberOrZero(item.scrap_percentage)) / 100)
  const requiredQuantity = round(standardRequirement + scrapAllowance)
  const unitCost = numberOrZero(item.unit_cost ?? item.cost_price)
  const availableStock = numberOrZero(item.stock_quantity)
  const hasShortage = availableStock < requiredQuantity
  return {
    ...item,
    standardRequirement,
    scrapAllowance,
    requiredQuantity,
    unitCost,
    lineCost: round(requiredQuantity * unitCost),
    availableStock,
    hasShortage,
    shortageQuantity: hasShortage ? round(requiredQuantity - availableStock) : 0,
  }
}

/** The pay of an employee for one month. The tax is a flat percentage of gross earnings. */
export function calculatePayroll(
  month: {
    basicSalary?: unknown
    allowances?: unknown
    overtimeHours?: unknown
    overtimeHourlyRate?: unknown
    deductions?: unknown
    taxRate?: unknown
    insuranceAmount?: unknown
    advances?: unknown
  },
  decimals = 2,
) {
  const basicSalary = positiveOrZero(month.basicSalary)
  const allowances = positiveOrZero(month.allowances)
  const overtimePay = round(
    positiveOrZero(month.overtimeHours) * positiveOrZero(month.overtimeHourlyRate),
    decimals,
  )
  const grossEarnings = round(basicSalary + allowances + overtimePay, decimals)
  const deducted = {
    taxDeduction: round((grossEarnings * numberOrZero(month.taxRate)) / 100, decimals),
    insuranceDeduction: round(month.insuranceAmount, decimals),
    otherDeductions: round(month.deductions, decimals),
    advancesDeduction: round(month.advances, decimals),
  }
  const totalDeductions = sum(Object.values(deducted), undefined, decimals)
  return {
    basicSalary,
    allowances,
    overtimePay,
    grossEarnings,
    ...deducted,
    totalDeductions,
    netSalary: round(Math.max(0, grossEarnings - totalDeductions), decimals),
  }
}

const DAY_MS = 86_400_000

/** Each bucket with the last day overdue that it includes. */
const AGING_BUCKETS = [
  ['0-30', 30],
  ['31-60', 60],
  ['61-90', 90],
  ['90+', Number.POSITIVE_INFINITY],
] as const

export interface OpenInvoice {
  remaining_amount?: unknown
  due_date?: unknown
  /** Used if `due_date` is missing. */
  invoice_date?: unknown
}

/** Groups open invoices by days overdue. An invoice that is not due yet is 0 days overdue. */
export function calculateAgingBuckets<Invoice extends OpenInvoice>(
  invoices?: List<Invoice>,
  asOf?: unknown,
  decimals = 2,
) {
  const moment = parseToUtcDate(asOf || new Date())
  if (!moment) throw new RangeError(`No date: ${asOf}`)
  const items = (invoices ?? [])
    .map((invoice) => ({
      ...invoice,
      ...ageOf(invoice, moment),
      remaining: round(invoice.remaining_amount, decimals),
    }))
    .filter(({ remaining }) => remaining > 0)
  const owedFor = (bucket: string) => sumIf(items, (item) => item.bucket === bucket, 'remaining', decimals)
  return {
    asOfDate: moment.toISOString().slice(0, 10),
    totalOutstanding: sum(items, 'remaining', decimals),
    current0_30: owedFor('0-30'),
    days31_60: owedFor('31-60'),
    days61_90: owedFor('61-90'),
    days90Plus: owedFor('90+'),
    items,
  }
}

function ageOf({ due_date, invoice_date }: OpenInvoice, moment: Date) {
  const since = parseToUtcDate(due_date) ?? parseToUtcDate(invoice_date) ?? moment
  const daysOverdue = Math.max(0, Math.floor((moment.getTime() - since.getTime()) / DAY_MS))
  const [bucket] = AGING_BUCKETS.find(
    ([, lastDay]) => daysOverdue <= lastDay,
  ) as (typeof AGING_BUCKETS)[number]
  return { daysOverdue, bucket }
}

export function calculateProjectProfitability(
  project: {
    contractBudget?: unknown
    invoicedRevenue?: unknown
    actualExpenses?: unknown
    collectedRevenue?: unknown
  },
  decimals = 2,
) {
  const contractBudget = numberOrZero(project.contractBudget)
  const invoicedRevenue = numberOrZero(project.invoicedRevenue)
  const actualExpenses = numberOrZero(project.actualExpenses)
  const collectedRevenue = numberOrZero(project.collectedRevenue)
  const grossProfit = round(invoicedRevenue - actualExpenses, decimals)
  return {
    contractBudget,
    invoicedRevenue,
    actualExpenses,
    grossProfit,
    profitMargin: ratio(grossProfit, invoicedRevenue),
    budgetVariance: round(contractBudget - actualExpenses, decimals),
    budgetSpentPercent: ratio(actualExpenses, contractBudget),
    collectedRevenue,
    collectionRate: ratio(collectedRevenue, invoicedRevenue),
    isOverBudget: actualExpenses > contractBudget,
  }
}

type Amounts = List<{ amount?: unknown }>

export function calculateBankBookBalance(book: {
  openingBalance?: unknown
  receipts?: Amounts
  payments?: Amounts
  adjustments?: unknown
}) {
  const openingBalance = numberOrZero(book.openingBalance)
  const adjustments = numberOrZero(book.adjustments)
  const totalReceipts = sum(book.receipts, 'amount')
  const totalPayments = sum(book.payments, 'amount')
  const closingBookBalance = round(openingBalance + totalReceipts - totalPayments + adjustments)
  return { openingBalance, totalReceipts, totalPayments, adjustments, closingBookBalance }
}
