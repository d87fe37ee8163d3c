/**
 * The table of lines in the invoice editor: products are added by search, scanner or hand, with their prices and taxes.
 */
import { type InvoiceAmounts, keptDiscount, type LineInput } from '../../../../core/invoice.ts'
import { numberOrZero } from '../../../../core/numbers.ts'
import type { Product } from '../../../../src/stock/products/products.ts'
import type { InvoiceLineAnswer } from '../../../../src/trading/invoices/reading.ts'
import {
  costText,
  getDecimalPlaces,
  getDefaultTaxRate,
  moneyText,
  priceDecimals,
} from '../../../engines/index.ts'
import {
  createPicker,
  enableLineEditing,
  focusAndSelect,
  forwardScans,
  type Html,
  html,
  icon,
  lineInput,
  type Picker,
  readFields,
  render,
  suggestAmount,
  typedNumber,
} from '../../../kit/index.ts'
import { isActive } from '../../stock/activeRecords.ts'
import { productOption } from '../../stock/productOption.ts'
import { findNewProduct } from '../../stock/scans.ts'
import { unitPriceOf } from '../documents/invoice.ts'
import type { Side } from '../sides.ts'
import { baseRate, findStoredOption, type UnitOption, unitOptions, unitSelectOptions } from './units.ts'

interface LineFields {
  product_id: string
  description: string
  unit: string
  quantity: string
  rate: string
  discount_rate: string
  tax_rate: string
}

/** A line of the request. Sales send `unit_price`, purchases `unit_cost`. */
export interface SentLine {
  /** Only for lines that the stored invoice already had. */
  id?: string
  product_id: string | null
  description: string
  quantity: number
  unit: string
  conversion_factor: number
  discount_rate: number
  tax_rate: number
  unit_price?: number
  unit_cost?: number
}

/** A line that another screen provides, such as a purchase proposal. */
export interface PreparedLine {
  productId: string
  quantity?: number
  unitCost?: number
}

const FLASH_MS = 700

/** The table of lines in the form. Its `element` is placed in a dialog like that of a picker. */
export class InvoiceLines {
  readonly id = 'lines'
  readonly element = document.createElement('div')
  readonly #side: Side
  readonly #products: Product[]
  readonly #body: HTMLElement
  readonly #units = new WeakMap<Element, UnitOption[]>()
  readonly #chosenUnits = new WeakMap<Element, UnitOption | undefined>()
  readonly #pickers = new WeakMap<Element, Picker<Product>>()
  readonly #stored = new WeakMap<Element, InvoiceLineAnswer>()
  #rowsMade = 0
  /** Called after every change of an amount. */
  onChange: () => void = () => {}

  constructor(side: Side, products: Product[], lines: readonly InvoiceLineAnswer[] = []) {
    this.#side = side
    this.#products = products
    this.element.className = 'invoice-lines'
    render(this.element, EMPTY_TABLE)
    this.#body = this.element.querySelector('tbody') as HTMLElement
    for (const line of lines) this.#addRow(line)
    if (lines.length === 0) this.#addRow()
    this.#listen()
  }

  get count(): number {
    return this.#body.children.length
  }

  #rows(): HTMLTableRowElement[] {
    return [...this.#body.children] as HTMLTableRowElement[]
  }

  /** Adds a line for a product, or raises the quantity of its line if there is one with a readable quantity. */
  add(product: Product, { quantity, unitCost }: Omit<PreparedLine, 'productId'> = {}): void {
    const rows = this.#rows()
    const same = rows.find(
      (row) =>
        this.#pickers.get(row)?.chosen?.id === product.id &&
        !Number.isNaN(typedNumber(inputOf(row, 'quantity'))),
    )
    const [first] = rows
    const isUntouched = rows.length === 1 && first && isEmpty(first)
    const row = same ?? (isUntouched ? first : this.#addRow())
    if (same) {
      const count = inputOf(same, 'quantity')
      count.value = String(typedNumber(count) + (quantity ?? 1))
      if (document.activeElement === count) count.select()
    } else {
      this.#pickers.get(row)?.choose(product)
      if (quantity) inputOf(row, 'quantity').value = String(quantity)
      if (unitCost) inputOf(row, 'rate').value = String(unitCost)
    }
    flash(row)
    this.onChange()
  }

  /** The input of the totals. An empty quantity counts as 0. */
  amounts(): LineInput[] {
    return this.#rows().map((row) => {
      const { quantity, rate, discount_rate, tax_rate } = readFields<LineFields>(row)
      const line = {
        quantity: numberOrZero(quantity),
        unitRate: numberOrZero(rate),
        discountType: 'PERCENT',
        discountRate: numberOrZero(discount_rate),
        taxRate: numberOrZero(tax_rate),
      }
      return { ...line, ...this.#discountKept(row, line) }
    })
  }

