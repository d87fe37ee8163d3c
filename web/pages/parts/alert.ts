import { bidi, type Html, html, type IconName, icon, render } from '../../kit/index.ts'

export type AlertKind = 'error' | 'warning' | 'success'

const SIGNS: Record<AlertKind, IconName> = { error: 'warning', warning: 'info', success: 'check' }

const box = document.querySelector<HTMLElement>('.alert') as HTMLElement

/** Shows a message in the alert box of the page, which holds one message at a time. */
export function showAlert(message: string | Html, kind: AlertKind = 'error'): void {
  const text = typeof message === 'string' ? bidi(message) : message
  box.dataset.kind = kind
  box.role = kind === 'error' ? 'alert' : 'status'
  render(box, html`${icon(SIGNS[kind])}<div>${text}</div>`)
  box.hidden = false
  box.scrollIntoView({ block: 'nearest', behavior: 'smooth' })
}

export function hideAlert(): void {
  box.hidden = true
}
