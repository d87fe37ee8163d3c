/** The fields of forms: their markup, their values, and the errors that they show. */
import { readNumber, typedAmount } from '../../core/numbers.ts'
import { bidi } from './bidi.ts'
import { describeField } from './described.ts'
import { type Html, html, render } from './html.ts'
import { ADDED_APPROVAL_ID } from './sending.ts'

/** The values of a form by field name: the typed text, or true or false for a check box. */
export type FieldValues<Fields> = { [Name in keyof Fields]: string | boolean }

type Control = HTMLInputElement | HTMLSelectElement | HTMLTextAreaElement

export interface FieldText {
  /** Also the name of the field in the form's values. */
  id: string
  label: string
  hint?: string
  required?: boolean
  /** Spans both columns of a `form-grid`. */
  wide?: boolean
}

/** A control with its label and hint. The caller sets the id and `required` on the control itself. */
export function field({ id, label, hint, required, wide }: FieldText, control: Html): Html {
  return html`<div class="field ${wide && 'field-wide'}"
    ><label class="field-label" for="${id}">${label}${required && html` <span class="field-mark">*</span>`}</label
    >${control}${hint && html`<p class="field-hint">${hint}</p>`}</div>`
}

/**
 * The attributes of a date field. The latest date keeps browsers from accepting years of more than four
 * digits.
 */
export const DATE_INPUT = html`type="date" class="input" min="1000-01-01" max="9999-12-31"`

/** Amounts and codes are text inputs, because number inputs may lose digits. */
const INPUTS = {
  text: html`type="text" class="input"`,
  amount: html`type="text" class="input num" inputmode="decimal"`,
  code: html`type="text" class="input code"`,
  /**
   * A code that can be scanned. The Enter key that a scanner sends afterwards moves to the next field, see
   * `scans.ts`.
   */
  scanned: html`type="text" class="input code" data-scanned`,
  phone: html`type="tel" class="input code"`,
  email: html`type="email" class="input code"`,
  date: DATE_INPUT,
}

export interface InputField extends FieldText {
  type?: keyof typeof INPUTS
  value?: string | number | null
  /** Bounds of an amount, and the step that it must be a multiple of. */
  least?: number
  most?: number
  step?: number
  /** Further attributes: `html`maxlength="15"``. */
  more?: Html
}

const boundsOf = ({ least, most, step }: Pick<InputField, 'least' | 'most' | 'step'>): Html =>
  html`${least !== undefined && html`data-least="${least}"`} ${most !== undefined && html`data-most="${most}"`}
    ${step !== undefined && html`data-step="${step}"`}`

/**
 * Turns off the browser's list of earlier entries. It would cover the next field, and a click there would
 * pick an entry.
 */
const NO_HISTORY = html`autocomplete="off"`

export function inputField({ type = 'text', value, least, most, step, more, ...text }: InputField): Html {
  const { id, required } = text
  return field(
    text,
    html`<input ${INPUTS[type]} ${NO_HISTORY} id="${id}" name="${id}" value="${value}" ${required && html`required`}
      ${boundsOf({ least, most, step })} ${more}>`,
  )
}

/** An input without a visible label, for table lines: the column heading labels it. */
export function lineInput({
  name,
  label,
  type = 'text',
  value,
  more,
  ...bounds
}: Omit<InputField, keyof FieldText> & { name: string; label: string }): Html {
  return html`<input ${INPUTS[type]} ${NO_HISTORY} name="${name}" aria-label="${label}" value="${value}"
    ${boundsOf(bounds)} ${more}>`
}

/** A field of several lines. */
export function textareaField({
  value,
  more,
  ...text
}: Omit<InputField, 'type' | 'least' | 'most' | 'step'>): Html {
  const { id, required } = text
  return field(
    text,
    html`<textarea class="input" id="${id}" name="${id}" rows="3" ${required && html`required`} ${more}>${value}</textarea>`,
  )
}

/** A field to choose from a short list. `selectOptions` makes the options. */
export function selectField({ options, ...text }: FieldText & { options: Html }): Html {
  const { id, required } = text
  return field(
    text,
    html`<select class="input" id="${id}" name="${id}" ${required && html`required`}>${options}</select>`,
  )
}

