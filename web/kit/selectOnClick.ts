/**
 * The first click into an amount or a picker selects its whole text, as the Tab key does, so that typing
 * replaces it. The next click sets the cursor.
 */

export const SELECTED_ON_CLICK = 'input:is([inputmode=decimal], [role=combobox])'

/** The focused field, once the user has clicked or typed in it. */
let touchedField: EventTarget | null = null

if (typeof document !== 'undefined') {
  addEventListener('focusin', () => setTouchedField(null), true)
  addEventListener('input', ({ target }) => setTouchedField(target), true)
  addEventListener('mousedown', selectWhole, true)
  addEventListener('dragstart', preventTextDrag, true)
}

function setTouchedField(field: EventTarget | null): void {
  touchedField = field
}

function selectWhole(event: MouseEvent): void {
  const { target } = event
  const field = (target instanceof Element && target.closest('label')?.control) || target
  if (!(field instanceof HTMLInputElement) || !field.matches(SELECTED_ON_CLICK) || field.disabled) return
  if (field === document.activeElement && field === touchedField) return
  // The browser would set the cursor after this event.
  event.preventDefault()
  field.focus()
  field.select()
  setTouchedField(field)
}

/** Prevents dragging the selected text into another field when the mouse slips. */
function preventTextDrag(event: DragEvent): void {
  if (event.target instanceof Element && event.target.matches(SELECTED_ON_CLICK)) event.preventDefault()
}
