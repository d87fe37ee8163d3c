import { focusRow } from './focus.ts'

/** Takes a line out. Its user goes on at the next one, else at the one before, else at the button that adds one. */
export function removeLine(line: Element, add?: HTMLElement | null): void {
  const next = line.nextElementSibling ?? line.previousElementSibling
  line.remove()
  if (next) focusRow(next as HTMLElement)
  else add?.focus()
}

/** Lets the user add lines to a table and take them out. Whoever adds one goes on in its first picker. */
export function changeLines(element: Element, add: () => Element, onChange: () => void): void {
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
