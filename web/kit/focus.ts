import { MEANT_WHOLE } from './clicks.ts'

const FOCUSABLE = 'a[href], button, input:not([type=hidden]), select, textarea, [tabindex]'

/** What the Tab key reaches inside an element. Of a group of radio buttons that is the checked one. */
function stops(within: Element): HTMLElement[] {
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

/** A control that is gone while its surroundings are still being loaded, and the element in which they are drawn. */
let awaited: { gone: Element; within: Element } | undefined

/** Draws an element anew under the keyboard's focus, which returns to its place once that is there again. */
export function keepFocus(element: Element, draw: () => void): void {
  const focused = focusedIn(element)
  const isWhole = isText(focused) && `${getSelection()}` === focused.value
  draw()
  if (!focused || focused.isConnected) return
  if (isWhole) selectedWhole.add(focused)
  if (returnFocus(element, focused)) awaited = undefined
  else if (awaited?.gone !== focused) awaited = { gone: focused, within: element }
}

type TextField = HTMLInputElement | HTMLTextAreaElement

const isText = (control: Element | undefined): control is TextField =>
  control instanceof HTMLInputElement || control instanceof HTMLTextAreaElement

/**
 * Fields that were left with all their text selected, or without any. One for an e-mail address does not tell what is
 * selected there.
 */
const selectedWhole = new WeakSet<Element>()

/** What is typed next goes where it would have gone, or takes the place of the same text. */
function selectAs(gone: Element, control: Element): void {
  if (!isText(gone) || !isText(control)) return
  const { selectionStart: from, selectionEnd: to } = gone
  if (selectedWhole.has(gone)) control.select()
  else if (from !== null && control.selectionStart !== null) control.setSelectionRange(from, to)
}

function focusedIn(element: Element): Element | undefined {
  const { activeElement: focused, body } = document
  if (focused === body && awaited?.within.contains(element)) return awaited.gone
  return focused && focused !== element && element.contains(focused) ? focused : undefined
}

/**
 * Puts the focus back after its control was drawn anew: on the control that does the same with the same record. Where
 * that is gone, as its work is done, it goes to the record's row, or to the next one if the record is gone too: never to
 * a control that the next press of the Enter key would set off. False if there is no such place.
 */
export function returnFocus(within: ParentNode, gone: Element): boolean {
  const control = sameControl(within, gone)
  const row = control ? undefined : nearestRow(within, gone)
  control?.focus({ preventScroll: true })
  if (control) selectAs(gone, control)
  if (row) focusRow(row)
  return Boolean(control ?? row)
}

/** A row that has no use for the Tab key takes the focus only from here. */
export function focusRow(row: HTMLElement): void {
  if (!row.hasAttribute('tabindex')) row.tabIndex = -1
  row.focus({ preventScroll: true })
}

const ROW = 'tr, li'

/** The row in which a control stood, else the next that is still there, else the last before it. */
function nearestRow(within: ParentNode, gone: Element): HTMLElement | undefined {
  const row = gone.closest(ROW)
  if (!row) return undefined
  const rows = [...(row.parentElement?.children ?? [row])]
  const place = rows.indexOf(row)
  const drawn = Map.groupBy(within.querySelectorAll<HTMLElement>(ROW), headOf)
  return [...rows.slice(place), ...rows.slice(0, place).reverse()]
    .map((one) => drawn.get(headOf(one))?.[0])
    .find((one) => one !== undefined)
}

/** What a row is about stands in its first cells, and stays there whatever becomes of the record. */
export const headOf = (row: Element): string =>
  [...row.children]
    .slice(0, 2)
    .map(({ textContent }) => textContent.trim())
    .join(' ')

/** The control that has taken the place of one that was drawn anew. */
function sameControl(within: ParentNode, gone: Element): HTMLElement | undefined {
  const sign = signOf(gone)
  const same = [...within.querySelectorAll<HTMLElement>(FOCUSABLE)].filter((one) => signOf(one) === sign)
  return same.length === 1 ? same[0] : undefined
}

/** What tells a control from others: its id, else what it does and with what, else its name or text. */
function signOf(control: Element): string {
  if (control.id) return `#${control.id}`
  const acts = [...control.attributes].filter(({ name }) => /^data-act-|^href$|^name$/.test(name))
  const facts = acts.length > 0 ? acts.map(({ name, value }) => `${name}=${value}`) : [control.textContent]
  return [control.tagName, ...facts].join(' ')
}

/** Puts the focus where work begins: the field marked with `autofocus`, else the first field, else a button. */
export function focusFirst(box: HTMLElement): void {
  const candidates = stops(box)
  const first =
    candidates.find((element) => element.autofocus) ??
    candidates.find((element) => element.matches('input, select, textarea')) ??
    candidates.find((element) => element.matches('.modal-footer *')) ??
    box
  first.focus()
  // What is typed takes the place of the record that is chosen, or of the amount that is proposed.
  if (first.matches(MEANT_WHOLE)) (first as HTMLInputElement).select()
}

/** Where the Tab key leads from a field of a form, also from one that has just been hidden. */
export function fieldAfter(field: HTMLElement): HTMLElement | undefined {
  return stops(field.closest('form') ?? document.body).find(
    (one) => field.compareDocumentPosition(one) & Node.DOCUMENT_POSITION_FOLLOWING,
  )
}

/** Lets the Tab key go round inside the element instead of leaving it. */
export function keepTabInside(box: HTMLElement, event: KeyboardEvent): void {
  const candidates = stops(box)
  const first = candidates[0] ?? box
  const last = candidates.at(-1) ?? box
  const { activeElement } = document
  const atEdge = activeElement === (event.shiftKey ? first : last) || activeElement === box
  if (box.contains(activeElement) && !atEdge) return
  event.preventDefault()
  const next = event.shiftKey ? last : first
  next.focus()
}
