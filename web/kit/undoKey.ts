/**
 * Keeps Ctrl+Z to the focused field. After its last change, the browser would go on undoing in another field,
 * unnoticed.
 */

if (typeof document !== 'undefined') addEventListener('beforeinput', confineUndo, true)

function confineUndo(event: InputEvent): void {
  if (event.inputType.startsWith('history') && event.target !== document.activeElement) event.preventDefault()
}
