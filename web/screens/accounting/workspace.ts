/** The accounting workspace: the year and the period it works in, its tabs, and the ways to new records. */
import type { AccountingPeriod } from '../../../src/ledger/fiscal/periods.ts'
import type { FiscalYearStatus } from '../../../src/ledger/fiscal/status.ts'
import { badge, mayOpen, openTab, tabArea } from '../../frame/index.ts'
import {
  act,
  callApi,
  callOnClick,
  failureCard,
  type Html,
  html,
  icon,
  latest,
  render,
  reportFailure,
} from '../../kit/index.ts'
import { erpModules } from '../../shell/modules.ts'
import { currentView, handleHashChange } from '../../shell/router.ts'
import { type EffectiveFiscalYear, session } from '../../shell/session.ts'
import { resetFiscalRuntimeCaches } from '../fiscal/model.ts'
import { formatFrequencyLabel, isUsable } from '../fiscal/rules.ts'
import { renderFiscalPeriodSelectionScreen } from '../fiscal/selection.ts'
import { renderFiscalYearSetupScreen } from '../fiscal/setup/screen.ts'
import type { AccountingTab } from './state.ts'
import { type CallButton, callButton, WORKSPACE } from './tabs.ts'
import { adoptYear, type WorkingYear } from './workingYear.ts'

const askStatus = () => callApi<FiscalYearStatus>('GET', 'tenant/fiscal-years/status')

/** Draws the workspace, or first lets the user settle the year that it needs. */
export async function renderAccounting(view: HTMLElement): Promise<void> {
  const isLatest = latest(view)
  const answer = await askStatus()
  if (!isLatest() || !view.isConnected) return
  if (!answer.ok) return render(view, failureCard(answer, act('click', handleHashChange)))

  const status = answer.data
  const year: EffectiveFiscalYear | null = status.effectiveFiscalYear
  // A year that is only looked at needs no periods, and the way back from it is here.
  if (!status.isValid && !year?.is_viewing) return renderFiscalYearSetupScreen(view, status)
  if (!year) return renderFiscalPeriodSelectionScreen(view, status)

  render(
    view,
    html`<div class="screen">
      <div class="workspace-top" id="accounting-top"></div>
      ${tabArea(WORKSPACE)}
    </div>`,
  )
  drawTop(adoptYear(status, year))
  openTab(WORKSPACE, takeFirstTab()).catch(reportFailure)
}

/** The tab that has been asked for, else the ledger that was looked at last, else the first that the user may see. */
function takeFirstTab(): AccountingTab {
  const { _pendingAccountingSubRoute, _pendingAccountingTab, _targetGlAccountId, _glState } = erpModules
  Object.assign(erpModules, { _pendingAccountingSubRoute: null, _pendingAccountingTab: null })
  const { tabs } = WORKSPACE
  const asked = tabs.find(({ key }) => key === (_pendingAccountingSubRoute ?? _pendingAccountingTab))
  if (asked) return asked.key
  return _targetGlAccountId || _glState?.accountId ? 'ledger' : (tabs.find(mayOpen)?.key ?? 'entries')
}

/** Opens a tab of the workspace, where that is on screen, or loads anew the one that is open. */
export async function switchAccTab(tab: AccountingTab, params?: object): Promise<void> {
  await Promise.all([openTab(WORKSPACE, tab, params), followYear(tab)])
}

/** A colleague may have turned the company to another year meanwhile, or closed the period. */
async function followYear(tab: AccountingTab): Promise<void> {
  const view = currentView()
  if (!view || !placeOfTop()) return
  const isLatest = latest(view)
  const answer = await askStatus()
  const year = answer.ok && answer.data.effectiveFiscalYear
  if (!year || !isLatest() || !view.isConnected) return
  if (year.id === session.currentActiveFiscalYear?.id) return drawTop(adoptYear(answer.data, year))
  resetFiscalRuntimeCaches()
  erpModules._pendingAccountingTab = tab
  await renderAccounting(view)
}

const placeOfTop = () => document.getElementById('accounting-top')

