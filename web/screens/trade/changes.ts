/** What follows when a document of the trade has been written. */
import { refreshActiveModule } from '../../frame/index.ts'
import { callMember } from '../../kit/index.ts'
import { currentScreen } from '../../shell/routes.ts'
import { type AccountingMutation, accountingChanged } from '../accounting/state.ts'
import { SIDES, type Side, type TradeTab } from './sides.ts'

/**
 * Tells the books what has changed, if the document has reached them, and shows the tab of its workspace, where that
 * is on screen. The dashboard is drawn anew.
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

/** A voucher changes what is open on invoices of both sides. */
export async function vouchersChanged(mutation: 'payment-voucher' | 'payment-void'): Promise<void> {
  await accountingChanged(mutation, 'payments')
  const shown = Object.values(SIDES).find(({ route }) => route === currentScreen()?.route)
  if (shown) await callMember(shown.switchTab, 'invoices')
}
