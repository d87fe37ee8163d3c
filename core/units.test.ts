import assert from 'node:assert/strict'
import { test } from 'node:test'
import {
  baseQuantityOf,
  canConvertUnits,
  convertUnitQuantity,
  getUnitArabicLabel,
  normalizeUnit,
  resolveLineUnit,
  splitIntoPacks,
} from './units.ts'

test('finds a unit by any of its names', () => {
  for (const [unit, key, label] of [
    [' PCS ', 'piece', 'قطعة'],
    ['حبة', 'piece', 'قطعة'],
    [null, 'piece', 'قطعة'],
    ['', 'piece', 'قطعة'],
    ['Kilo', 'kg', 'كيلو جرام'],
    ['كجم', 'kg', 'كيلو جرام'],
    ['M', 'meter', 'متر'],
    ['عبوه', 'pack', 'عبوة'],
    [' Liter ', 'Liter', 'Liter'],
    [{ toString: 1 }, '', ''],
  ]) {
    assert.equal(normalizeUnit(unit), key)
    assert.equal(getUnitArabicLabel(unit), label)
  }
})

test('converts units by the given rules, and refuses without one', () => {
  const dozen = { fromUnit: 'box', toUnit: 'pcs', factor: 12 }
  for (const [quantity, from, to, rules, converted] of [
    [10, 'm', 'meter', undefined, 10],
    [2, 'pack', 'piece', [dozen], 24],
    [30, 'piece', 'pack', [dozen], 2.5],
    [1, 'piece', 'pack', [{ from: 'pack', to: 'piece', factor: '3' }], 0.3333],
    // Only the first rule of each direction is used.
    [
      30,
      'piece',
      'pack',
      [null, { from: 'piece', to: 'pack' }, { from: 'piece', to: 'pack', factor: 9 }, dozen],
      2.5,
    ],
  ] as const) {
    assert.equal(canConvertUnits(from, to, rules), true)
    assert.equal(convertUnitQuantity(quantity, from, to, rules), converted)
  }

  const oneWay = [{ ...dozen, bidirectional: false }]
  assert.equal(canConvertUnits('piece', 'pack', oneWay), false)
  assert.throws(() => convertUnitQuantity(1, 'piece', 'pack', oneWay), /من قطعة إلى عبوة/)
  assert.equal(canConvertUnits('kg', 'piece'), false)
  assert.equal(canConvertUnits(' ', ' '), false)

  const withoutFactor = [{ ...dozen, factor: 0 }]
  assert.equal(canConvertUnits('pack', 'piece', withoutFactor), true)
  assert.throws(() => convertUnitQuantity(1, 'pack', 'piece', withoutFactor), /من عبوة إلى قطعة/)
})

test('a line keeps its own unit and is converted into the base unit for stock', () => {
  const soap = { unit: 'piece', pack_unit: 'كرتونة', pieces_per_pack: 12 }
  for (const [line, product, resolved] of [
    [{ quantity: 2.5, unit: 'كرتونة' }, soap, { unit: 'كرتونة', factor: 12, baseQuantity: 30 }],
    [{ quantity: 2, is_pack: true }, soap, { unit: 'كرتونة', factor: 12, baseQuantity: 24 }],
    [{ quantity: 2, conversion_factor: 6 }, soap, { unit: 'كرتونة', factor: 6, baseQuantity: 12 }],
    [
      { quantity: 2, unit: 'كرتونة', base_quantity: '25' },
      soap,
      { unit: 'كرتونة', factor: 12, baseQuantity: 25 },
    ],
    [{ quantity: 2 }, soap, { unit: 'piece', factor: 1, baseQuantity: 2 }],
    [
      { quantity: 2, unit: 'كرتونة' },
      { ...soap, pieces_per_pack: 0 },
      { unit: 'كرتونة', factor: 1, baseQuantity: 2 },
    ],
    [{ quantity: 1 / 3 }, undefined, { unit: 'قطعة', factor: 1, baseQuantity: 0.333 }],
  ] as const)
    assert.deepEqual(resolveLineUnit(line, product), resolved)
  assert.equal(baseQuantityOf({ quantity: 1 / 3 }, null, 4), 0.3333)
})

test('splits a quantity into whole packs in spite of rounding errors', () => {
  for (const [quantity, perPack, packs, loose] of [
    [3.3, 1.1, 3, 0],
    [104, 12, 8, 8],
    [8.93, 2.9768, 3, 0],
    [2.976, 2.9768, 0, 2.976],
    [4999, 5000, 0, 4999],
  ] as const)
    assert.deepEqual(splitIntoPacks(quantity, perPack), { packs, loose })
})
