import assert from 'node:assert/strict'
import { beforeEach, describe, it } from 'node:test'
import { addDays } from '../../../core/dates.ts'
import { COMPANY } from '../../../tests/company.ts'
import { addEntry, addYear, clearCalendar } from '../../../tests/fiscal.ts'
import { ctxOf } from '../../../tests/users.ts'
import { settings } from '../../company/settings.ts'
import { db } from '../../db/connections.ts'
import { ensureFiscalYearAndPeriods } from './automaticYear.ts'
import { fiscalYears } from './context.ts'
import { generateFiscalYearPeriods } from './generation.ts'
import { getAccountingPeriods, periodOn, updateAccountingPeriod } from './periods.ts'
import { createFiscalYear, updateFiscalYear } from './years.ts'

const ctx = ctxOf()
const OF_2026 = { name: 'سنة 2026', start_date: '2026-01-01', end_date: '2026-12-31' }

const create = (data: object) => createFiscalYear(ctx, { ...OF_2026, ...data })
const lastAudit = () => {
  const { action, new_values } = db.get('SELECT * FROM audit_logs ORDER BY rowid DESC LIMIT 1') ?? {}
  return { action, ...JSON.parse(String(new_values)) }
}

/** The periods of a year. Checks that each of its days belongs to exactly one of them. */
function wholePeriods(yearId: string) {
  const periods = getAccountingPeriods(COMPANY, yearId)
  const [year] = fiscalYears(COMPANY).filter(({ id }) => id === yearId)
  assert.deepEqual(
    periods.map(({ period_number }) => period_number),
    periods.map((_, index) => index + 1),
  )
  const starts = [...periods.map(({ start_date }) => start_date), addDays(year?.end_date ?? '', 1)]
  assert.deepEqual(starts, [year?.start_date, ...periods.map(({ end_date }) => addDays(end_date, 1))])
  return periods
}

beforeEach(clearCalendar)

