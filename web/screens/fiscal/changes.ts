/** What the page does after years or periods have changed. */
import { callMember } from '../../kit/index.ts'
import { loadActiveFiscalYearConfig } from '../../shell/fiscalYear.ts'
import { erpModules } from '../../shell/modules.ts'
import { currentView, followTab } from '../../shell/router.ts'
import type { AccountingTab } from '../accounting/state.ts'
import { resetFiscalRuntimeCaches } from './model.ts'

declare module '../../kit/act.ts' {
  interface ErpModules {
    /** The year whose periods the tab of fiscal years lists. */
    _selectedFiscalYearId?: string | null
  }
}

/** The year that the page works in may be another one, or another in kind: nothing goes on with what it was. */
export async function reloadYear(): Promise<void> {
  resetFiscalRuntimeCaches()
  await loadActiveFiscalYearConfig()
}

/** The same, and the tab of fiscal years shows it. */
export async function yearsChanged(shownYearId = erpModules._selectedFiscalYearId): Promise<void> {
  await reloadYear()
  await openFiscalTab(shownYearId)
}

/** Opens a tab of the accounting workspace, also where that has given way to the choice of a period. */
export function openAccountingTab(tab: AccountingTab): unknown {
  if (document.getElementById('accounting-tab-content')) return callMember('switchAccTab', tab)
  erpModules._pendingAccountingTab = tab
  return callMember('renderAccounting', currentView())
}

/** Settles anew which period is worked in, and shows the tab of fiscal years. */
export async function openFiscalTab(shownYearId = erpModules._selectedFiscalYearId): Promise<void> {
  Object.assign(erpModules, {
    _selectedFiscalYearId: shownYearId,
    _cachedFiscalYearStatus: null,
    // Others may have asked for another tab just now: a live event draws the whole screen by its address.
    _pendingAccountingSubRoute: null,
    _pendingAccountingTab: 'fiscal',
  })
  followTab('fiscal')
  await callMember('renderAccounting', currentView())
}
