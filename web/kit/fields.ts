import { readNumber, typedAmount } from '../../core/numbers.ts'
import { bidi } from './bidi.ts'
import { describeField } from './described.ts'
import { type Html, html, render } from './html.ts'
import { LATE_APPROVAL } from './sending.ts'

/** What a form gives: a text as it was typed for each field, true or false for each check box, by their names. */
export type FieldValues<Fields> = { [Name in keyof Fields]: string | boolean }

type Control = HTMLInputElement | HTMLSelectElement | HTMLTextAreaElement

export interface FieldText {
  /** Also the name under which the form gives what was entered. */
  id: string
  label: string
  hint?: string
  required?: boolean
  /** Takes both columns of a `form-grid`. */
  wide?: boolean
}

/** A control with its label and hint. The control bears the id itself, and says itself that it is required. */
export function field({ id, label, hint, required, wide }: FieldText, control: Html): Html {
  return html`<div class="field ${wide && 'field-wide'}"
    ><label class="field-label" for="${id}">${label}${required && html` <span class="field-mark">*</span>`}</label
    >${control}${hint && html`<p class="field-hint">${hint}</p>`}</div>`
}

/** A field for a day. With a last one, its year ends after four digits. */
export const DATE_INPUT = html`type="date" class="input" min="1000-01-01" max="9999-12-31"`

/** Amounts and codes are texts, so that no digit of them is lost. */
const INPUTS = {
  text: html`type="text" class="input"`,
  amount: html`type="text" class="input num" inputmode="decimal"`,
  code: html`type="text" class="input code"`,
  /** A code that a scanner may type, which presses the Enter key after it. */
  scanned: html`type="text" class="input code" data-scanned`,
  phone: html`type="tel" class="input code"`,
  email: html`type="email" class="input code"`,
  date: DATE_INPUT,
}

export interface InputField extends FieldText {
  type?: keyof typeof INPUTS
  value?: string | number | null
  /** The least and the most that an amount can be, and the steps in which it goes. */
  least?: number
  most?: number
  step?: number
  /** Further attributes: `html`maxlength="15"``. */
  more?: Html
}

const boundsOf = ({ least, most, step }: Pick<InputField, 'least' | 'most' | 'step'>): Html =>
  html`${least !== undefined && html`data-least="${least}"`} ${most !== undefined && html`data-most="${most}"`}
    ${step !== undefined && html`data-step="${step}"`}`

/** What somebody has once entered elsewhere would lie over the next field, and a click there would take it. */
const NO_HISTORY = html`autocomplete="off"`

/** A field of one line. */
export function inputField({ type = 'text', value, least, most, step, more, ...text }: InputField): Html {
  const { id, required } = text
  return field(
    text,
    html`<input ${INPUTS[type]} ${NO_HISTORY} id="${id}" name="${id}" value="${value}" ${required && html`required`}
      ${boundsOf({ least, most, step })} ${more}>`,
  )
}

