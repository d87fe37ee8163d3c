import { getLocalDateString } from '../../../core/dates.ts'
import { type InternalApproval, requireApproval } from '../../access/approval.ts'
import { getProtectionConfig } from '../../access/protection.ts'
import { requireOwned } from '../../db/owned.ts'
import type { Ctx } from '../../http/context.ts'
import { Refusal } from '../../http/refusal.ts'
import { ensureFiscalYearAndPeriods } from './automaticYear.ts'
import {
  type FiscalYear,
  fiscalYears,
  getActiveFiscalYear,
  getEffectiveFiscalYear,
  getFiscalYear,
} from './context.ts'
import { type AccountingPeriod, periodOn, periodsOfYear } from './periods.ts'
import { contains, rangeText } from './ranges.ts'

export interface PeriodOptions {
  fiscalYearId?: string | null
  periodId?: string | null
  referenceType?: string
  /** Whether a manager can approve posting to a closed period. Never set by sales and purchase documents. */
  allowsApproval?: boolean
  /** An approval that the surrounding operation has already obtained. */
  internal?: InternalApproval
}

interface YearAndPeriod {
  fiscalYear: FiscalYear
  period: AccountingPeriod
}

/** Returns the year and period for an entry on this date. Refuses if one of them is closed. */
export function requireOpenPeriod(
  ctx: Ctx,
  date: string | null | undefined,
  options: PeriodOptions,
): YearAndPeriod {
  const day = date || getLocalDateString()
  const found = findYearAndPeriod(ctx.companyId, day, options)
  const { fiscalYear, period } = found
  if (fiscalYear.is_closed) {
    throw new Refusal(
      `السنة المالية (${fiscalYear.name}) مغلقة بالكامل. لا يمكن ترحيل قيود في سنة مالية مغلقة.`,
    )
  }
  const isOpening = isOpeningOfYear(fiscalYear, day, options)
  if (isOpening && period.period_number !== 1) {
    throw new Refusal(
      `يجب تسجيل وترحيل القيد الافتتاحي في الفترة المحاسبية الأولى (فترة بداية السنة) للسنة المالية (${fiscalYear.name}).`,
    )
  }
  if (!isOpening && !contains(period, day)) {
    throw new Refusal(
      `تاريخ القيد (${day}) خارج نطاق الفترة المحاسبية المحددة (${period.name}: من ${period.start_date} إلى ${period.end_date}).`,
    )
  }
  assertPeriodAllows(ctx, period, options)
  return found
}

/**
 * An opening entry on the first day of the year belongs to the first period, even if that period begins
 * later.
 */
const isOpeningOfYear = (year: FiscalYear, day: string, { referenceType }: PeriodOptions): boolean =>
  referenceType === 'OPENING' && day === year.start_date

function findYearAndPeriod(companyId: string, day: string, options: PeriodOptions): YearAndPeriod {
  const year = options.fiscalYearId
    ? getFiscalYear(companyId, options.fiscalYearId)
    : yearForNewEntries(companyId)
  if (options.fiscalYearId && !year) throw new Refusal('السنة المالية المحددة غير موجودة في سجلات الشركة.')
  if (year && !contains(year, day)) throw outsideYearRefusal(companyId, year, day, options)

  if (options.periodId) return givenPeriod(companyId, options.periodId, year)
  const found = year
    ? { fiscalYear: year, period: periodFor(year, day, options) }
    : ensureFiscalYearAndPeriods(companyId, day)
  const { fiscalYear, period } = found
  if (!period) {
    throw new Refusal(
      `لا توجد فترة محاسبية معرفة تغطي تاريخ العملية (${day}) ضمن السنة المالية (${year ? rangeText(year) : fiscalYear.name}). يرجى مراجعة وتوليد الفترات المحاسبية من شاشة إدارة السنوات والفترات المالية.`,
    )
  }
  return { fiscalYear, period }
}

/**
 * If another open year contains the day, the refusal offers to activate it. This is usual in January, when
 * the next year exists but is not active yet.
 */
