import assert from 'node:assert/strict'
import { test } from 'node:test'
import {
  andCondition,
  average,
  count,
  countIfs,
  ifCondition,
  ifError,
  indexMatch,
  max,
  min,
  orCondition,
  subtotal,
  sum,
  sumIf,
  sumIfs,
  sumProduct,
  vlookup,
  weightedAverage,
  xlookup,
} from './aggregates.ts'

const lines = [
  { code: 'a', quantity: 2, price: '10.5', paid: true },
  { code: 'B', quantity: 0, price: null, paid: true },
  { code: 'c', quantity: 3, price: 'x', paid: false },
  { code: '5', quantity: 1, price: 4.333, paid: false },
]
const isPaid = (line: (typeof lines)[number]) => line.paid
const isSold = (line: (typeof lines)[number]) => line.quantity
const mustNotRun = () => assert.fail('must not be called')

test('totals leave out values that are no numbers', () => {
  assert.equal(sum([1, '2', null, 'x', undefined]), 3)
  assert.equal(sum(lines, 'price'), 14.83)
  assert.equal(
    sum(lines, (line) => line.price, 3),
    14.833,
  )
  assert.equal(sumIf(lines, isPaid, 'quantity'), 2)
  assert.equal(sumIfs(lines, [isPaid, isSold], 'price'), 10.5)
  assert.equal(subtotal(lines, [isSold], 'quantity'), 6)
  assert.equal(subtotal(lines, null, 'quantity'), 6)
  assert.equal(sumProduct(lines, 'quantity', 'price'), 25.33)
  assert.equal(count(lines), 4)
  assert.equal(count(lines, isPaid), 2)
  assert.equal(countIfs(lines, [isPaid, isSold]), 1)
})

test('averages, minimum and maximum use only values that are numbers', () => {
  assert.equal(average([1, 2, 'x']), 1.5)
  assert.equal(average([1, null]), 0.5)
  assert.equal(average(['x']), 0)
  // The total is rounded before the division.
  assert.equal(average([0.014, 0.014, 0.014, 0.014]), 0.02)
  assert.deepEqual([min([3, 'x', -2.005]), max([3, 'x', '7.126'])], [-2, 7.13])
  assert.deepEqual([min(['x']), max([])], [0, 0])
  const weighted = [
    [1, 10],
    [2, 11],
    [0, 99],
    [-1, 99],
  ]
  assert.equal(weightedAverage(weighted, 0, 1), 10.6667)
  assert.equal(weightedAverage([[0, 5]], 0, 1), 0)
})

test('treats anything but a list as an empty list', () => {
  const none = 'ab' as unknown as string[]
  const results = [sum, count, average, min, max].map((aggregate) => aggregate(none))
  assert.deepEqual(results, [0, 0, 0, 0, 0])
  assert.equal(sumIfs([1], undefined), 0)
  assert.equal(countIfs([1], undefined), 0)
  assert.equal(vlookup('a', none, 0, 1), null)
})

test('conditions call only the functions whose result they need', () => {
  const failing = () => {
    throw new Error('no rate')
  }
  assert.deepEqual([ifError(failing, 1), ifError(() => null, 2), ifError(Number.NaN, 3)], [1, 2, 3])
  assert.equal(
    ifError(() => 0, 4),
    0,
  )
  assert.equal(
    ifCondition(
      () => 1,
      () => 'yes',
      mustNotRun,
    ),
    'yes',
  )
  assert.equal(ifCondition('', mustNotRun, 'no'), 'no')
  assert.deepEqual(
    [andCondition(), andCondition(1, () => 'x'), andCondition(0, mustNotRun)],
    [true, true, false],
  )
  assert.deepEqual(
    [orCondition(), orCondition(0, () => ''), orCondition(1, mustNotRun)],
    [false, false, true],
  )
})

test('lookups compare values as texts, without case and blanks', () => {
  assert.equal(vlookup(' b ', lines, 'code', 'quantity'), 0)
  assert.equal(
    vlookup(
      5,
      lines,
      (line) => line.code,
      (line) => line.quantity * 2,
    ),
    2,
  )
  assert.equal(vlookup(5, [['5.0', 'x']], 0, 1), null)
  assert.equal(vlookup(null, [[null, 'x']], 0, 1), null)

  assert.equal(xlookup('B', ['a', 'b'], [1, 2]), 2)
  assert.equal(
    xlookup('b', ['a', 'b'], (index) => index * 10),
    10,
  )
  assert.equal(xlookup('b', ['a', 'b'], [1], 'none'), 'none')
  assert.equal(xlookup('z', ['a', 'b'], mustNotRun), null)

  assert.equal(indexMatch(lines, (line) => !line.paid)?.code, 'c')
  assert.equal(
    indexMatch(lines, (line) => !line.paid, 'quantity'),
    3,
  )
  assert.equal(
    indexMatch(lines, (line) => line.quantity > 9, 'code'),
    null,
  )
  assert.equal(
    indexMatch([0, 5], (number) => number === 0),
    null,
  )
})
