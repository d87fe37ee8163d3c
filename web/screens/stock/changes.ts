/** Refreshes the open screen after stock data was saved. */
import { refreshActiveModule } from '../../frame/index.ts'
import { callMember, isDialogWaiting } from '../../kit/index.ts'
import { currentScreen } from '../../shell/routes.ts'

export type InventoryTab =
  | 'products'
  | 'warehouses'
  | 'documents'
  | 'moves'
  | 'warehouse-movement-report'
  | 'lots'
  | 'serials'
  | 'replenishment'

/**
 * Reloads the given tab if the stock workspace is open, or the dashboard. Does nothing while another form waits for the
 * saved record.
 */
export async function stockChanged(tab: InventoryTab): Promise<void> {
  if (isDialogWaiting()) return
  const route = currentScreen()?.route
  if (route === 'inventory') await callMember('switchInvTab', tab)
  else if (route === 'dashboard') await refreshActiveModule()
}
