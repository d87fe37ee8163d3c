/** The members by which the shell and the screens reach each other. A screen adds the types of its own. */
import type { FiscalYear } from '../../src/ledger/fiscal/context.ts'
import type { FiscalYearStatus } from '../../src/ledger/fiscal/status.ts'

export { erpModules } from '../kit/act.ts'

declare module '../kit/act.ts' {
  interface ErpModules {
    /** Loads anew what is shown, and stays on its tab. */
    refreshActiveModule?(): Promise<void>
    /** What the refresh button of the top bar does. */
    triggerGlobalRefresh?(): Promise<void>
    /** Forgets what the screens remember of the books of one year. */
    resetFiscalRuntimeCaches?(): void
    /** Notes in which year, and which period of it, this workstation works. */
    setSelectedFiscalAndPeriod?(yearId?: string | null, periodId?: string | null): void
    /** The accounting tab that an address has asked for, until the workspace can open it. */
    _pendingAccountingSubRoute?: string | null
    /** The fiscal year that the screens work in. */
    _selectedFiscalYear?: FiscalYear | null
    /** What the screens remember of the state of the fiscal years. */
    _cachedFiscalYearStatus?: FiscalYearStatus | null
  }
}
