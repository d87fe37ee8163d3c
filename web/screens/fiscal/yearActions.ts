/** Actions for fiscal years that need no form, and the choice of the working period. */
import type { DateRange } from '../../../core/dates.ts'
import type { FiscalYear } from '../../../src/ledger/fiscal/context.ts'
import { type Answer, callApi, callMember, showToast } from '../../kit/index.ts'
import { addMembers } from '../../shell/modules.ts'
import { withRight } from '../../shell/session.ts'
import { openFiscalTab, yearsChanged } from './changes.ts'
import { confirmYear, setManualPeriodOverride, setSelectedFiscalAndPeriod } from './model.ts'
import { refreshSelection } from './selection/screen.ts'

const post = <T>(path: string): Promise<Answer<T>> => callApi('POST', `tenant/fiscal-years/${path}`)

/** Activates a year for the whole company. Returns whether that succeeded. */
export async function activateYear(yearId: string): Promise<boolean> {
  const answer = await post(`${yearId}/set-active`)
  if (answer.ok) {
    setManualPeriodOverride()
    setSelectedFiscalAndPeriod(yearId)
    showToast('تم تعيين السنة المالية كسنة نشطة وتحديث بيانات النظام لهذه السنة.', 'success')
  } else showToast(answer.message, 'error')
  return answer.ok
}

export async function setActiveFiscalYear(yearId: string, days: DateRange): Promise<void> {
  if ((await confirmYear(days)) && (await activateYear(yearId))) await yearsChanged(yearId)
}

/** Shows a closed year to the whole company. Meanwhile nothing can be changed. */
export async function viewFiscalYear(yearId: string): Promise<void> {
  const answer = await post(`${yearId}/view`)
  if (!answer.ok) return showToast(answer.message, 'error')
  showToast(answer.message || 'تم تحويل العرض لبيانات السنة المالية المحددة.', 'success')
  await yearsChanged(yearId)
}

export async function clearViewingFiscalYear(): Promise<void> {
  const answer = await post<FiscalYear | null>('clear-viewing')
  if (!answer.ok) return showToast(answer.message, 'error')
  showToast('تمت العودة إلى السنة المالية النشطة.', 'success')
  await yearsChanged(answer.data?.id ?? null)
}

export async function generatePeriodsForYear(fiscalYearId: string): Promise<void> {
  const answer = await post(`${fiscalYearId}/generate-periods`)
  if (!answer.ok) return showToast(answer.message, 'error')
  showToast(answer.message || 'تم توليد الفترات المحاسبية بنجاح.', 'success')
  if (!(await refreshSelection())) await callMember('switchAccTab', 'fiscal', { fiscalYearId })
}

/** Selects the working period of this workstation, regardless of today's date. */
export async function setWorkingPeriod(yearId: string, periodId: string): Promise<void> {
  setSelectedFiscalAndPeriod(yearId, periodId)
  setManualPeriodOverride(yearId, periodId)
  showToast('تم تفعيل الفترة المحاسبية المختارة كفترة العمل الحالية.', 'success')
  await openFiscalTab(yearId)
}

export const members = addMembers(
  { setWorkingPeriod },
  withRight(['accounting.account.view', 'accounting.journal.view'], {
    viewFiscalYear,
    clearViewingFiscalYear,
  }),
  withRight('accounting.journal.edit', { setActiveFiscalYear }),
  withRight('accounting.journal.create', { generatePeriodsForYear }),
)
