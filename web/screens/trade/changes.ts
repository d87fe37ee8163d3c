/** Refreshes the open screen after a trade document or a voucher was saved. */
import { refreshActiveModule } from '../../frame/index.ts'
import { callMember } from '../../kit/index.ts'
import { currentScreen } from '../../shell/routes.ts'
import { type AccountingMutation, accountingChanged } from '../accounting/changes.ts'
import { SIDES, type Side, type TradeTab } from './sides.ts'

/**
 * Notifies the accounting screens if the document was posted, then reloads the given tab if the workspace of its side
 * is open. `mutation` is null for drafts, which only change the dashboard.
 */
export async function tradeChanged(
  side: Side,
  tab: TradeTab,
  mutation: AccountingMutation | null,
): Promise<void> {
  if (mutation) await accountingChanged(mutation)
  const route = currentScreen()?.route
  if (route === SIDES[side].route) await callMember(SIDES[side].switchTab, tab)
  else if (route === 'dashboard' && !mutation) await refreshActiveModule()
}

/** A voucher can change the open amounts of sales and of purchase invoices. */
export async function vouchersChanged(mutation: 'payment-voucher' | 'payment-void'): Promise<void> {
  await accountingChanged(mutation, 'payments')
  const shown = Object.values(SIDES).find(({ route }) => route === currentScreen()?.route)
  if (shown) await callMember(shown.switchTab, 'invoices')
}
