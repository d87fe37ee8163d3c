/** Refreshes the screen after an order or a bill of materials has changed. */
import { refreshActiveModule } from '../../frame/index.ts'
import { callMember } from '../../kit/index.ts'
import { currentScreen } from '../../shell/routes.ts'
import { accountingChanged } from '../accounting/changes.ts'

export type ManufacturingTab = 'orders' | 'boms' | 'costing' | 'reports'

/**
 * Opens the tab with the changed record if the manufacturing workspace is on screen. Refreshes the dashboard
 * if that is on screen.
 */
export async function manufacturingChanged(tab: ManufacturingTab): Promise<void> {
  const route = currentScreen()?.route
  if (route === 'manufacturing') await callMember('switchMfgTab', tab)
  else if (route === 'dashboard') await refreshActiveModule()
}

/** `manufacturingChanged` for movements of an order, which may also have changed the ledger. */
export async function orderMoved(): Promise<void> {
  await accountingChanged()
  if (currentScreen()?.route !== 'dashboard') await manufacturingChanged('orders')
}
