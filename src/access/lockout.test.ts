import assert from 'node:assert/strict'
import { it } from 'node:test'
import { afterFailure, minutesLeft } from './lockout.ts'

const now = Date.parse('2026-03-15T10:00:00.000Z')
const lockedUntil = '2026-03-15T10:15:00.000Z'

it('locks for 15 minutes after the fifth failure and after each further one', () => {
  assert.deepEqual(afterFailure(null, now), { count: 1 })
  assert.deepEqual(afterFailure(3, now), { count: 4 })
  assert.deepEqual(afterFailure(4, now), { count: 5, lockedUntil })
  assert.deepEqual(afterFailure(5, now), { count: 6, lockedUntil })
})

it('gives the minutes until a lock ends', () => {
  assert.equal(minutesLeft(lockedUntil, now), 15)
  assert.equal(minutesLeft('2026-03-15 10:15:00', now), 15)
  assert.equal(minutesLeft(lockedUntil, now + 899_999), 1)
  assert.equal(minutesLeft(lockedUntil, now + 900_000), 0)
  assert.deepEqual([minutesLeft(null, now), minutesLeft('', now), minutesLeft('soon', now)], [0, 0, 0])
})