/** The placeholder that `openForm` replaces with the picker of the same id. */
export function pickerField(text: FieldText): Html {
  return field(text, html`<div data-picker="${text.id}"></div>`)
}

/**
 * Whether sensitive actions need a manager's password, according to the settings that the page last loaded.
 */
export function isApprovalRequired(): boolean {
  const { companySettings } = globalThis as { companySettings?: { tx_protection_enabled?: unknown } | null }
  return ['true', '1'].includes(String(companySettings?.tx_protection_enabled))
}

/**
 * The field for a manager's password, which the server reads under this name. Neither the page nor the
 * browser prefills it. While the company requires no password the field is hidden and disabled, and not sent.
 * Pass `isAsked` if the server has just demanded one; `showApprovalField` shows the field after a refusal.
 */
export function approvalField({
  id = 'managerPassword',
  required = true,
  isAsked = isApprovalRequired(),
  hint = 'كلمة مرور حماية العمليات، أو كلمة مرور دخول مدير المنشأة.',
  more,
  ...text
}: Omit<FieldText, 'id'> & { id?: string; isAsked?: boolean; more?: Html }): Html {
  const control = html`<input class="input" type="password" id="${id}" name="${id}" autocomplete="new-password"
    ${required && html`required`} ${more}>`
  return html`<fieldset class="approval ${text.wide && 'field-wide'}" ${!isAsked && html`disabled hidden`}
    >${field({ ...text, hint, id, required }, control)}</fieldset>`
}

/** The server's code for an action that lacks a manager's password. */
export const APPROVAL_REQUIRED = 'APPROVAL_REQUIRED'

/**
 * Shows the field for a manager's password and focuses it, after the server has demanded one. A dialog
 * without the field gets one, whose value `callApi` adds to the request.
 */
export function showApprovalField(within: Element): void {
  const fieldset = within.querySelector<HTMLFieldSetElement>('.approval') ?? addApprovalField(within)
  if (!fieldset) return
  fieldset.disabled = fieldset.hidden = false
  focusAndSelect(fieldset.querySelector('input'))
}

function addApprovalField(within: Element): HTMLFieldSetElement | null {
  const place = document.createElement('div')
  render(
    place,
    approvalField({ id: ADDED_APPROVAL_ID, label: 'كلمة مرور مدير النظام المعتمدة', isAsked: true }),
  )
  within.querySelector('.modal-body')?.append(place)
  return place.querySelector('fieldset')
}

/**
 * The number typed into a field, in Arabic or Latin digits: 0 if the field is empty or missing, NaN if the
 * text is no number. The server reads numbers by the same rules, so totals computed from it match what is
 * sent.
 */
export function typedNumber(control: Pick<Control, 'value'> | null | undefined): number {
  return readNumber(control?.value ?? '')
}

/** The last amount that `suggestAmount` has filled in, by field. */
const suggestedAmounts = new WeakMap<Element, string>()

/**
 * Fills in an amount that follows from a choice, such as a price. An unknown amount (0) replaces only an
 * earlier suggestion, never a typed amount.
 */
export function suggestAmount(field: HTMLInputElement, amount: number, text = String(amount)): void {
  if (!amount && field.value !== suggestedAmounts.get(field)) return
  field.value = text
  suggestedAmounts.set(field, text)
}

/**
 * Reads the fields of a form, or of one line in it, by their names. Skips disabled fields, as browsers do.
 */
export function readFields<Fields extends FieldValues<Fields>>(within: Element): Fields {
  const values: Record<string, string | boolean> = {}
  for (const control of controlsOf(within)) {
    if (!control.name || control.matches(':disabled')) continue
    if (control.type === 'checkbox') values[control.name] = (control as HTMLInputElement).checked
    else if (control.inputMode === 'decimal') values[control.name] = typedAmount(control.value)
    else if (control.type !== 'radio') values[control.name] = control.value
    else if ((control as HTMLInputElement).checked) values[control.name] = control.value
    else values[control.name] ??= ''
  }
  return values as Fields
}

