/** What the page does after the company has changed. */
import type { Company } from '../../../../src/access/types.ts'
import { callMember, saveCompany } from '../../../kit/index.ts'
import { currentView, shownTab } from '../../../shell/router.ts'
import { currentScreen } from '../../../shell/routes.ts'
import { session } from '../../../shell/session.ts'
import { holdsUnsavedInput } from '../../../shell/typedInput.ts'

/** Every script of the page learns it, and the next one that is opened. */
export function companyChanged(changes: Partial<Company>): void {
  session.currentCompany = { ...(session.currentCompany as Company), ...changes }
  saveCompany(session.currentCompany)
}

/** Which tabs there are follows the company's country. Whoever has gone to another one, or on typing, stays there. */
export async function redrawSettings(): Promise<void> {
  if (currentScreen()?.route === 'settings/company' && !holdsUnsavedInput())
    await callMember('renderCompanySettingsView', currentView(), shownTab())
}
