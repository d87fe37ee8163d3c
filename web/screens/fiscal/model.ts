/**
 * Stores the fiscal year and period in which this workstation works. `adoptYear` determines them when the
 * accounting workspace opens, and `validateActiveFiscalAndPeriod` checks them against the server.
 */
import type { DateRange } from '../../../core/dates.ts'
import type { AccountingPeriod } from '../../../src/ledger/fiscal/periods.ts'
import { moduleData } from '../../frame/index.ts'
import { askToConfirm, hasMember, readCompany, readStored, showToast, writeStored } from '../../kit/index.ts'
import { addMembers, erpModules } from '../../shell/modules.ts'
import { type EffectiveFiscalYear, session } from '../../shell/session.ts'
import { contains, getLocalTodayDate, isUsable } from './rules.ts'

declare global {
  /** The manufacturing reports, once they have been loaded. */
  var manufacturingReportsModule: { resetFilters(options: { reload: boolean }): void } | undefined
}

declare module '../../shell/session.ts' {
  interface PageSession {
    currentActivePeriod?: AccountingPeriod | null
  }
}

declare module '../../kit/act.ts' {
  interface ErpModules {
    _selectedPeriod?: AccountingPeriod | null
    /** Whether a year and a period have been selected since the page was loaded. */
    _hasConfirmedFiscalSelection?: boolean
  }
}

/** A period that the user has chosen although it does not contain today, with its year. */
export interface ManualPeriod {
  fyId: string
  periodId: string
}

type Id = string | null

export const getCompanyId = (): string => session.currentCompany?.id || readCompany()?.id || 'default'

/** The keys contain the company's id, because a workstation may serve several companies. */
export const getFiscalStorageKey = (): string => `qorvelium_fiscal_year_${getCompanyId()}`
export const getPeriodStorageKey = (): string => `qorvelium_fiscal_period_${getCompanyId()}`
export const getManualPeriodOverrideKey = (): string => `qorvelium_manual_period_${getCompanyId()}`
const configuredKey = (): string => `qorvelium_fiscal_configured_${getCompanyId()}`
const CONFIRMED_KEY = 'qorvelium_fiscal_confirmed'

/** Each window keeps its own selection. New windows start with the last one of the workstation. */
export const getSelectedFiscalYearId = (): string => readText(getFiscalStorageKey())
export const getSelectedPeriodId = (): string => readText(getPeriodStorageKey())

export function setSelectedFiscalAndPeriod(yearId?: Id, periodId?: Id): void {
  writeText(getFiscalStorageKey(), yearId)
  if (!yearId) forgetYear()
  writeText(getPeriodStorageKey(), periodId)
  if (!periodId) forgetPeriod()
  erpModules._hasConfirmedFiscalSelection = Boolean(yearId && periodId)
}

export function clearSelectedFiscalAndPeriod(): void {
  setSelectedFiscalAndPeriod()
  useStorage(() => sessionStorage.removeItem(CONFIRMED_KEY))
}

/** Stores whether the user has a year and a period to work in. */
export function confirmSelection(isConfirmed = true): void {
  erpModules._hasConfirmedFiscalSelection = isConfirmed
  useStorage(() => {
    if (isConfirmed) {
      localStorage.setItem(configuredKey(), 'true')
      sessionStorage.setItem(CONFIRMED_KEY, 'true')
    } else {
      localStorage.removeItem(configuredKey())
      sessionStorage.removeItem(CONFIRMED_KEY)
    }
  })
}

export function getManualPeriodOverride(): ManualPeriod | null {
  const stored = readStored<Partial<ManualPeriod>>('localStorage', getManualPeriodOverrideKey())
  return stored?.fyId && stored.periodId ? { fyId: stored.fyId, periodId: stored.periodId } : null
}

export function setManualPeriodOverride(yearId?: Id, periodId?: Id): void {
  const key = getManualPeriodOverrideKey()
  if (yearId && periodId) writeStored('localStorage', key, { fyId: yearId, periodId })
  else useStorage(() => localStorage.removeItem(key))
}

/** Whether the selected year and period are loaded and open. */
export function hasActiveSelection(): boolean {
  const { _selectedFiscalYear: year, _selectedPeriod: period } = erpModules
  if (!year || !period) return false
  const areStored = year.id === getSelectedFiscalYearId() && period.id === getSelectedPeriodId()
  return areStored && !year.is_closed && isUsable(period)
}

export function adoptSelection(year: EffectiveFiscalYear, period: AccountingPeriod | null): void {
  Object.assign(session, { currentActiveFiscalYear: year, currentActivePeriod: period })
  Object.assign(erpModules, { _selectedFiscalYear: year, _selectedPeriod: period })
}