/** The same without its label, for the lines of a table: their names repeat, and the column has the heading. */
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
export function linesField({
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

/** A field to choose from a short list; the options come from `selectOptions`. */
export function selectField({ options, ...text }: FieldText & { options: Html }): Html {
  const { id, required } = text
  return field(
    text,
    html`<select class="input" id="${id}" name="${id}" ${required && html`required`}>${options}</select>`,
  )
}

/** The place of a picker with the same id, which `openForm` puts there. */
export function pickerField(text: FieldText): Html {
  return field(text, html`<div data-picker="${text.id}"></div>`)
}

/** Whether the company has protected its sensitive acts by a manager's password, as the page has last heard. */
export function isProtected(): boolean {
  const { companySettings } = globalThis as { companySettings?: { tx_protection_enabled?: unknown } | null }
  return ['true', '1'].includes(String(companySettings?.tx_protection_enabled))
}

/**
 * The field for a manager's password, under the name that the server reads. It is never filled in beforehand,
 * neither by us nor by the browser, and is read as typed. While the company demands no password it is neither seen nor
 * sent: it would take any text. Who has just heard from the server that one is demanded says `isAsked`, and a form that
 * is refused for want of it shows it (`demandApproval`).
 */
export function approvalField({
  id = 'managerPassword',
  required = true,
  isAsked = isProtected(),
  more,
  ...text
}: Omit<FieldText, 'id'> & { id?: string; isAsked?: boolean; more?: Html }): Html {
  const control = html`<input class="input" type="password" id="${id}" name="${id}" autocomplete="new-password"
    ${required && html`required`} ${more}>`
  return html`<fieldset class="approval ${text.wide && 'field-wide'}" ${!isAsked && html`disabled hidden`}
    >${field({ ...text, id, required }, control)}</fieldset>`
}

/** What the server says to an act that lacks a manager's password. */
export const APPROVAL_REQUIRED = 'APPROVAL_REQUIRED'

/**
 * Leads to the field for it, which is shown after all: the company has protected itself since the page last heard of it. A
 * dialog that has none gets one, and `callApi` sends it along.
 */
export function demandApproval(within: Element): void {
  const asked = within.querySelector<HTMLFieldSetElement>('.approval') ?? addApproval(within)
  if (!asked) return
  asked.disabled = asked.hidden = false
  leadTo(asked.querySelector('input'))
}

function addApproval(within: Element): HTMLFieldSetElement | null {
  const place = document.createElement('div')
  render(place, approvalField({ id: LATE_APPROVAL, label: 'كلمة مرور مدير النظام المعتمدة', isAsked: true }))
  within.querySelector('.modal-body')?.append(place)
  return place.querySelector('fieldset')
}

/**
 * The number that stands in a field, in whatever digits it was typed: 0 in one that is empty or missing, NaN where
 * nobody can read any. Whoever reckons with what is being typed asks here, so that he sees what will be sent.
 */
export function typedNumber(control: Pick<Control, 'value'> | null | undefined): number {
  return readNumber(control?.value ?? '')
}

/** What was offered last in a field. */
const offered = new WeakMap<Element, string>()

/** Fills in an amount by what has been chosen. One that nobody knows takes the place of none that somebody has typed. */
export function offerAmount(field: HTMLInputElement, amount: number, text = String(amount)): void {
  if (!amount && field.value !== offered.get(field)) return
  field.value = text
  offered.set(field, text)
}

/**
 * Reads the fields of a form, or of one line in it, by their names. Like the browser it leaves out those that are
 * disabled.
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

/** Marks the fields that cannot be sent like this, says why, and goes to the first. True when there are none. */
export function checkFields(form: HTMLFormElement): boolean {
  for (const control of controlsOf(form)) unmark(control)
  const wrong = controlsOf(form).filter((control) => faultOf(control))
  for (const control of wrong) mark(control, faultOf(control))
  wrong[0]?.focus()
  return wrong.length === 0
}

/** Marks a field with what is wrong there, by its id, and goes to it. False where it cannot be seen. */
export function blameField(within: Element, id: string, fault: string): boolean {
  const control = within.querySelector<Control>(`#${CSS.escape(id)}`)
  if (!control?.checkVisibility()) return false
  unmark(control)
  mark(control, fault)
  leadTo(control)
  return true
}

/** Goes to a field. As after the Tab key, what is typed next takes the place of what it holds. */
export function leadTo(control: Element | null | undefined): void {
  if (control instanceof HTMLElement) control.focus()
  if (control instanceof HTMLInputElement) control.select()
}

/** Says at once of a field that has been left if nobody can read it: the figures around it go on without it. */
export function checkTyped({ target }: Event): void {
  const control = target as Control
  if (!isUnreadable(control)) return
  unmark(control)
  mark(control, faultOf(control))
}

const isUnreadable = (control: Control): boolean =>
  control.inputMode === 'decimal' && Number.isNaN(typedNumber(control))

function controlsOf(within: Element): Control[] {
  return [...within.querySelectorAll<Control>('input, select, textarea')]
}

/** The browser's own texts come in its language, not in that of the page. */
function faultOf(control: Control): string {
  if (!control.willValidate) return ''
  if (control.validity.customError) return control.validationMessage
  if (isMissing(control)) return control.dataset.missing ?? 'هذا الحقل مطلوب.'
  // What is stored was taken once, and is no reason to refuse a change of something else.
  if (!(control instanceof HTMLSelectElement) && control.value && control.value === control.defaultValue)
    return ''
  if (control.type === 'email' && !control.validity.valid)
    return 'اكتب البريد الإلكتروني كاملًا، مثل info@company.com.'
  if (isUnreadable(control)) return 'أدخل رقمًا مثل 1250.5 دون كلمات.'
  if (control.type === 'date' && !control.validity.valid) return 'اكتب تاريخًا كاملًا، والسنة بأربعة أرقام.'
  return control.validity.valid ? faultInAmount(control) : 'القيمة المدخلة غير صالحة.'
}

/** An empty field breaks no bound. */
function faultInAmount(control: Control): string {
  const { least, most, step } = control.dataset
  const amount = typedNumber(control)
  if (!control.value.trim()) return ''
  if (least && amount < Number(least))
    return `لا يمكن أن تكون القيمة أقل من ${least === '0' ? 'الصفر' : least}.`
  if (most && amount > Number(most)) return `لا يمكن أن تكون القيمة أكبر من ${most}.`
  if (!step || Number.isInteger(amount / Number(step))) return ''
  return step === '1' ? 'أدخل عددًا صحيحًا.' : `أدخل عددًا من مضاعفات ${step}.`
}

/** Blanks alone are no answer, unless they are somebody's password. */
export function isMissing(control: Control): boolean {
  if (control.validity.valueMissing) return true
  return control.required && control.type !== 'password' && !control.value.trim()
}

function mark(control: Control, fault: string): void {
  const line = document.createElement('p')
  line.className = 'field-error'
  render(line, bidi(fault))
  control.ariaInvalid = 'true'
  const place = placeOf(control)
  place?.append(line)
  if (place) describeField(place)
  for (const event of ['input', 'change'])
    control.addEventListener(event, () => unmark(control), { once: true })
}

function unmark(control: Control): void {
  control.removeAttribute('aria-invalid')
  const place = placeOf(control)
  const line = place?.querySelector('.field-error')
  if (!place || !line) return
  line.remove()
  describeField(place)
}

const placeOf = (control: Control): Element | null => control.closest('.field, td')
