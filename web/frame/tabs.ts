/** The tabs of a workspace: a bar of buttons, and below it the area in which one of them is open. */
import type { PermissionKey } from '../../src/db/permissionCatalogue.ts'
import {
  type ActEvent,
  act,
  callMember,
  callOnClick,
  endLeftLoads,
  failureCard,
  type Html,
  html,
  keepsContent,
  loadingCard,
  render,
  type StatusCard,
  statusCard,
  whileShown,
} from '../kit/index.ts'
import { followTab } from '../shell/router.ts'
import { hasPermission, session } from '../shell/session.ts'
import { mayLeave } from '../shell/typedInput.ts'
import { keepRows, rowsWanted } from './lists/extent.ts'
import { loadList } from './lists/loading.ts'
import { tellProgress } from './lists/progress.ts'
import { renderModuleShell, showCount, updateModuleTable } from './lists/shell.ts'

export interface Workspace {
  /** The id of the element in which a tab is open. */
  area: string
  /** The member of `erpModules` that opens a tab: `openTab` with this workspace. */
  switchTab: string
  tabs: readonly TabSpec[]
}

export type TabSpec = TabButton & (ListTab | DrawnTab)

interface TabButton {
  key: string
  /** What its button says. A tab without one is reached in other ways. */
  label?: string
  /** The end of its button's id, where that is not the key. */
  button?: string
  /** Any one of them opens it. */
  keys?: readonly PermissionKey[]
}

/** A tab with a list that `defineList` has described. */
interface ListTab {
  list: string
  /** Where its rows come from, below /api/tenant/. */
  path: string
  /** Whether only those of the year are listed at which the company looks. */
  isOfYear?: boolean
  /** What is shown while there are none. */
  empty(): Omit<StatusCard, 'state'>
  /** Said above the reason when they could not be loaded. */
  failure: string
}

/** A tab that its subject draws. */
interface DrawnTab {
  draw(view: HTMLElement, params?: object): unknown
}

/** Whether the user has the right to see a tab. */
const mayOpen = ({ keys = [] }: Pick<TabSpec, 'keys'>): boolean => hasPermission(...keys)

/** The bar and the area of a workspace. The tab is opened by `openTab`. */
export function tabArea({ area, switchTab, tabs }: Workspace): Html {
  const buttons = tabs.filter((tab) => tab.label && mayOpen(tab))
  return html`<div class="tabs" role="tablist" ${act('keydown', stepAlong)}>${buttons.map(
    ({ key, label, button = key }) =>
      html`<button type="button" class="tab" role="tab" id="tab-btn-${button}" ${act('click', leaveFor, switchTab, key)}>${label}</button>`,
  )}</div>
    <div class="tab-area" id="${area}" role="tabpanel"></div>`
}

const leaveFor = (switchTab: string, key: string) => mayLeave() && callMember(switchTab, key)

/** Opens a tab of a workspace that is on screen. The tab that is open already is only loaded anew. */
export async function openTab(
  { area: id, switchTab, tabs }: Workspace,
  asked: string,
  params?: object,
): Promise<void> {
  const area = document.getElementById(id)
  const tab = openTabFor(tabs, asked)
  if (!area || !tab) return
  const { key } = tab
  for (const { key: other, button = other } of tabs) markButton(`tab-btn-${button}`, other === key)
  followTab(key)
  const view = viewFor(area, key)
  if ('draw' in tab) await tab.draw(view, params)
  else await openList(view, tab, callOnClick(switchTab, key))
}

/** The tab that is asked for. Whoever may not see it gets the first of those that he may. */
function openTabFor(tabs: readonly TabSpec[], asked: string): TabSpec | undefined {
  const tab = tabs.find(({ key }) => key === asked)
  return tab && !mayOpen(tab) ? tabs.find((one) => one.label && mayOpen(one)) : tab
}

function markButton(id: string, isOpen: boolean): void {
  const button = document.getElementById(id)
  if (!button || button.ariaSelected === String(isOpen)) return
  button.classList.toggle('active', isOpen)
  button.ariaSelected = String(isOpen)
  // On a narrow screen the bar shows only some of its buttons.
  if (isOpen) button.scrollIntoView({ block: 'nearest', inline: 'center' })
}

const STEPS: Record<string, number> = { ArrowLeft: 1, ArrowRight: -1 }

/** The arrow keys go along the bar, which runs from right to left. */
function stepAlong({ key, target, currentTarget }: ActEvent<'keydown'>): void {
  const buttons = [...currentTarget.children] as HTMLElement[]
  const step = STEPS[key]
  if (step) buttons.at((buttons.indexOf(target as HTMLElement) + step) % buttons.length)?.focus()
}

/**
 * Each tab gets an element of its own, so that one which answers late cannot draw over its successor. Asked for once
 * more while it loads, it keeps that element: what is on its way already is still shown.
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
  endLeftLoads()
  return view
}

/**
 * Only a successful answer tells that there are no rows. The answers for one list come in the order in which they were
 * asked for, so each is drawn: a change that is heard of meanwhile must not cost the rows that are there.
 */
async function openList(
  view: HTMLElement,
  { list, path, isOfYear, empty, failure }: ListTab,
  retry: Html,
): Promise<void> {
  whileShown(view)
  const answer = await loadList(path, rowsWanted(list), tellProgress(list))
  if (!view.isConnected || (!answer.ok && keepsContent(view, answer))) return
  if (!answer.ok) return render(view, failureCard(answer, retry, failure))
  keepRows(list, path, answer.data)
  if (answer.data.rows.length === 0) render(view, emptyCard(empty(), isOfYear))
  else if (view.querySelector(`#table-container-${list}`)) await updateModuleTable(list)
  else renderModuleShell(list, view)
  void showCount(list)
}

/** In a new year a list is empty again, and nobody should believe that his records are lost. */
function emptyCard({ text = '', ...card }: Omit<StatusCard, 'state'>, isOfYear = false): Html {
  const year = isOfYear ? session.currentEffectiveFiscalYear : null
  const elsewhere = year?.follows_another
    ? ` السنة المعروضة هي ${year.name}؛ ما سُجل في السنوات السابقة محفوظ في سنواته.`
    : ''
  return statusCard({ state: 'empty', ...card, text: text + elsewhere })
}
