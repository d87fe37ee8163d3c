/**
 * Whoever clicks into an amount or a choice means another one: what he types or pastes takes the place of what stands there,
 * as after the Tab key. The next click sets the cursor.
 */

export const MEANT_WHOLE = 'input:is([inputmode=decimal], [role=combobox])'

/** The field in which its user has clicked or written since he has come to it. */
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
  // The browser would set the cursor afterwards.
  event.preventDefault()
  field.focus()
  field.select()
  takeInHand(field)
}

/** What is selected by each click would otherwise follow a hand that slips into the next field. */
function keepInPlace(event: DragEvent): void {
  if (event.target instanceof Element && event.target.matches(MEANT_WHOLE)) event.preventDefault()
}
