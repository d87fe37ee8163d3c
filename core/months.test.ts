import assert from 'node:assert/strict'
import { it } from 'node:test'
import { addMonths, monthKeys, monthsBetween } from './months.ts'

it('adds and lists months across the ends of years', () => {
  assert.deepEqual(
    [0, 1, 11, 12, -1, -2, -14].map((months) => addMonths('2026-02', months)),
    ['2026-02', '2026-03', '2027-01', '2027-02', '2026-01', '2025-12', '2024-12'],
  )
  assert.deepEqual(monthKeys('2026-02', 4), ['2025-11', '2025-12', '2026-01', '2026-02'])
  assert.deepEqual(monthsBetween('2025-12', '2026-02', 24), ['2025-12', '2026-01', '2026-02'])
  assert.deepEqual(monthsBetween('2025-12', '2028-02', 2), ['2025-12', '2026-01'])
  assert.deepEqual(monthsBetween('2026-02', '2026-01', 24), [])
})
