/** Offers the open invoices of a party to a voucher. */
import type { Invoice } from '../../../../src/trading/invoices/invoices.ts'
import { moneyText } from '../../../engines/index.ts'
import { callApi, html, latest, plainBidi, render } from '../../../kit/index.ts'
import { SIDES } from '../sides.ts'
import { KINDS, type VoucherType } from './kinds.ts'

export interface OpenInvoice {
  id: string
  number: string
  remaining: number
  date?: string
}

/**
 * Fills the select element with the open invoices of the party, of all fiscal years. The invoice `given` is offered
 * even if it is not among them. Returns the offered invoices, or undefined if a later call has replaced this one.
 */
export async function offerOpenInvoices(
  list: HTMLSelectElement,
  type: VoucherType,
  partyId: string,
  given?: OpenInvoice,
): Promise<readonly OpenInvoice[] | undefined> {
  const isLatest = latest(list)
  const { side, left, noInvoice, nothingOpen } = KINDS[type]
  const draw = (first: string, invoices: readonly OpenInvoice[], chosen = '') =>
    render(
      list,
      html`<option value="">${first}</option>${invoices.map(
        ({ id, number, remaining, date }) =>
          html`<option value="${id}" ${id === chosen && html`selected`}>${number} - ${left}: ${moneyText(remaining)}${date && plainBidi(` (بتاريخ ${date})`)}</option>`,
      )}`,
    )
  const own = given ? [given] : []
  if (!partyId) {
    draw(noInvoice, own, given?.id)
    return own
  }
  draw('-- جاري تحميل الفواتير... --', own, given?.id)
  const path = `tenant/${SIDES[side].paths.invoices}/open/${encodeURIComponent(partyId)}`
  const answer = await callApi<Invoice[]>('GET', path)
  if (!isLatest() || !list.isConnected) return undefined
  // The user may have chosen another invoice during the request.
  const chosen = list.value
  if (!answer.ok || !Array.isArray(answer.data)) {
    draw('-- تعذر تحميل الفواتير --', own, chosen)
    return own
  }
  const open = answer.data.map(
    ({ id, invoice_number: number, remaining_amount: remaining, invoice_date: date }) => ({
      id,
      number,
      remaining,
      date,
    }),
  )
  const offered = given && !open.some(({ id }) => id === given.id) ? [given, ...open] : open
  draw(offered.length > 0 ? noInvoice : nothingOpen, offered, chosen)
  return offered
}
