/** What stands below a field belongs to it also for those who only hear the page: hints, and why it was refused. */

/** Sees to the fields that have just been drawn into an element. */
export function describeFields(element: ParentNode): void {
  const hinted = new Set([...element.querySelectorAll('.field-hint')].map((hint) => hint.closest('.field')))
  for (const field of hinted) if (field) describeField(field)
}

let count = 0

/** Sees to one field, or to the cell of a table that holds one, after what stands below it has changed. */
export function describeField(field: Element): void {
  const texts = [...field.querySelectorAll('.field-error, .field-hint')]
  for (const text of texts) text.id ||= `field-text-${++count}`
  for (const control of field.querySelectorAll('input, select, textarea'))
    if (texts.length > 0) control.setAttribute('aria-describedby', texts.map(({ id }) => id).join(' '))
    else control.removeAttribute('aria-describedby')
}
