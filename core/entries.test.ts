import assert from 'node:assert/strict'
import { describe, it } from 'node:test'
import { entryTotals } from './entries.ts'
import { formatReferenceType } from './referenceTypes.ts'

describe('entry totals', () => {
  for (const [debits, credits, decimals, difference] of [
    [[0.1, 0.2], [0.3], 2, 0],
    [[100.02], [100], 2, 0.02],
    [[200], [199.99], 2, 0.01],
    [[100], [99.995], 2, 0],
    [[100.4], [100], 0, 0.4],
    [[10.0004], [10], 3, 0],
    [[10], [10.001], 3, -0.001],
    [['100', 'abc', undefined], ['40', 60], 2, 0],
    [Array(1000).fill(0.07), [70], 2, 0],
  ] as const) {
    const sides = `${debits.length > 9 ? 'many' : debits} against ${credits}`
    it(`have a difference of ${difference} for ${sides} at ${decimals} decimals`, () => {
      const lines = [...debits.map((debit) => ({ debit })), ...credits.map((credit) => ({ credit }))]
      assert.equal(entryTotals(lines, decimals).difference, difference)
    })
  }
})

it('an entry is balanced only if its sides are equal and above zero', () => {
  const entries = [
    [{ debit: 5 }, { credit: 5 }],
    [{ debit: 5 }, { credit: 4 }],
    [{ debit: 0 }, { credit: 0 }],
  ]
  assert.deepEqual(
    entries.map((lines) => entryTotals(lines, 2).isBalanced),
    [true, false, false],
  )
})

it('names the origin of an entry, and "written by hand" if it has none', () => {
  const types = ['sales_invoice ', 'WAREHOUSE_DOCUMENT', 'PAYROLL_RUN', 'stock_count', '', null]
  assert.deepEqual(types.map(formatReferenceType), [
    'فاتورة مبيعات',
    'حركة مخزنية',
    'مسير رواتب',
    'stock count',
    'قيد يومية يدوي',
    'قيد يومية يدوي',
  ])
})
