/**
 * The first click into an amount or a picker selects its whole text, as the Tab key does, so that typing
 * replaces it. The next click sets the cursor.
 */

export const MEANT_WHOLE = 'input:is([inputmode=decimal], [role=combobox])'

/** The focused field, once the user has clicked or typed in it. */
let inHand: EventTarget | null = null

if (typeof document !== 'undefined') {
  addEventListener('focusin', () => takeInHand(null), true)
  addEventListener('input', ({ target }) => takeInHand(target), true)
  addEventListener('mousedown', selectWhole, true)
  addEventListener('dragstart', keepInPlace, true)
}

function takeInHand(field: EventTarget | null): void {
  inHand = field
}

function selectWhole(event: MouseEvent): void {
  const { target } = event
  const field = (target instanceof Element && target.closest('label')?.control) || target
  if (!(field instanceof HTMLInputElement) || !field.matches(MEANT_WHOLE) || field.disabled) return
  if (field === document.activeElement && field === inHand) return
  // The browser would set the cursor after this event.
  event.preventDefault()
  field.focus()
  field.select()
  takeInHand(field)
}

/** Prevents dragging the selected text into another field when the mouse slips. */
function keepInPlace(event: DragEvent): void {
  if (event.target instanceof Element && event.target.matches(MEANT_WHOLE)) event.preventDefault()
}
