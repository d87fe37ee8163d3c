/** What the tabs of the staff are narrowed to. It lasts until the page is left, and papers are printed by it. */
import { getLocalToday } from '../../engines/index.ts'
import { act, type Html, html, render, selectOptions } from '../../kit/index.ts'
import { erpModules } from '../../shell/modules.ts'

export const filters: Record<string, string> = {
  shiftStatus: 'ALL',
  attStatus: 'ALL',
  attSortField: 'attendance_date',
  attSortOrder: 'DESC',
  leaveStatus: 'ALL',
}
Object.assign(erpModules, { _hrFilterState: filters })

/** The year whose balances are looked at: this one, until another is chosen. */
export function leaveYear(): string {
  filters.leaveYear ||= getLocalToday().slice(0, 4)
  return filters.leaveYear
}

/** The filters that are set, as the end of an address: each name of the server with that of the filter. */
export function hrQuery(names: Record<string, string>, more: Record<string, string> = {}): string {
  const query = new URLSearchParams(more)
  for (const [name, filter] of Object.entries(names)) {
    const value = filters[filter]
    if (value && value !== 'ALL') query.set(name, value)
  }
  const text = query.toString()
  return text && `?${text}`
}

const PAUSE_MS = 300
let timer: ReturnType<typeof setTimeout> | undefined

/** Reloads once the typing has paused, or at once with the Enter key. */
export function searchBox(filter: string, hint: string, reload: () => unknown): Html {
  const typed = ({ currentTarget }: { currentTarget: HTMLElement }) => {
    filters[filter] = (currentTarget as HTMLInputElement).value
    clearTimeout(timer)
    timer = setTimeout(reload, PAUSE_MS)
  }
  const entered = ({ key }: KeyboardEvent) => {
    if (key !== 'Enter') return
    clearTimeout(timer)
    reload()
  }
  return html`<input type="search" class="input" autocomplete="off" id="hr-${filter}" placeholder="${hint}" aria-label="${hint}" value="${filters[filter]}"
    ${act('input', typed)} ${act('keydown', entered)}>`
}

/** A choice that narrows the tab at once. The first row stands for all. */
export function filterSelect(
  filter: string,
  label: string,
  rows: readonly { id: string; name: string }[],
  all: string | undefined,
  reload: () => unknown,
): Html {
  const chosen = ({ currentTarget }: { currentTarget: HTMLElement }) => {
    filters[filter] = (currentTarget as HTMLSelectElement).value
    reload()
  }
  const isListed = rows.some(({ id }) => id === filters[filter])
  return html`<select class="input" id="hr-${filter}" aria-label="${label}" ${act('change', chosen)}
    >${selectOptions(rows, { stored: isListed ? filters[filter] : rows[0] && all === undefined ? rows[0].id : '', none: all })}</select>`
}

/** Draws a tab anew around its lists. Those stay until their own rows have been loaded, or when they cannot be. */
export function renderAround(view: Element, lists: string, content: Html): void {
  const shown = [...view.querySelectorAll(lists)]
  render(view, content)
  for (const list of shown) view.querySelector(`#${list.id}`)?.replaceWith(list)
}
