import assert from 'node:assert/strict'
import { it } from 'node:test'
import { formatProductUnit, unitKey } from '../units.ts'
import { type PackSource, packPrices } from './packs.ts'

it('computes pack prices from the unit prices, and keeps a typed one until its own unit price changes', () => {
  const state = { cost: 2.5, sale: 0, unit: 'كرتونة', pieces: 12, typed: { cost: false, sale: false } }
  const typed = { ...state, sale: 4, typed: { cost: false, sale: true } }
  const cases: [object, PackSource, object | null][] = [
    [{}, 'pieces', { cost: '30.00', sale: '' }],
    [{ pieces: 0 }, 'cost', null],
    [{ pieces: Number.NaN }, 'cost', null],
    [{ unit: ' ' }, 'unit', null],
    [{ cost: 0.0001, pieces: 2 }, 'cost', { cost: '0.00', sale: '' }],
    [typed, 'cost', { cost: '30.00' }],
    [typed, 'sale', { cost: '30.00', sale: '48.00' }],
    [typed, 'unit', { cost: '30.00', sale: '48.00' }],
  ]
  for (const [change, source, prices] of cases)
    assert.deepEqual(packPrices({ ...state, ...change }, source, 2), prices)
})

it('recognises units by any of their names, and leaves unknown ones as they are', () => {
  const cases: [unknown, shown: string, key: string][] = [
    [null, 'قطعة', 'piece'],
    [' KG ', 'كيلو جرام', 'kg'],
    ['م', 'متر', 'meter'],
    ['كرتونة', 'عبوة', 'pack'],
    ['كرتونه', 'كرتونه', 'كرتونه'],
    ['Liter', 'Liter', 'liter'],
    ['  ', '', ''],
  ]
  for (const [unit, shown, key] of cases)
    assert.deepEqual([formatProductUnit(unit), unitKey(unit)], [shown, key])
})
