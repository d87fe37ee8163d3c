/** The links of the sidebar: existing screens that the user may open and has not hidden. */
import { type Html, html, icon, render } from '../kit/index.ts'
import { currentRoute, mayOpenScreen } from './routes.ts'
import { rendererOf, SCREENS, type Screen } from './screens.ts'

/** A screen with an entry in the sidebar. */
export type MenuScreen = Screen & Required<Pick<Screen, 'menu'>>

/** The keys of the entries that the user has hidden. */
let userMenuPreferences: readonly string[] = []

export const isHidden = (screen: MenuScreen): boolean => userMenuPreferences.includes(menuKeyOf(screen))

export function hideEntries(keys: readonly string[]): void {
  userMenuPreferences = keys
  applyMenuPreferencesToUI()
}

export const menuKeyOf = ({ route }: Screen): string => route.replace('/', '-')

/** The screens of the sidebar by section. Screens whose script is missing are left out. */
export function menuSections(isListed: (screen: MenuScreen) => boolean): [title: string, MenuScreen[]][] {
  const listed = SCREENS.filter((screen): screen is MenuScreen => screen.menu !== undefined)
    .filter(rendererOf)
    .filter(isListed)
  return [...Map.groupBy(listed, ({ menu }) => menu.section)]
}

/** Draws the links. Preferences can hide screens, but never show one without the right. */
export function applyMenuPreferencesToUI(): void {
  const nav = document.getElementById('sidebar-nav')
  if (!nav) return
  const sections = menuSections((screen) => mayOpenScreen(screen) && !isHidden(screen))
  render(
    nav,
    html`${sections.map(
      ([title, screens]) => html`<h2 class="nav-title">${title}</h2>${screens.map(link)}`,
    )}`,
  )
  markMenu(currentRoute())
}

function link(screen: MenuScreen): Html {
  const { icon: sign, title, translation } = screen.menu
  return html`<a class="nav-link" href="#/${screen.route}" data-view="${menuKeyOf(screen)}"
    >${icon(sign)}<span ${translation && html`data-i18n="${translation}"`}>${title}</span></a>`
}

/** Marks the links of the route and of its parent screen. */
export function markMenu(route: string): void {
  for (const link of document.querySelectorAll<HTMLAnchorElement>('.nav-link')) {
    const target = link.hash.slice(2)
    const isActive = `${route}/`.startsWith(`${target}/`)
    link.classList.toggle('active', isActive)
    link.ariaCurrent = isActive ? (route === target ? 'page' : 'true') : null
  }
}
