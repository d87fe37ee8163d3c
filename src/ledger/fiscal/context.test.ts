import assert from 'node:assert/strict'
import { beforeEach, describe, it } from 'node:test'
import { getLocalDateString } from '../../../core/dates.ts'
import { COMPANY } from '../../../tests/company.ts'
import { addEntry, addYear, clearCalendar } from '../../../tests/fiscal.ts'
import { ctxOf } from '../../../tests/users.ts'
import { settings } from '../../company/settings.ts'
import { db } from '../../db/connections.ts'
import { endpoint } from '../../http/endpoint.ts'
import {
  buildJournalFyClause,
  getActiveFiscalYear,
  getActiveFiscalYearRecord,
  getEffectiveFiscalYear,
  getFiscalYear,
  inActiveYear,
  resolveFiscalYearIdForDate,
} from './context.ts'
import { assertYearOpen } from './openYear.ts'

const THIS_YEAR = Number(getLocalDateString().slice(0, 4))
const set = (key: 'current' | 'viewing', yearId: string) =>
  settings.write(COMPANY, `${key}_fiscal_year_id`, yearId, 'general')

/** The effective year, marked with an eye if it is only viewed. */
const effective = (yearId?: string) => {
  const year = getEffectiveFiscalYear(COMPANY, yearId)
  return year && year.id + (year.is_viewing ? ' 👁' : '')
}

beforeEach(clearCalendar)

describe('the effective year', () => {
  it('does not exist without fiscal years, and then restricts nothing', () => {
    assert.equal(effective(), undefined)
    assertYearOpen(COMPANY, '2026-03-01')
    assert.equal(resolveFiscalYearIdForDate(COMPANY, '2026-03-01'), undefined)
    assert.equal(buildJournalFyClause(undefined).sql, 'TRUE')
  })

  it('is the flagged year, or else the one in the settings, that of today, or the latest', () => {
    addYear(THIS_YEAR + 1, { is_closed: 1 })
    addYear(THIS_YEAR - 2)
    assert.equal(effective(), `fy_${THIS_YEAR - 2}`)
    addYear(THIS_YEAR)
    addYear(THIS_YEAR + 2)
    assert.equal(effective(), `fy_${THIS_YEAR}`)
    set('current', `fy_${THIS_YEAR + 1}`)
    assert.equal(effective(), `fy_${THIS_YEAR}`, 'skips a closed year')
    set('current', `fy_${THIS_YEAR + 2}`)
    assert.equal(effective(), `fy_${THIS_YEAR + 2}`)
    db.run('UPDATE fiscal_years SET is_active = 1, is_closed = 1 WHERE id = ?', `fy_${THIS_YEAR - 2}`)
    assert.equal(effective(), `fy_${THIS_YEAR - 2}`)
  })

  it('is another year if that is viewed or requested', () => {
    addYear(2024, { is_closed: 1 })
    addYear(2025)
    addYear(2026, { is_active: 1 })
    assert.deepEqual(['fy_2024', 'fy_2025', 'fy_2026', 'fy_none', 'ALL', 'all'].map(effective), [
      'fy_2024 👁',
      'fy_2025 👁',
      'fy_2026',
      'fy_2026',
      undefined,
      undefined,
    ])
    set('viewing', 'fy_2025')
    assert.deepEqual([effective(), effective('fy_none')], ['fy_2025 👁', 'fy_2025 👁'])
    set('viewing', 'fy_deleted')
    assert.equal(effective(), 'fy_2026')
  })

  it('is the active one for a service that ignores the view, up to the end of its transaction', async () => {
    addYear(2025)
    addYear(2026, { is_active: 1 })
    set('viewing', 'fy_2025')
    for (const headers of [{}, { 'x-form-key': 'k1' }]) {
      const seen: unknown[] = []
      const see = () => seen.push(effective())
      const ctx = ctxOf()
      Object.assign(ctx.req.headers, headers)
      const work = inActiveYear(() => db.transaction(() => db.perTransaction({}, see, see)))
      await endpoint(work, { message: () => String(see()) })(ctx)
      // In the service, at the end of its transaction, and while the response is composed.
      assert.deepEqual(seen, ['fy_2026', 'fy_2026', 'fy_2025 👁'])
    }
  })

  it('stays the one in view for other requests while such a service waits', async () => {
    addYear(2025)
    addYear(2026, { is_active: 1 })
    set('viewing', 'fy_2025')
    const waiting = inActiveYear(async () => {
      await null
      return effective()
    })()
    assert.equal(effective(), 'fy_2025 👁')
    assert.equal(await waiting, 'fy_2026')
  })

  it('is the latest one if all are closed', () => {
    addYear(2024, { is_closed: 1 })
    addYear(2025, { is_closed: 1 })
    assert.equal(effective(), 'fy_2025 👁')
  })
})