function outsideYearRefusal(
  companyId: string,
  year: FiscalYear,
  day: string,
  options: PeriodOptions,
): Refusal {
  const message = `تاريخ القيد (${day}) خارج نطاق السنة المالية (${rangeText(year)}).`
  const other = fiscalYears(companyId).find((known) => !known.is_closed && contains(known, day))
  if (options.fiscalYearId || !other) return new Refusal(message)
  const { id, name, start_date, end_date } = other
  const meanwhile =
    day < year.start_date
      ? ` وما دامت نشطة يتوقف ترحيل مبيعات (${year.name}) ومردوداتها وقيودها عند الجميع، فأعد تعيينها نشطة فور الانتهاء.`
      : ''
  return new Refusal(
    `${message} هذا التاريخ في السنة المالية (${name})، ويلزم تعيينها كسنة نشطة من «المالية ← السنوات والفترات المالية» قبل الترحيل فيها. يعيّنها مدير النظام أو من يدير الحسابات.${meanwhile}`,
    { code: 'OTHER_FISCAL_YEAR', remedy: { id, name, start_date, end_date } },
  )
}

/**
 * The year for new entries. Refuses while a closed year is being viewed, because the entry would go to a year
 * that is not on screen.
 */
function yearForNewEntries(companyId: string): FiscalYear | undefined {
  const effective = getEffectiveFiscalYear(companyId)
  if (effective?.is_closed) {
    throw new Refusal(
      `أنت تستعرض حالياً سنة مالية مغلقة (${effective.name}). يرجى العودة إلى السنة المالية النشطة قبل تسجيل أو ترحيل عمليات جديدة.`,
    )
  }
  return effective?.is_active ? effective : getActiveFiscalYear(companyId)
}

function givenPeriod(companyId: string, periodId: string, year: FiscalYear | undefined): YearAndPeriod {
  const period = requireOwned<AccountingPeriod>(
    'accounting_periods',
    companyId,
    periodId,
    'الفترة المحاسبية المحددة غير موجودة.',
  )
  const fiscalYear = year ?? getFiscalYear(companyId, period.fiscal_year_id)
  if (fiscalYear?.id !== period.fiscal_year_id)
    throw new Refusal('الفترة المحاسبية المحددة لا تنتمي إلى السنة المالية المختارة.')
  return { fiscalYear, period }
}

function periodFor(year: FiscalYear, day: string, options: PeriodOptions): AccountingPeriod | undefined {
  return (
    periodOn(year.id, day) ?? (isOpeningOfYear(year, day, options) ? periodsOfYear(year.id)[0] : undefined)
  )
}

function assertPeriodAllows(ctx: Ctx, { id, name, status }: AccountingPeriod, options: PeriodOptions): void {
  if (status === 'LOCKED') {
    throw new Refusal(
      `الفترة المحاسبية (${name}) مقفلة نهائياً (LOCKED). يحظر تماماً ترحيل أو تعديل أو إضافة أي قيود في فترة مقفلة.`,
    )
  }
  const error = status === 'CLOSED' && approvalError(ctx, id, options)
  if (!error) return
  const canBeApproved = options.allowsApproval && getProtectionConfig(ctx.companyId).enabled
  throw new Refusal(
    `الفترة المحاسبية (${name}) مغلقة. لا يمكن ترحيل قيود في فترة مالية مغلقة إلا بعد إعادة فتح الفترة${canBeApproved ? ' أو اعتماد إداري مصرح به' : ''}. يعيد فتحها مدير الشركة أو المدير العام من «المالية ← السنوات والفترات المالية».`,
    { code: error.code },
  )
}

/**
 * Requests a manager's approval for a closed period. Returns an error if the period stays closed: its code
 * tells the page whether a password would help. Without protection, a company has no approvals at all.
 */
function approvalError(
  ctx: Ctx,
  periodId: string,
  { allowsApproval, internal }: PeriodOptions,
): Pick<Refusal, 'code'> | undefined {
  if (!allowsApproval && !internal) return { code: undefined }
  try {
    const act = { action: 'POST_TO_CLOSED_PERIOD', entityType: 'AccountingPeriod', entityId: periodId }
    return requireApproval(ctx, act, internal).protectionEnabled ? undefined : { code: undefined }
  } catch (error) {
    if (error instanceof Refusal) return error
    throw error
  }
}
