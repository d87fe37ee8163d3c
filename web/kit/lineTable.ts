/** Lets the user add lines to a table and take them out. Whoever adds one goes on in its first picker. */
export function changeLines(element: Element, add: () => Element, onChange: () => void): void {
  element.querySelector('tbody')?.addEventListener('click', ({ target }) => {
    const button = (target as Element).closest('.line-remove')
    if (!button) return
    button.closest('tr')?.remove()
    onChange()
  })
  element.querySelector('.line-add')?.addEventListener('click', () => {
    add().querySelector<HTMLInputElement>('.picker-input')?.focus()
    onChange()
  })
}
