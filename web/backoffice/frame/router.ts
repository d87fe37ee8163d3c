/** Shows the screen that the address names. */
import {
  abortRemovedLoads,
  act,
  callMember,
  failureCard,
  type Html,
  html,
  icon,
  latest,
  loadingCard,
  render,
  statusCard,
} from '../../kit/index.ts'
import { byId } from '../../pages/parts/forms.ts'
import { SA_I18N } from './labels.ts'
import { showAdminLoginScreen } from './layers.ts'
import { saApi } from './requests.ts'
import { SCREENS, type Screen } from './screens.ts'
import { isSignedIn, saSession } from './session.ts'
import { adaptSidebarToPermissions, markOpenScreen } from './sidebar.ts'

let openScreen: Screen | undefined

/** The address that the open screen was drawn for. */
let shownFragment: string | undefined

const currentRoute = (): string => location.hash.replace(/^#?\/?/, '') || 'overview'

/**
 * The element of the open screen. It is removed together with the screen, so a late answer is drawn into an
 * invisible element.
 */
export const currentView = (): HTMLElement | null => document.querySelector('#sa-container > .view')

/**
 * Opens the screen of a changed address. If the address changed while the console was starting, the event arrives when that
 * screen is already open.
 */
export function followAddress(): void {
  if (location.hash !== shownFragment) handleHashChange()
}

export function handleHashChange(): void {
  shownFragment = location.hash
  if (isSignedIn()) openAddress()
  else showAdminLoginScreen()
}

/** An unknown address leaves the open screen as it is. If none is open, the overview is shown. */
function openAddress(): void {
  const route = currentRoute()
  const screen = SCREENS.find((one) => one.route === route) ?? (currentView() ? undefined : SCREENS[0])
  markOpenScreen(route)
  adaptSidebarToPermissions(saSession.superAdminUser)
  void callMember('updateInquiriesBadge')
  showTitle(SA_I18N.modules[screen?.route ?? 'overview'])
  if (!screen) return

  openScreen = screen
  const view = document.createElement('div')
  view.className = 'view'
  render(view, loadingCard(screen.loading))
  byId('sa-container').replaceChildren(view)
  abortRemovedLoads()
  void refreshScreen()
}

function showTitle(title: string): void {
  byId('sa-page-title').textContent = title
  byId('sa-page-breadcrumb').textContent = `لوحة الإدارة المركزية / ${title}`
}

/**
 * Draws the open screen again, for example after a change. The previous content stays until the new one is
 * there.
 */
export async function refreshScreen(): Promise<void> {
  const view = currentView()
  if (!view || !openScreen) return
  const { renderer } = openScreen
  try {
    await callMember(renderer, view)
  } catch (error) {
    console.error(`Error rendering ${renderer}:`, error)
    render(view, brokenCard(error))
  }
}

const brokenCard = (error: unknown): Html =>
  statusCard({
    state: 'failed',
    title: 'تعذر عرض هذه الشاشة',
    detail: error instanceof Error ? error.message : String(error),
    actions: html`<button type="button" class="btn" ${act('click', refreshScreen)}>${icon('refresh')}إعادة المحاولة</button>`,
  })

/**
 * Loads data from the back office and draws it, or else an error card. An answer is ignored if a later
 * request for the same element has begun.
 */
export async function drawAnswer<T>(
  view: Element,
  path: string,
  draw: (data: T) => Html,
  failed?: string,
): Promise<void> {
  const isLatest = latest(view)
  const answer = await saApi<T>('GET', path)
  if (!isLatest()) return
  render(view, answer.ok ? draw(answer.data) : failureCard(answer, act('click', refreshScreen), failed))
}
