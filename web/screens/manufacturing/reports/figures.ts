/** The building blocks of report descriptions. The same figure can be used in a card and in a column. */
import { groupDigits, numberOrZero } from '../../../../core/numbers.ts'
import { textOf } from '../../../../core/text.ts'
import { formatMovementDateTime, getCurrency, getDecimalPlaces } from '../../../engines/index.ts'
import { textWithNote, type Words, wordBadge } from '../../../frame/index.ts'
import { callOnClick, type Html, hasMember, html, type Insert } from '../../../kit/index.ts'
import { formatProductUnit } from '../../stock/units.ts'
import { getStatusBadge } from './wording.ts'

/** The summary of a report, or one of its rows. */
export type Values = Readonly<Record<string, unknown>>

export type Tone = 'blue' | 'green' | 'amber' | 'purple' | 'red' | 'grey'

export interface Figure {
  label: string
  /** The member that holds the value. */
  field: string
  /** The content on screen and in print. */
  show(values: Values): Insert
  /** The value in workbooks, if it is not the member itself. */
  inSheet?(values: Values): unknown
  isCentredInSheet?: boolean
  /** An amount of money. Cards add the currency; a table would repeat it in every cell. */
  isMoney?: boolean
  /** A fixed colour, or a rule: costs above 0 and profits below 0 are red. */
  accent?: Tone | 'cost' | 'profit'
  /** A badge below the figure of a card. */
  pill?(values: Values): Insert
  /** CSS class of the table cell. */
  look?: 'num' | 'code' | 'nowrap' | 'mfg-words' | 'mfg-notes' | 'table-actions'
  isBold?: boolean
}

type More = Figure['accent'] | Partial<Figure>

const withMore = (figure: Figure, more: More): Figure => ({
  ...figure,
  ...(typeof more === 'object' ? more : { accent: more }),
})

export function toneOf({ accent, field }: Figure, values: Values): Tone | undefined {
  const value = numberOrZero(values[field])
  if (accent === 'cost') return value > 0 ? 'red' : 'green'
  if (accent === 'profit') return value < 0 ? 'red' : 'green'
  return accent
}

export const quantityOf = (value: unknown, decimals = getDecimalPlaces()): string =>
  groupDigits(value, decimals)
/** The non-breaking space keeps the currency on the same line. */
export const moneyOf = (value: unknown): string => `${quantityOf(value)}\u00a0${getCurrency()}`
export const percentOf = (value: unknown): string => `${value ?? 0}%`
export const dayOf = (value: unknown): string => formatMovementDateTime(value).slice(0, 10)
export const minuteOf = (value: unknown): string => formatMovementDateTime(value).slice(0, 16)

export const count = (label: string, field: string, more?: More): Figure =>
  withMore({ label, field, look: 'num', show: (values) => String(values[field] ?? 0) }, more)

export const money = (label: string, field: string, more?: More): Figure =>
  withMore({ label, field, look: 'num', isMoney: true, show: (values) => quantityOf(values[field]) }, more)

export const percent = (label: string, field: string, more?: More): Figure =>
  withMore({ label, field, look: 'num', show: (values) => percentOf(values[field]) }, more)

export const quantity = (label: string, field: string, more?: More): Figure =>
  withMore({ label, field, look: 'num', show: (values) => quantityOf(values[field]) }, more)

/**
 * A quantity with its unit, which is read from the member `unit`. By default it has as many decimals as
 * amounts.
 */
export const measured = (
  label: string,
  field: string,
  unit: string,
  more?: More,
  decimals = getDecimalPlaces,
): Figure =>
  withMore(
    {
      label,
      field,
      look: 'num',
      isBold: true,
      show: (values) => `${quantityOf(values[field], decimals())} ${formatProductUnit(values[unit])}`,
    },
    more,
  )

/** An amount with its percentage of the total. */
export const share = (label: string, field: string, part: string, accent: Tone): Figure =>
  money(label, field, { accent, pill: (values) => html`حصة <bdi>${percentOf(values[part])}</bdi>` })

