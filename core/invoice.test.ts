import assert from 'node:assert/strict'
import { test } from 'node:test'
import { allocate, computeInvoice, tolerances } from './invoice.ts'
import { round } from './numbers.ts'
import { returnLine, returnTerms } from './returns.ts'
import {
  calculatePurchaseInvoice,
  calculatePurchaseLine,
  calculateSalesInvoice,
  calculateSalesLine,
  type PurchaseInvoiceInput,
  type SalesInvoiceInput,
  type SalesLineInput,
} from './salesAndPurchases.ts'

const assertLine = (line: Parameters<typeof calculateSalesLine>[0], amounts: object) =>
  assert.partialDeepStrictEqual(calculateSalesLine(line), amounts, JSON.stringify(line))

test('a line deducts a single discount and adds its tax', () => {
  const hundred = { quantity: 1, unitPrice: 100 }
  assertLine(hundred, { discountAmount: 0, netAmount: 100, taxRate: 14, taxAmount: 14, totalAmount: 114 })
  assertLine({ unitPrice: '12.5', taxRate: 0 }, { quantity: 1, grossAmount: 12.5, totalAmount: 12.5 })
  assertLine({ ...hundred, quantity: -2 }, { quantity: 0, totalAmount: 0 })

  assertLine({ ...hundred, discountRate: 10, discountAmount: 5 }, { discountRate: 10, discountAmount: 10 })
  assertLine({ ...hundred, discountAmount: 5 }, { discountRate: 5, discountAmount: 5 })
  assertLine(
    { ...hundred, discountType: 'PERCENT', discountAmount: 5 },
    { discountRate: 0, discountAmount: 0 },
  )
  assertLine({ ...hundred, discountType: 'FIXED', discountRate: 10 }, { discountRate: 0, discountAmount: 0 })
  assertLine({ ...hundred, discountRate: 150 }, { discountRate: 150, discountAmount: 100, totalAmount: 0 })
  assertLine({ ...hundred, discountAmount: 150 }, { discountRate: 100, discountAmount: 100, totalAmount: 0 })
  assertLine({ ...hundred, discountRate: -5, discountAmount: -5 }, { discountRate: 0, discountAmount: 0 })
  assertLine({ quantity: 3, unitPrice: 33.33, discountAmount: 10 }, { grossAmount: 99.99, discountRate: 10 })

  assertLine({ ...hundred, taxRate: ' ' }, { taxRate: 14 })
  assertLine({ ...hundred, taxRate: 'x' }, { taxRate: 0 })
  assertLine({ unitPrice: 114, taxInclusive: true }, { netAmount: 114, taxAmount: 14, totalAmount: 114 })
  assertLine({ unitPrice: 10, decimals: 0 }, { taxAmount: 1, totalAmount: 11 })
  assertLine(
    { unitPrice: 1.0005, decimals: '3.7' },
    { grossAmount: 1.001, taxAmount: 0.14, totalAmount: 1.141 },
  )
  assert.partialDeepStrictEqual(calculatePurchaseLine({ unitCost: 50 }), { unitCost: 50, totalAmount: 57 })
})

/** One line of one piece for each price. */
const linesPriced = (...prices: number[]): SalesLineInput[] => prices.map((unitPrice) => ({ unitPrice }))

