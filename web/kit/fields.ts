import { type Html, html } from './html.ts'

/** What a form gives: a text as it was typed for each field, true or false for each check box, by their names. */
export type FieldValues<Fields> = { [Name in keyof Fields]: string | boolean }

type Control = HTMLInputElement | HTMLSelectElement | HTMLTextAreaElement

export interface FieldText {
  id: string
  label: string
  hint?: string
  required?: boolean
}

/** A control with its label and hint. The control bears the id itself, and says itself that it is required. */
export function field({ id, label, hint, required }: FieldText, control: Html): Html {
  return html`<div class="field"
    ><label class="field-label" for="${id}">${label}${required && html` <span class="field-mark">*</span>`}</label
    >${control}${hint && html`<p class="field-hint">${hint}</p>`}</div>`
}

/**
 * The field for a manager's password. It is never filled in beforehand, neither by us nor by the browser, and is
 * read as typed. The password then travels in the body of the request.
 */
export function approvalField({ required = true, ...text }: FieldText): Html {
  const { id } = text
  return field(
    { ...text, required },
    html`<input class="input" type="password" id="${id}" name="${id}" autocomplete="new-password"
      ${required && html`required`}>`,
  )
}

/** Reads the fields of a form by their names. Like the browser it leaves out those that are disabled. */
export function readFields<Fields extends FieldValues<Fields>>(form: HTMLFormElement): Fields {
  const values: Record<string, string | boolean> = {}
  for (const control of controlsOf(form)) {
    if (!control.name || control.matches(':disabled')) continue
    if (control.type === 'checkbox') values[control.name] = (control as HTMLInputElement).checked
    else if (control.type !== 'radio') values[control.name] = control.value
    else if ((control as HTMLInputElement).checked) values[control.name] = control.value
    else values[control.name] ??= ''
  }
  return values as Fields
}

/** Marks the fields that cannot be sent like this, says why, and goes to the first. True when there are none. */
export function checkFields(form: HTMLFormElement): boolean {
  for (const control of controlsOf(form)) unmark(control)
  const wrong = controlsOf(form).filter((control) => faultOf(control))
  for (const control of wrong) mark(control, faultOf(control))
  wrong[0]?.focus()
  return wrong.length === 0
}

function controlsOf(form: HTMLFormElement): Control[] {
  return [...form.querySelectorAll<Control>('input, select, textarea')]
}

/** The browser's own texts come in its language, not in that of the page. */
function faultOf(control: Control): string {
  if (!control.willValidate) return ''
  if (control.validity.customError) return control.validationMessage
  if (control.validity.valueMissing || (control.required && !control.value.trim())) return 'هذا الحقل مطلوب.'
  return control.validity.valid ? '' : 'القيمة المدخلة غير صالحة.'
}

function mark(control: Control, fault: string): void {
  const line = document.createElement('p')
  line.className = 'field-error'
  line.textContent = fault
  control.ariaInvalid = 'true'
  control.closest('.field')?.append(line)
  for (const event of ['input', 'change'])
    control.addEventListener(event, () => unmark(control), { once: true })
}

function unmark(control: Control): void {
  control.removeAttribute('aria-invalid')
  control.closest('.field')?.querySelector('.field-error')?.remove()
}