/** A deviation from planned costs, with its percentage of the plan. */
export const variance = (label: string, field: string, inPercent: string): Figure =>
  money(label, field, { accent: 'cost', pill: (values) => percentOf(values[inPercent]) })

/** Planned and actual amount in one card. */
export const pair = (label: string, planned: string, actual: string, accent: Tone): Figure => ({
  label,
  field: actual,
  show: (
    values,
  ) => html`<span class="figure-words"><span class="tone-grey">مخطط: <bdi>${moneyOf(values[planned])}</bdi></span>
    <b class="tone-${accent}">فعلي: <bdi>${moneyOf(values[actual])}</bdi></b></span>`,
})

/** The planned amount, to be shown below the actual one. */
export const plannedNote = (planned: unknown, more?: Html): Html =>
  html`<small class="cell-note figure-words"><span>مخطط: <bdi>${quantityOf(planned)}</bdi>${more}</span></small>`

/** Planned and actual amount in one column. */
export const compared = (label: string, planned: string, actual: string, accent?: Tone): Figure => ({
  label,
  field: actual,
  accent,
  look: 'num',
  show: (values) => html`<b>${quantityOf(values[actual])}</b>${plannedNote(values[planned])}`,
})

/** Several numbers in one card, each in its own colour. */
export const counters = (
  label: string,
  ...each: readonly (readonly [field: string, Tone, tooltip: string])[]
): Figure => ({
  label,
  field: each[0]?.[0] ?? '',
  show: (values) =>
    html`<span class="figure-counters">${each.map(
      ([field, tone, tooltip]) =>
        html`<span class="tone-${tone}" title="${tooltip}">${String(values[field] ?? 0)}</span>`,
    )}</span>`,
})

export const text = (label: string, field: string, more?: More): Figure =>
  withMore({ label, field, look: 'mfg-words', show: (values) => textOf(values[field]) }, more)

export const code = (label: string, field: string, more?: More): Figure =>
  withMore({ ...text(label, field), look: 'code' }, more)

export const date = (label: string, field: string): Figure => ({
  label,
  field,
  look: 'code',
  show: (values) => dayOf(values[field]),
  inSheet: (values) => dayOf(values[field]),
  isCentredInSheet: true,
})

/** Date and time to the minute. */
export const time = (label: string, field: string): Figure => ({
  label,
  field,
  look: 'code',
  show: (values) => minuteOf(values[field]),
})

export const product = (label: string, name = 'productName', sku = 'productSku'): Figure => ({
  label,
  field: name,
  look: 'mfg-words',
  show: (values) => textWithNote(textOf(values[name]), values[sku] ? `(${values[sku]})` : ''),
})

/** A code, shown as its Arabic text. */
export const coded = (label: string, field: string, words: Words): Figure => ({
  label,
  field,
  look: 'nowrap',
  show: (values) => wordBadge(words, values[field]),
})

export const status = (label: string, field = 'status'): Figure => ({
  label,
  field,
  look: 'nowrap',
  show: (values) => getStatusBadge(values[field]),
})

/** The number of a production order, as a link that opens it. */
export const order = (label: string): Figure => ({
  label,
  field: 'orderNumber',
  look: 'code',
  isBold: true,
  show: orderLink,
})

function orderLink({ orderId, orderNumber }: Values): Html | string {
  const id = textOf(orderId)
  const number = textOf(orderNumber)
  if (!id) return '—'
  // A stock move that belongs to no order has its reference in both members.
  if (id === number || !hasMember('openProductionOrderDetailsModal')) return number
  return html`<button type="button" class="link" ${callOnClick('openProductionOrderDetailsModal', id)}>${number}</button>`
}

type CodeColumn = readonly [field: string, spell: (code: unknown) => string]

/**
 * The columns of a workbook by heading: the member with the value and, for codes, the function that gives
 * their text.
 */
export const sheet = (columns: Readonly<Record<string, string | CodeColumn>>) =>
  Object.entries(columns).map(([label, column]) => {
    if (typeof column === 'string') return { label, field: column }
    const [field, spell] = column
    return { label, field, inSheet: (values: Values) => spell(values[field]) }
  })
