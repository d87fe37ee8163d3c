/**
 * Offers to activate the year that contains today: in a form that was refused because of it, and on the start
 * screen.
 */
import type { YearToActivate } from '../../../src/ledger/fiscal/otherYear.ts'
import { act, type Html, hasMember, html, icon, offerOnRefusal, type RefusalAction } from '../../kit/index.ts'
import { reloadSettings } from '../../shell/fiscalYear.ts'
import { confirmYear } from './model.ts'
import { activateYear } from './yearActions.ts'

/** Activates the year, then reloads the screen behind the form for it. */
async function activate(year: YearToActivate): Promise<boolean> {
  const isActivated = (await confirmYear(year)) && (await activateYear(year.id))
  if (isActivated) await reloadSettings()
  return isActivated
}

const labelOf = ({ name }: YearToActivate): string => `الانتقال إلى ${name}`

const canActivate = (): boolean => hasMember('setActiveFiscalYear')

/** Users without the right get no offer. The refusal already says who can activate the year. */
offerOnRefusal('OTHER_FISCAL_YEAR', ({ remedy }): RefusalAction | string => {
  const year = remedy as YearToActivate
  return canActivate() ? { label: labelOf(year), icon: 'calendar', add: () => activate(year) } : ''
})

/** The same offer for the start screen. */
export const otherYearNotice = (year: YearToActivate): { text: string; action: Html } => ({
  text: `تاريخ اليوم في ${year.name}، والمنشأة لم تنتقل إليها بعد: لا تُرحَّل مبيعات اليوم ومردوداته وقيوده، وما عداها لا يظهر في القوائم المعروضة.`,
  action: canActivate()
    ? html`<button type="button" class="btn btn-sm" ${act('click', activate, { ...year })}>${icon('calendar')}${labelOf(year)}</button>`
    : html`اطلب الانتقال إليها من مدير النظام أو ممن يدير الحسابات.`,
})
