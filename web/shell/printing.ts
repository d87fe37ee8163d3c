/**
 * Ctrl+P presses the print button of the open dialog or else of the screen. If there is none or several, the
 * browser prints the page.
 */
export function printOnCtrlP(event: KeyboardEvent): void {
  const { code, ctrlKey, metaKey, shiftKey, altKey, repeat } = event
  // The position of the key, because Arabic keyboards type another letter there.
  if (code !== 'KeyP' || !(ctrlKey || metaKey) || shiftKey || altKey) return
  const place = document.querySelector('.modal-content') ?? document.getElementById('app-view-container')
  const signs = place?.querySelectorAll('button:not(td *) use[href$="print"]') ?? []
  const buttons = [...signs]
    .map((sign) => sign.closest('button'))
    .filter((button) => button?.checkVisibility())
  if (buttons.length !== 1) return
  event.preventDefault()
  if (!repeat) buttons[0]?.click()
}