test('spreads the invoice discount over the lines before tax', () => {
  const cases: [SalesInvoiceInput, object][] = [
    [
      { lines: linesPriced(10, 10, 10), invoiceDiscount: 10 },
      {
        lines: [
          { allocatedDiscount: 3.34, taxableAmount: 6.66, taxAmount: 0.93, totalAmount: 7.59 },
          { allocatedDiscount: 3.33, taxableAmount: 6.67, taxAmount: 0.93, totalAmount: 7.6 },
          { allocatedDiscount: 3.33, taxableAmount: 6.67, taxAmount: 0.93, totalAmount: 7.6 },
        ],
        subtotal: 20,
        taxAmount: 2.79,
        totalAmount: 22.79,
        taxRate: 13.95,
        status: 'POSTED',
      },
    ],
    [
      {
        lines: [{ quantity: 2, unitPrice: 25, discountRate: 10 }, { unitPrice: 25 }],
        invoiceDiscountType: 'PERCENT',
        invoiceDiscountRate: 10,
      },
      {
        lines: [
          { allocatedDiscount: 4.5, totalDiscount: 9.5, taxAmount: 5.67 },
          { allocatedDiscount: 2.5, totalDiscount: 2.5, taxAmount: 3.15 },
        ],
        grossSubtotal: 75,
        lineDiscounts: 5,
        invoiceDiscount: 7,
        totalDiscounts: 12,
        totalAmount: 71.82,
      },
    ],
    [
      {
        lines: [{ quantity: 2, unitPrice: 57, discountRate: 10 }],
        taxInclusive: true,
        invoiceDiscount: 10.26,
      },
      { subtotal: 92.34, taxAmount: 11.34, totalAmount: 92.34, taxRate: 12.28 },
    ],
    [
      { lines: linesPriced(100), invoiceDiscountType: 'PERCENT', invoiceDiscount: 10 },
      { invoiceDiscount: 10 },
    ],
    [{ lines: linesPriced(100), invoiceDiscount: 5, invoiceDiscountRate: 50 }, { invoiceDiscount: 5 }],
    [
      { lines: linesPriced(100), invoiceDiscountType: null, invoiceDiscountRate: 50 },
      { invoiceDiscount: 50 },
    ],
    [
      { lines: linesPriced(100), invoiceDiscount: 500 },
      { invoiceDiscount: 100, totalAmount: 0 },
    ],
    [
      {
        lines: [
          { unitPrice: 100, taxRate: '' },
          { unitPrice: 100, taxRate: 0 },
        ],
        defaultTaxRate: 5,
      },
      { taxAmount: 5 },
    ],
    [{ lines: linesPriced(100), defaultTaxRate: null }, { taxAmount: 14 }],
    [{}, { lines: [], totalAmount: 0, taxRate: 0, isPaid: true, status: 'PAID' }],
  ]
  for (const [invoice, amounts] of cases)
    assert.partialDeepStrictEqual(calculateSalesInvoice(invoice), amounts, JSON.stringify(invoice))
})

test('the status follows from the paid amount', () => {
  for (const [paidAmount, remainingAmount, status] of [
    [-5, 114, 'POSTED'],
    [50, 64, 'PARTIAL'],
    [113.99, 0.01, 'PARTIAL'],
    [114, 0, 'PAID'],
    [200, 0, 'PAID'],
  ] as const)
    assert.partialDeepStrictEqual(calculateSalesInvoice({ lines: linesPriced(100), paidAmount }), {
      remainingAmount,
      status,
    })
})

test('freight and customs are added to the cost of goods', () => {
  const costing = (...costs: number[]) => costs.map((unitCost) => ({ unitCost }))
  const cases: [PurchaseInvoiceInput, number[], object][] = [
    [{ lines: costing(10, 10, 10), freightAmount: 1 }, [10.34, 10.33, 10.33], { totalAmount: 35.2 }],
    [
      {
        lines: [
          { quantity: 10, unitCost: 10 },
          { quantity: 5, unitCost: 20 },
          { quantity: 3, unitCost: 10 },
        ],
        freightAmount: 4,
        customsAmount: 6,
      },
      [10.435, 20.87, 10.4333],
      { landedCharges: 10, subtotal: 230 },
    ],
    [{ lines: [{ quantity: 0, unitCost: 7 }], freightAmount: 3 }, [7], { totalAmount: 3 }],
    [{ lines: costing(100), freightAmount: -3, customsAmount: 'x' }, [100], { totalAmount: 114 }],
    [
      { lines: costing(100, 100, 100), invoiceDiscount: 10, freightAmount: 25, customsAmount: 10 },
      [108.33, 108.33, 108.34],
      { subtotal: 290, taxAmount: 40.59, totalAmount: 365.59 },
    ],
  ]
  for (const [invoice, unitCosts, amounts] of cases) {
    const computed = calculatePurchaseInvoice(invoice)
    assert.deepEqual(
      computed.lines.map((line) => line.absorbedUnitCost),
      unitCosts,
    )
    assert.partialDeepStrictEqual(computed, amounts)
  }
})

