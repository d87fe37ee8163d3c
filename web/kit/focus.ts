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

/**
 * Draws an element anew under the keyboard's focus, which returns to the control that does the same with the same
 * record. Where that is gone there is none: the next press of the Enter key must not meet another record.
 */
export function keepFocus(element: Element, draw: () => void): void {
  const { activeElement: focused } = document
  const isInside = focused !== element && element.contains(focused)
  draw()
  if (isInside && focused && !focused.isConnected)
    sameControl(element, focused)?.focus({ preventScroll: true })
}

/** The control that has taken the place of one that was drawn anew. */
export function sameControl(within: ParentNode, gone: Element): HTMLElement | undefined {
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
