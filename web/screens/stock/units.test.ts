import assert from 'node:assert/strict'
import { it } from 'node:test'
import { formatProductUnit, unitKey } from './units.ts'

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
