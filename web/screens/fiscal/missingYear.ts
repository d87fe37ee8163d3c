/** Offers to add a missing fiscal year: in a form that was refused because of it, and on the start screen. */
import { type DateRange, fiscalYearNumber } from '../../../core/dates.ts'
import { act, type Html, hasMember, html, icon, offerOnRefusal, type RefusalAction } from '../../kit/index.ts'
import { reloadSettings } from '../../shell/fiscalYear.ts'
import { addFiscalYear } from './yearForm.ts'

export const WHOM_TO_ASK = 'اطلب إضافتها من مدير النظام أو ممن يدير الحسابات.'

/** Adds the year, then reloads the screen behind the form for it. */
async function addYear(missing: DateRange): Promise<boolean> {
  const added = await addFiscalYear(missing)
  if (added) await reloadSettings()
  return added !== undefined
}

const labelOf = (missing: DateRange): string => `إضافة السنة المالية ${fiscalYearNumber(missing)}`

const canAdd = (): boolean => hasMember('openAddFiscalYearModal')

offerOnRefusal('NO_FISCAL_YEAR', ({ remedy }): RefusalAction | string => {
  const missing = remedy as DateRange
  return canAdd() ? { label: labelOf(missing), add: () => addYear(missing) } : WHOM_TO_ASK
})

/** The same offer for the start screen. */
export const missingYearNotice = (missing: DateRange): { text: string; action: Html } => ({
  text: `لم تُضف السنة المالية ${fiscalYearNumber(missing)} بعد، ولا يُقبل أي مستند بتاريخ اليوم قبل إضافتها. إن كان تاريخ هذا الجهاز خاطئاً، فصحّحه ولا تضف السنة.`,
  action: canAdd()
    ? html`<button type="button" class="btn btn-sm" ${act('click', addYear, { ...missing })}>${icon('plus')}${labelOf(missing)}</button>`
    : html`${WHOM_TO_ASK}`,
})
