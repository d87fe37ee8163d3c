import { type ActEvent, act, type FieldText, field, type Html, html, icon, render } from '../../kit/index.ts'

interface PasswordField extends FieldText {
  placeholder: string
  /** With `current-password`, browsers offer the stored password. */
  autocomplete?: 'new-password' | 'current-password'
  /** Further attributes of the input. */
  more?: Html
}

/** A password field with a button that makes the text visible. */
export function passwordField({
  placeholder,
  autocomplete = 'new-password',
  more,
  ...text
}: PasswordField): Html {
  const { id, required } = text
  return field(
    text,
    html`<div class="password"
      ><input type="password" class="input code" id="${id}" name="${id}" autocomplete="${autocomplete}"
        placeholder="${placeholder}" ${required && html`required`} ${more}
      ><button type="button" class="btn btn-quiet btn-sm" title="${SHOW_OR_HIDE}" aria-label="${SHOW_OR_HIDE}"
        aria-pressed="false" ${act('click', togglePasswordVisibility)}>${icon('view')}</button></div>`,
  )
}

const SHOW_OR_HIDE = 'إظهار / إخفاء كلمة المرور'

function togglePasswordVisibility({ currentTarget: button }: ActEvent<'click'>): void {
  const password = button.previousElementSibling as HTMLInputElement
  password.type = password.type === 'password' ? 'text' : 'password'
  button.ariaPressed = String(password.type === 'text')
}

export interface Strength {
  percent: number
  label: string
  tone: 'danger' | 'warning' | 'success' | 'soft'
}

export const strengthMeter = (id: string, strength: Strength): Html =>
  html`<div class="password-strength" id="${id}" aria-live="polite">${strengthOf(strength)}</div>`

export function showStrength(id: string, strength: Strength): void {
  const meter = document.getElementById(id)
  if (meter) render(meter, strengthOf(strength))
}

const strengthOf = ({ percent, label, tone }: Strength): Html =>
  html`<progress class="text-${tone}" max="100" value="${String(percent)}" aria-label="قوة كلمة المرور"></progress><small class="text-${tone}">${label}</small>`
