import { dropSignIn, erpModules, inlineIcons } from '../../kit/index.ts'
import { bindClicks, bindForm } from '../../pages/parts/forms.ts'
import { initSuperAdmin, retryAdminAuth } from './check.ts'
import { wrapRequests } from './requests.ts'
import { tryStorage } from './session.ts'
import { drawSidebar } from './sidebar.ts'
import { type Credentials, handleAdminLogin, toggleAdminPasswordVisibility } from './signIn.ts'
import { forceAdminLoginScreen, handleAuthExpired, signOut } from './signOut.ts'

/**
 * Starts the console. `initSuperAdmin` checks the session and then shows the sign-in or the console, in which
 * `router.ts` draws the screens. All screens must have been added to `erpModules` before.
 */
export function openConsole(): void {
  tryStorage(dropSignIn)
  wrapRequests(handleAuthExpired)
  drawSidebar()
  bindClicks({
    'sa-auth-retry': retryAdminAuth,
    'sa-auth-sign-in': forceAdminLoginScreen,
    'btn-toggle-password': toggleAdminPasswordVisibility,
    'sa-sidebar-sign-out': signOut,
    'sa-header-sign-out': signOut,
  })
  bindForm<Credentials>('admin-login-form', {
    busy: 'جارٍ تسجيل الدخول...',
    missing: 'يرجى إدخال اسم المستخدم وكلمة المرور.',
    send: handleAdminLogin,
  })
  Object.assign(erpModules, { initSuperAdmin, signOut })
  void inlineIcons()
  void initSuperAdmin()
}
