/**
 * Starts the application's shell and publishes its functions as global variables, for scripts that import
 * nothing.
 */
import { escapeHtml } from '../../core/text.ts'
import { setMissingRightCheck } from '../kit/api.ts'
import { setUnlikelyDayCheck } from '../kit/days.ts'
import { inlineIcons } from '../kit/icons.ts'
import { readToken } from '../kit/session.ts'
import { bindControls } from './controls.ts'
import { loadActiveFiscalYearConfig, startsBooksFarFromToday } from './fiscalYear.ts'
import { renderHeaderAndSidebar } from './header.ts'
import { missingRight } from './listRights.ts'
import { applyMenuPreferencesToUI } from './menu.ts'
import { loadServerMenuPreferences, openSidebarCustomizationModal } from './menuPreferences.ts'
import { openLanInfoModal } from './network.ts'
import { fetchNotifications } from './notifications.ts'
import { toggleAllUserPerms, toggleModulePerms, updatePermCounter } from './permissionBoxes.ts'
import { wrapRequests } from './requests.ts'
import { callModuleRenderer, handleHashChange } from './router.ts'
import { ensurePermission, hasPermission } from './session.ts'
import { signOut } from './signOut.ts'
import { initApp, watchSession } from './start.ts'
import { inputSaved, watchInput } from './typedInput.ts'

const published = {
  initApp,
  signOut,
  hasPermission,
  ensurePermission,
  handleHashChange,
  callModuleRenderer,
  renderHeaderAndSidebar,
  loadActiveFiscalYearConfig,
  applyMenuPreferencesToUI,
  loadUserMenuPreferences: loadServerMenuPreferences,
  openSidebarCustomizationModal,
  openLanInfoModal,
  fetchNotifications,
  inputSaved,
  updatePermCounter,
  toggleAllUserPerms,
  toggleModulePerms,
  /** Unlike `escapeHtml` elsewhere, it prints nothing for 0. */
  escapeHtml: (value: unknown) => escapeHtml(value || ''),
}

export function openShell(): void {
  Object.assign(globalThis, published)
  wrapRequests()
  setMissingRightCheck(missingRight)
  setUnlikelyDayCheck(startsBooksFarFromToday)
  bindControls()
  watchInput()
  // The browser's back button may restore the page from memory after the user has signed out.
  addEventListener('pageshow', ({ persisted }) => {
    if (persisted && !readToken()) location.replace('/desktop-login')
  })
  void inlineIcons()
  watchSession()
  void initApp()
}