/** Marks all invalid fields, each with its reason, and focuses the first. Returns true if there are none. */
export function checkFields(form: HTMLFormElement): boolean {
  for (const control of controlsOf(form)) clearError(control)
  const wrong = controlsOf(form).filter((control) => errorIn(control))
  for (const control of wrong) showError(control, errorIn(control))
  wrong[0]?.focus()
  return wrong.length === 0
}

/** Shows an error at the field with this id and focuses it. Returns false if the field is not visible. */
export function showFieldError(within: Element, id: string, fault: string): boolean {
  const control = within.querySelector<Control>(`#${CSS.escape(id)}`)
  if (!control?.checkVisibility()) return false
  clearError(control)
  showError(control, fault)
  focusAndSelect(control)
  return true
}

/** Focuses a field and selects its text, so that typing replaces it, as after the Tab key. */
export function focusAndSelect(control: Element | null | undefined): void {
  if (control instanceof HTMLElement) control.focus()
  if (control instanceof HTMLInputElement) control.select()
}

/**
 * Marks a field on leaving it if its number is unreadable. Totals are computed without it, so waiting until
 * the form is sent would mislead.
 */
export function markUnreadableNumber({ target }: Event): void {
  const control = target as Control
  if (!isUnreadable(control)) return
  clearError(control)
  showError(control, errorIn(control))
}

const isUnreadable = (control: Control): boolean =>
  control.inputMode === 'decimal' && Number.isNaN(typedNumber(control))

function controlsOf(within: Element): Control[] {
  return [...within.querySelectorAll<Control>('input, select, textarea')]
}

/** Error texts in Arabic, because the browser's own come in the browser's language. */
function errorIn(control: Control): string {
  if (!control.willValidate) return ''
  if (control.validity.customError) return control.validationMessage
  if (isMissing(control)) return control.dataset.missing ?? 'هذا الحقل مطلوب.'
  // Stored values were valid once, and must not block a change of another field.
  if (!(control instanceof HTMLSelectElement) && control.value && control.value === control.defaultValue)
    return ''
  if (control.type === 'email' && !control.validity.valid)
    return 'اكتب البريد الإلكتروني كاملًا، مثل info@company.com.'
  if (isUnreadable(control)) return 'اكتب أرقامًا فقط، وافصل الكسور بنقطة، مثل 1250.5.'
  if (control.type === 'date' && !control.validity.valid) return 'اكتب تاريخًا كاملًا، والسنة بأربعة أرقام.'
  return control.validity.valid ? amountErrorIn(control) : 'القيمة المدخلة غير صالحة.'
}

function amountErrorIn(control: Control): string {
  const { least, most, step } = control.dataset
  const amount = typedNumber(control)
  if (!control.value.trim()) return ''
  if (least && amount < Number(least))
    return `لا يمكن أن تكون القيمة أقل من ${least === '0' ? 'الصفر' : least}.`
  if (most && amount > Number(most)) return `لا يمكن أن تكون القيمة أكبر من ${most}.`
  if (!step || Number.isInteger(amount / Number(step))) return ''
  return step === '1' ? 'أدخل عددًا صحيحًا.' : `أدخل عددًا من مضاعفات ${step}.`
}

/** Blanks count as empty, except in a password. */
export function isMissing(control: Control): boolean {
  if (control.validity.valueMissing) return true
  return control.required && control.type !== 'password' && !control.value.trim()
}

function showError(control: Control, fault: string): void {
  const line = document.createElement('p')
  line.className = 'field-error'
  render(line, bidi(fault))
  control.ariaInvalid = 'true'
  const place = errorPlaceOf(control)
  place?.append(line)
  if (place) describeField(place)
  for (const event of ['input', 'change'])
    control.addEventListener(event, () => clearError(control), { once: true })
}

function clearError(control: Control): void {
  control.removeAttribute('aria-invalid')
  const place = errorPlaceOf(control)
  const line = place?.querySelector('.field-error')
  if (!place || !line) return
  line.remove()
  describeField(place)
}

const errorPlaceOf = (control: Control): Element | null => control.closest('.field, td')
