/** What follows when goods or what is kept of them have changed. */
import { refreshActiveModule } from '../../frame/index.ts'
import { callMember, isAside } from '../../kit/index.ts'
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
 * Shows the list that holds the record, where the workspace is on screen and no form waits for the record. The dashboard
 * is drawn anew.
 */
export async function stockChanged(tab: InventoryTab): Promise<void> {
  if (isAside()) return
  const route = currentScreen()?.route
  if (route === 'inventory') await callMember('switchInvTab', tab)
  else if (route === 'dashboard') await refreshActiveModule()
}