it('reads the active year without writing, and stores it only for the ledger', () => {
  addYear(THIS_YEAR, { start_date: `${THIS_YEAR - 1}-12-31` })
  addYear(1, { start_date: `${THIS_YEAR}-01-01`, end_date: `${THIS_YEAR}-12-31` })
  assert.equal(getActiveFiscalYearRecord(COMPANY)?.id, 'fy_1')
  assert.equal(getFiscalYear(COMPANY, 'fy_1')?.is_active, 0)

  assert.equal(getActiveFiscalYear(COMPANY, `${THIS_YEAR}-06-01`)?.id, `fy_${THIS_YEAR}`)
  assert.equal(settings.read(COMPANY, 'current_fiscal_year_id'), `fy_${THIS_YEAR}`)
  assert.equal(getActiveFiscalYearRecord(COMPANY)?.id, `fy_${THIS_YEAR}`)
})

describe('a change', () => {
  const refusal = (date?: string, message?: string): string | undefined => {
    try {
      assertYearOpen(COMPANY, date, message)
    } catch (error) {
      return (error as Error).message
    }
    return undefined
  }

  it('is refused if its date is in a closed year, or while such a year is viewed', () => {
    addYear(2024, { is_closed: 1 })
    addYear(2026, { is_active: 1 })
    for (const date of [undefined, '2026-05-10', '2023-05-10', '10/05/2024'])
      assert.equal(refusal(date), undefined)
    assert.equal(
      refusal('2024-05-10T09:30:00'),
      'التاريخ المحدد (2024-05-10) يقع ضمن السنة المالية المغلقة (سنة 2024: من 2024-01-01 إلى 2024-12-31). لا يمكن تسجيل أو تعديل عمليات في سنة مغلقة.',
    )
    assert.equal(refusal('2024-05-10', 'لا'), 'لا')

    set('viewing', 'fy_2024')
    assert.match(refusal('2026-05-10') ?? '', /^السنة المالية \(سنة 2024\) مغلقة محاسبياً/)
  })

  it('is refused while an open year other than the active one is viewed', () => {
    addYear(2025)
    addYear(2026, { is_active: 1 })
    set('viewing', 'fy_2025')
    assert.match(refusal() ?? '', /^السنة المالية \(سنة 2025\) مغلقة محاسبياً/)
  })
})

it('assigns a row to its fiscal year id, or to the year of its date without one', () => {
  addYear(2025)
  addYear(2026, { is_active: 1 })
  addEntry('2026-02-01', { entry_number: 'dated' })
  addEntry('2025-12-31', { entry_number: 'stamped', fiscal_year_id: 'fy_2026' })
  addEntry('2026-02-01', { entry_number: 'of another year', fiscal_year_id: 'fy_2025' })
  const { sql, params } = buildJournalFyClause(getFiscalYear(COMPANY, 'fy_2026'))
  const entries = db.all(
    `SELECT entry_number FROM journal_entries je WHERE ${sql} ORDER BY entry_number`,
    ...params,
  )
  assert.deepEqual(
    entries.map(({ entry_number }) => entry_number),
    ['dated', 'stamped'],
  )
  const yearOf = (...question: [string?, string?]) => resolveFiscalYearIdForDate(COMPANY, ...question)
  assert.deepEqual(
    [yearOf('2025-07-01'), yearOf('2030-01-01'), yearOf('2025-07-01', 'any')],
    ['fy_2025', 'fy_2026', 'any'],
  )
})
