/** The day of the entry that a dialog writes. */
export const dayField = (form: HTMLFormElement) => form.elements.namedItem('date') as HTMLInputElement

/**
 * Tells of each day that is entered into the field `date`. While one is being typed, every digit makes another day of
 * it, and nothing may change the field: so it is told of when the field is left, or the form sent.
 */
export function onDay(form: HTMLFormElement, tell: (day: string) => unknown): void {
  const date = dayField(form)
  let isTyping = false
  let isNew = false
  const settle = () => {
    if (isNew && date.value) tell(date.value)
    isNew = false
  }
  date.addEventListener('keydown', ({ key }) => {
    isTyping = key !== 'Enter'
    if (!isTyping) settle()
  })
  date.addEventListener('change', () => {
    isNew = true
    if (!isTyping) settle()
  })
  date.addEventListener('blur', () => {
    isTyping = false
    settle()
  })
}
