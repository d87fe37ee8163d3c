/** Shows the screen that the address names. */
import { forgetRemovedControl, keepFocus } from '../kit/focus.ts'
import { abortRemovedLoads, act, type Html, html, icon, render, statusCard } from '../kit/index.ts'
import { hideBanner, NOT_REFRESHED } from './banners.ts'
import { setElementTexts } from './elementTexts.ts'
import { markMenu } from './menu.ts'
import { erpModules } from './modules.ts'
import { currentRoute, currentScreen, findScreen, mayOpenScreen } from './routes.ts'
import type { Renderer, Screen } from './screens.ts'
import { scriptErrors } from './scriptErrors.ts'
import { NO_PERMISSION } from './session.ts'

const RETRIES = 20
const RETRY_MS = 100

export const viewContainer = (): HTMLElement | null => document.getElementById('app-view-container')

/** The element of the open screen. It is removed from the page together with the screen. */
export const currentView = (): HTMLElement | null =>
  viewContainer()?.querySelector<HTMLElement>('.view') ?? null

/** The key of the open tab. Screens set it as `data-tab` on the element around the tab's content. */
export const shownTab = (): string | undefined =>
  currentView()?.querySelector<HTMLElement>('[data-tab]')?.dataset.tab

/**
 * Returns a function that gives the tab to show after an action without a dialog: `tab`, unless the user has
 * switched tabs meanwhile.
 */
export function tabAfterAction<Tab extends string>(tab: Tab): () => Tab {
  const before = shownTab()
  return () => (shownTab() === before ? tab : ((shownTab() as Tab | undefined) ?? tab))
}

/**
 * The address that the open screen was drawn for. The `hashchange` event arrives after the address has
 * changed.
 */
let shownFragment: string | undefined

/** Whether a screen is being opened. It may open its default tab before the requested one. */
let isOpening = false

/** The tab that the screen still has to open once it is drawn. `requestTab` can replace it until then. */
let requestedTab: string | undefined

/** Changes the route in the address without opening it or adding a history entry. */
export function replaceFragment(route: string): void {
  history.replaceState(history.state, '', `#/${route}`)
  shownFragment = location.hash
}

/**
 * Opens the screen of a changed address. If the address changed while the application was starting, the event arrives when
 * that screen is already open.
 */
export function followAddress(): void {
  if (location.hash !== shownFragment) handleHashChange()
}

/** Draws the screen that the address names, even if it is already open. */
export function handleHashChange(): void {
  const view = replaceView()
  if (!view) return
  const route = currentRoute()
  isOpening = false
  shownFragment = location.hash
  if (location.hash && !location.hash.startsWith(`#/${route}`)) replaceFragment(route)
  markMenu(route)

  const screen = findScreen(route)
  if (!screen) render(view, NOT_FOUND)
  else if (!mayOpenScreen(screen)) showRefusal(view, screen)
  else void openScreen(view, screen, route.slice(screen.route.length + 1))
}

/** Opens an address. Browsers send no event if it is the current one. */
export function openAddress(fragment: string): void {
  if (location.hash === fragment) handleHashChange()
  else location.hash = fragment
}

/** Each screen gets its own element, so that a late answer cannot draw over the next screen. */
function replaceView(): HTMLElement | null {
  const container = viewContainer()
  if (!container) return null
  const view = document.createElement('div')
  view.className = 'view'
  const hadFocus = container.contains(document.activeElement)
  const draw = () => container.replaceChildren(view)
  // The same screen gets its focused field back once it has loaded.
  if (location.hash === shownFragment) keepFocus(container, draw)
  else {
    forgetRemovedControl()
    draw()
  }
  abortRemovedLoads()
  hideBanner(NOT_REFRESHED)
  container.scrollTop = 0
  // Keyboard users continue at the top of the screen.
  if (hadFocus) container.focus()
  return view
}

function showRefusal(view: HTMLElement, screen: Screen): void {
  showTitle('غير مصرح بالدخول')
  render(view, refusalCard(screen))
}

async function openScreen(view: HTMLElement, screen: Screen, subRoute: string): Promise<void> {
  const tab = screen.tabs?.includes(subRoute) ? subRoute : screen.defaultTab
  showHeading(screen, tab)
  if (screen.route === 'accounting' && tab) erpModules._pendingAccountingSubRoute = tab

  isOpening = true
  requestedTab = tab
  await callModuleRenderer(view, screen.renderer, screen.title, tab)
  if (!view.isConnected) return
  if (requestedTab && shownTab() !== requestedTab) await callMemberIfDefined(screen.switchTab, requestedTab)
  isOpening = false
  await callMemberIfDefined(screen.dialogs?.[subRoute])
}

function showHeading({ title, breadcrumb, headings }: Screen, tab = ''): void {
  const [ownTitle, ownBreadcrumb] = headings?.[tab] ?? [title, breadcrumb]
  showTitle(ownTitle)
  setElementTexts({ 'page-breadcrumb': ownBreadcrumb })
}

