/** Screen on which the fiscal year and period of this workstation are chosen. */
import type { FiscalYear } from '../../../../src/ledger/fiscal/context.ts'
import type { AccountingPeriod } from '../../../../src/ledger/fiscal/periods.ts'
import {
  type ActEvent,
  accepted,
  act,
  bidi,
  callApi,
  callMember,
  callOnClick,
  failureCard,
  type Html,
  hasMember,
  html,
  icon,
  latest,
  notice,
  render,
  showToast,
  submitWithButton,
} from '../../../kit/index.ts'
import { addMembers, erpModules } from '../../../shell/modules.ts'
import { currentView } from '../../../shell/router.ts'
import { type EffectiveFiscalYear, session, withRight } from '../../../shell/session.ts'
import { reloadYear } from '../changes.ts'
import {
  confirmSelection,
  confirmYear,
  getManualPeriodOverride,
  getSelectedFiscalYearId,
  getSelectedPeriodId,
  setManualPeriodOverride,
  setSelectedFiscalAndPeriod,
} from '../model.ts'
import { contains, getLocalTodayDate, isUsable, periodForToday } from '../rules.ts'
import { renderFiscalYearSetupScreen } from '../setup/screen.ts'
import {
  type FiscalSelectionValidation,
  loadPeriods,
  loadYears,
  validateActiveFiscalAndPeriod,
} from '../validation.ts'
import { periodCard, periodField, type Selection, yearField } from './fields.ts'

export interface SelectionInput extends Partial<Omit<FiscalSelectionValidation, 'fiscalYear'>> {
  fiscalYear?: FiscalYear | null
  /** Whether the user has opened the screen to change the period, and so can cancel it. */
  isPromptChange?: boolean
}

interface Screen extends Selection {
  view: HTMLElement
  isChange: boolean
  warning?: string
}

let shown: Screen

export async function renderFiscalPeriodSelectionScreen(
  view = currentView(),
  input: SelectionInput = {},
): Promise<void> {
  if (!view) return
  const isLatest = latest(view)
  const years = input.fiscalYears?.length ? accepted(input.fiscalYears) : await loadYears()
  if (!isLatest()) return
  if (!years.ok) {
    const again = input.isPromptChange ? promptFiscalPeriodSelection : reloadScreen
    return render(view, failureCard(years, act('click', again)))
  }
  const year = yearToOffer(years.data, input)
  if (!year) return renderFiscalYearSetupScreen(view)

  const periods = input.periods?.length ? accepted(input.periods) : await loadPeriods(year.id)
  if (!isLatest()) return
  show({
    view,
    isChange: input.isPromptChange === true,
    warning: input.reason === 'NO_SELECTION' ? undefined : input.message,
    // Choosing another year would activate it for the whole company, which requires a right.
    years: hasMember('setActiveFiscalYear') ? years.data : [year],
    year,
    periods,
    period: periods.ok ? periodToOffer(periods.data, year, input) : undefined,
  })
}

const reloadScreen = () => renderFiscalPeriodSelectionScreen()

/**
 * Redraws the screen after periods have changed, and keeps the user's choice if it is still open. Returns
 * false if the screen is not shown.
 */
export async function refreshSelection(): Promise<boolean> {
  const view = currentView()
  if (!view?.querySelector('.fiscal-choice')) return false
  const { isChange, year, period } = shown
  await renderFiscalPeriodSelectionScreen(view, { isPromptChange: isChange, fiscalYear: year, period })
  return true
}

export function promptFiscalPeriodSelection(): Promise<void> {
  erpModules._hasConfirmedFiscalSelection = false
  return renderFiscalPeriodSelectionScreen(currentView(), { isPromptChange: true })
}

function yearToOffer(years: readonly EffectiveFiscalYear[], { fiscalYear }: SelectionInput) {
  const chosenId = (fiscalYear ?? session.currentActiveFiscalYear)?.id ?? getSelectedFiscalYearId()
  return years.find(({ id, is_closed }) => id === chosenId && !is_closed) ?? yearForToday(years) ?? years[0]
}

/** The open year that contains today, or else the active one. */
function yearForToday(years: readonly EffectiveFiscalYear[]): EffectiveFiscalYear | undefined {
  const open = years.filter(({ is_closed }) => !is_closed)
  const today = getLocalTodayDate()
  return open.find((year) => contains(year, today)) ?? open.find(({ is_active }) => is_active) ?? open[0]
}

function periodToOffer(
  periods: readonly AccountingPeriod[],
  year: EffectiveFiscalYear,
  { period }: SelectionInput,
): AccountingPeriod | undefined {
  const manual = getManualPeriodOverride()
  const chosenId = period?.id ?? (manual?.fyId === year.id ? manual.periodId : getSelectedPeriodId())
  return periods.find((one) => one.id === chosenId && isUsable(one)) ?? periodForToday(periods)
}

function show(screen: Screen): void {
  shown = screen
  render(screen.view, draw(screen))
}

async function chooseYear(yearId: string): Promise<void> {
  const { view, years } = shown
  const isLatest = latest(view)
  const year = years.find(({ id }) => id === yearId)
  show({ ...shown, year, periods: undefined, period: undefined })
  if (!year) return
  const periods = await loadPeriods(year.id)
  if (isLatest()) show({ ...shown, periods, period: periods.ok ? periodForToday(periods.data) : undefined })
}

