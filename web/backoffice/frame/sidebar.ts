/** The links to the screens. Each administrator sees those that he may open. */
import { hasPermission, isPrimary } from '../../../core/administrators.ts'
import type { SignedInAdministrator } from '../../../src/backoffice/session/signIn.ts'
import { html, icon, render } from '../../kit/index.ts'
import { byId } from '../../pages/parts/forms.ts'
import { SA_I18N } from './labels.ts'
import { SCREENS, type Screen } from './screens.ts'

/** Drawn only once, because screens write into the links, for example the number of new inquiries. */
export function drawSidebar(): void {
  const links = SCREENS.map(
    ({ route, icon: iconName }) =>
      html`<a class="nav-link" href="#/${route}">${icon(iconName)}${SA_I18N.modules[route]}${
        route === 'inquiries' &&
        html`<span class="badge badge-danger" id="sa-inquiries-badge" hidden>0</span>`
      }</a>`,
  )
  render(byId('sidebar-nav'), html`<p class="nav-title">حوكمة المنصة والبيانات</p>${links}`)
  byId('sidebar-nav').addEventListener('click', closeMenu)
}

/** On a narrow screen, the menu would cover the screen that was opened. */
function closeMenu({ target }: Event): void {
  if (target instanceof Element && target.closest('a')) byId('app-sidebar').hidePopover()
}

export function adaptSidebarToPermissions(user: SignedInAdministrator | null): void {
  if (!user) return
  for (const [i, link] of links().entries()) link.hidden = !isOffered(SCREENS[i] as Screen, user)
}

const isOffered = ({ key }: Screen, user: SignedInAdministrator): boolean =>
  !key || isPrimary(user) || hasPermission(user, key)

export function markOpenScreen(route: string): void {
  for (const [i, link] of links().entries()) {
    const isOpen = SCREENS[i]?.route === route
    link.classList.toggle('active', isOpen)
    link.ariaCurrent = isOpen ? 'page' : null
  }
}

const links = (): HTMLElement[] => [...document.querySelectorAll<HTMLElement>('#sidebar-nav .nav-link')]
