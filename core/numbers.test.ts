import assert from 'node:assert/strict'
import { test } from 'node:test'
import {
  groupDigits,
  leadingNumber,
  percentage,
  ratio,
  readNumber,
  round,
  roundDown,
  roundUp,
  safeAdd,
  safeDivide,
  safeMultiply,
  safeSubtract,
  wholeNumber,
} from './numbers.ts'

test('reads only plain decimal numbers, and empty values as 0', () => {
  for (const [value, number] of [
    [' -12.50 ', -12.5],
    ['1e3', 1000],
    ['', 0],
    [null, 0],
    [true, 1],
    [false, 0],
    ['0x10', Number.NaN],
    ['Infinity', Number.NaN],
    [Number.POSITIVE_INFINITY, Number.NaN],
    ['1e999', Number.NaN],
    ['12 kg', Number.NaN],
    [undefined, Number.NaN],
    [[5], Number.NaN],
    [{}, Number.NaN],
  ])
    assert.equal(readNumber(value), number, String(value))
})

test('reads amounts as users write them, and rejects ambiguous ones', () => {
  for (const [typed, number] of [
    ['12,500.50', 12500.5],
    [' -1,234,567 ', -1234567],
    ['١٢٥٠٫٥', 1250.5],
    ['١٬٢٥٠', 1250],
    ['12.5', 12.5],
    ['12,5', Number.NaN],
    ['1,23,456', Number.NaN],
    ['1.234,50', Number.NaN],
    ['0,500', Number.NaN],
    ['1 250.50', 1250.5],
    ['1\u00a0234\u202f567', Number.NaN],
    ['1\u202f234\u202f567', 1234567],
    ['12 50', Number.NaN],
    ['(1,250.50)', -1250.5],
    ['(ملغى)', Number.NaN],
  ] as const)
    assert.equal(readNumber(typed), number, typed)
})

test('rounds halves up, also where binary numbers lie below them', () => {
  for (const [value, decimals, rounded] of [
    [1.005, 2, 1.01],
    [1.255, 2, 1.26],
    [0.285, 2, 0.29],
    [8.165, 2, 8.16],
    [-1.005, 2, -1],
    [-0.125, 2, -0.12],
    [2.5, 0, 3],
    [-2.5, 0, -2],
    [1.45, 1, 1.5],
    [-1.45, 1, -1.4],
    [-0.001, 2, 0],
    ['12.345', 2, 12.35],
    ['x', 2, 0],
    [Number.POSITIVE_INFINITY, 2, 0],
    ['1e307', 2, 1e307],
  ] as const)
    assert.equal(round(value, decimals), rounded, `${value} to ${decimals}`)

  assert.deepEqual(
    [1.1, 1.001, -1.009, 'x'].map((value) => roundUp(value)),
    [1.1, 1.01, -1, 0],
  )
  assert.deepEqual(
    [1.15, 1.009, -1.001, 'x'].map((value) => roundDown(value)),
    [1.15, 1, -1.01, 0],
  )
})

test('arithmetic gives defaults for missing numbers and zero denominators', () => {
  assert.equal(safeDivide(1, 3), 1 / 3)
  assert.equal(safeDivide(5, 0), 0)
  assert.equal(safeDivide(5, 1e-10, null), null)
  assert.equal(safeDivide(5, 1e-9, null), 5 / 1e-9)
  assert.equal(safeDivide(5, 'x', 'none'), 'none')
  assert.equal(safeDivide(undefined, 5, 7), 7)

  assert.equal(safeAdd(0.1, '0.2', 'x', undefined, null), 0.3)
  assert.equal(safeSubtract('5', 'x'), 5)
  assert.equal(safeMultiply(1.11111, '3'), 3.3333)
  assert.equal(safeMultiply(2, 'x'), 0)
  assert.equal(safeMultiply(), 0)
  assert.equal(percentage(200, 14), 28)
  assert.equal(ratio(1, 3), 33.33)
  assert.equal(ratio(5, 0), 0)
})

test('reads the number at the beginning of a text', () => {
  assert.deepEqual(
    [' 12.5 kg', '-.5', 7, '1,250', '١٢', '1e999', 'kg 5', '', null, true].map(leadingNumber),
    [12.5, -0.5, 7, 1250, 12, ...Array(5).fill(null)],
  )
  assert.deepEqual(['30 days', '12.9', -3.7, 0.0000005, 'x', ''].map(wholeNumber), [
    30,
    12,
    -3,
    0,
    null,
    null,
  ])
})

test('shows amounts with grouped digits and fixed decimals', () => {
  for (const [value, decimals, shown] of [
    [1234567.5, 2, '1,234,567.50'],
    [0.125, 2, '0.13'],
    [-0.125, 2, '-0.13'],
    [1.005, 2, '1.01'],
    [-0.001, 2, '0.00'],
    [2.5, 0, '3'],
    ['1234', 3, '1,234.000'],
    ['x', 2, '0.00'],
  ] as const)
    assert.equal(groupDigits(value, decimals), shown)
})
