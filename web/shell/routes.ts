/** What the address of the page means: `#/sales` is the route "sales". */
import { type Html, html } from '../kit/index.ts'
import { rendererOf, SCREENS, type Screen } from './screens.ts'
import { hasPermission, isAdmin } from './session.ts'

/** Other names of routes, and where they lead. A star stands for the name itself and everything below it. */
const OTHER_NAMES = new Map([
  ['settings', 'settings/company'],
  ['settings/backups', 'settings/database/backup'],
  ['settings/data-location', 'settings/database/migration'],
  ['about', 'settings/about'],
  ['accounting/journal', 'accounting/entries'],
  ['accounting/periods', 'accounting/fiscal'],
  ['accounting/coa', 'accounting/accounts'],
  ['inventory/low-stock', 'inventory/stock'],
  ['projects/*', 'dashboard'],
  ['payroll/*', 'hr'],
  ['payroll-unified/*', 'hr'],
  ['payroll-runs/*', 'hr'],
  ['compensation/*', 'hr'],
  ['advances/*', 'hr'],
])

/** The route that the address names; without one it is the start. */
export const currentRoute = (): string =>
  realName(routeIn(location.hash.slice(1)) || routeIn(location.pathname.replace(/^\/app/, '')) || START)

const realName = (named: string): string =>
  OTHER_NAMES.get(named) ?? OTHER_NAMES.get(`${mainRouteOf(named)}/*`) ?? named

const START = 'dashboard'

const routeIn = (address: string): string =>
  (address.split('?', 1)[0] as string).split('/').filter(Boolean).join('/')

/** The first part of a route, which names the subject. */
export const mainRouteOf = (route: string): string => route.split('/', 1)[0] as string

/** The screen that answers to a route. Of two, the one that is named more exactly. */
export function findScreen(route: string): Screen | undefined {
  return (
    SCREENS.find((screen) => screen.route === route) ??
    SCREENS.find((screen) => screen.hasSubRoutes && route.startsWith(`${screen.route}/`))
  )
}

export const currentScreen = (): Screen | undefined => findScreen(currentRoute())

/** Whether the user may open a screen. */
export function isOpen({ adminOnly, keys = [] }: Screen): boolean {
  return adminOnly ? isAdmin() : hasPermission(...keys)
}

/** Whether an address such as "#/sales" leads to a screen that exists and that this user may open. */
export function leadsToScreen(address: string): boolean {
  const screen = findScreen(realName(routeIn(address.replace('#', ''))))
  return screen !== undefined && rendererOf(screen) !== undefined && isOpen(screen)
}

/** A way to another screen; nothing where it would lead to none. */
export function screenLink(address: string, text: string, look = ''): Html | false {
  if (!leadsToScreen(address)) return false
  return html`<a class="btn btn-sm ${look}" href="${address}">${text}</a>`
}
