/** Parts that reports share: date fields, query strings and amounts. */
import { moneyText } from '../engines/index.ts'
import { DATE_INPUT, type Html, html, showToast } from '../kit/index.ts'

/** Dates in the form `YYYY-MM-DD`. An empty one stands for the start or end of the fiscal year. */
export interface Period {
  dateFrom: string
  dateTo: string
}

export function periodFields(prefix: string, { dateFrom, dateTo }: Period, captions = ['من:', 'إلى:']): Html {
  const input = (name: keyof Period, caption: string | undefined, value: string) =>
    html`<label class="inline-field" for="${prefix}-${name}">${caption}
      <input ${DATE_INPUT} id="${prefix}-${name}" value="${value}"></label>`
  return html`${input('dateFrom', captions[0], dateFrom)} ${input('dateTo', captions[1], dateTo)}`
}

/** The entered dates. If they are in the wrong order, tells the user and returns undefined. */
export function readPeriod(form: Element, prefix: string): Period | undefined {
  const read = (name: keyof Period) => form.querySelector<HTMLInputElement>(`#${prefix}-${name}`)?.value ?? ''
  const dateFrom = read('dateFrom')
  const dateTo = read('dateTo')
  if (!dateFrom || !dateTo || dateFrom <= dateTo) return { dateFrom, dateTo }
  showToast('تاريخ البداية يجب أن يسبق تاريخ النهاية.', 'warning')
  return undefined
}

/** The filters that are set, as a query string. */
export function queryOf(filters: Record<string, string | null | undefined>): string {
  const given = Object.entries(filters).filter((filter): filter is [string, string] => Boolean(filter[1]))
  return given.length > 0 ? `?${new URLSearchParams(given)}` : ''
}

export const amountOrDash = (amount: number): string => (amount > 0 ? moneyText(amount) : '-')

export const amountCell = (amount: number, look?: string): Html =>
  html`<td class="num ${amount > 0 && look}">${amountOrDash(amount)}</td>`
