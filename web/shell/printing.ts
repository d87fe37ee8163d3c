/**
 * Ctrl+P makes the paper that the open dialog has a button for, or else the screen. What has none, or several, is printed as
 * it stands.
 */
export function printByKeys(event: KeyboardEvent): void {
  const { code, ctrlKey, metaKey, shiftKey, altKey, repeat } = event
  // By its place, since on an Arabic keyboard it writes another letter.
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
