/** Maps the address of the page to a screen: `#/sales` is the route "sales". */
import { type Html, html } from '../kit/index.ts'
import { rendererOf, SCREENS, type Screen } from './screens.ts'
import { hasPermission, isAdmin } from './session.ts'

/** Old or alternative routes and their targets. `/*` covers a route and everything below it. */
const ROUTE_ALIASES = new Map([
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

/** The route in the address, or the start screen. */
export const currentRoute = (): string =>
  resolveAlias(
    routeIn(location.hash.slice(1)) || routeIn(location.pathname.replace(/^\/app/, '')) || START_ROUTE,
  )

const resolveAlias = (route: string): string =>
  ROUTE_ALIASES.get(route) ?? ROUTE_ALIASES.get(`${mainRouteOf(route)}/*`) ?? route

const START_ROUTE = 'dashboard'

const routeIn = (address: string): string =>
  (address.split('?', 1)[0] as string).split('/').filter(Boolean).join('/')

/** The first part of a route, which names the subject. */
export const mainRouteOf = (route: string): string => route.split('/', 1)[0] as string

/** The screen for a route. An exact match comes before a screen that covers subroutes. */
export function findScreen(route: string): Screen | undefined {
  return (
    SCREENS.find((screen) => screen.route === route) ??
    SCREENS.find((screen) => screen.hasSubRoutes && route.startsWith(`${screen.route}/`))
  )
}

export const currentScreen = (): Screen | undefined => findScreen(currentRoute())

export function mayOpenScreen({ adminOnly, rights = [] }: Screen): boolean {
  return adminOnly ? isAdmin() : hasPermission(...rights)
}

/** Whether an address such as "#/sales" leads to an existing screen that the user may open. */
export function leadsToScreen(address: string): boolean {
  const screen = findScreen(resolveAlias(routeIn(address.replace('#', ''))))
  return screen !== undefined && rendererOf(screen) !== undefined && mayOpenScreen(screen)
}

/** A link to another screen, or nothing if the user may not open it. */
export function screenLink(address: string, text: string, look = ''): Html | false {
  if (!leadsToScreen(address)) return false
  return html`<a class="btn btn-sm ${look}" href="${address}">${text}</a>`
}
