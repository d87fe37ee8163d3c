/** The table in which the user enters how much of each invoice line is returned, with the amounts that result. */
import { sum } from '../../../../core/aggregates.ts'
import { numberOrZero, PERCENT_DECIMALS, round } from '../../../../core/numbers.ts'
import {
  baseRateOf,
  creditOf,
  quantityToReturn,
  type ReturnAmounts,
  type ReturnTerms,
} from '../../../../core/returns.ts'
import { splitIntoPacks, unitName } from '../../../../core/units.ts'
import type { ReturnLineAnswer } from '../../../../src/trading/returns/reading.ts'
import type { ReturnableLine } from '../../../../src/trading/returns/returnable.ts'
import { getDecimalPlaces, moneyText, priceDecimals } from '../../../engines/index.ts'
import { badge, roundDec } from '../../../frame/index.ts'
import { focusAndSelect, type Html, html, lineInput, render, typedNumber } from '../../../kit/index.ts'
import type { Side } from '../sides.ts'

type Mode = 'dual' | 'pack' | 'base'

/** An invoice line with the entered quantities. Price and rates stay unrounded until the user edits them. */
interface EnteredLine extends ReturnTerms {
  line: ReturnableLine
  mode: Mode
  packs: number
  loose: number
}

export interface ReturnSums {
  subtotal: number
  discount: number
  tax: number
  total: number
}

/** Two quantities that differ by less count as equal, in base units. */
const QUANTITY_TOLERANCE = 0.0001

const piecesOf = ({ pieces_per_pack }: ReturnableLine): number => numberOrZero(pieces_per_pack) || 1
const baseUnit = ({ base_unit, unit }: ReturnableLine): string => unitName(base_unit || unit || 'قطعة')
const packUnit = ({ pack_unit }: ReturnableLine): string => pack_unit || 'عبوة'
const remainingOf = ({ remaining_base_quantity }: ReturnableLine): number =>
  numberOrZero(remaining_base_quantity)

function quantityOf({ line, mode, packs, loose }: EnteredLine): number {
  const entered = (mode === 'base' ? 0 : packs * piecesOf(line)) + (mode === 'pack' ? 0 : loose)
  return quantityToReturn(round(entered, 4), line)
}

/** The credited amounts, by the same rules as on the server. */
function creditedAmounts(side: Side, entered: EnteredLine): ReturnAmounts {
  const { line, baseRate, discountRate, taxRate } = entered
  const offered = offeredTerms(side, line)
  const isAsOffered =
    baseRate === offered.baseRate && discountRate === offered.discountRate && taxRate === offered.taxRate
  const baseQuantity = quantityOf(entered)
  const isLast = baseQuantity > 0 && round(remainingOf(line) - baseQuantity, 4) === 0
  const terms = { baseRate, discountRate, taxRate }
  return creditOf({ baseQuantity, isLast }, terms, isAsOffered ? line.rest : null, getDecimalPlaces())
}

/** The price and rates of the line, unrounded: the form shows fewer decimals. */
const offeredTerms = (side: Side, line: ReturnableLine | ReturnLineAnswer): ReturnTerms => ({
  baseRate: baseRateOf(
    numberOrZero(side === 'sales' ? line.unit_price : line.unit_cost),
    line.conversion_factor,
  ),
  discountRate: numberOrZero(line.discount_rate),
  taxRate: numberOrZero(line.tax_rate),
})

const exceeds = (entered: EnteredLine): boolean =>
  quantityOf(entered) > remainingOf(entered.line) + QUANTITY_TOLERANCE

function excessText(entered: EnteredLine): string {
  const { line } = entered
  const unit = baseUnit(line)
  return `الكمية المرتجعة للصنف (${line.product_name || line.description}) [${quantityOf(entered)} ${unit}] تتجاوز الكمية المتبقية القابلة للإرجاع [${remainingOf(line)} ${unit}].`
}

/** The table of lines in the form. Its `element` is placed in a dialog like that of a picker. */
export class ReturnLines {
  readonly id = 'lines'
  readonly element = document.createElement('div')
  readonly #side: Side
  #entered: EnteredLine[] = []
  /** Set if the user asked to return everything, perhaps before the lines were loaded. */
  #returnsAll = false
  onChange: (sums: ReturnSums) => void = () => {}

  constructor(side: Side, prompt: string) {
    this.#side = side
    this.element.className = 'invoice-lines return-lines'
    this.showMessage(prompt)
    this.element.addEventListener('input', ({ target }) => this.#read(target as HTMLInputElement))
    this.element.addEventListener('change', ({ target }) => {
      const select = target as HTMLSelectElement
      if (select.name === 'mode')
        this.#changeMode(Number(select.closest('tr')?.dataset.line), select.value as Mode)
    })
  }

  /** Shows a message in place of the lines. */
  showMessage(text: string, look = 'text-soft'): void {
    this.#entered = []
    this.#returnsAll = false
    render(this.element, html`<p class="${look}">${text}</p>`)
    this.#compute()
  }

  show(lines: readonly ReturnableLine[]): void {
    this.#entered = lines.map((line) => ({
      line,
      mode: line.has_pack_unit ? 'dual' : 'base',
      packs: 0,
      loose: 0,
      ...offeredTerms(this.#side, line),
    }))
    if (this.#returnsAll) this.enterAll()
    else this.#draw()
  }

