/** What is done with a whole fiscal year at the press of a button, and the choice of the period to work in. */
import type { DateRange } from '../../../core/dates.ts'
import type { FiscalYear } from '../../../src/ledger/fiscal/context.ts'
import { type Answer, callApi, callMember, showToast } from '../../kit/index.ts'
import { erpModules } from '../../shell/modules.ts'
import { withRight } from '../../shell/session.ts'
import { openFiscalTab, yearsChanged } from './changes.ts'
import { isYearMeant, setManualPeriodOverride, setSelectedFiscalAndPeriod } from './model.ts'
import { followSelection } from './selection/screen.ts'

const post = <T>(path: string): Promise<Answer<T>> => callApi('POST', `tenant/fiscal-years/${path}`)

/** Makes a year the one that the whole company works in, and tells whether it is. */
export async function turnToYear(yearId: string): Promise<boolean> {
  const answer = await post(`${yearId}/set-active`)
  if (answer.ok) {
    setManualPeriodOverride()
    setSelectedFiscalAndPeriod(yearId)
    showToast('تم تعيين السنة المالية كسنة نشطة وتحديث بيانات النظام لهذه السنة.', 'success')
  } else showToast(answer.message, 'error')
  return answer.ok
}

/** The same, and the tab of fiscal years shows it. */
export async function setActiveFiscalYear(yearId: string, days: DateRange): Promise<void> {
  if ((await isYearMeant(days)) && (await turnToYear(yearId))) await yearsChanged(yearId)
}

/** Shows the books of a closed year to the whole company, which cannot write meanwhile. */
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

/** Gives a year its periods, as many as it is divided into. */
export async function generatePeriodsForYear(fiscalYearId: string): Promise<void> {
  const answer = await post(`${fiscalYearId}/generate-periods`)
  if (!answer.ok) return showToast(answer.message, 'error')
  showToast(answer.message || 'تم توليد الفترات المحاسبية بنجاح.', 'success')
  if (!(await followSelection())) await callMember('switchAccTab', 'fiscal', { fiscalYearId })
}

/** Lets this workstation work in a period, whatever day it is. */
export async function setWorkingPeriod(yearId: string, periodId: string): Promise<void> {
  setSelectedFiscalAndPeriod(yearId, periodId)
  setManualPeriodOverride(yearId, periodId)
  showToast('تم تفعيل الفترة المحاسبية المختارة كفترة العمل الحالية.', 'success')
  await openFiscalTab(yearId)
}

Object.assign(erpModules, { viewFiscalYear, clearViewingFiscalYear, setWorkingPeriod })
Object.assign(erpModules, withRight('accounting.journal.edit', { setActiveFiscalYear }))
Object.assign(erpModules, withRight('accounting.journal.create', { generatePeriodsForYear }))
