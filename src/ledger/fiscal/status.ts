/** The state of the fiscal years and their periods, as pages show it. */
import { type FiscalYear, fiscalYears, getActiveFiscalYearRecord, getEffectiveFiscalYear } from './context.ts'
import { type AccountingPeriod, periodsOfYear } from './periods.ts'
import { contains } from './ranges.ts'

export interface FiscalYearStatus {
  isValid: boolean
  fiscalYear: FiscalYear | null
  effectiveFiscalYear: FiscalYear | null
  activeFiscalYear: FiscalYear | null
  viewingFiscalYear?: FiscalYear | null
  isViewingClosed: boolean
  periods: AccountingPeriod[]
  currentPeriod: AccountingPeriod | null
  isCurrentDateInside: boolean
  todayDate: string
  message?: string
}

interface PeriodCounts {
  totalPeriods: number
  openPeriods: number
  closedPeriods: number
  lockedPeriods: number
}

export interface FiscalManagementSummary extends PeriodCounts {
  activeFiscalYear: FiscalYear
  selectedFiscalYear: FiscalYear
  counts: PeriodCounts
  todayDate: string
  isCurrentDateInside: boolean
  isDateInsideActiveFy: boolean
  currentPeriod: AccountingPeriod | null
  selectedCurrentPeriod: AccountingPeriod | null
}

export function hasValidFiscalYearConfig(companyId: string, today: string): FiscalYearStatus {
  const effective = getEffectiveFiscalYear(companyId) ?? null
  const periods = effective ? periodsOfYear(effective.id) : []
  const isCurrentDateInside = effective !== null && periods.length > 0 && contains(effective, today)
  const status = {
    isValid: periods.length > 0,
    fiscalYear: effective,
    effectiveFiscalYear: effective,
    activeFiscalYear: getActiveFiscalYearRecord(companyId) ?? null,
    isViewingClosed: Boolean(effective?.is_closed),
    periods,
    currentPeriod: isCurrentDateInside ? periodContaining(periods, today) : null,
    isCurrentDateInside,
    todayDate: today,
  }
  if (status.isValid) return { ...status, viewingFiscalYear: effective?.is_viewing ? effective : null }
  const message = effective
    ? 'السنة المالية موجودة ولكن لم يتم توليد أي فترات محاسبية لها بعد.'
    : 'لا توجد سنة مالية مهيأة لهذه الشركة.'
  return { ...status, message }
}

/** Figures for the management tab of the selected year. Undefined if the company has no fiscal year. */
export function getFiscalManagementSummary(
  companyId: string,
  selectedId: string | undefined,
  today: string,
): FiscalManagementSummary | undefined {
  const years = fiscalYears(companyId)
  const active = years.find((year) => year.is_active) ?? years.find((year) => !year.is_closed) ?? years[0]
  if (!active) return undefined

  const selected = years.find(({ id }) => id === selectedId) ?? active
  const periods = periodsOfYear(selected.id)
  const counts = countByStatus(periods)
  const selectedCurrentPeriod = periodContaining(periods, today)
  const isDateInsideActiveFy = contains(active, today)
  const activePeriod = isDateInsideActiveFy ? periodContaining(periodsOfYear(active.id), today) : null
  return {
    activeFiscalYear: active,
    selectedFiscalYear: selected,
    counts,
    ...counts,
    todayDate: today,
    isCurrentDateInside: contains(selected, today),
    isDateInsideActiveFy,
    currentPeriod: activePeriod ?? selectedCurrentPeriod,
    selectedCurrentPeriod,
  }
}

const periodContaining = (periods: readonly AccountingPeriod[], day: string): AccountingPeriod | null =>
  periods.find((period) => contains(period, day)) ?? null

function countByStatus(periods: readonly AccountingPeriod[]): PeriodCounts {
  const count = (wanted: AccountingPeriod['status']) =>
    periods.filter(({ status }) => status === wanted).length
  return {
    totalPeriods: periods.length,
    openPeriods: count('OPEN'),
    closedPeriods: count('CLOSED'),
    lockedPeriods: count('LOCKED'),
  }
}
