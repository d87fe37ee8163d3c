/** Listeners for the buttons and links of the page's own markup. */
import { reportFailure } from '../kit/index.ts'
import { openSidebarCustomizationModal } from './menuPreferences.ts'
import { erpModules } from './modules.ts'
import { openLanInfoModal } from './network.ts'
import { markAllNotifsRead } from './notifications.ts'
import { printOnCtrlP } from './printing.ts'
import { handleHashChange, viewContainer } from './router.ts'
import { signOut } from './signOut.ts'

const BUTTONS: Record<string, () => unknown> = {
  'skip-to-content': () => viewContainer()?.focus(),
  'sidebar-customize': openSidebarCustomizationModal,
  'global-topbar-refresh-btn': () => erpModules.triggerGlobalRefresh?.(),
  'lan-topbar-pill': openLanInfoModal,
  'notif-read-all': markAllNotifsRead,
  'menu-item-sign-out': signOut,
}

export function bindControls(): void {
  for (const [id, run] of Object.entries(BUTTONS))
    document.getElementById(id)?.addEventListener('click', () => Promise.try(run).catch(reportFailure))
  document.addEventListener('click', followLink)
  document.addEventListener('keydown', printOnCtrlP)
  const sidebar = document.getElementById('app-sidebar')
  sidebar?.addEventListener('keydown', ({ key }) => {
    if (key === 'Escape') viewContainer()?.focus()
  })
  sidebar?.addEventListener('pointerleave', () => sidebar.removeAttribute('data-left'))
}

/**
 * Closes the menu that holds the clicked link and focuses the screen. The sidebar would otherwise stay
 * unfolded while it has the focus or the pointer. A link to the open screen redraws it.
 */
function followLink(event: MouseEvent): void {
  const link = event.target instanceof Element && event.target.closest<HTMLAnchorElement>('a[href^="#/"]')
  if (!link || event.defaultPrevented) return
  const menu = link.closest<HTMLElement>('[popover]')
  menu?.hidePopover()
  if (menu && !event.ctrlKey && !event.metaKey && !event.shiftKey) {
    viewContainer()?.focus()
    if (menu.matches('.sidebar:hover')) menu.setAttribute('data-left', '')
  }
  if (link.hash === location.hash) handleHashChange()
}
