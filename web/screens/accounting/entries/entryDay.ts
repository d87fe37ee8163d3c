export const dayField = (form: HTMLFormElement) => form.elements.namedItem('date') as HTMLInputElement

/**
 * Calls `callback` with each day entered into the field `date`. While the user types, every digit gives another
 * valid date, so the callback waits until the field loses focus or Enter is pressed.
 */
export function onDayEntered(form: HTMLFormElement, callback: (day: string) => unknown): void {
  const date = dayField(form)
  let isTyping = false
  let isNew = false
  const settle = () => {
    if (isNew && date.value) callback(date.value)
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