const choosePeriod = (periodId: string): void =>
  show({ ...shown, period: periodsOf(shown).find(({ id }) => id === periodId) })

const periodsOf = ({ periods }: Screen): readonly AccountingPeriod[] => (periods?.ok ? periods.data : [])

async function autoSelectDeviceFiscalAndPeriod(): Promise<void> {
  const year = yearForToday(shown.years)
  if (!year) return showToast('لا توجد سنة مالية مفتوحة مطابقة لتاريخ الجهاز الحالي.', 'warning')
  await chooseYear(year.id)
  const today = getLocalTodayDate()
  showToast(`تم التحديد التلقائي للسنة (${year.name}) والفترة الموافقة لتاريخ ${today}.`, 'success')
}

async function confirmFiscalPeriodSelection({ currentTarget }: ActEvent<'submit'>): Promise<void> {
  const button = currentTarget.querySelector('[type=submit]') as HTMLButtonElement
  const { view, year, period } = shown
  if (!year || !period) return
  if (changesActiveYear(year) && !(await confirmYear(year))) return
  const refusal = await submitWithButton(button, 'جاري التحقق والاعتماد...', () =>
    startWorkingIn(year, period),
  )
  if (refusal) return showToast(refusal, 'error')
  showToast(`تم اعتماد ${year.name} - ${period.name} بنجاح.`, 'success')
  await callMember('renderAccounting', view)
}

/** Whether choosing the year changes the active year, which all users of the company share. */
const changesActiveYear = ({ id }: EffectiveFiscalYear): boolean =>
  (session.currentActiveFiscalYear?.id ?? id) !== id

/** Starts working in a year and a period. Returns the reason if that is not possible. */
async function startWorkingIn(
  year: EffectiveFiscalYear,
  period: AccountingPeriod,
): Promise<string | undefined> {
  if (changesActiveYear(year)) {
    const answer = await callApi('POST', `tenant/fiscal-years/${year.id}/set-active`)
    if (!answer.ok) return answer.message
    await reloadYear()
  }
  const isTodays = contains(period, getLocalTodayDate())
  setManualPeriodOverride(...(isTodays ? [] : [year.id, period.id]))
  setSelectedFiscalAndPeriod(year.id, period.id)
  confirmSelection()
  const check = await validateActiveFiscalAndPeriod()
  if (check.isValid) return undefined
  confirmSelection(false)
  return check.message
}

function draw(screen: Screen): Html {
  const { isChange, warning, year, period } = screen
  const today = getLocalTodayDate()
  return html`<form class="screen" data-stays ${act('submit', confirmFiscalPeriodSelection)}>
    <header class="screen-header">
      <div class="fiscal-heading">${isChange ? CHANGE : COMPULSORY}</div>
      ${isChange && html`<button type="button" class="btn" ${act('click', cancel)}>${icon('close')}إلغاء</button>`}
    </header>
    ${warning ? notice('danger', 'warning', html`<strong>تنبيه متعلق بالفترة المحاسبية:</strong> ${bidi(warning)}`) : EXPLANATION}
    <section class="card card-body form-grid fiscal-choice">
      ${yearField(screen, yearChosen)}
      ${periodField(screen, periodChosen)}
      <div class="field-wide">${periodCard(period)}</div>
    </section>
    <footer class="toolbar">
      <button type="button" class="btn" title="ضبط تلقائي للسنة والفترة المطابقة لتاريخ الجهاز"
        ${act('click', autoSelectDeviceFiscalAndPeriod)}><span>تحديد تلقائي (<bdi>${today}</bdi>)</span></button>
      <button type="button" class="btn" title="عرض تفاصيل الفترات والسنوات المالية"
        ${callOnClick('openFiscalYearDetailsModal', year?.id ?? '')}>${icon('calendar')}استعراض وتعديل الفترات</button>
      <button type="submit" class="btn btn-primary toolbar-gap" ${!(period && isUsable(period)) && html`disabled`}
        >اعتماد الاختيار والدخول إلى المحاسبة</button>
    </footer>
  </form>`
}

const CHANGE = html`<h1 class="screen-title">تغيير السنة المالية والفترة المحاسبية النشطة</h1>
  <p class="text-soft">قم باختيار السنة المالية والفترة المحاسبية التي ترغب في الانتقال إليها</p>`

const COMPULSORY = html`<h1 class="screen-title">اختيار السنة المالية والفترة المحاسبية الإلزامية</h1>
  <p class="text-soft">يرجى تحديد السنة المالية والفترة المحاسبية للوصول إلى شاشات المالية والمحاسبة العامة</p>`

const EXPLANATION = notice(
  'info',
  'info',
  html`لضمان دقة العمليات المالية وترحيل القيود، يلزم اختيار سنة مالية مفتوحة وفترة محاسبية نشطة قبل الدخول لنظام المحاسبة.`,
)

const cancel = () => callMember('renderAccounting', shown.view)

const yearChosen = ({ currentTarget }: ActEvent<'change'>) =>
  chooseYear((currentTarget as HTMLSelectElement).value)
const periodChosen = ({ currentTarget }: ActEvent<'change'>) =>
  choosePeriod((currentTarget as HTMLSelectElement).value)

export const members = addMembers(
  { renderFiscalPeriodSelectionScreen },
  withRight(['accounting.journal.view', 'accounting.account.view'], { promptFiscalPeriodSelection }),
)
