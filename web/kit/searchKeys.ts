/**
 * Keys in search fields. Enter does not submit the surrounding form, and Escape clears the search before it
 * closes a dialog.
 */

if (typeof document !== 'undefined') document.addEventListener('keydown', handleSearchKey)

function handleSearchKey(event: KeyboardEvent): void {
  const { key, target, ctrlKey, metaKey, defaultPrevented } = event
  if (defaultPrevented || !(target instanceof HTMLInputElement) || target.type !== 'search') return
  if (key === 'Enter' && !ctrlKey && !metaKey && !target.closest('[role=search]')) event.preventDefault()
  if (key !== 'Escape' || !target.value) return
  event.preventDefault()
  target.value = ''
  target.dispatchEvent(new Event('input', { bubbles: true }))
}
