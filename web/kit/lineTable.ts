import { focusRow } from './focus.ts'

/** Removes a line and focuses the next one, else the one before, else the button that adds a line. */
export function removeLine(line: Element, add?: HTMLElement | null): void {
  const next = line.nextElementSibling ?? line.previousElementSibling
  line.remove()
  if (next) focusRow(next as HTMLElement)
  else add?.focus()
}

/** Lets the user add and remove the lines of a table. A new line gets the focus in its first picker. */
export function enableLineEditing(element: Element, add: () => Element, onChange: () => void): void {
  const addButton = element.querySelector<HTMLElement>('.line-add')
  element.querySelector('tbody')?.addEventListener('click', ({ target }) => {
    const line = (target as Element).closest('.line-remove')?.closest('tr')
    if (!line) return
    removeLine(line, addButton)
    onChange()
  })
  addButton?.addEventListener('click', () => {
    add().querySelector<HTMLInputElement>('.picker-input')?.focus()
    onChange()
  })
}
