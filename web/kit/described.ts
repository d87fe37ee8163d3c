/** Links hints and error messages to their fields by `aria-describedby`, for screen readers. */

/** Links the hints of all fields in an element. Called after drawing. */
export function describeFields(element: ParentNode): void {
  const hinted = new Set([...element.querySelectorAll('.field-hint')].map((hint) => hint.closest('.field')))
  for (const field of hinted) if (field) describeField(field)
}

let count = 0

/** Links the texts of one field, or of a table cell that holds one. Called after they have changed. */
export function describeField(field: Element): void {
  const texts = [...field.querySelectorAll('.field-error, .field-hint')]
  for (const text of texts) text.id ||= `field-text-${++count}`
  for (const control of field.querySelectorAll('input, select, textarea'))
    if (texts.length > 0) control.setAttribute('aria-describedby', texts.map(({ id }) => id).join(' '))
    else control.removeAttribute('aria-describedby')
}
