/** What the lists of the console have in common that the server gives in pages. */
import { act, type Html, html, icon, render } from '../../kit/index.ts'
import { currentView, refreshScreen } from './router.ts'

/**
 * Draws the places that `data-part` marks, and the screen around them only when it is not there yet. What lies between
 * them stays: nobody loses what he is typing into a search box.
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

/** The buttons that lead to the pages before and after. */
export const pageSteps = (
  page: number,
  totalPages: number,
  open: (page: number) => unknown,
  between?: Html,
): Html => html`<nav class="toolbar-box" aria-label="الصفحات">
  <button type="button" class="btn btn-sm" ${page <= 1 && html`disabled`} ${act('click', open, page - 1)}>${icon('back')}السابق</button>
  ${between}
  <button type="button" class="btn btn-sm" ${page >= totalPages && html`disabled`} ${act('click', open, page + 1)}>التالي${icon('next')}</button>
</nav>`

/** Opens a page of a list where it begins: the buttons for it stand below the rows. */
export async function openPage(state: { page: number }, page: number): Promise<void> {
  state.page = page
  await refreshScreen()
  const list = [...(currentView()?.querySelectorAll('[data-part]') ?? [])].at(-1)
  if (list && list.getBoundingClientRect().top < 0) list.scrollIntoView()
}

/** Leads to the last page when the open one has gone, as after its last row was deleted. Tells whether it has. */
export function stepBack(
  state: { page: number },
  { total, totalPages }: { total: number; totalPages: number },
): boolean {
  if (total === 0 || state.page <= totalPages) return false
  state.page = totalPages
  return true
}
