/**
 * What is posted can only be reversed, so a form that posts is not sent by a stray press of the Enter key: that takes
 * its button, or Ctrl+Enter from wherever the user is.
 */
export function postOnlyOnPurpose(form: HTMLFormElement): void {
  const keepFromSending = (event: KeyboardEvent) => {
    if (event.key === 'Enter' && event.target instanceof HTMLInputElement) event.preventDefault()
  }
  // Before the fields, which have a use of their own for the Enter key.
  const sendByKeys = (event: KeyboardEvent) => {
    if (event.key !== 'Enter' || !(event.ctrlKey || event.metaKey)) return
    event.preventDefault()
    event.stopPropagation()
    const button = form.querySelector('.modal-footer .btn-primary') as HTMLButtonElement
    // The field is left first, so that what was typed there counts.
    button.focus()
    button.click()
  }
  form.addEventListener('keydown', keepFromSending)
  form.addEventListener('keydown', sendByKeys, true)
}