test('shares add up to the whole, and the largest one takes the rounding difference', () => {
  assert.deepEqual(allocate(10, [1, 1, 1], 2), [3.34, 3.33, 3.33])
  assert.deepEqual(allocate(2, [1, 1, 1], 2), [0.66, 0.67, 0.67])
  assert.deepEqual(allocate(100, [1, 3, 3], 0), [14, 43, 43])
  assert.deepEqual(allocate(5, [0, 0], 2), [0, 0])
  // In whole units, no line of 1 can take 2 more, and none can give 5 back.
  assert.deepEqual(allocate(2, [1, 1, 1, 1, 1], 0, 'withinWeights'), [1, 1, 0, 0, 0])
  assert.deepEqual(allocate(5, Array(10).fill(1), 0, 'withinWeights'), [0, 0, 0, 0, 0, 1, 1, 1, 1, 1])
})

/** A generator with a fixed seed, so that a failing run can be repeated. */
function randomOf(seed: number) {
  let state = seed
  return (below: number): number => {
    state = (state * 48271) % 2147483647
    return state % below
  }
}

test('random invoices add up, and returning a whole line credits exactly what was invoiced', () => {
  const random = randomOf(7)
  for (let run = 0; run < 3000; run++) {
    const decimals = random(5)
    const taxInclusive = random(2) === 1
    const lines = Array.from({ length: 1 + random(30) }, () => ({
      quantity: random(4000) / 100,
      unitRate: random(random(2) ? 500 : 500_000) / 100,
      discountRate: random(3) ? 0 : random(100),
      taxRate: [14, 5, 0][random(3)],
    }))
    const discount = { invoiceDiscountType: 'PERCENT', invoiceDiscountRate: random(2) ? random(101) : 0 }
    const invoice = computeInvoice({
      lines,
      ...discount,
      taxInclusive,
      decimals,
      freightAmount: random(900) / 7,
    })
    const context = JSON.stringify({ lines, ...discount, taxInclusive, decimals })

    const { grossSubtotal, totalDiscounts, subtotal, taxAmount, landedCharges, totalAmount } = invoice
    assert.equal(subtotal, round(grossSubtotal - totalDiscounts, decimals), context)
    const taxOnTop = taxInclusive ? 0 : taxAmount
    assert.equal(totalAmount, round(subtotal + taxOnTop + landedCharges, decimals), context)

    for (const line of invoice.lines) {
      assert.ok(line.allocatedDiscount >= 0 && line.allocatedDiscount <= line.netAmount, context)
      const stored = { ...line, baseQuantity: line.quantity, baseRate: line.unitRate }
      const terms = returnTerms(stored, taxInclusive, decimals)
      const returned = returnLine(line.quantity, terms, decimals)
      assert.equal(returned.lineTotal, line.totalAmount, context)
    }
  }
})

test('tolerances depend on the number of decimals', () => {
  const coarse = { zero: 0.01, same: 0.005, excess: 0.009, tiny: 0.001, partyDelta: 0.002 }
  assert.deepEqual(tolerances(0), { ...coarse, balance: 0.1, rounding: 2 })
  assert.deepEqual(tolerances(2), { ...coarse, balance: 0.001, rounding: 0.02 })
  const fine = {
    zero: 0.0005,
    same: 0.0005,
    excess: 0.0005,
    tiny: 0.0001,
    partyDelta: 0.0001,
    balance: 0.0001,
  }
  assert.deepEqual(tolerances(3), { ...fine, rounding: 0.002 })
})