/** Also names the browser tab. */
function showTitle(title: string): void {
  setElementTexts({ 'page-title': title })
  document.title = `${title} — ${document.title.split(' — ').at(-1)}`
}

/**
 * Makes heading and address follow the open tab, so that reloading the page and the back button lead to it.
 * If the user has just changed the address, it is left alone, because its screen will be drawn next.
 */
export function syncAddressWithTab(tab: string): void {
  // The screen may still be loading this tab when the user opens another one, which then stays.
  if (tab === requestedTab) requestedTab = undefined
  if (location.hash !== shownFragment) return
  const screen = currentScreen()
  if (!screen?.tabs?.includes(tab)) return
  showHeading(screen, tab)
  const fragment = `#/${screen.route}/${tab}`
  const isStep = !isOpening && screen.tabs.includes(currentRoute().slice(screen.route.length + 1))
  if (isStep && fragment !== location.hash) history.pushState(null, '', fragment)
  else replaceFragment(`${screen.route}/${tab}`)
  shownFragment = location.hash
}

/** Also replaces the tab for which the screen is being drawn, for example by a live event. */
export function requestTab(tab: string): void {
  syncAddressWithTab(tab)
  if (currentScreen()?.tabs?.includes(tab)) requestedTab = tab
}

const callMemberIfDefined = (name = '', ...args: string[]): unknown =>
  (erpModules[name] as ((...args: string[]) => unknown) | undefined)?.(...args)

/** Calls an `erpModules` member to draw a screen. If it is missing or fails, the element shows an error. */
export async function callModuleRenderer(
  element: HTMLElement | null | undefined,
  rendererName: string,
  moduleName: string,
  tab?: string,
): Promise<void> {
  const view = element ?? viewContainer()
  if (!view) return
  render(view, screenLoadingCard(moduleName))
  const draw = await findRenderer(rendererName)
  if (!draw) return render(view, screenMissingCard(rendererName, moduleName))
  try {
    await draw(view, tab)
  } catch (error) {
    console.error(`Error rendering ${rendererName} (${moduleName}):`, error)
    render(view, screenFailureCard(moduleName, error))
  }
}

/** Waits for the screen's script to load. */
async function findRenderer(name: string): Promise<Renderer | undefined> {
  for (let tries = 0; !erpModules[name] && tries < RETRIES; tries++)
    await new Promise((resolve) => setTimeout(resolve, RETRY_MS))
  return erpModules[name] as Renderer | undefined
}

const screenLoadingCard = (name: string): Html =>
  statusCard({
    state: 'loading',
    title: `جاري تحميل ${name}...`,
    text: 'قراءة البيانات المعتمدة من مساحة العمل المحلية',
  })

const NOT_FOUND = statusCard({
  state: 'empty',
  title: 'الصفحة غير موجودة',
  text: 'المسار المطلوب غير متاح.',
})

const refusalCard = ({ adminOnly }: Screen): Html =>
  adminOnly
    ? statusCard({
        state: 'refused',
        title: 'غير مصرح بالدخول',
        text: 'هذه الصفحة مخصصة لمدير الشركة فقط ولا تملك الصلاحيات الإدارية الكافية للوصول إليها.',
        actions: backLink('العودة إلى لوحة العمليات'),
      })
    : statusCard({
        state: 'refused',
        title: 'غير مصرح بالدخول لهذه الوحدة',
        text: NO_PERMISSION,
        actions: backLink('العودة إلى لوحة التحكم'),
      })

const screenFailureCard = (name: string, error: unknown): Html =>
  statusCard({
    state: 'failed',
    title: `تعذر تحميل ${name}`,
    text: 'حدث خطأ أثناء قراءة بيانات هذه الوحدة من قاعدة البيانات المحلية.',
    detail: (error instanceof Error && error.message) || 'Unexpected exception',
    actions: html`${retryButton()}${backLink('العودة للوحة التحكم')}`,
  })

const screenMissingCard = (rendererName: string, name: string): Html =>
  statusCard({
    state: 'failed',
    title: `تعذر تحميل مكونات ${name}`,
    text: `لم يتم العثور على مشغل هذه الشاشة (erpModules.${rendererName}). يرجى إعادة محاولة التحميل أو تحديث مساحة العمل.`,
    detail: scriptErrors.length > 0 ? ['Asset / Script Error:', ...scriptErrors].join('\n') : undefined,
    actions: html`${retryButton()}<button type="button" class="btn" ${act('click', reload)}>تحديث مساحة العمل</button>`,
  })

const reload = () => location.reload()

const retryButton = (): Html =>
  html`<button type="button" class="btn btn-primary" ${act('click', handleHashChange)}>${icon('refresh')}إعادة المحاولة</button>`

const backLink = (label: string): Html => html`<a class="btn" href="#/dashboard">${label}</a>`
