import assert from 'node:assert/strict'
import { test } from 'node:test'
import {
  calculateAgingBuckets,
  calculateBankBookBalance,
  calculateInventoryValuation,
  calculateManufacturingOrderCost,
  calculatePayroll,
  calculateProjectProfitability,
  calculateStockAvailability,
  calculateWeightedAverageCost,
} from './costing.ts'

test('a receipt changes the weighted average cost', () => {
  for (const [[currentStock, currentUnitCost, incomingQuantity, incomingUnitCost], ...expected] of [
    [[10, 5, 5, 8], 6, 15, 90],
    [[-3, 5, 4, 7.5], 7.5, 4, 30],
    [[3, 1.1111, 3, '2.2222'], 1.6667, 6, 10],
    [[0, 9, 0, 1.23456], 1.23456, 0, 0],
  ] as const) {
    const receipt = { currentStock, currentUnitCost, incomingQuantity, incomingUnitCost }
    const { newUnitCost, newStock, totalValuation } = calculateWeightedAverageCost(receipt)
    assert.deepEqual([newUnitCost, newStock, totalValuation], expected)
  }
  assert.equal(
    calculateInventoryValuation([{ stock_quantity: 3, cost_price: '1.115' }, { cost_price: 9 }]),
    3.35,
  )
})

test('suggests a reorder once the available stock is down to the minimum', () => {
  for (const [[stockQuantity, reservedQuantity, minQuantity, maxQuantity], ...expected] of [
    [[10, 4, 6, 20], 6, true, 14],
    [[10, 3, 6, 20], 7, false, 0],
    [[3, 5, 0, 8], 0, true, 8],
  ] as const) {
    const stock = { stockQuantity, reservedQuantity, minQuantity, maxQuantity }
    const { availableQuantity, reorderRequired, suggestedReorderQuantity } = calculateStockAvailability(stock)
    assert.deepEqual([availableQuantity, reorderRequired, suggestedReorderQuantity], expected)
  }
})

test('the cost of a production order includes materials with scrap, labour and overhead', () => {
  const bomItems = [
    { name: 'wood', quantity: 2, scrap_percentage: 5, unit_cost: 3.5, cost_price: 99, stock_quantity: 15 },
    { name: 'glue', quantity: 0.333, unit_cost: null, cost_price: 12, stock_quantity: 10 },
  ]
  const order = { bomItems, laborCostPerUnit: 4, overheadCostPerUnit: 2.5 }
  assert.partialDeepStrictEqual(calculateManufacturingOrderCost({ ...order, plannedQuantity: 10 }), {
    components: [
      { name: 'wood', scrapAllowance: 1, requiredQuantity: 21, lineCost: 73.5, shortageQuantity: 6 },
      { name: 'glue', scrapAllowance: 0, requiredQuantity: 3.33, lineCost: 39.96, hasShortage: false },
    ],
    materialCost: 113.46,
    totalLaborCost: 40,
    totalOverheadCost: 25,
    totalProductionCost: 178.46,
    unitProductionCost: 17.846,
    shortagesCount: 1,
    hasMaterialShortages: true,
  })
  assert.equal(calculateManufacturingOrderCost({ ...order, plannedQuantity: 0.5 }).totalLaborCost, 4)
  const [item] = calculateManufacturingOrderCost({ bomItems: [{ quantity: 0 }] }).components
  assert.equal(item?.requiredQuantity, 1)
})

test('net pay is earnings minus deductions, and never below zero', () => {
  const month = { basicSalary: 5000, allowances: 1000, overtimeHours: 10, overtimeHourlyRate: 50 }
  const pay = calculatePayroll({
    ...month,
    deductions: 100,
    taxRate: 10,
    insuranceAmount: 550,
    advances: 300,
  })
  assert.partialDeepStrictEqual(pay, {
    overtimePay: 500,
    grossEarnings: 6500,
    taxDeduction: 650,
    totalDeductions: 1600,
    netSalary: 4900,
  })
  assert.equal(calculatePayroll({ ...month, advances: 7000 }).netSalary, 0)
  assert.equal(calculatePayroll({ basicSalary: 100, allowances: -50, deductions: -10 }).netSalary, 110)
})

test('groups open invoices by the days since their due date', () => {
  const owed = (remaining_amount: unknown, due_date: string | null, invoice_date = '2023-01-01') => ({
    remaining_amount,
    due_date,
    invoice_date,
  })
  const report = calculateAgingBuckets(
    [
      owed(1, '2024-05-31'),
      owed('2', '2024-05-30'),
      owed(4, '2024-04-01'),
      owed(8, null, '2024-03-31'),
      owed(16, '2024-07-15'),
      owed(0, '2024-01-01'),
      owed(-5, '2024-01-01'),
      owed(0.004, '2024-01-01'),
    ],
    '2024-06-30',
  )
  assert.deepEqual(
    report.items.map(({ daysOverdue, bucket, remaining }) => [daysOverdue, bucket, remaining]),
    [
      [30, '0-30', 1],
      [31, '31-60', 2],
      [90, '61-90', 4],
      [91, '90+', 8],
      [0, '0-30', 16],
    ],
  )
  assert.partialDeepStrictEqual(report, {
    asOfDate: '2024-06-30',
    totalOutstanding: 31,
    current0_30: 17,
    days31_60: 2,
    days61_90: 4,
    days90Plus: 8,
  })
  assert.equal(calculateAgingBuckets([owed(1, '2020-01-01')], '').days90Plus, 1)
  assert.throws(() => calculateAgingBuckets([], 'yesterday'), RangeError)
})

test('computes project profitability and the balance of a bank book', () => {
  const project = { contractBudget: 100_000, invoicedRevenue: 150_000, actualExpenses: 90_000 }
  assert.partialDeepStrictEqual(calculateProjectProfitability({ ...project, collectedRevenue: 120_000 }), {
    grossProfit: 60_000,
    profitMargin: 40,
    budgetVariance: 10_000,
    budgetSpentPercent: 90,
    collectionRate: 80,
    isOverBudget: false,
  })
  assert.partialDeepStrictEqual(calculateProjectProfitability({ actualExpenses: 1 }), {
    isOverBudget: true,
    budgetSpentPercent: 0,
    profitMargin: 0,
  })

  const book = {
    openingBalance: 1000,
    adjustments: -10,
    receipts: [{ amount: 500 }, { amount: 250.255 }, { amount: 'x' }],
    payments: [{ amount: 300 }],
  }
  assert.partialDeepStrictEqual(calculateBankBookBalance(book), {
    totalReceipts: 750.26,
    closingBookBalance: 1440.26,
  })
})
