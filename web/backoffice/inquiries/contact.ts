/** The links by which an inquiry can be answered. */
import { type Html, html, icon } from '../../kit/index.ts'

/** Encodes what a visitor has typed, so that it cannot add recipients or a text to the mail. */
export function mailLink(address: string, subject?: string): string {
  const to = encodeURIComponent(address).replace('%40', '@')
  return `mailto:${to}${subject === undefined ? '' : `?subject=${encodeURIComponent(subject)}`}`
}

export const mail = (address: string, title: string): Html =>
  html`<a class="signed" href="${mailLink(address)}" title="${title}">${icon('mail')}<bdi dir="ltr">${address}</bdi></a>`

export const phone = (number: string, title?: string): Html =>
  html`<a class="signed" href="tel:${number.replace(/[^\d+]/g, '')}" ${title && html`title="${title}"`}>${icon('phone')}<bdi dir="ltr">${number}</bdi></a>`
