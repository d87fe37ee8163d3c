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
