/**
 * Keys in a search field, wherever it stands. They are meant for the search and for nothing around it: the Enter key does
 * not send the form in which somebody looks for something, and Escape gives up the search before it closes a dialog.
 */

if (typeof document !== 'undefined') document.addEventListener('keydown', keepToSearch)

function keepToSearch(event: KeyboardEvent): void {
  const { key, target, ctrlKey, metaKey, defaultPrevented } = event
  if (defaultPrevented || !(target instanceof HTMLInputElement) || target.type !== 'search') return
  if (key === 'Enter' && !ctrlKey && !metaKey && !target.closest('[role=search]')) event.preventDefault()
  if (key !== 'Escape' || !target.value) return
  event.preventDefault()
  target.value = ''
  target.dispatchEvent(new Event('input', { bubbles: true }))
}
