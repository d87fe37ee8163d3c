import {
  checkFields,
  type Failure,
  type FieldValues,
  isMissing,
  readFields,
  reportFailure,
  submitWithButton,
} from '../../kit/index.ts'
import { hideAlert, showAlert } from './alert.ts'

export const byId = <Kind extends HTMLElement>(id: string): Kind => document.getElementById(id) as Kind

/** Adds handlers to buttons in the page's markup, by their ids. */
export function bindClicks(buttons: Record<string, () => unknown>): void {
  for (const [id, run] of Object.entries(buttons))
    byId(id).addEventListener('click', () => Promise.try(run).catch(reportFailure))
}

export interface PageForm<Fields> {
  /** The text of the button while the server works. */
  busy: string
  /** Shown if a field was left empty. */
  missing?: string
  send(fields: Fields): unknown
}

/** Sends a form in the page's markup once it is complete. It cannot be sent again until `send` has ended. */
export function bindForm<Fields extends FieldValues<Fields>>(
  id: string,
  { busy, missing, send }: PageForm<Fields>,
): void {
  const form = byId<HTMLFormElement>(id)
  const button = form.querySelector('[type=submit]') as HTMLButtonElement
  form.noValidate = true
  form.addEventListener('submit', (event) => {
    event.preventDefault()
    hideAlert()
    if (checkFields(form))
      submitWithButton(button, busy, () => send(readValues<Fields>(form))).catch(reportFailure)
    else if (missing && [...form.querySelectorAll<HTMLInputElement>('input, textarea')].some(isMissing))
      showAlert(missing, 'warning')
  })
}

/** The values of the fields. Texts are trimmed; passwords are taken as typed. */
export function readValues<Fields extends FieldValues<Fields>>(within: Element): Fields {
  const fields = Object.entries(readFields<Record<string, string | boolean>>(within))
  const trimmed = fields.map(([name, value]) => [
    name,
    typeof value === 'string' && !/password/i.test(name) ? value.trim() : value,
  ])
  return Object.fromEntries(trimmed)
}

/**
 * The server's reason for a refusal. `ownWords` takes its place if the server gave none, or none in Arabic.
 */
export const reasonOf = ({ code, message }: Failure, ownWords: string): string =>
  ['NO_REASON', 'NO_JSON'].includes(code) || !/[ء-ي]/.test(message) ? ownWords : message

/** Messages of the setup begin with the step that they mean, which its page shows anyway. */
export const withoutStep = (message: string): string => message.replace(/^\[خطوة [^\]]+\] /, '')
