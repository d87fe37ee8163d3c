/**
 * What is posted can only be reversed, so a form that posts is not sent by a stray press of the Enter key: that takes
 * its button, or Ctrl+Enter, which every dialog knows.
 */
export function postOnlyOnPurpose(form: HTMLFormElement): void {
  form.addEventListener('keydown', (event) => {
    if (event.key === 'Enter' && event.target instanceof HTMLInputElement) event.preventDefault()
  })
}
