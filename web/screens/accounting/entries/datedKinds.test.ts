import assert from 'node:assert/strict'
import { it } from 'node:test'
import type { FiscalYear } from '../../../../src/ledger/fiscal/context.ts'
import type { AccountingPeriod } from '../../../../src/ledger/fiscal/periods.ts'
import { ADJUSTMENT, OPENING } from './datedKinds.ts'

type Status = AccountingPeriod['status']

/** Quarters of 2026 with the given statuses. */
const quarters = (...statuses: Status[]): AccountingPeriod[] =>
  statuses.map((status, i) => ({
    id: `q${i + 1}`,
    company_id: '',
    fiscal_year_id: '2026',
    name: `الربع ${i + 1}`,
    period_number: i + 1,
    start_date: `2026-${String(i * 3 + 1).padStart(2, '0')}-01`,
    end_date: `2026-${String(i * 3 + 3).padStart(2, '0')}-${i % 3 ? 30 : 31}`,
    status,
  }))

const year = (id: string, flags: Partial<FiscalYear> = {}): FiscalYear => ({
  id,
  company_id: '',
  name: id,
  start_date: `${id}-01-01`,
  end_date: `${id}-12-31`,
  is_closed: 0,
  is_active: 0,
  period_frequency: 'QUARTERLY',
  periods_count: 4,
  open_periods_count: 4,
  ...flags,
})

it('an opening entry starts in the year of today, an adjustment in the active year', () => {
  const years = [year('2027'), year('2026', { is_closed: 1 }), year('2025', { is_active: 1 })]
  const idle = [year('2027', { is_closed: 1 }), year('2025')]
  for (const [kind, chosen] of [
    [OPENING, ['2026', '2025', '2025']],
    [ADJUSTMENT, ['2025', '2025', '2025']],
  ] as const)
    assert.deepEqual(
      [
        kind.chooseYear(years, '2026-05-01'),
        kind.chooseYear(years, '2030-01-01'),
        kind.chooseYear(idle, '2030-01-01'),
      ].map((one) => one?.id),
      chosen,
    )
})

it('opening entries and adjustments start with a suitable period and date', () => {
  const cases: [Status[], today: string, opening: string, adjustment: string][] = [
    [['OPEN', 'OPEN', 'OPEN', 'OPEN'], '2026-05-10', 'q2 2026-05-10', 'q2 2026-05-10'],
    [['OPEN', 'CLOSED', 'OPEN', 'OPEN'], '2026-05-10', 'q2 2026-05-10', 'q2 2026-05-10'],
    [['CLOSED', 'OPEN', 'OPEN', 'OPEN'], '2025-12-31', 'q1 2026-01-01', 'q2 2026-04-01'],
    [['CLOSED', 'OPEN', 'OPEN', 'OPEN'], '2027-01-01', 'q1 2026-01-01', 'q2 2026-06-30'],
    [['LOCKED', 'LOCKED', 'LOCKED', 'LOCKED'], '2027-01-01', 'q1 2026-01-01', 'q1 2026-03-31'],
  ]
  for (const [statuses, today, opening, adjustment] of cases) {
    const begins = [OPENING, ADJUSTMENT].map((kind) => {
      const period = kind.choosePeriod(quarters(...statuses), today) as AccountingPeriod
      return `${period.id} ${kind.initialDay(period, today)}`
    })
    assert.deepEqual(begins, [opening, adjustment], `${statuses} on ${today}`)
  }
})

it('choosing another period moves an opening entry to today or its first day, an adjustment to its last', () => {
  const [, second] = quarters('OPEN', 'OPEN') as [AccountingPeriod, AccountingPeriod]
  const moved = (day: string, today: string) =>
    [OPENING, ADJUSTMENT].map((kind) => kind.moveDay(day, second, today))
  assert.deepEqual(moved('2026-01-15', '2026-05-10'), ['2026-05-10', '2026-06-30'])
  assert.deepEqual(moved('2026-01-15', '2026-09-01'), ['2026-04-01', '2026-06-30'])
  assert.deepEqual(moved('2026-04-20', '2026-09-01'), ['2026-04-20', '2026-04-20'])
})

it("an opening entry mentions today's date until the user chooses another one", () => {
  const [first] = quarters('OPEN') as [AccountingPeriod]
  const saysToday = (chosen?: string) => /تاريخ اليوم/.test(OPENING.notice(first, '2026-02-01', chosen).text)
  assert.deepEqual([saysToday(), saysToday('2026-02-01'), saysToday('2026-01-01')], [true, true, false])
})

it('an adjustment in a closed period asks for a password only if protection is enabled', (t) => {
  const [closed] = quarters('CLOSED') as [AccountingPeriod]
  t.after(() => Reflect.deleteProperty(globalThis, 'companySettings'))
  for (const [enabled, words] of [
    ['false', /إعادة فتحها/],
    ['true', /كلمة مرور/],
  ] as const) {
    Object.assign(globalThis, { companySettings: { tx_protection_enabled: enabled } })
    assert.match(ADJUSTMENT.notice(closed, '2026-02-01').text, words)
  }
})