/** Whether the page shows a closed year. Checks every copy of the year that may already be loaded. */
export function isCurrentFiscalYearClosed(): boolean {
  const status = erpModules._cachedFiscalYearStatus
  return Boolean(
    session.isViewingClosedFiscalYear ||
      erpModules._selectedFiscalYear?.is_closed ||
      session.currentActiveFiscalYear?.is_closed ||
      status?.isViewingClosed ||
      status?.effectiveFiscalYear?.is_closed,
  )
}

/**
 * Call this before opening a dialog for new records. If the year is closed, tells the user and returns false.
 */
export function assertFiscalYearModifiable(): boolean {
  if (!isCurrentFiscalYearClosed()) return true
  const whomToAsk = hasMember('setActiveFiscalYear')
    ? ''
    : ' اطلب العودة إلى السنة النشطة من مدير النظام أو ممن يدير الحسابات.'
  showToast(
    `السنة المالية المحددة مغلقة محاسبياً (وضع العرض والاطلاع فقط). يمنع تسجيل أو تعديل أي حركات جديدة.${whomToAsk}`,
    'error',
  )
  return false
}

const TODAY_OUTSIDE_YEAR =
  'تاريخ اليوم خارج هذه السنة. ما دامت هي السنة النشطة يتوقف ترحيل مبيعات اليوم ومردوداته وقيوده عند جميع المستخدمين، إلى أن تعيد تعيين السنة الحالية نشطة. هل تريد المتابعة؟'

/** Asks for confirmation before the whole company changes to a year that does not contain today. */
export const confirmYear = async (year: DateRange): Promise<boolean> =>
  contains(year, getLocalTodayDate()) || askToConfirm(TODAY_OUTSIDE_YEAR)

/** Members of `erpModules` that hold data of one fiscal year. */
const YEAR_CACHES = [
  '_cachedFiscalYearStatus',
  '_selectedFiscalYear',
  '_selectedPeriod',
  '_monthlyAnalyticsCache',
  '_voucherData',
  '_cachedAccounts',
  '_cachedPostingAccounts',
  '_cachedLedgerFiscalYears',
  '_glData',
  '_glAccounts',
  '_glState',
  '_trialBalanceData',
  '_tbState',
  '_reportsState',
  '_currentWarehouseMovementReport',
  '_trialBalanceReport',
  '_currentIncomeStatement',
]

const YEAR_LISTS = [
  'products',
  'warehouses',
  'sales_invoices',
  'sales_returns',
  'purchase_invoices',
  'purchase_returns',
  'customers',
  'suppliers',
  'journal_entries',
  'opening_journal_entries',
  'adjustment_journal_entries',
  'payments',
  'expenses',
  'accounts',
  'production_orders',
  'boms',
  'stock_moves',
  'warehouse_documents',
  'dashboard',
  'employees',
  'payroll_runs',
  'gl',
  'trial_balance',
]

/** Call this after the page has changed to another year. It clears all data of the previous one. */
export function resetFiscalRuntimeCaches(): void {
  for (const name of YEAR_CACHES) erpModules[name] = null
  for (const list of YEAR_LISTS) delete moduleData[list]
  globalThis.manufacturingReportsModule?.resetFilters({ reload: false })
}

function forgetYear(): void {
  erpModules._selectedFiscalYear = null
  session.currentActiveFiscalYear = null
}

function forgetPeriod(): void {
  erpModules._selectedPeriod = null
  session.currentActivePeriod = null
}

function readText(key: string): string {
  return useStorage(() => sessionStorage.getItem(key) || localStorage.getItem(key)) ?? ''
}

function writeText(key: string, text: string | null | undefined): void {
  useStorage(() => {
    for (const storage of [sessionStorage, localStorage])
      if (text) storage.setItem(key, text)
      else storage.removeItem(key)
  })
}

/** Ignores errors, so that the application also works if the browser blocks storage. */
function useStorage<T>(work: () => T): T | undefined {
  try {
    return work()
  } catch {
    return undefined
  }
}

export const members = addMembers({
  getCompanyId,
  getFiscalStorageKey,
  getPeriodStorageKey,
  getManualPeriodOverrideKey,
  getSelectedFiscalYearId,
  getSelectedPeriodId,
  getManualPeriodOverride,
  setManualPeriodOverride,
  setSelectedFiscalAndPeriod,
  clearSelectedFiscalAndPeriod,
  hasActiveSelection,
  isCurrentFiscalYearClosed,
  assertFiscalYearModifiable,
  resetFiscalRuntimeCaches,
})