describe('a new year', () => {
  it('gets its periods, and becomes active if it is the first or requested', () => {
    const first = create({})
    assert.deepEqual([first.is_active, first.periods_count, first.periods.length], [1, 12, 12])
    wholePeriods(first.id)
    const { action, markActive, periodFrequency } = lastAudit()
    assert.deepEqual([action, markActive, periodFrequency], ['CREATE_FISCAL_YEAR', true, 'MONTHLY'])

    const of2027 = { name: '2027', start_date: '2027-01-01', end_date: '2027-12-31' }
    const second = create({ ...of2027, frequency: 'quarterly', auto_generate_periods: false })
    assert.deepEqual([second.is_active, second.periods.length, second.period_frequency], [0, 0, 'QUARTERLY'])
    const third = create({ name: '2028', start_date: '2028-01-01', end_date: '2028-01-01', isActive: true })
    assert.deepEqual(
      fiscalYears(COMPANY).map(({ id, is_active }) => [id, is_active]),
      [
        [third.id, 1],
        [second.id, 0],
        [first.id, 0],
      ],
    )
  })

  it('is refused without a name, with invalid dates, or if it overlaps another year', () => {
    create({})
    const refused: [data: object, message: string][] = [
      [{ name: ' ' }, 'اسم السنة المالية مطلوب.'],
      [{ start_date: '2026-02-30' }, 'تاريخ بداية السنة المالية غير صحيح. يرجى استخدام صيغة YYYY-MM-DD.'],
      [{ end_date: null }, 'تاريخ نهاية السنة المالية غير صحيح. يرجى استخدام صيغة YYYY-MM-DD.'],
      [{ end_date: '2025-12-31' }, 'تاريخ بداية السنة المالية يجب أن يكون مساوياً أو سابقاً لتاريخ النهاية.'],
      [
        { start_date: '2027-01-01', end_date: '2027-12-31' },
        'اسم السنة المالية (سنة 2026) مسجل مسبقاً لهذه الشركة.',
      ],
      [
        { name: 'س', start_date: '2026-12-31', end_date: '2027-12-30' },
        'يوجد تعارض في التواريخ مع سنة مالية أخرى مسجلة (سنة 2026: من 2026-01-01 إلى 2026-12-31).',
      ],
    ]
    for (const [data, message] of refused) assert.throws(() => create(data), { message })
    assert.equal(fiscalYears(COMPANY).length, 1)
  })

  it('replaces an unused year', () => {
    addYear(2026, { name: ' SAMPLE ' })
    const year = create({ name: 'sample', start_date: '2026-07-01', end_date: '2027-06-30' })
    assert.deepEqual([year.id, year.start_date, year.is_active], ['fy_2026', '2026-07-01', 1])
    assert.equal(wholePeriods(year.id).length, 12)
    assert.equal(fiscalYears(COMPANY).length, 1)

    addYear(2025, { is_closed: 1 })
    addYear(2024)
    addEntry('2024-05-01')
    for (const name of ['سنة 2025', 'سنة 2024']) assert.throws(() => create({ name }), /مسجل مسبقاً/)
  })

  it('accepts periods defined by hand', () => {
    const period = (period_number: number, month: string, status?: string) => ({
      period_number,
      name: `فترة ${month}`,
      start_date: `2026-${month}-01`,
      end_date: `2026-${month}-28`,
      status,
    })
    const { periods } = create({
      periods: [period(5, '03', 'locked'), period(3, '01', 'closed'), period(1, '02')],
    })
    assert.deepEqual(
      periods.map(({ period_number, name, status }) => [period_number, name, status]),
      [
        [1, 'فترة 01', 'CLOSED'],
        [2, 'فترة 02', 'OPEN'],
        [3, 'فترة 03', 'OPEN'],
      ],
    )
    clearCalendar()
    const bad: [periods: unknown[], message: RegExp][] = [
      [[null], /مطلوب للفترة رقم \(1\)/],
      [[{ ...period(1, '01'), end_date: '2026-01-32' }], /تنسيق تواريخ الفترة \(فترة 01\) غير صحيح/],
      [[{ ...period(1, '01'), end_date: '2027-01-01' }], /يجب أن تقع ضمن نطاق السنة المالية/],
      [[period(1, '01'), { ...period(2, '01'), name: 'ب' }], /يوجد تداخل في التواريخ بين الفترة \(فترة 01/],
    ]
    for (const [periods, message] of bad) assert.throws(() => create({ periods }), message)
    assert.equal(fiscalYears(COMPANY).length, 0)
  })
})

describe('regenerated periods', () => {
  it('leave periods with entries unchanged and cover the remaining days', () => {
    const { id } = create({})
    const march = periodOn(id, '2026-03-01')
    addEntry('2026-03-05', { fiscal_year_id: id, period_id: march?.id, status: 'DRAFT' })
    db.run("UPDATE accounting_periods SET status = 'CLOSED' WHERE id = ?", march?.id)

    const result = generateFiscalYearPeriods(ctx, id, 'quarterly')
    assert.deepEqual([result.generatedCount, result.preservedCount, result.totalPeriods], [4, 1, 5])
    assert.equal(result.message, 'تم توليد الفترات المحاسبية بنجاح بنظام (ربع سنوي).')
    assert.deepEqual(lastAudit(), { action: 'GENERATE_ACCOUNTING_PERIODS', count: 5 })
    const periods = wholePeriods(id)
    assert.deepEqual(
      periods.slice(0, 3).map(({ end_date }) => end_date),
      ['2026-02-28', '2026-03-31', '2026-06-30'],
    )
    assert.deepEqual([periods[1]?.id, periods[1]?.status], [march?.id, 'CLOSED'])

    generateFiscalYearPeriods(ctx, id, 'ANNUAL')
    assert.equal(wholePeriods(id).length, 3)
    generateFiscalYearPeriods(ctx, id, 'MONTHLY')
    assert.equal(wholePeriods(id).length, 12)
  })

  it('are refused if a period is closed', () => {
    const { id } = create({})
    db.run("UPDATE accounting_periods SET status = 'LOCKED' WHERE period_number = 2")
    assert.throws(() => generateFiscalYearPeriods(ctx, id), /لأن الفترة \(فترة 2 \(فبراير 2026\)\)/)
    assert.throws(() => updateFiscalYear(ctx, id, { name: 'س', regenerate_periods: true }), /لأن الفترة/)
    assert.equal(fiscalYears(COMPANY)[0]?.name, 'سنة 2026')
    db.run('UPDATE fiscal_years SET is_closed = 1')
    assert.throws(() => generateFiscalYearPeriods(ctx, id), /لسنة مالية مغلقة/)
  })
})

describe('an edited year', () => {
  it('keeps missing values, and its periods unless new ones are requested', () => {
    const { id } = create({})
    const renamed = updateFiscalYear(ctx, id, { name: ' 2026 ', end_date: '', frequency: 'yearly' })
    assert.deepEqual(
      [renamed.name, renamed.end_date, renamed.period_frequency],
      ['2026', '2026-12-31', 'MONTHLY'],
    )
    const shorter = updateFiscalYear(ctx, id, { end_date: '2026-06-30', regenerate_periods: true })
    assert.equal(shorter.periods.length, 6)
    assert.deepEqual(lastAudit().endDate, '2026-06-30')
  })

  it('accepts periods defined by hand if it has none', () => {
    const id = addYear(2026)
    addEntry('2026-05-01', { fiscal_year_id: id })
    const half = { name: 'النصف الأول', start_date: '2026-01-01', end_date: '2026-06-30' }
    const names = (periods: object[]) =>
      updateFiscalYear(ctx, id, { periods }).periods.map(({ name }) => name)
    assert.throws(() => names([{ ...half, end_date: '2027-06-30' }]), /ضمن نطاق السنة المالية/)
    assert.deepEqual(names([half]), ['النصف الأول'])
    assert.deepEqual(names([{ ...half, name: 'آخر' }]), ['النصف الأول'])
  })

  it('must contain its entries and not overlap other years', () => {
    const { id } = create({})
    addYear(2027)
    addEntry('2026-12-31', { fiscal_year_id: id })
    // Purchases, vouchers and expenses have no fiscal year id.
    addEntry('2026-12-31')
    const refused: [data: Record<string, unknown>, message: RegExp][] = [
      [{ end_date: '2026-12-30' }, /لوجود \(2\) قيد يومية مسجل بتواريخ خارج النطاق الجديد/],
      [{ end_date: '2027-01-01' }, /تعارض في التواريخ مع سنة مالية أخرى مسجلة \(سنة 2027/],
      [{ name: 'سنة 2027' }, /اسم السنة المالية \(سنة 2027\) مسجل لسنة أخرى\.$/],
    ]
    for (const [data, message] of refused) assert.throws(() => updateFiscalYear(ctx, id, data), message)
    db.run('UPDATE fiscal_years SET is_closed = 1')
    assert.throws(() => updateFiscalYear(ctx, id, { name: 'س' }), /لا يمكن تعديل بيانات سنة مالية مغلقة/)
  })
})

it('an edited period must lie within its year, not overlap others, and contain its entries', () => {
  const { id } = create({ frequency: 'QUARTERLY' })
  const first = periodOn(id, '2026-01-01')?.id ?? ''
  addEntry('2026-03-20', { fiscal_year_id: id, period_id: first })
  const refused: [data: Record<string, unknown>, message: RegExp][] = [
    [{ name: '' }, /اسم الفترة المحاسبية مطلوب\.$/],
    [{ start_date: '2025-12-31' }, /ضمن نطاق السنة المالية \(2026-01-01 إلى 2026-12-31\)/],
    [{ end_date: '2026-04-01' }, /تعارض في التواريخ مع فترة أخرى \(الربع الثاني/],
    [{ end_date: '2026-03-19' }, /لوجود \(1\) قيد يومية/],
  ]
  for (const [data, message] of refused)
    assert.throws(() => updateAccountingPeriod(ctx, first, data), message)
  db.run("UPDATE accounting_periods SET status = 'CLOSED' WHERE id = ?", first)
  const { name, end_date, status } = updateAccountingPeriod(ctx, first, {
    name: 'الأولى',
    end_date: '2026-03-20',
  })
  assert.deepEqual([name, end_date, status], ['الأولى', '2026-03-20', 'CLOSED'])
  db.run(
    "UPDATE accounting_periods SET start_date = '2026-03-21', end_date = '2026-03-31' WHERE id = ?",
    first,
  )
  assert.equal(updateAccountingPeriod(ctx, first, { name: 'بعد قيدها' }).name, 'بعد قيدها')
  db.run("UPDATE accounting_periods SET status = 'LOCKED' WHERE id = ?", first)
  assert.throws(() => updateAccountingPeriod(ctx, first, {}), /مقفلة نهائياً ولا يمكن تعديلها/)
})

describe('a date without a fiscal year', () => {
  const made = (date: string) => {
    const { fiscalYear, period } = ensureFiscalYearAndPeriods(COMPANY, date)
    assert.ok(period && period.start_date <= date && date <= period.end_date, date)
    return [fiscalYear.name, fiscalYear.start_date, fiscalYear.end_date, fiscalYear.is_active]
  }

  it("gets a year that starts on the company's first day of the year", () => {
    assert.deepEqual(made('2026-03-10'), ['السنة المالية 2026', '2026-01-01', '2026-12-31', 1])
    assert.deepEqual(made('2026-12-31'), ['السنة المالية 2026', '2026-01-01', '2026-12-31', 1])
    clearCalendar()
    settings.write(COMPANY, 'fiscal_year_start', '07-01', 'general')
    assert.deepEqual(made('2026-03-10'), ['السنة المالية 2025', '2025-07-01', '2026-06-30', 1])
    assert.deepEqual(made('2026-07-01'), ['السنة المالية 2026', '2026-07-01', '2027-06-30', 0])
  })

  it('gets a year like the existing ones if the settings give no other start', () => {
    addYear(2025, { start_date: '2025-07-01', end_date: '2026-06-30' })
    assert.deepEqual(made('2026-07-05').slice(1, 3), ['2026-07-01', '2027-06-30'])
    assert.deepEqual(made('2025-06-20').slice(1, 3), ['2024-07-01', '2025-06-30'])
  })

  it('gets only the days that other years leave free', () => {
    addYear(2025, { start_date: '2025-03-01', end_date: '2026-02-14' })
    addYear(2027, { start_date: '2026-11-01', end_date: '2027-10-31' })
    assert.deepEqual(made('2026-03-10').slice(1, 3), ['2026-02-15', '2026-10-31'])
  })

  it('creates the periods of a year that has none', () => {
    addYear(2026, { period_frequency: 'QUARTERLY' })
    made('2026-05-01')
    assert.equal(wholePeriods('fy_2026').length, 4)
  })
})
