/** Shows company, user and role in the sidebar, the top bar and the user menu. */
import { roleLabel } from '../../core/roles.ts'
import { html, icon, render } from '../kit/index.ts'
import { setElementTexts } from './elementTexts.ts'
import { applyMenuPreferencesToUI } from './menu.ts'
import { findScreen } from './routes.ts'
import { rendererOf } from './screens.ts'
import { isAdmin, session } from './session.ts'

export function renderHeaderAndSidebar(): void {
  const { currentCompany, currentUser, currentRoles } = session
  const company = currentCompany?.name.trim()
  const companyName = company || 'يرجى استكمال إعداد بيانات الشركة.'
  setElementTexts({ 'sidebar-company-name': companyName, 'menu-user-company': companyName })
  const avatar = document.getElementById('sidebar-company-avatar')
  if (avatar) render(avatar, company ? html`${initialOf(company)}` : icon('company'))
  if (currentUser) {
    const { name, email, is_super_admin } = currentUser
    setElementTexts({
      'topbar-user-name': name,
      'menu-user-name': name,
      'topbar-user-email': email ?? '',
      'topbar-user-avatar': initialOf(name),
      'current-user-role-badge':
        (currentRoles[0] && roleLabel(currentRoles[0]).ar) ||
        (is_super_admin ? 'Super Admin' : 'Company User'),
    })
  }
  setupNavigationGuards()
}

const initialOf = (name: string): string => [...name.trim()][0]?.toUpperCase() ?? ''

/** Links to the company's administration, for administrators. */
const ADMIN_ENTRIES = [
  { id: 'menu-item-company-settings', route: 'settings/company' },
  { id: 'menu-item-users-management', route: 'settings/users', title: 'إدارة المستخدمين' },
  { id: 'menu-item-security', route: 'settings/security' },
  { id: 'menu-item-danger-zone', route: 'settings/danger-zone' },
  { id: 'menu-item-about', route: 'settings/about' },
]

/** Draws the entries of sidebar and user menu that the user may open. */
export function setupNavigationGuards(): void {
  applyMenuPreferencesToUI()
  const menu = document.getElementById('user-menu-entries')
  if (!menu) return
  const entries = isAdmin() ? ADMIN_ENTRIES : []
  render(
    menu,
    html`${entries.map(({ id, route, title }) => {
      const screen = findScreen(route)
      return (
        screen?.menu &&
        rendererOf(screen) &&
        html`<a id="${id}" class="menu-entry" href="#/${route}">${icon(screen.menu.icon)}${title ?? screen.menu.title}</a>`
      )
    })}`,
  )
}
