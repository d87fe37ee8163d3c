/** Ctrl+Z takes back what was typed in its field. The browser would go on in the one before, where nobody is looking. */

if (typeof document !== 'undefined') addEventListener('beforeinput', keepToField, true)

function keepToField(event: InputEvent): void {
  if (event.inputType.startsWith('history') && event.target !== document.activeElement) event.preventDefault()
}
