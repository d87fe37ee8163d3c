/** The filters of the staff tabs. They last until the page is left, and also apply to printed reports. */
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

/** The year of the balances shown; the current one by default. */
export function leaveYear(): string {
  filters.leaveYear ||= getLocalToday().slice(0, 4)
  return filters.leaveYear
}

/** The query string for the filters that are set. `names` gives the filter for each query parameter. */
export function hrQuery(names: Record<string, string>, more: Record<string, string> = {}): string {
  const query = new URLSearchParams(more)
  for (const [name, filter] of Object.entries(names)) {
    const value = filters[filter]
    if (value && value !== 'ALL') query.set(name, value)
  }
  const text = query.toString()
  return text && `?${text}`
}

const SEARCH_DELAY_MS = 300
let timer: ReturnType<typeof setTimeout> | undefined

/** A search field that reloads after a pause in typing, or at once with the Enter key. */
export function searchBox(filter: string, hint: string, reload: () => unknown): Html {
  const typed = ({ currentTarget }: { currentTarget: HTMLElement }) => {
    filters[filter] = (currentTarget as HTMLInputElement).value
    clearTimeout(timer)
    timer = setTimeout(reload, SEARCH_DELAY_MS)
  }
  const entered = ({ key }: KeyboardEvent) => {
    if (key !== 'Enter') return
    clearTimeout(timer)
    reload()
  }
  return html`<input type="search" class="input" autocomplete="off" id="hr-${filter}" placeholder="${hint}" aria-label="${hint}" value="${filters[filter]}"
    ${act('input', typed)} ${act('keydown', entered)}>`
}

/**
 * A select that filters the tab. `all` is the text of the option without a filter; if it is missing, the
 * first row is the default.
 */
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

/** Redraws a tab but keeps the elements that match `lists` until their new rows have been loaded. */
export function renderAround(view: Element, lists: string, content: Html): void {
  const shown = [...view.querySelectorAll(lists)]
  render(view, content)
  for (const list of shown) view.querySelector(`#${list.id}`)?.replaceWith(list)
}
