import { isPrimary } from '../../../core/administrators.ts'
import type { SignedInAdministrator } from '../../../src/backoffice/session/signIn.ts'
import { byId } from '../../pages/parts/forms.ts'
import { showLayer } from './layers.ts'
import { followAddress, handleHashChange } from './router.ts'
import { SA_AUTH_STATE, saSession } from './session.ts'
import { adaptSidebarToPermissions } from './sidebar.ts'

/** Opens the console for an administrator, on the screen that the address names. */
export function showAdminDashboard(user: SignedInAdministrator): void {
  Object.assign(saSession, { superAdminUser: user, currentSaAuthState: SA_AUTH_STATE.AUTHENTICATED })
  showLayer('sa-app')
  byId('sa-role-label').textContent = isPrimary(user) ? 'المسؤول الرئيسي:' : 'مسؤول مفوض:'
  byId('sa-admin-email').textContent = user.email || user.username || 'superadmin'
  adaptSidebarToPermissions(user)

  addEventListener('hashchange', followAddress)
  if (['', '#', '#/'].includes(location.hash)) history.replaceState(history.state, '', '#/overview')
  handleHashChange()
}
