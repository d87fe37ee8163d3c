import assert from 'node:assert/strict'
import { it } from 'node:test'
import { daysIn, pagesAround } from './ranges.ts'

process.env.TZ = 'Africa/Cairo'

it('offers at most five pages around the open one', () => {
  const cases: [page: number, totalPages: number, pages: number[]][] = [
    [1, 10, [1, 2, 3, 4, 5]],
    [6, 10, [4, 5, 6, 7, 8]],
    [10, 10, [6, 7, 8, 9, 10]],
    [2, 3, [1, 2, 3]],
  ]
  for (const [page, totalPages, pages] of cases) assert.deepEqual(pagesAround(page, totalPages), pages)
})

it('counts days in the time zone of the device, also shortly after midnight', (t) => {
  t.mock.timers.enable({ apis: ['Date'], now: new Date('2026-01-14T23:00:00Z') })
  assert.deepEqual(daysIn('today'), {
    startDate: '2026-01-14T22:00:00.000Z',
    endDate: '2026-01-15T21:59:59.999Z',
  })
  assert.deepEqual(daysIn('7days'), { startDate: '2026-01-07T22:00:00.000Z' })
  assert.deepEqual(daysIn(''), {})
})
