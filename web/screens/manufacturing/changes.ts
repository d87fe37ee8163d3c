/** What follows when an order or a bill of materials has changed. */
import { refreshActiveModule } from '../../frame/index.ts'
import { callMember } from '../../kit/index.ts'
import { currentScreen } from '../../shell/routes.ts'
import { accountingChanged } from '../accounting/state.ts'

export type ManufacturingTab = 'orders' | 'boms' | 'costing' | 'reports'

/** Shows the tab that holds the record, where the workspace is on screen. The dashboard is drawn anew. */
export async function manufacturingChanged(tab: ManufacturingTab): Promise<void> {
  const route = currentScreen()?.route
  if (route === 'manufacturing') await callMember('switchMfgTab', tab)
  else if (route === 'dashboard') await refreshActiveModule()
}

/** The same for a movement of an order, which may have written into the books. */
export async function orderMoved(): Promise<void> {
  await accountingChanged()
  if (currentScreen()?.route !== 'dashboard') await manufacturingChanged('orders')
}
