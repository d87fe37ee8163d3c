import { textOf } from '../../../core/text.ts'
import { auditBy } from '../../audit/recorder.ts'
import { newRowId } from '../../db/codes.ts'
import { db } from '../../db/connections.ts'
import { insertRow, updateRow } from '../../db/rows.ts'
import { and } from '../../db/sql.ts'
import type { Ctx } from '../../http/context.ts'
import { Refusal } from '../../http/refusal.ts'
import type { RequestData } from '../../http/requestFields.ts'
import {
  buildJournalFyClause,
  type EffectiveYear,
  type FiscalYear,
  fiscalYears,
  flagActive,
  getEffectiveFiscalYear,
  requireFiscalYear,
} from './context.ts'
import { readCustomPeriods } from './customPeriods.ts'
import { insertPeriods, planPeriods, splitYear } from './generation.ts'
import {
  auditedRange,
  entriesOutside,
  getAccountingPeriods,
  type ListedPeriod,
  periodsOfYear,
} from './periods.ts'
import { assertRange, type NamedRange, overlap, type RangeTexts, rangeText, sameRange } from './ranges.ts'
import { reassignRecords } from './reassignment.ts'
import { approveLostDays } from './reopening.ts'
import { calculateFiscalPeriods, type Frequency, type PeriodDraft, readFrequency } from './split.ts'

export interface YearWithPeriods extends FiscalYear {
  periods: ListedPeriod[]
}

interface YearDraft extends NamedRange {
  period_frequency: Frequency
}

const NEW_YEAR: RangeTexts = {
  start: 'تاريخ بداية السنة المالية غير صحيح. يرجى استخدام صيغة YYYY-MM-DD.',
  end: 'تاريخ نهاية السنة المالية غير صحيح. يرجى استخدام صيغة YYYY-MM-DD.',
  order: 'تاريخ بداية السنة المالية يجب أن يكون مساوياً أو سابقاً لتاريخ النهاية.',
}

const CHANGED_YEAR: RangeTexts = {
  start: 'تاريخ بداية السنة المالية غير صحيح.',
  end: 'تاريخ نهاية السنة المالية غير صحيح.',
  order: 'تاريخ بداية السنة المالية يجب أن يسبق تاريخ النهاية.',
}

export function previewPeriods(data: RequestData): PeriodDraft[] {
  const range = {
    start_date: textOf(data.start_date || data.startDate),
    end_date: textOf(data.end_date || data.endDate),
  }
  if (!range.start_date || !range.end_date)
    throw new Refusal('تاريخ البداية وتاريخ النهاية مطلوبان لمعاينة الفترات المحاسبية.')
  assertRange(range, NEW_YEAR)
  return calculateFiscalPeriods(range.start_date, range.end_date, data.frequency || data.period_frequency)
}

/**
 * The fiscal years of a company, latest first. `is_viewing` marks the one that is viewed instead of the
 * active one.
 */
export function getFiscalYears(companyId: string): EffectiveYear[] {
  const effective = getEffectiveFiscalYear(companyId)
  return fiscalYears(companyId).map((year) => {
    const isOver = !year.is_active && Boolean(year.is_closed)
    return { ...year, is_viewing: year.id === effective?.id && (effective.is_viewing || isOver) }
  })
}

export function createFiscalYear(ctx: Ctx, data: RequestData): YearWithPeriods {
  const { companyId } = ctx
  const draft = readYear(data)
  assertYear(draft, NEW_YEAR)
  const years = fiscalYears(companyId)
  const unused = years.find(
    (year) => (sameName(year, draft) || sameRange(year, draft)) && isReplaceable(year, draft),
  )
  const others = years.filter((year) => year !== unused)
  assertFree(draft, others, `اسم السنة المالية (${draft.name}) مسجل مسبقاً لهذه الشركة.`)

  const customPeriods = Array.isArray(data.periods) ? readCustomPeriods(draft, data.periods) : []
  const autoGenerate = data.auto_generate_periods !== false
  const isFirst = unused ? !years.some(({ is_active }) => is_active) : years.length === 0
  const markActive = data.is_active === true || data.isActive === true || isFirst
  const id = unused?.id ?? newRowId('fy_', 'fiscal_years')
  const year = { id, company_id: companyId, ...draft, is_closed: 0 }
  db.transaction(() => {
    if (unused) updateRow('fiscal_years', id, { ...draft })
    else insertRow('fiscal_years', year)
    reassignRecords(year)
    if (markActive) flagActive(companyId, id)

    if (customPeriods.length > 0) insertPeriods(year, customPeriods)
    else if (autoGenerate) splitYear(year, planPeriods(year, draft.period_frequency), ctx)

    const facts = { markActive, autoGenerate, customPeriodsCount: customPeriods.length }
    if (!unused) auditYear(ctx, 'CREATE_FISCAL_YEAR', id, { newValues: { ...auditedYear(draft), ...facts } })
  })
  return yearWithPeriods(companyId, id)
}

