/** Checks whether the selected year and period are still open on the server. */
import type { AccountingPeriod } from '../../../src/ledger/fiscal/periods.ts'
import { type Answer, callApi } from '../../kit/index.ts'
import { addMembers } from '../../shell/modules.ts'
import type { EffectiveFiscalYear } from '../../shell/session.ts'
import {
  adoptSelection,
  clearSelectedFiscalAndPeriod,
  getSelectedFiscalYearId,
  getSelectedPeriodId,
  setSelectedFiscalAndPeriod,
} from './model.ts'
import { isUsable } from './rules.ts'

/** The result of the check, with the data that was loaded for it. */
export interface FiscalSelectionValidation {
  isValid: boolean
  reason?: Reason
  message?: string
  fiscalYears?: readonly EffectiveFiscalYear[]
  fiscalYear?: EffectiveFiscalYear
  periods?: readonly AccountingPeriod[]
  period?: AccountingPeriod
}

type Reason =
  | 'NO_FISCAL_YEARS'
  | 'NO_SELECTION'
  | 'FISCAL_YEAR_NOT_FOUND'
  | 'FISCAL_YEAR_CLOSED'
  | 'NO_PERIOD_SELECTED'
  | 'PERIOD_NOT_FOUND'
  | 'PERIOD_CLOSED'
  | 'VALIDATION_ERROR'

export const loadYears = (): Promise<Answer<readonly EffectiveFiscalYear[]>> =>
  callApi('GET', 'tenant/fiscal-years')

export const loadPeriods = (yearId: string): Promise<Answer<readonly AccountingPeriod[]>> =>
  callApi('GET', `tenant/accounting-periods?fiscal_year_id=${encodeURIComponent(yearId)}`)

/** Checks the stored selection, and deletes the part that can no longer be used. */
export async function validateActiveFiscalAndPeriod(): Promise<FiscalSelectionValidation> {
  const years = await loadYears()
  if (!years.ok) return unchecked(years.message)
  const fiscalYears = years.data
  const yearId = getSelectedFiscalYearId()
  if (fiscalYears.length === 0) {
    clearSelectedFiscalAndPeriod()
    return invalid('NO_FISCAL_YEARS', 'لا توجد سنوات مالية معرفة للنظام. يرجى تهيئة السنة المالية أولاً.')
  }
  if (!yearId)
    return invalid('NO_SELECTION', 'يرجى اختيار السنة المالية والفترة المحاسبية النشطة للمتابعة.', {
      fiscalYears,
    })

  const fiscalYear = fiscalYears.find(({ id }) => id === yearId)
  if (!fiscalYear) {
    clearSelectedFiscalAndPeriod()
    const message = 'السنة المالية المحددة مسبقاً لم تعد موجودة في النظام. يرجى اختيار سنة مالية أخرى.'
    return invalid('FISCAL_YEAR_NOT_FOUND', message, { fiscalYears })
  }
  if (fiscalYear.is_closed) {
    clearSelectedFiscalAndPeriod()
    const message = `السنة المالية "${fiscalYear.name}" مغلقة محاسبياً. يرجى اختيار سنة مالية مفتوحة.`
    return invalid('FISCAL_YEAR_CLOSED', message, { fiscalYears, fiscalYear })
  }
  return validatePeriod(fiscalYears, fiscalYear)
}

async function validatePeriod(
  fiscalYears: readonly EffectiveFiscalYear[],
  fiscalYear: EffectiveFiscalYear,
): Promise<FiscalSelectionValidation> {
  const periodId = getSelectedPeriodId()
  if (!periodId)
    return invalid('NO_PERIOD_SELECTED', 'يرجى اختيار الفترة المحاسبية داخل السنة المالية المحددة.', {
      fiscalYears,
      fiscalYear,
    })

  const answer = await loadPeriods(fiscalYear.id)
  if (!answer.ok) return unchecked(answer.message)
  const found = { fiscalYears, fiscalYear, periods: answer.data }
  const period = answer.data.find(({ id }) => id === periodId)
  if (!period) {
    setSelectedFiscalAndPeriod(fiscalYear.id)
    const message = 'الفترة المحاسبية المحددة لا تنتمي إلى هذه السنة المالية أو تم حذفها.'
    return invalid('PERIOD_NOT_FOUND', message, found)
  }
  if (!isUsable(period)) {
    setSelectedFiscalAndPeriod(fiscalYear.id)
    const message = `الفترة المحاسبية "${period.name}" مغلقة أو مقفلة ولا يمكن الترحيل أو العمل عليها. يرجى اختيار فترة محاسبية مفتوحة.`
    return invalid('PERIOD_CLOSED', message, { ...found, period })
  }
  adoptSelection(fiscalYear, period)
  return { isValid: true, ...found, period }
}

const invalid = (
  reason: Reason,
  message: string,
  found: Partial<FiscalSelectionValidation> = {},
): FiscalSelectionValidation => ({ ...found, isValid: false, reason, message })

const unchecked = (message: string): FiscalSelectionValidation =>
  invalid('VALIDATION_ERROR', `خطأ أثناء التحقق من السنة المالية والفترة: ${message}`)

export const members = addMembers({ validateActiveFiscalAndPeriod })