  /** Enters the whole remaining quantity of each line. */
  enterAll(): void {
    this.#returnsAll = true
    for (const entered of this.#entered) {
      const { line, mode } = entered
      const left = remainingOf(line)
      const pieces = piecesOf(line)
      if (left <= 0) continue
      const whole = splitIntoPacks(left, pieces, line.rounding)
      entered.packs = mode === 'dual' ? whole.packs : round(left / pieces, 6)
      entered.loose = mode === 'dual' ? round(whole.loose, 3) : left
    }
    this.#draw()
  }

  /** Enters the quantities of another return. Its price and rates are taken over if they differ from the invoice's. */
  enterReturned(returned: readonly ReturnLineAnswer[]): void {
    for (const entered of this.#entered) {
      const parts = returned.filter(({ original_line_id }) => original_line_id === entered.line.id)
      const [firstPart] = parts
      if (!firstPart) continue
      const terms = offeredTerms(this.#side, firstPart)
      const isOther = (['baseRate', 'discountRate', 'taxRate'] as const).some(
        (term) => roundDec(terms[term] - entered[term]) !== 0,
      )
      Object.assign(entered, {
        mode: 'base',
        packs: 0,
        loose: sum(parts, 'base_quantity', 4),
        ...(isOther && terms),
      })
    }
    this.#draw()
  }

  /** Moves the focus to the first quantity. */
  focusFirst(): void {
    focusAndSelect(this.element.querySelector('input:enabled'))
  }

  /**
   * The error message for lines with more than the remaining quantity, or an empty text. Moves the focus to the first
   * of them.
   */
  findExcess(): string {
    const first = this.#entered.findIndex(exceeds)
    const fields = this.element.querySelectorAll<HTMLInputElement>(`tr[data-line="${first}"] input`)
    focusAndSelect([...fields].find((input) => typedNumber(input) > 0))
    return this.#entered.filter(exceeds).map(excessText).join('\n')
  }

  /**
   * The lines of the request. They go back to the warehouse of their invoice line unless `warehouseId` names another.
   */
  read(warehouseId: string | null): object[] {
    return this.#entered
      .filter((entered) => quantityOf(entered) > 0)
      .map((entered) => this.#requestLine(entered, warehouseId))
  }

  #requestLine(entered: EnteredLine, warehouseId: string | null): object {
    const { line, mode, packs, loose, baseRate, discountRate, taxRate } = entered
    const base = quantityOf(entered)
    const inPacks = mode === 'pack'
    const pieces = piecesOf(line)
    const rate = this.#side === 'sales' ? 'unit_price' : 'unit_cost'
    return {
      original_line_id: line.id,
      product_id: line.product_id,
      description: line.description || line.product_name,
      quantity: inPacks ? round(base / pieces, 6) : base,
      unit: inPacks ? packUnit(line) : baseUnit(line),
      pack_quantity: mode === 'base' ? 0 : packs,
      loose_quantity: inPacks ? 0 : loose,
      conversion_factor: inPacks ? pieces : 1,
      base_quantity: base,
      [rate]: inPacks ? baseRate * pieces : baseRate,
      [`base_${rate}`]: baseRate,
      discount_rate: discountRate,
      tax_rate: taxRate,
      warehouse_id: warehouseId ?? line.warehouse_id,
    }
  }

  #read(input: HTMLInputElement): void {
    const { name } = input
    const entered = this.#entered[Number(input.closest('tr')?.dataset.line)]
    if (!entered || name === 'mode') return
    const amount = Math.max(0, typedNumber(input) || 0)
    if (name === 'packs') entered.packs = amount
    if (name === 'loose') entered.loose = amount
    if (name === 'rate') entered.baseRate = entered.mode === 'pack' ? amount / piecesOf(entered.line) : amount
    if (name === 'discount_rate') entered.discountRate = amount
    if (name === 'tax_rate') entered.taxRate = amount
    this.#compute()
  }

