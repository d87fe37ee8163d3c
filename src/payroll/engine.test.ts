import assert from 'node:assert/strict'
import { test } from 'node:test'
import { calculateComponentMonetaryAmount, computePay, type PayInputs } from './engine.ts'

const NOTHING: PayInputs = {
  basic: 0,
  assigned: [],
  companyWide: [],
  installments: [],
  unpaidDays: 0,
  decimals: 2,
}

test('the amount of a component follows its calculation method', () => {
  for (const [calculationMethod, value, unitsCount, expected] of [
    ['PERCENT_OF_BASIC', 25, 1, 1500],
    ['POLICY_CONFIGURED_RATE', '2.5', 9, 150],
    ['DAILY_RATE_MULTIPLIER', 1, 2, 400],
    ['HOURLY_RATE_MULTIPLIER', 1.5, 10, 375],
    ['HOURLY_RATE_MULTIPLIER', 1.5, undefined, 37.5],
    ['HOURLY_RATE_MULTIPLIER', 1.5, 0, 0],
    ['HOURLY_RATE_MULTIPLIER', 1.5, -1, 0],
    ['FIXED_AMOUNT', 300.126, 5, 300.13],
    ['FIXED_AMOUNT', -5, 1, 0],
    ['FIXED_AMOUNT', 'x', 1, 0],
  ] as const) {
    const amount = calculateComponentMonetaryAmount({
      basicSalary: 6000,
      calculationMethod,
      value,
      unitsCount,
      decimals: 2,
    })
    assert.equal(amount, expected, `${calculationMethod} ${value} × ${unitsCount}`)
  }
})

test('instalments never exceed the remaining balance of their advance', () => {
  const due = (
    id: string,
    advance_id: string,
    remaining_amount: number,
    advance_remaining_balance: number,
  ) => ({
    id,
    advance_id,
    remaining_amount,
    advance_remaining_balance,
  })
  const installments = [due('a1', 'a', 500, 700), due('a2', 'a', 500, 700), due('a3', 'a', 500, 700)]
  const pay = computePay({
    ...NOTHING,
    basic: 1000,
    installments: [...installments, due('b', 'b', 50.5, 900)],
  })
  assert.deepEqual(
    pay.installments.map(({ installment, amount }) => [installment.id, amount]),
    [
      ['a1', 500],
      ['a2', 200],
      ['b', 50.5],
    ],
  )
  assert.deepEqual([pay.amounts.advance_deductions, pay.amounts.net_salary], [750.5, 249.5])
})
