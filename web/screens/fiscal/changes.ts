/** Updates the page after fiscal years or periods have changed. */
import { callMember } from '../../kit/index.ts'
import { loadActiveFiscalYearConfig } from '../../shell/fiscalYear.ts'
import { erpModules } from '../../shell/modules.ts'
import { currentView, requestTab } from '../../shell/router.ts'
import type { AccountingTab } from '../accounting/changes.ts'
import { resetFiscalRuntimeCaches } from './model.ts'

declare module '../../kit/act.ts' {
  interface ErpModules {
    /** The year whose periods are listed on the tab for fiscal years. */
    _selectedFiscalYearId?: string | null
  }
}

/** Reloads the active year, which may have changed or been closed, and clears all data of the previous one. */
export async function reloadYear(): Promise<void> {
  resetFiscalRuntimeCaches()
  await loadActiveFiscalYearConfig()
}

/** Reloads the active year and shows the tab for fiscal years. */
export async function yearsChanged(shownYearId = erpModules._selectedFiscalYearId): Promise<void> {
  await reloadYear()
  await openFiscalTab(shownYearId)
}

/** Opens a tab of the accounting workspace, even if the screen for choosing a period is shown instead. */
export function openAccountingTab(tab: AccountingTab): unknown {
  if (document.getElementById('accounting-tab-content')) return callMember('switchAccTab', tab)
  erpModules._pendingAccountingTab = tab
  return drawAccounting()
}

/** Determines the working period again, and shows the tab for fiscal years. */
export async function openFiscalTab(shownYearId = erpModules._selectedFiscalYearId): Promise<void> {
  Object.assign(erpModules, {
    _selectedFiscalYearId: shownYearId,
    _cachedFiscalYearStatus: null,
    // Overrides a tab that was requested at the same time: live events redraw the screen from its address.
    _pendingAccountingSubRoute: null,
    _pendingAccountingTab: 'fiscal',
  })
  requestTab('fiscal')
  await drawAccounting()
}

async function drawAccounting(): Promise<void> {
  const view = currentView()
  if (view) await callMember('renderAccounting', view)
}