  #changeMode(position: number, mode: Mode): void {
    const entered = this.#entered[position]
    if (!entered) return
    Object.assign(entered, { mode, packs: 0, loose: 0 })
    this.#draw()
  }

  #draw(): void {
    render(this.element, table(this.#side, this.#entered))
    this.#compute()
  }

  #compute(): void {
    const sums = { subtotal: 0, discount: 0, tax: 0 }
    for (const [i, entered] of this.#entered.entries()) {
      const amounts = creditedAmounts(this.#side, entered)
      sums.subtotal += amounts.lineGross
      sums.discount += amounts.lineDisc
      sums.tax += amounts.lineTax
      const row = this.element.querySelector(`tr[data-line="${i}"]`)
      if (!row) continue
      render(row.querySelector('.return-state') as Element, stateOf(entered))
      ;(row.querySelector('.line-total') as Element).textContent = moneyText(amounts.lineTotal)
    }
    const subtotal = roundDec(sums.subtotal)
    const discount = roundDec(sums.discount)
    const tax = roundDec(sums.tax)
    this.onChange({ subtotal, discount, tax, total: roundDec(subtotal - discount + tax) })
  }
}

/** The exact price if it has up to 4 decimals. The price per piece of a pack can have endless ones and is rounded. */
const rateText = (rate: number): string =>
  rate.toFixed(round(rate, 4) === rate ? priceDecimals(rate) : getDecimalPlaces())

function stateOf(entered: EnteredLine): Html {
  const { line } = entered
  const quantity = quantityOf(entered)
  const unit = baseUnit(line)
  if (quantity <= 0) return html`<span class="text-soft">-</span>`
  if (exceeds(entered)) return badge(`${quantity} ${unit} (تجاوز المتبقي: ${remainingOf(line)})`, 'danger')
  if (!line.has_pack_unit) return badge(`${quantity} ${unit}`, 'success')
  const { packs, loose } = splitIntoPacks(quantity, piecesOf(line), line.rounding)
  return badge(`${quantity} ${unit} (${packs} ${packUnit(line)} + ${round(loose, 3)} ${unit})`, 'success')
}

const table = (
  side: Side,
  all: readonly EnteredLine[],
): Html => html`<div class="table-wrap"><table class="table">
  <thead><tr>
    <th>الصنف / الكود</th><th>كمية الفاتورة</th><th>المتبقي للإرجاع</th><th>وحدة الإرجاع</th><th>الكمية المرتجعة</th>
    <th>التفكيك والتوزيع</th><th class="num">${side === 'sales' ? 'سعر الوحدة' : 'تكلفة الوحدة'}</th><th class="num">خصم % / ضريبة %</th>
    <th class="num">إجمالي المردود</th>
  </tr></thead>
  <tbody data-lines>${all.map(row)}</tbody>
</table></div>`

function row(entered: EnteredLine, position: number): Html {
  const { line, mode, packs, loose, baseRate, discountRate, taxRate } = entered
  const isFullyReturned = remainingOf(line) <= 0
  const off = isFullyReturned && html`disabled`
  const unit = baseUnit(line)
  const pack = packUnit(line)
  const pieces = piecesOf(line)
  const isInPacks = line.has_pack_unit && line.unit === pack
  const input = (name: string, label: string, value: unknown, most?: number) =>
    lineInput({ name, label, type: 'amount', least: 0, most, value: String(value), more: html`${off}` })
  const modes: [Mode, string][] = line.has_pack_unit
    ? [
        ['dual', `مزدوج (${pack} + ${unit})`],
        ['pack', `${pack} (${pieces} ${unit})`],
        ['base', `${unit} (وحدة أساسية)`],
      ]
    : [['base', unit]]
  return html`<tr data-line="${position}" class="${isFullyReturned && 'text-soft'}">
    <td><span class="strong">${line.product_name || line.description || 'صنف'}</span>
      ${line.product_code && html`<small class="cell-note code">${line.product_code}</small>`}</td>
    <td>${line.original_quantity} ${unitName(line.unit || unit)}${isInPacks && html` <span class="nowrap">(${line.original_base_quantity} ${unit})</span>`}</td>
    <td class="text-success">${remainingOf(line)} ${unit}${line.has_pack_unit && !isFullyReturned && html`<small class="cell-note">${line.remaining_breakdown}</small>`}</td>
    <td><select class="input" name="mode" id="return-unit-${position}" aria-label="وحدة الإرجاع" ${off}>${modes.map(
      ([value, label]) =>
        html`<option value="${value}" ${value === mode && html`selected`}>${label}</option>`,
    )}</select></td>
    <td>${mode !== 'base' && html`${input('packs', pack, packs)}<small class="cell-note">${pack}</small>`}
      ${mode !== 'pack' && html`${input('loose', unit, loose)}<small class="cell-note">${unit}</small>`}</td>
    <td class="return-state">-</td>
    <td>${input('rate', 'السعر', rateText(mode === 'pack' ? baseRate * pieces : baseRate))}
      <small class="cell-note">لكل ${mode === 'pack' ? pack : unit}</small></td>
    <td>${input('discount_rate', 'خصم %', round(discountRate, PERCENT_DECIMALS), 100)}${input('tax_rate', 'ضريبة %', round(taxRate, PERCENT_DECIMALS))}</td>
    <td class="num strong line-total">${moneyText(0)}</td>
  </tr>`
}
