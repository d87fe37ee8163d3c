/** The tabs of a workspace: a bar of buttons above the area of the open tab. */
import type { PermissionKey } from '../../src/db/permissionCatalogue.ts'
import {
  type ActEvent,
  abortRemovedLoads,
  act,
  callMemberWith,
  failureCard,
  type Html,
  html,
  keepContentAfterFailure,
  loadingCard,
  render,
  type StatusCard,
  statusCard,
  tieRequestsTo,
} from '../kit/index.ts'
import { syncAddressWithTab } from '../shell/router.ts'
import type { TabSwitch } from '../shell/screens.ts'
import { hasPermission, session } from '../shell/session.ts'
import { confirmLeaving } from '../shell/typedInput.ts'
import { neededRowCount, storeRows } from './lists/extent.ts'
import { loadList } from './lists/loading.ts'
import { showProgressOf } from './lists/progress.ts'
import { renderModuleShell, showCount, updateModuleTable } from './lists/shell.ts'

export interface Workspace {
  /** The id of the element that holds the open tab. */
  area: string
  /** The `erpModules` member that calls `openTab` with this workspace. */
  switchTab: TabSwitch
  tabs: readonly TabSpec[]
}

export type TabSpec = TabButton & (ListTab | DrawnTab)

interface TabButton {
  key: string
  /** The label of its button. A tab without one is opened in other ways. */
  label?: string
  /** The end of the button's id, if it differs from the key. */
  button?: string
  /** Users with any of these rights may see the tab. */
  rights?: readonly PermissionKey[]
}

/** A tab with a list defined by `defineList`. */
interface ListTab {
  list: string
  /** The path of its rows, below /api/tenant/. */
  path: string
  /** Whether the list contains only the fiscal year on screen. */
  isOfYear?: boolean
  /** The message for an empty list. */
  empty(): Omit<StatusCard, 'state'>
  /** The title of the message if loading fails. */
  failure: string
}

/** A tab that its subject draws. */
interface DrawnTab {
  draw(view: HTMLElement, params?: object): unknown
}

const mayOpen = ({ rights = [] }: Pick<TabSpec, 'rights'>): boolean => hasPermission(...rights)

/** The head of a workspace, with an empty tab bar and area. `openTab` fills both. */
export const tabArea = ({ area }: Workspace, head?: Html): Html =>
  html`<div class="workspace-bar">${head}<div class="tabs" role="tablist" id="${area}-tabs" ${act('keydown', moveFocusByArrows)}></div></div>
    <div class="tab-area" id="${area}" role="tabpanel"></div>`

/** Draws the tab bar, unless it already has these tabs. They can change with the company's settings. */
function drawTabBar({ area, switchTab, tabs }: Workspace): void {
  const bar = document.getElementById(`${area}-tabs`)
  const offered = tabs.filter((tab) => tab.label && mayOpen(tab))
  const ids = offered.map(({ key, button = key }) => `tab-btn-${button}`)
  if (!bar || `${[...bar.children].map(({ id }) => id)}` === `${ids}`) return
  const buttons = offered.map(
    ({ key, label }, i) =>
      html`<button type="button" class="tab" role="tab" id="${ids[i]}" ${act('click', switchTabUnlessStopped, switchTab, key)}>${label}</button>`,
  )
  render(bar, html`${buttons}`)
}

const switchTabUnlessStopped = (switchTab: TabSwitch, key: string) =>
  confirmLeaving() && callMemberWith(switchTab, [key])

/** Opens a tab of the workspace on screen. If the tab is already open, it is reloaded. */
export async function openTab(workspace: Workspace, requestedTab: string, params?: object): Promise<void> {
  const { area: id, switchTab, tabs } = workspace
  drawTabBar(workspace)
  const area = document.getElementById(id)
  const tab = allowedTab(tabs, requestedTab)
  if (!area || !tab) return
  const { key } = tab
  for (const { key: other, button = other } of tabs) markButton(`tab-btn-${button}`, other === key)
  syncAddressWithTab(key)
  const view = viewFor(area, key)
  if ('draw' in tab) await tab.draw(view, params)
  else await openList(view, tab, act('click', callMemberWith, switchTab, [key]))
}

/** The requested tab, or the first one that the user may see if he lacks the right. */
function allowedTab(tabs: readonly TabSpec[], requestedTab: string): TabSpec | undefined {
  const tab = tabs.find(({ key }) => key === requestedTab)
  return tab && !mayOpen(tab) ? tabs.find((one) => one.label && mayOpen(one)) : tab
}

function markButton(id: string, isOpen: boolean): void {
  const button = document.getElementById(id)
  if (!button || button.ariaSelected === String(isOpen)) return
  button.classList.toggle('active', isOpen)
  button.ariaSelected = String(isOpen)
  // In narrow windows the bar scrolls.
  if (isOpen) button.scrollIntoView({ block: 'nearest', inline: 'center' })
}

const STEPS: Record<string, number> = { ArrowLeft: 1, ArrowRight: -1 }

/** Moves the focus along the bar by arrow keys. The bar runs from right to left. */
function moveFocusByArrows({ key, target, currentTarget }: ActEvent<'keydown'>): void {
  const buttons = [...currentTarget.children] as HTMLElement[]
  const step = STEPS[key]
  if (step) buttons.at((buttons.indexOf(target as HTMLElement) + step) % buttons.length)?.focus()
}

/**
 * Each tab gets its own element, so that a late answer cannot draw over the next tab. Reopening the same tab
 * keeps the element, so running requests still draw into it.
 */
function viewFor(area: HTMLElement, key: string): HTMLElement {
  const open = area.firstElementChild as HTMLElement | null
  const hasNothing = open?.querySelector(':scope > .status-card:not([data-state=loading])')
  if (open && area.dataset.tab === key && !hasNothing) return open
  const view = document.createElement('div')
  view.className = 'tab-view'
  render(view, loadingCard())
  area.dataset.tab = key
  area.replaceChildren(view)
  abortRemovedLoads()
  return view
}

/**
 * Loads and draws a list. Every answer is drawn, even if another request has followed: `loadList` answers in
 * order, and dropping answers could leave the tab empty while changes keep arriving.
 */
async function openList(
  view: HTMLElement,
  { list, path, isOfYear, empty, failure }: ListTab,
  retry: Html,
): Promise<void> {
  tieRequestsTo(view)
  const answer = await loadList(path, neededRowCount(list), showProgressOf(list))
  if (!view.isConnected || (!answer.ok && keepContentAfterFailure(view, answer))) return
  if (!answer.ok) return render(view, failureCard(answer, retry, failure))
  storeRows(list, path, answer.data)
  if (answer.data.rows.length === 0) render(view, emptyCard(empty(), isOfYear))
  else if (view.querySelector(`#table-container-${list}`)) await updateModuleTable(list)
  else renderModuleShell(list, view)
  void showCount(list)
}

/**
 * In a new fiscal year the list starts empty. The message says where earlier records are, so that users don't
 * take them for lost.
 */
function emptyCard({ text = '', ...card }: Omit<StatusCard, 'state'>, isOfYear = false): Html {
  const year = isOfYear ? session.currentEffectiveFiscalYear : null
  const elsewhere = year?.follows_another
    ? ` السنة المعروضة هي ${year.name}؛ ما سُجل في السنوات السابقة محفوظ في سنواته.`
    : ''
  return statusCard({ state: 'empty', ...card, text: text + elsewhere })
}
