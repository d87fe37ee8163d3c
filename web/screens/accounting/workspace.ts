/** The accounting workspace: its head with year and period, and its tabs. */
import type { FiscalYearStatus } from '../../../src/ledger/fiscal/status.ts'
import { openTab, tabArea } from '../../frame/index.ts'
import { act, callApi, failureCard, html, latest, render, reportFailure } from '../../kit/index.ts'
import { addMembers, erpModules } from '../../shell/modules.ts'
import { currentView, handleHashChange, shownTab } from '../../shell/router.ts'
import { type EffectiveFiscalYear, session, withRight } from '../../shell/session.ts'
import { reloadYear } from '../fiscal/changes.ts'
import { renderFiscalPeriodSelectionScreen } from '../fiscal/selection/screen.ts'
import { renderFiscalYearSetupScreen } from '../fiscal/setup/screen.ts'
import type { AccountingTab } from './changes.ts'
import { drawHead, HEAD, headElement } from './head.ts'
import { WORKSPACE } from './tabs.ts'
import { adoptYear } from './workingYear.ts'

const loadYearStatus = () => callApi<FiscalYearStatus>('GET', 'tenant/fiscal-years/status')

/** Draws the workspace, or the setup or selection screen if there is no usable fiscal year. */
export async function renderAccounting(view: HTMLElement): Promise<void> {
  const isLatest = latest(view)
  const answer = await loadYearStatus()
  if (!isLatest() || !view.isConnected) return
  if (!answer.ok) return render(view, failureCard(answer, act('click', handleHashChange)))

  const status = answer.data
  const year: EffectiveFiscalYear | null = status.effectiveFiscalYear
  // A year that is only viewed needs no periods, and the button for leaving it is in the workspace.
  if (!status.isValid && !year?.is_viewing) return renderFiscalYearSetupScreen(view, status)
  if (!year) return renderFiscalPeriodSelectionScreen(view, status)

  const tab = tabToOpen()
  render(
    view,
    html`<div class="screen">
      ${tabArea(WORKSPACE, HEAD)}
    </div>`,
  )
  drawHead(adoptYear(status, year))
  openTab(WORKSPACE, tab).catch(reportFailure)
}

/**
 * The requested tab, or the open one if the workspace is drawn again. Otherwise the ledger if an account is selected
 * there, or else the entries.
 */
function tabToOpen(): AccountingTab {
  const { _pendingAccountingSubRoute, _pendingAccountingTab, _targetGlAccountId, _glState } = erpModules
  Object.assign(erpModules, { _pendingAccountingSubRoute: null, _pendingAccountingTab: null })
  const key = _pendingAccountingSubRoute ?? _pendingAccountingTab ?? shownTab()
  const tab = WORKSPACE.tabs.find((one) => one.key === key)
  if (tab) return tab.key
  return _targetGlAccountId || _glState?.accountId ? 'ledger' : 'entries'
}

/** Opens a tab of the workspace, or reloads it if it is already open. */
export async function switchAccTab(tab: AccountingTab, params?: object): Promise<void> {
  await Promise.all([openTab(WORKSPACE, tab, params), syncYear()])
}

/** Another user may have changed the active year or closed the period in the meantime. */
async function syncYear(): Promise<void> {
  const view = currentView()
  const place = headElement()
  if (!view || !place) return
  const isLatest = latest(place)
  const answer = await loadYearStatus()
  const year = answer.ok && answer.data.effectiveFiscalYear
  if (!year || !isLatest() || !place.isConnected) return
  if (year.id === session.currentEffectiveFiscalYear?.id) return drawHead(adoptYear(answer.data, year))
  await reloadYear()
  await renderAccounting(view)
}

export const members = addMembers(
  { renderAccounting, switchAccTab },
  withRight('accounting.journal.view', { openExpenses: () => switchAccTab('expenses') }),
)
