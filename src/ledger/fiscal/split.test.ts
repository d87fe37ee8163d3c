import assert from 'node:assert/strict'
import { describe, it } from 'node:test'
import { calculateFiscalPeriods, clipPeriods } from './split.ts'

const listed = (periods: { name: string; start_date: string; end_date: string }[]) =>
  periods.map(({ name, start_date, end_date }) => `${name}: ${start_date} ${end_date}`)

const split = (start: string, end: string, frequency?: string) =>
  listed(calculateFiscalPeriods(start, end, frequency))

describe('a range is split', () => {
  it('into calendar months, cut at both ends of the range', () => {
    const months = split('2025-07-15', '2026-07-14')
    assert.equal(months.length, 13)
    assert.deepEqual(
      [months[0], months[7], months[12]],
      [
        'فترة 1 (يوليو 2025): 2025-07-15 2025-07-31',
        'فترة 8 (فبراير 2026): 2026-02-01 2026-02-28',
        'فترة 13 (يوليو 2026): 2026-07-01 2026-07-14',
      ],
    )
    assert.equal(split('2024-01-01', '2024-12-31')[1], 'فترة 2 (فبراير 2024): 2024-02-01 2024-02-29')
  })

  it('into quarters and half-years, counted from its start and named by full months', () => {
    assert.deepEqual(split('2025-04-01', '2026-03-31', 'quarterly'), [
      'الربع الأول (إبريل - يونيو 2025): 2025-04-01 2025-06-30',
      'الربع الثاني (يوليو - سبتمبر 2025): 2025-07-01 2025-09-30',
      'الربع الثالث (أكتوبر - ديسمبر 2025): 2025-10-01 2025-12-31',
      'الربع الرابع (يناير - مارس 2026): 2026-01-01 2026-03-31',
    ])
    assert.deepEqual(split('2025-02-10', '2025-11-20', 'SEMIANNUAL'), [
      'النصف الأول (فبراير - يوليو 2025): 2025-02-10 2025-07-31',
      'النصف الثاني (أغسطس - يناير 2025): 2025-08-01 2025-11-20',
    ])
  })

  it('into a single period for a whole year or a single day', () => {
    assert.deepEqual(split('2025-07-01', '2026-06-30', 'ANNUAL'), [
      'الفترة السنوية (2025 - 2026): 2025-07-01 2026-06-30',
    ])
    for (const frequency of ['MONTHLY', 'QUARTERLY', 'SEMIANNUAL', 'ANNUAL', 'WEEKLY'])
      assert.equal(split('2025-03-31', '2025-03-31', frequency).length, 1)
  })

  it('into at most 36 periods', () => {
    assert.equal(split('2020-01-01', '2025-12-31').at(-1), 'فترة 36 (ديسمبر 2022): 2022-12-01 2022-12-31')
  })
})

it('cuts proposed periods to the days that existing ones leave free', () => {
  const kept = [
    { start_date: '2025-01-01', end_date: '2025-01-31' },
    { start_date: '2025-05-01', end_date: '2025-05-31' },
  ]
  assert.deepEqual(
    listed(clipPeriods(calculateFiscalPeriods('2025-01-01', '2025-06-30', 'QUARTERLY'), kept)),
    [
      'الربع الأول (يناير - مارس 2025): 2025-02-01 2025-03-31',
      'الربع الثاني (إبريل - يونيو 2025) - 1: 2025-04-01 2025-04-30',
      'الربع الثاني (إبريل - يونيو 2025) - 2: 2025-06-01 2025-06-30',
    ],
  )
})
