/** Refreshes screens after accounting data has changed. */
import { moduleData, refreshActiveModule } from '../../frame/index.ts'
import { callMember } from '../../kit/index.ts'
import { addMembers, erpModules } from '../../shell/modules.ts'
import { shownTab } from '../../shell/router.ts'
import { currentScreen } from '../../shell/routes.ts'

declare module '../../kit/act.ts' {
  interface ErpModules {
    /** The tab to open when the workspace is drawn next. */
    _pendingAccountingTab?: AccountingTab | null
  }
}

export type AccountingTab =
  'entries' | 'opening' | 'adjustments' | 'fiscal' | 'payments' | 'accounts' | 'ledger' | 'trial' | 'expenses'

/** The kind of change, sent as `mutationType` with the event "accounting:data-mutated". */
export type AccountingMutation =
  | 'journal-entry-create'
  | 'journal-entry-post'
  | 'journal-entry-cancel'
  | 'opening-entry'
  | 'adjustment-entry'
  | 'expense'
  | 'account-create'
  | 'payment-voucher'
  | 'payment-void'
  | 'customer-create'
  | 'supplier-create'
  | `${'sales' | 'purchase'}-invoice-${'create' | 'edit' | 'post' | 'void'}`
  | `${'sales' | 'purchase'}-return-${'post' | 'cancel'}`

/**
 * Cached lists with balances or entries. The lists of opening entries, adjustments, vouchers and expenses are
 * kept.
 */
const OUTDATED_LISTS = [
  'accounts',
  'journal_entries',
  'gl',
  'trial_balance',
  'customers',
  'suppliers',
  'sales_invoices',
  'purchase_invoices',
  'sales_returns',
  'purchase_returns',
]

/** Tabs that are reloaded after every accounting change. */
const RELOADED_TABS: readonly AccountingTab[] = ['entries', 'accounts', 'ledger', 'trial']

/**
 * Call this after every accounting change. It clears outdated caches, notifies listeners and refreshes the
 * screen. In the accounting workspace it opens `thenTab`, or stays on the current tab if that is missing.
 */
export async function accountingChanged(
  mutationType: AccountingMutation | null = null,
  thenTab?: AccountingTab,
): Promise<void> {
  erpModules._monthlyAnalyticsCache = null
  for (const list of OUTDATED_LISTS) delete moduleData[list]
  const detail = { mutationType, timestamp: Date.now() }
  dispatchEvent(new CustomEvent('accounting:data-mutated', { detail }))
  try {
    await refreshScreen(thenTab)
  } catch (error) {
    // The change itself has succeeded, so a failed refresh must not be reported as its failure.
    console.error('The screen could not be refreshed after an accounting change:', error)
  }
}

async function refreshScreen(thenTab?: AccountingTab): Promise<void> {
  const route = currentScreen()?.route
  if (route === 'dashboard') return refreshActiveModule()
  if (route !== 'accounting') return
  const tab = thenTab ?? RELOADED_TABS.find((key) => key === shownTab())
  if (tab) await callMember('switchAccTab', tab)
}

export const members = addMembers({
  /** For callers that do not wait for the refresh. */
  notifyAccountingDataMutated: (mutationType?: AccountingMutation) => void accountingChanged(mutationType),
})