  #discountKept(row: Element, line: LineInput) {
    const stored = this.#stored.get(row)
    if (!stored) return undefined
    const { quantity, discount_rate: discountRate, discount_amount: discountAmount } = stored
    const unitRate = unitPriceOf(this.#side, stored)
    return keptDiscount(line, { quantity, unitRate, discountRate, discountAmount }, getDecimalPlaces())
  }

  showTotals(lines: InvoiceAmounts['lines']): void {
    for (const [i, row] of this.#rows().entries()) {
      const cell = row.querySelector('.line-total') as HTMLElement
      const text = moneyText(lines[i]?.totalAmount ?? 0)
      if (cell.textContent !== text) cell.textContent = text
    }
  }

  /** The position, from 1, of the first line without a quantity. Moves the focus there. */
  findWithoutQuantity(): number | undefined {
    const position = this.#rows().findIndex((row) => !(typedNumber(inputOf(row, 'quantity')) > 0))
    if (position < 0) return undefined
    focusAndSelect(inputOf(this.#rows()[position] as HTMLTableRowElement, 'quantity'))
    return position + 1
  }

  read(): SentLine[] {
    return this.#rows().map((row) => {
      const { product_id, description, unit, quantity, rate, discount_rate, tax_rate } =
        readFields<LineFields>(row)
      const options = this.#units.get(row) ?? []
      const { name, factor } = options.find(({ value }) => value === unit) ?? { name: 'قطعة', factor: 1 }
      return {
        id: this.#stored.get(row)?.id,
        product_id: product_id || null,
        description: description.trim(),
        quantity: numberOrZero(quantity),
        unit: name,
        conversion_factor: factor,
        [this.#side === 'sales' ? 'unit_price' : 'unit_cost']: numberOrZero(rate),
        discount_rate: numberOrZero(discount_rate),
        tax_rate: numberOrZero(tax_rate),
      }
    })
  }

  #addRow(line?: InvoiceLineAnswer): HTMLTableRowElement {
    const row = document.createElement('tr')
    render(row, cells(this.#side, line))
    if (line) this.#stored.set(row, line)
    const product = line && this.#products.find(({ id }) => id === line.product_id)
    const picker = createPicker<Product>({
      id: `invoice-line-${++this.#rowsMade}`,
      name: 'product_id',
      label: 'المنتج',
      placeholder: 'اختر صنفاً أو اكتب بنداً',
      noMatchText: 'لا يوجد صنف بهذا الاسم أو الكود. النص الذي ليس كوداً يصبح بيان البند.',
      rows: this.#products,
      takesFirst: true,
      show: (one) => productOption(one, costText(baseRate(this.#side, one))),
      chosen: product,
      stored: line?.product_id ? { id: line.product_id, name: line.product_name ?? line.description } : null,
      findCode: (code) => findNewProduct(code, this.#products, isActive),
      onChoose: (one) => one && this.#fillRow(row, one),
      onText: (text) => {
        inputOf(row, 'description').value = text
      },
      onNextScan: (one) => this.add(one),
      // Clearing the field must not turn a product line into a free text line.
      keepsChoice: true,
    })
    row.cells[0]?.prepend(picker.element)
    this.#pickers.set(row, picker)
    const stored = line && {
      unit: line.unit ?? 'قطعة',
      conversion_factor: line.conversion_factor,
      rate: unitPriceOf(this.#side, line),
    }
    const options = unitOptions(this.#side, product, stored)
    this.#offerUnits(row, options, stored && (findStoredOption(options, stored) ?? options.at(-1)))
    this.#body.append(row)
    return row
  }

  #fillRow(row: HTMLTableRowElement, product: Product): void {
    const description = inputOf(row, 'description')
    // Some users type the price of a new line first.
    const hasTypedRate = !description.value && typedNumber(inputOf(row, 'rate')) > 0
    description.value = product.name
    const options = unitOptions(this.#side, product)
    this.#offerUnits(row, options)
    if (!hasTypedRate) offerRate(row, options[0]?.rate)
    this.onChange()
  }

  #offerUnits(row: HTMLTableRowElement, options: UnitOption[], chosen?: UnitOption): void {
    this.#units.set(row, options)
    this.#chosenUnits.set(row, chosen ?? options[0])
    render(row.querySelector('[name=unit]') as Element, unitSelectOptions(options, chosen))
  }

  #listen(): void {
    this.#body.addEventListener('input', () => this.onChange())
    this.#body.addEventListener('change', ({ target }) => {
      const select = target as HTMLSelectElement
      const row = select.closest('tr') as HTMLTableRowElement
      if (select.name !== 'unit') return
      const chosen = this.#units.get(row)?.find(({ value }) => value === select.value)
      const last = this.#chosenUnits.get(row)
      this.#chosenUnits.set(row, chosen)
      // A carton costs what was agreed, even if the number of its pieces is corrected.
      const isSamePack =
        last && chosen && Math.min(last.factor, chosen.factor) > 1 && last.name === chosen.name
      if (!isSamePack) offerRate(row, chosen?.rate)
      this.onChange()
    })
    forwardScans(this.#body, (field) => this.#pickers.get(field.closest('tr') as Element))
    enableLineEditing(
      this.element,
      () => this.#addRow(),
      () => this.onChange(),
    )
  }
}

const inputOf = (row: Element, name: keyof LineFields): HTMLInputElement =>
  row.querySelector(`[name="${name}"]`) as HTMLInputElement

const offerRate = (row: Element, rate = 0): void =>
  suggestAmount(inputOf(row, 'rate'), rate, rate.toFixed(priceDecimals(rate)))

const isEmpty = (row: Element): boolean =>
  !inputOf(row, 'product_id').value &&
  !inputOf(row, 'description').value &&
  typedNumber(inputOf(row, 'rate')) === 0

function flash(row: HTMLElement): void {
  row.animate([{ backgroundColor: '#bbf7d0' }, {}], FLASH_MS)
  row.scrollIntoView({ block: 'nearest' })
}

const EMPTY_TABLE = html`
  <div class="table-wrap"><table class="table">
    <thead><tr>
      <th>المنتج</th><th>الوحدة</th><th class="num">الكمية</th><th class="num">السعر</th><th class="num">خصم %</th>
      <th class="num">ضريبة %</th><th class="num">الإجمالي</th><th><span class="unseen">الإجراءات</span></th>
    </tr></thead>
    <tbody data-lines></tbody>
  </table></div>
  <button type="button" class="btn btn-quiet line-add">${icon('plus')}إضافة سطر بند يدوي</button>`

function cells(side: Side, line?: InvoiceLineAnswer): Html {
  const rate = line ? unitPriceOf(side, line) : (0).toFixed(getDecimalPlaces())
  const amount = (name: keyof LineFields, label: string, value: unknown, bounds = {}) =>
    html`<td>${lineInput({ name, label, type: 'amount', value: String(value ?? ''), ...bounds })}</td>`
  return html`<td class="line-product">${lineInput({
    name: 'description',
    label: 'بيان الصنف',
    value: line?.description,
    more: html`placeholder="بيان الصنف..."`,
  })}</td>
    <td><select class="input" name="unit" aria-label="الوحدة"></select></td>
    ${amount('quantity', 'الكمية', line?.quantity ?? 1, { least: 0 })}
    ${amount('rate', 'السعر', rate, { least: 0 })}
    ${amount('discount_rate', 'خصم %', line?.discount_rate ?? 0, { least: 0, most: 100 })}
    ${amount('tax_rate', 'ضريبة %', line?.tax_rate ?? getDefaultTaxRate(), { least: 0 })}
    <td class="num strong line-total">${moneyText(line?.total_amount ?? 0)}</td>
    <td class="table-actions"><button type="button" class="btn btn-sm btn-quiet text-danger line-remove"
      title="حذف السطر" aria-label="حذف السطر">${icon('close')}</button></td>`
}
