/** Links for phone numbers, email addresses and websites. */
import { AUTHORITATIVE_CONTACT_DEFAULTS as DEFAULTS } from '../../../../core/contact.ts'
import { type Html, html } from '../../../kit/index.ts'

/** A number typed from right to left may have its plus sign at the end. */
export function formatSupportPhone(phone?: string | null): string {
  if (!phone) return DEFAULTS.supportPhone
  const text = String(phone).trim()
  if (text.startsWith('+')) return text
  return `+${text.replace(/\+$/, '')}`
}

export function phoneLink(phone?: string | null): Html {
  const number = formatSupportPhone(phone)
  return html`<a class="code" dir="ltr" href="tel:${number}">${number}</a>`
}

export const mailLink = (address: string): Html =>
  html`<a class="code" dir="ltr" href="mailto:${address}">${address}</a>`

/**
 * Only http and https become links: administrators can enter any address, and another scheme could run code in the
 * reader's session.
 */
export const webLink = (address: string): Html =>
  /^https?:\/\//i.test(address)
    ? html`<a class="code" dir="ltr" href="${address}" target="_blank" rel="noopener">${address}</a>`
    : html`<bdi>${address}</bdi>`
