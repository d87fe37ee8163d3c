/** What the screens of the books share: which tab comes next, and how a write makes itself known. */
import { moduleData, refreshActiveModule } from '../../frame/index.ts'
import { callMember } from '../../kit/index.ts'
import { erpModules } from '../../shell/modules.ts'
import { shownTab } from '../../shell/router.ts'
import { currentScreen } from '../../shell/routes.ts'

declare module '../../kit/act.ts' {
  interface ErpModules {
    /** The tab that the workspace opens when it is drawn the next time. */
    _pendingAccountingTab?: AccountingTab | null
  }
}

export type AccountingTab =
  'entries' | 'opening' | 'adjustments' | 'fiscal' | 'payments' | 'accounts' | 'ledger' | 'trial' | 'expenses'

/** What has been written, as the listeners to "accounting:data-mutated" are told. */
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

/** Lists with balances or entries in them. Those of opening entries, adjustments, vouchers and expenses stay. */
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

/** The tabs that show what any accounting write may have changed. */
const FOLLOWING_TABS: readonly (string | undefined)[] = ['entries', 'accounts', 'ledger', 'trial']

/**
 * To be called after every accounting write: nothing goes on with what it has outdated, and the screen shows it. In
 * the workspace that is the tab `thenTab`; without one, the tab that is open stays open.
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
    await showChange(thenTab)
  } catch (error) {
    // The write itself has succeeded, and must not look as if it had not.
    console.error('The screen could not be refreshed after an accounting change:', error)
  }
}

async function showChange(thenTab?: AccountingTab): Promise<void> {
  const route = currentScreen()?.route
  if (route === 'dashboard') return refreshActiveModule()
  if (route !== 'accounting') return
  const tab = thenTab ?? shownTab()
  if (thenTab || FOLLOWING_TABS.includes(tab)) await callMember('switchAccTab', tab)
}

Object.assign(erpModules, {
  /** For screens that don't wait for the refresh. */
  notifyAccountingDataMutated: (mutationType?: AccountingMutation) => void accountingChanged(mutationType),
})
