import assert from 'node:assert/strict'
import { after, before, describe, it, mock } from 'node:test'
import { addRows, migrate, OLD_COMPANY } from '../../../tests/oldChart.ts'
import { db } from '../connections.ts'

const rows = (sql: string) => db.all(sql, OLD_COMPANY).map((row) => Object.values(row).join(' '))
const years = () => rows('SELECT start_date, end_date FROM fiscal_years WHERE company_id = ? ORDER BY 1')
const periods = () =>
  rows(
    'SELECT start_date, end_date, name FROM accounting_periods WHERE company_id = ? ORDER BY period_number',
  )

describe('migration 20', () => {
  before(() => mock.timers.enable({ apis: ['Date'], now: new Date('2024-02-10T12:00:00Z') }))
  after(() => mock.timers.reset())

  it('creates the current calendar year with a period for each month', () => {
    migrate(20)
    migrate(20)
    assert.deepEqual(rows('SELECT name, start_date, end_date FROM fiscal_years WHERE company_id = ?'), [
      'السنة المالية 2024 2024-01-01 2024-12-31',
    ])
    const { length, 1: february, 11: december } = periods()
    assert.equal(length, 12)
    assert.equal(february, '2024-02-01 2024-02-29 فترة 2 (فبراير 2024)')
    assert.equal(december, '2024-12-01 2024-12-31 فترة 12 (ديسمبر 2024)')
  })

  it('keeps the year that contains today, and adds missing periods from its first day on', () => {
    addRows('fiscal_years', { f: { start_date: '2023-07-15', end_date: '2024-07-14' } })
    addRows('accounting_periods', { p: { fiscal_year_id: 'f', period_number: 2, start_date: '2023-08-01' } })
    migrate(20)
    assert.deepEqual(years(), ['2023-07-15 2024-07-14'])
    const { length, 0: first, 1: kept, 12: last } = periods()
    assert.equal(length, 13)
    assert.equal(first, '2023-07-15 2023-07-31 فترة 1 (يوليو 2023)')
    assert.equal(kept, '2023-08-01  ')
    assert.equal(last, '2024-07-01 2024-07-14 فترة 13 (يوليو 2024)')
  })

  it('assigns entries to years and periods by their dates, and creates years that do not overlap', () => {
    addRows('fiscal_years', { f: { start_date: '2023-07-01', end_date: '2024-06-30' } })
    addRows('journal_entries', {
      now: { date: '2024-02-29 18:00:00' },
      early: { date: '2023-05-10' },
      earlier: { date: '2023-01-31', fiscal_year_id: 'f' },
      undated: { date: '' },
      nonsense: { date: '10/05/2023' },
    })
    migrate(20)
    assert.deepEqual(years(), ['2023-01-01 2023-06-30', '2023-07-01 2024-06-30'])
    const placed = rows(
      `SELECT entry.id, year.start_date, period.start_date AS period FROM journal_entries entry
       JOIN fiscal_years year ON year.id = entry.fiscal_year_id
       LEFT JOIN accounting_periods period ON period.id = entry.period_id
       WHERE entry.company_id = ? ORDER BY entry.rowid`,
    )
    assert.deepEqual(placed, [
      'now 2023-07-01 2024-02-01',
      'early 2023-01-01 ',
      'earlier 2023-01-01 ',
      'undated 2023-07-01 ',
      'nonsense 2023-07-01 ',
    ])
  })
})

describe('migration 25', () => {
  const thisYear = new Date().getUTCFullYear()
  const year = (offset: number, is_closed = 0) => ({
    start_date: `${thisYear + offset}-01-01`,
    end_date: `${thisYear + offset}-12-31`,
    is_closed,
  })
  const cases: [name: string, years: Parameters<typeof addRows>[1], active: string[]][] = [
    ['the year that contains today, even if it is closed', { a: year(-1), b: year(0, 1), c: year(1) }, ['b']],
    ['the latest open year if none contains today', { a: year(-4), b: year(-3), c: year(-2, 1) }, ['b']],
    ['nothing if there are no years', {}, []],
  ]
  for (const [name, given, active] of cases)
    it(`activates ${name}`, () => {
      addRows('fiscal_years', given)
      migrate(25)
      assert.deepEqual(rows('SELECT id FROM fiscal_years WHERE company_id = ? AND is_active = 1'), active)
    })
})