let shownTop = ''

/** Only what has changed is drawn: no button may vanish under the finger that presses it. */
function drawTop(working: WorkingYear): void {
  const place = placeOfTop()
  const content = top(working)
  if (!place || (place.hasChildNodes() && `${content}` === shownTop)) return
  shownTop = `${content}`
  render(place, content)
}

const top = (working: WorkingYear): Html => html`
  ${working.isClosed && closedBanner(working)}
  <section class="card workspace-head">
    <h2 class="card-title">المالية والمحاسبة العامة (General Accounting)</h2>
    ${place(working)}
    <div class="workspace-actions">
      ${working.isClosed ? badge('قيود السنة مغلقة (عرض فقط)', 'warning') : ENTRY_BUTTONS.map(callButton)}
      ${YEAR_BUTTONS.map(callButton)}
    </div>
  </section>`

/** The year and the period, and how to work in others. */
function place({ year, period, isManual, isClosed }: WorkingYear): Html {
  return html`<p class="workspace-place ${isClosed && 'text-warning'}">
    <span class="strong">${year.name}${isClosed && ' (مغلقة - للعرض فقط)'}</span>
    ${badge(formatFrequencyLabel(year.period_frequency))}
    <span aria-hidden="true">|</span>
    ${
      isClosed
        ? html`${icon('lock')}<span>سنة مغلقة (${datesOf(year)})</span>`
        : period
          ? html`<span>الفترة المحاسبية: <b>${period.name}</b></span>${statusOf(period)}${isManual && badge('يدوي')}`
          : html`<span>✓ سنة مالية نشطة (${datesOf(year)})</span>`
    }
    ${!isClosed && CHANGE_BUTTON}
  </p>`
}

const statusOf = (period: AccountingPeriod): Html =>
  isUsable(period) ? badge('مفتوحة ✓', 'success') : badge('مغلقة', 'danger')

const datesOf = ({ start_date, end_date }: EffectiveFiscalYear): Html =>
  html`<bdi>${start_date}</bdi> إلى <bdi>${end_date}</bdi>`

const CHANGE_BUTTON = html`<button type="button" class="btn btn-sm btn-quiet"
  title="تغيير السنة المالية أو الفترة المحاسبية النشطة" ${callOnClick('promptFiscalPeriodSelection')}
  >${icon('refresh')}تغيير / تعديل</button>`

function closedBanner({ year, activeYear }: WorkingYear): Html {
  return html`<section class="card workspace-banner" role="status">
    <div>
      <strong>وضع استعراض بيانات سنة مالية مغلقة: ${year.name}</strong>
      <p>كافة البيانات المعروضة في النظام الآن تخص هذه السنة فقط (${datesOf(year)}) وهي محمية ضد الإضافة أو التعديل.</p>
    </div>
    ${
      activeYear &&
      activeYear.id !== year.id &&
      html`<button type="button" class="btn" ${callOnClick('clearViewingFiscalYear')}>العودة إلى السنة النشطة (${activeYear.name})</button>`
    }
  </section>`
}

const ENTRY_BUTTONS: readonly CallButton[] = [
  {
    text: 'دمج الدليل الموحد',
    icon: 'folder',
    call: 'openMergeAccountsModal',
    tooltip: 'دمج وتحديث شجرة الحسابات بالدليل القياسي الموحد',
  },
  { text: 'قيد يومية', call: 'openAddJournalEntryModal', isMain: true },
  { text: 'قيد افتتاحي', call: 'openAddOpeningJournalEntryModal' },
  { text: 'قيد تسوية', icon: 'balance', call: 'openAddAdjustmentJournalEntryModal' },
]

const YEAR_BUTTONS: readonly CallButton[] = [
  { text: 'سنة مالية', icon: 'calendar', call: 'openAddFiscalYearModal', tooltip: 'إضافة سنة مالية جديدة' },
  { text: 'حساب جديد', call: 'openAddAccountModal' },
]

Object.assign(erpModules, { renderAccounting, switchAccTab })
