/** Updates the page after the company's data has been saved. */
import type { Company } from '../../../../src/access/types.ts'
import { callMember, saveCompany } from '../../../kit/index.ts'
import { currentView, shownTab } from '../../../shell/router.ts'
import { currentScreen } from '../../../shell/routes.ts'
import { session } from '../../../shell/session.ts'
import { hasUnsavedInput } from '../../../shell/typedInput.ts'

/** Stores the changes for this page and for the next one that is opened. */
export function companyChanged(changes: Partial<Company>): void {
  session.currentCompany = { ...(session.currentCompany as Company), ...changes }
  saveCompany(session.currentCompany)
}

/** The tabs depend on the company's country. Skipped if the user has left the screen or is typing. */
export async function redrawSettings(): Promise<void> {
  const view = currentView()
  if (view && currentScreen()?.route === 'settings/company' && !hasUnsavedInput())
    await callMember('renderCompanySettingsView', view, shownTab())
}
