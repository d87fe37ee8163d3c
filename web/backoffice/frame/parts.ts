/** The parts of lists that the server sends page by page. */
import { act, type Html, html, icon, render } from '../../kit/index.ts'
import { currentView, refreshScreen } from './router.ts'

/**
 * Draws the elements that are marked with `data-part`, and the screen around them only the first time. What
 * lies between them stays, so a search box keeps its text and its cursor.
 */
export function renderParts(
  view: Element,
  screen: () => Html,
  parts: Readonly<Record<string, Html | undefined>>,
): void {
  if (!view.querySelector('[data-part]')) render(view, screen())
  for (const place of view.querySelectorAll<HTMLElement>('[data-part]'))
    render(place, parts[place.dataset.part ?? ''] ?? html``)
}

export const pageButtons = (
  page: number,
  totalPages: number,
  open: (page: number) => unknown,
  between?: Html,
): Html => html`<nav class="toolbar-box" aria-label="الصفحات">
  <button type="button" class="btn btn-sm" ${page <= 1 && html`disabled`} ${act('click', open, page - 1)}>${icon('back')}السابق</button>
  ${between}
  <button type="button" class="btn btn-sm" ${page >= totalPages && html`disabled`} ${act('click', open, page + 1)}>التالي${icon('next')}</button>
</nav>`

/** Opens a page of a list and scrolls to its start, because the page buttons are below the rows. */
export async function openPage(state: { page: number }, page: number): Promise<void> {
  state.page = page
  await refreshScreen()
  const list = [...(currentView()?.querySelectorAll('[data-part]') ?? [])].at(-1)
  if (list && list.getBoundingClientRect().top < 0) list.scrollIntoView()
}

/**
 * Goes to the last page if the open one no longer exists, for example because its last row was deleted.
 * Returns whether it did.
 */
export function leaveMissingPage(
  state: { page: number },
  { total, totalPages }: { total: number; totalPages: number },
): boolean {
  if (total === 0 || state.page <= totalPages) return false
  state.page = totalPages
  return true
}