export function updateFiscalYear(ctx: Ctx, yearId: string, data: RequestData): YearWithPeriods {
  const { companyId } = ctx
  const year = requireFiscalYear(companyId, yearId)
  if (year.is_closed)
    throw new Refusal('لا يمكن تعديل بيانات سنة مالية مغلقة. قم بإعادة فتحها أولاً إذا لزم التعديل.')
  const changed = readYear(data, year)
  assertYear(changed, CHANGED_YEAR)
  const others = fiscalYears(companyId).filter(({ id }) => id !== yearId)
  assertFree(changed, others, `اسم السنة المالية (${changed.name}) مسجل لسنة أخرى.`)
  if (!sameRange(changed, year)) {
    assertHoldsEntries(changed, year)
    for (const period of periodsOfYear(yearId)) approveLostDays(ctx, period, changed)
  }

  // Only a year without periods accepts periods defined by hand.
  const isDivided = year.periods_count > 0 || !Array.isArray(data.periods)
  const customPeriods = isDivided ? [] : readCustomPeriods(changed, data.periods as unknown[])
  const regeneratePeriods = data.regenerate_periods === true && customPeriods.length === 0
  const plan = regeneratePeriods && planPeriods({ ...year, ...changed }, changed.period_frequency)
  db.transaction(() => {
    updateRow('fiscal_years', yearId, { ...changed })
    reassignRecords({ ...year, ...changed })
    if (plan) splitYear(year, plan, ctx)
    else insertPeriods(year, customPeriods)
    auditYear(ctx, 'UPDATE_FISCAL_YEAR', yearId, {
      oldValues: auditedYear(year),
      newValues: { ...auditedYear(changed), regeneratePeriods },
    })
  })
  return yearWithPeriods(companyId, yearId)
}

/** Reads the year from a request. Missing values come from the stored year. */
function readYear(data: RequestData, stored?: FiscalYear): YearDraft {
  return {
    name: textOf(data.name || stored?.name),
    start_date: textOf(data.start_date || stored?.start_date),
    end_date: textOf(data.end_date || stored?.end_date),
    period_frequency: readFrequency(
      data.period_frequency || data.frequency,
      readFrequency(stored?.period_frequency),
    ),
  }
}

function assertYear(year: YearDraft, texts: RangeTexts): void {
  if (!year.name) throw new Refusal('اسم السنة المالية مطلوب.')
  assertRange(year, texts)
}

const yearWithPeriods = (companyId: string, yearId: string): YearWithPeriods => ({
  ...requireFiscalYear(companyId, yearId),
  periods: getAccountingPeriods(companyId, yearId),
})

export function auditYear(
  ctx: Ctx,
  action: string,
  yearId: string,
  values: { oldValues?: object; newValues?: object } = {},
): void {
  auditBy(ctx, { action, module: 'ACCOUNTING', entityType: 'FiscalYear', entityId: yearId, ...values })
}

const auditedYear = (year: NamedRange & { period_frequency: string }) => ({
  ...auditedRange(year),
  periodFrequency: year.period_frequency,
})

const sameName = (one: NamedRange, other: NamedRange): boolean =>
  textOf(one.name).toLowerCase() === textOf(other.name).toLowerCase()

/**
 * Whether an existing year has no periods and no entries of its own, and the new dates contain all entries in
 * its range. A new year then replaces it instead of being refused.
 */
const isReplaceable = (year: FiscalYear, draft: NamedRange): boolean =>
  !year.is_closed &&
  year.periods_count === 0 &&
  !db.get('SELECT 1 FROM journal_entries WHERE fiscal_year_id = ?', year.id) &&
  entriesBeyond(draft, year) === 0

/** Names and dates of fiscal years must not collide. */
function assertFree(year: NamedRange, others: readonly FiscalYear[], nameTaken: string): void {
  if (others.some((other) => sameName(other, year))) throw new Refusal(nameTaken)
  const other = others.find((known) => overlap(known, year))
  if (other) throw new Refusal(`يوجد تعارض في التواريخ مع سنة مالية أخرى مسجلة (${rangeText(other)}).`)
}

/**
 * Counts the year's entries outside a new range. Most entries are placed by date, so they would belong to no
 * year and their documents to no list.
 */
function entriesBeyond(range: NamedRange, year: FiscalYear): number {
  const ofCompany = { sql: 'je.company_id = ?', params: [year.company_id] }
  return entriesOutside(and(ofCompany, buildJournalFyClause(year)), range)
}

function assertHoldsEntries(range: NamedRange, year: FiscalYear): void {
  const count = entriesBeyond(range, year)
  if (count > 0) {
    throw new Refusal(
      `لا يمكن تغيير نطاق التواريخ لوجود (${count}) قيد يومية مسجل بتواريخ خارج النطاق الجديد.`,
    )
  }
}
