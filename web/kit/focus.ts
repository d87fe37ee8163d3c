/** Keeps the keyboard focus where the user expects it: after a redraw, when a dialog opens, and within it. */
import { SELECTED_ON_CLICK } from './selectOnClick.ts'

const FOCUSABLE = 'a[href], button, input:not([type=hidden]), select, textarea, [tabindex]'

/**
 * The elements that the Tab key reaches inside an element. In a group of radio buttons, only the checked one.
 */
function tabStops(within: Element): HTMLElement[] {
  return [...within.querySelectorAll<HTMLElement>(FOCUSABLE)].filter(
    (element) =>
      element.tabIndex >= 0 &&
      !element.matches(':disabled') &&
      element.getClientRects().length > 0 &&
      !isSkippedRadio(element),
  )
}

function isSkippedRadio(element: HTMLElement): boolean {
  if (!(element instanceof HTMLInputElement) || element.type !== 'radio' || element.checked) return false
  const scope = element.form ?? document
  return scope.querySelector(`input[type=radio][name="${CSS.escape(element.name)}"]:checked`) !== null
}

/**
 * A focused control that was removed while its surroundings are still loading, and the element that they are
 * drawn into.
 */
let pendingFocus: { removed: Element; within: Element } | undefined

/** Leaves the focus where it is when a removed control comes back, because the user has gone elsewhere. */
export function forgetRemovedControl(): void {
  pendingFocus = undefined
}

if (typeof document !== 'undefined') addEventListener('pointerdown', forgetRemovedControl, true)

/**
 * Redraws an element, then returns the keyboard focus to the same control, now or in a later redraw that
 * brings it back.
 */
export function keepFocus(element: Element, draw: () => void): void {
  const focused = focusedIn(element)
  const wasFullySelected = isTextField(focused) && `${getSelection()}` === focused.value
  draw()
  if (!focused || focused.isConnected) return
  if (wasFullySelected) fullySelected.add(focused)
  if (returnFocus(element, focused)) pendingFocus = undefined
  else if (pendingFocus?.removed !== focused) pendingFocus = { removed: focused, within: element }
}

type TextField = HTMLInputElement | HTMLTextAreaElement

const isTextField = (control: Element | undefined): control is TextField =>
  control instanceof HTMLInputElement || control instanceof HTMLTextAreaElement

/**
 * Fields that had their whole text selected when they were removed. Email fields do not expose their
 * selection.
 */
const fullySelected = new WeakSet<Element>()

/** Restores the selection of the removed control, so that typing continues where it was. */
function restoreSelection(removed: Element, control: Element): void {
  if (!isTextField(removed) || !isTextField(control)) return
  const { selectionStart: from, selectionEnd: to } = removed
  if (fullySelected.has(removed)) control.select()
  else if (from !== null && control.selectionStart !== null) control.setSelectionRange(from, to)
}

function focusedIn(element: Element): Element | undefined {
  const { activeElement: focused, body } = document
  const isLost = focused === body || focused === pendingFocus?.within
  if (isLost && pendingFocus?.within.contains(element)) return pendingFocus.removed
  return focused && focused !== element && element.contains(focused) ? focused : undefined
}

/**
 * Returns the focus after its control was redrawn, to the control with the same action on the same record. If
 * that is gone, focuses the record's row or the nearest remaining one, never another control, which the next
 * Enter key would press. Returns false if neither exists.
 */
export function returnFocus(within: ParentNode, removed: Element): boolean {
  const control = sameControl(within, removed)
  const row = control ? undefined : nearestRow(within, removed)
  control?.focus({ preventScroll: true })
  if (control) restoreSelection(removed, control)
  if (row) focusRow(row)
  return Boolean(control ?? row)
}

/** Focuses a row. It becomes focusable by script only, not by the Tab key. */
export function focusRow(row: HTMLElement): void {
  if (!row.hasAttribute('tabindex')) row.tabIndex = -1
  row.focus({ preventScroll: true })
}

const ROW = 'tr, li'

/** The row that held the control, else the next one that still exists, else the last before it. */
function nearestRow(within: ParentNode, removed: Element): HTMLElement | undefined {
  const row = removed.closest(ROW)
  if (!row) return undefined
  const rows = [...(row.parentElement?.children ?? [row])]
  const position = rows.indexOf(row)
  const drawn = Map.groupBy(within.querySelectorAll<HTMLElement>(ROW), rowKeyOf)
  return [...rows.slice(position), ...rows.slice(0, position).reverse()]
    .map((one) => drawn.get(rowKeyOf(one))?.[0])
    .find((one) => one !== undefined)
}

/** Identifies a row by its first two cells, which stay the same when the record's state changes. */
export const rowKeyOf = (row: Element): string =>
  [...row.children]
    .slice(0, 2)
    .map(({ textContent }) => textContent.trim())
    .join(' ')

function sameControl(within: ParentNode, removed: Element): HTMLElement | undefined {
  const key = controlKeyOf(removed)
  const same = [...within.querySelectorAll<HTMLElement>(FOCUSABLE)].filter((one) => controlKeyOf(one) === key)
  return same.length === 1 ? same[0] : undefined
}

/** Identifies a control by its id, else by its action and arguments, else by its name or text. */
function controlKeyOf(control: Element): string {
  if (control.id) return `#${control.id}`
  const acts = [...control.attributes].filter(({ name }) => /^data-act-|^href$|^name$/.test(name))
  const facts = acts.length > 0 ? acts.map(({ name, value }) => `${name}=${value}`) : [control.textContent]
  return [control.tagName, ...facts].join(' ')
}

/** Focuses the field marked with `autofocus`, else the first field, else a footer button. */
export function focusFirst(box: HTMLElement): void {
  const candidates = tabStops(box)
  const first =
    candidates.find((element) => element.autofocus) ??
    candidates.find((element) => element.matches('input:not([readonly]), select, textarea')) ??
    candidates.find((element) => element.matches('.modal-footer *')) ??
    box
  first.focus()
  // Typing replaces the chosen record or the proposed text or amount.
  if (first instanceof HTMLInputElement && (first.autofocus || first.matches(SELECTED_ON_CLICK)))
    first.select()
}

/** The next control after a field in tab order. Also works for a field that has just been hidden. */
export function fieldAfter(field: HTMLElement): HTMLElement | undefined {
  return tabStops(field.closest('form') ?? document.body).find(
    (one) => field.compareDocumentPosition(one) & Node.DOCUMENT_POSITION_FOLLOWING,
  )
}

/** Keeps the Tab key inside an element, from the last control to the first. */
export function keepTabInside(box: HTMLElement, event: KeyboardEvent): void {
  const candidates = tabStops(box)
  const first = candidates[0] ?? box
  const last = candidates.at(-1) ?? box
  const { activeElement } = document
  const atEdge = activeElement === (event.shiftKey ? first : last) || activeElement === box
  if (box.contains(activeElement) && !atEdge) return
  event.preventDefault()
  const next = event.shiftKey ? last : first
  next.focus()
}
