/** The `erpModules` members that shell and screens use to reach each other. Screens declare their own. */
import type { FiscalYear } from '../../src/ledger/fiscal/context.ts'
import type { FiscalYearStatus } from '../../src/ledger/fiscal/status.ts'

export { addMembers, erpModules } from '../kit/act.ts'

declare module '../kit/act.ts' {
  interface ErpModules {
    /** Reloads the open screen and keeps its tab. */
    refreshActiveModule?(): Promise<void>
    /** The action of the refresh button in the top bar. */
    triggerGlobalRefresh?(): Promise<void>
    /** Clears what screens have cached for one fiscal year. */
    resetFiscalRuntimeCaches?(): void
    /** Stores the fiscal year and period selected on this workstation. */
    setSelectedFiscalAndPeriod?(yearId?: string | null, periodId?: string | null): void
    /** The accounting tab that the address names, until the screen opens it. */
    _pendingAccountingSubRoute?: string | null
    /** The fiscal year that the page shows. */
    _selectedFiscalYear?: FiscalYear | null
    /** The cached state of the fiscal years. */
    _cachedFiscalYearStatus?: FiscalYearStatus | null
  }
}
