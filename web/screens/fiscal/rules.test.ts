import assert from 'node:assert/strict'
import { it } from 'node:test'
import type { PeriodDraft } from '../../../src/ledger/fiscal/split.ts'
import { formatArabicDeviceDateLabel, formatFrequencyLabel } from './rules.ts'
import { closePast, faultOf, startingPeriod } from './setup/rows.ts'
import { suggestYear } from './suggestion.ts'

const YEAR = { start_date: '2026-01-01', end_date: '2026-12-31' }
const TODAY = '2026-05-10'

/** Three periods of four months. The second one contains today. */
const thirds = (): [PeriodDraft, PeriodDraft, PeriodDraft] => [
  { period_number: 1, name: 'الأولى', start_date: '2026-01-01', end_date: '2026-04-30', status: 'OPEN' },
  { period_number: 2, name: 'الثانية', start_date: '2026-05-01', end_date: '2026-08-31', status: 'OPEN' },
  { period_number: 3, name: 'الثالثة', start_date: '2026-09-01', end_date: '2026-12-31', status: 'OPEN' },
]

it('suggests a year that starts after the last one', () => {
  const year = (start_date: string, end_date: string) => ({ start_date, end_date })
  const calendar = (of: number) => year(`${of}-01-01`, `${of}-12-31`)
  for (const [years, ...expected] of [
    [[], '2026', '2026-01-01', '2026-12-31'],
    [[calendar(2025)], '2026', '2026-01-01', '2026-12-31'],
    [[calendar(2027), calendar(2026)], '2028', '2028-01-01', '2028-12-31'],
    [[year('2025-07-01', '2026-06-30')], '2026/2027', '2026-07-01', '2027-06-30'],
    [[year('2023-07-01', '2024-06-30')], '2024/2025', '2024-07-01', '2025-06-30'],
    [[year('2026-09-01', '2026-12-31')], '2027', '2027-01-01', '2027-12-31'],
    // A year added by mistake far ahead, and a later one that leaves only a few months.
    [[calendar(2026), calendar(2062)], '2027', '2027-01-01', '2027-12-31'],
    [[calendar(2026), year('2027-07-01', '2028-06-30')], '2027', '2027-01-01', '2027-06-30'],
  ] as const) {
    const { name, start_date, end_date } = suggestYear(years, TODAY)
    assert.deepEqual([name.replace('السنة المالية ', ''), start_date, end_date], expected)
  }
})

it('starts in the picked period if it is open, or else in today’s or the first open one', () => {
  const periods = thirds()
  const [first, second, third] = periods
  assert.equal(startingPeriod(periods, undefined, TODAY), second)
  assert.equal(startingPeriod(periods, third, TODAY), third)
  assert.equal(startingPeriod(thirds(), third, TODAY)?.period_number, 2)
  third.status = 'CLOSED'
  assert.equal(startingPeriod(periods, third, TODAY), second)
  second.status = 'CLOSED'
  assert.equal(startingPeriod(periods, third, TODAY), first)
  assert.equal(startingPeriod(periods, undefined, '2027-01-01'), first)
  assert.equal(startingPeriod([], undefined, TODAY), undefined)
})

it('closes only periods that ended before today, and only once', () => {
  const periods = thirds()
  assert.deepEqual([closePast(periods, '2026-08-31'), closePast(periods, '2026-08-31')], [1, 0])
  assert.deepEqual(
    periods.map(({ status }) => status),
    ['CLOSED', 'OPEN', 'OPEN'],
  )
})

it('refuses periods that are invalid for the year', () => {
  const with2nd = (change: Partial<PeriodDraft>) =>
    thirds().map((period, i) => (i === 1 ? { ...period, ...change } : period))
  for (const [periods, fault] of [
    [thirds(), undefined],
    [[], undefined],
    [thirds().map((period) => ({ ...period, status: 'CLOSED' as const })), /مفتوحة واحدة على الأقل/],
    [with2nd({ name: ' ' }), /اسم الفترة رقم 2\./],
    [with2nd({ end_date: '' }), /تواريخ الفترة \(الثانية\) غير صحيحة/],
    [with2nd({ start_date: '2026-09-01' }), /غير صحيحة/],
    [with2nd({ end_date: '2027-01-01' }), /ضمن نطاق السنة المالية \(2026-01-01 إلى 2026-12-31\)/],
  ] as const)
    assert.match(`${faultOf(YEAR, periods)}`, fault ?? /^undefined$/)
  assert.match(`${faultOf({ start_date: '2026-02-01', end_date: '2026-01-01' }, [])}`, /يسبق تاريخ النهاية/)
})

it('names frequencies and dates in Arabic', () => {
  for (const [name, expected] of [
    [formatFrequencyLabel('quarterly'), 'ربع سنوي (4 فترات)'],
    [formatFrequencyLabel(''), 'شهري (12 فترة)'],
    [formatFrequencyLabel('WEEKLY'), 'شهري (12 فترة)'],
    [formatArabicDeviceDateLabel('2026-05-10'), 'الأحد، 10 مايو 2026'],
    [formatArabicDeviceDateLabel('أمس'), 'أمس'],
    [formatArabicDeviceDateLabel(null), ''],
  ])
    assert.equal(name, expected)
})
