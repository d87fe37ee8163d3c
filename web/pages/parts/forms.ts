import {
  checkFields,
  type Failure,
  type FieldValues,
  isMissing,
  readFields,
  reportFailure,
  withBusy,
} from '../../kit/index.ts'
import { hideAlert, showAlert } from './alert.ts'

export const byId = <Kind extends HTMLElement>(id: string): Kind => document.getElementById(id) as Kind

/** Gives the buttons that stand in the page's markup their work. */
export function bindClicks(buttons: Record<string, () => unknown>): void {
  for (const [id, run] of Object.entries(buttons))
    byId(id).addEventListener('click', () => Promise.try(run).catch(reportFailure))
}

export interface PageForm<Fields> {
  /** What its button says while the server works. */
  busy: string
  /** What is said when a field was left empty. */
  missing?: string
  send(fields: Fields): unknown
}

/** Sends a form that stands in the page's markup, once it is complete. Meanwhile it cannot be sent again. */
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
    if (checkFields(form)) withBusy(button, busy, () => send(typed<Fields>(form))).catch(reportFailure)
    else if (missing && [...form.querySelectorAll<HTMLInputElement>('input, textarea')].some(isMissing))
      showAlert(missing, 'warning')
  })
}

/** What the fields hold, without the blanks around it. Passwords are taken as they were typed. */
export function typed<Fields extends FieldValues<Fields>>(within: Element): Fields {
  const fields = Object.entries(readFields<Record<string, string | boolean>>(within))
  const trimmed = fields.map(([name, value]) => [
    name,
    typeof value === 'string' && !/password/i.test(name) ? value.trim() : value,
  ])
  return Object.fromEntries(trimmed)
}

/** Why something was refused: the server's words, or the page's own where it gave none, or none that users read. */
export const reasonOf = ({ code, message }: Failure, ownWords: string): string =>
  ['NO_REASON', 'NO_JSON'].includes(code) || !/[ء-ي]/.test(message) ? ownWords : message
