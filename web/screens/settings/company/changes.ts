/** Updates the page after the company's data has been saved. */
import type { Company } from '../../../../src/access/types.ts'
import { callMember, saveCompany } from '../../../kit/index.ts'
import { shownTab } from '../../../shell/router.ts'
import { currentScreen } from '../../../shell/routes.ts'
import { session } from '../../../shell/session.ts'

/** Stores the changes for this page and for the next one that is opened. */
export function companyChanged(changes: Partial<Company>): void {
  session.currentCompany = { ...(session.currentCompany as Company), ...changes }
  saveCompany(session.currentCompany)
}

/** Reloads the open tab and the tab bar, which depends on the company's country. */
export async function reloadSettingsTab(): Promise<void> {
  const tab = shownTab()
  if (tab && currentScreen()?.route === 'settings/company') await callMember('switchSettingsTab', tab)
}
