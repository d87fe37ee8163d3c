/** The component lines in the form of a bill of materials, each with its cost. */
import { numberOrZero } from '../../../../core/numbers.ts'
import type { BomLine } from '../../../../src/manufacturing/bills/bills.ts'
import type { ItemCategory } from '../../../../src/manufacturing/records.ts'
import type { ProductAnswer } from '../../../../src/stock/products/products.ts'
import { moneyText } from '../../../engines/index.ts'
import { numberText } from '../../../frame/index.ts'
import {
  createPicker,
  enableLineEditing,
  forwardScans,
  html,
  icon,
  lineInput,
  type Picker,
  readFields,
  render,
  selectOptions,
  showToast,
} from '../../../kit/index.ts'
import { noMatchText } from '../../../shell/listRights.ts'
import { isActive } from '../../stock/activeRecords.ts'
import { productOption } from '../../stock/productOption.ts'
import { addPiece, findNewProduct } from '../../stock/scans.ts'
import { formatProductUnit } from '../../stock/units.ts'
import { type Component, componentFigures } from './estimate.ts'

interface Fields {
  item_category: string
  raw_material_id: string
  quantity: string
  scrap_percentage: string
  notes: string
}

/** A line as it is sent to the server. */
export interface SentComponent {
  raw_material_id: string
  quantity: number
  unit: string
  scrap_percentage: number
  item_category: string
  notes: string
}

/** `product` is undefined until the user has chosen one. */
export interface ChosenComponent extends Component {
  product: ProductAnswer | undefined
}

const CATEGORIES: readonly { id: ItemCategory; name: string }[] = [
  { id: 'MATERIAL', name: 'مادة خام' },
  { id: 'PACKAGING', name: 'تعبئة وتغليف' },
]

const MATERIALS: Record<string, string> = { RAW_MATERIAL: 'خام', SEMI_FINISHED: 'نصف مصنع' }

/**
 * The products offered for a category: first those of the matching type, then those that are neither a material nor
 * packaging, because goods for sale can be used as both.
 */
export function productsFor(category: string, products: readonly ProductAnswer[]): ProductAnswer[] {
  const isPacking = ({ item_type }: ProductAnswer) => item_type === 'PACKAGING'
  const isMaterial = ({ item_type }: ProductAnswer) => item_type in MATERIALS
  return [
    ...products.filter(category === 'PACKAGING' ? isPacking : isMaterial),
    ...products.filter((one) => !isMaterial(one) && !isPacking(one)),
  ]
}

/** The lines with their fields. Passed to the dialog like a picker, so that it shows the `element`. */
export class BomComponents {
  readonly id = 'components'
  readonly element = document.createElement('div')
  readonly #products: ProductAnswer[]
  readonly #body: HTMLTableSectionElement
  readonly #pickers = new WeakMap<Element, Picker<ProductAnswer>>()
  #made = 0
  /** The product that the bill makes. It cannot be a component of itself. */
  #finishedId = ''
  /**
   * Called when a component is chosen, added or removed. When the user types, the form around the lines gets
   * an `input` event instead.
   */
  onChange: () => void = () => {}

  constructor(products: ProductAnswer[], lines: readonly BomLine[] = []) {
    this.#products = products
    this.element.className = 'bom-components'
    render(this.element, FRAME)
    this.#body = this.element.querySelector('tbody') as HTMLTableSectionElement
    for (const line of lines) this.#add(line)
    if (lines.length === 0) this.#add()
    this.#listen()
  }

  #rows(): HTMLTableRowElement[] {
    return [...this.#body.rows]
  }

  /** Clears components that are the same product as the bill makes. */
  setFinishedProduct(finishedId: string): void {
    this.#finishedId = finishedId
    const repeated = this.#rows().filter((row) => finishedId && this.#productOf(row)?.id === finishedId)
    for (const row of repeated) {
      showToast(
        'لا يمكن أن تحتوي شجرة المنتج على المنتج التام نفسه كأحد مكوناته (Circular BOM)! تم إلغاء اختيار المكون المتكرر.',
        'warning',
      )
      this.#pickers.get(row)?.choose(null)
    }
  }

  /** The picker in which the user searches for the next component. */
  get lastPicker(): Picker<ProductAnswer> | undefined {
    return this.#pickers.get(this.#rows().at(-1) ?? this.#add())
  }

  read(): SentComponent[] {
    return this.#rows().map((row) => {
      const fields = fieldsOf(row)
      return {
        ...fields,
        quantity: numberOrZero(fields.quantity),
        unit: this.#productOf(row)?.unit || 'piece',
        scrap_percentage: numberOrZero(fields.scrap_percentage),
        notes: fields.notes.trim(),
      }
    })
  }

  /** Shows the cost of each line, and returns the components. */
  updateCosts(): ChosenComponent[] {
    return this.#rows().map((row) => {
      const { quantity, scrap_percentage, item_category } = fieldsOf(row)
      const product = this.#productOf(row)
      const component = {
        product,
        quantity: numberOrZero(quantity),
        scrap: numberOrZero(scrap_percentage),
        unitCost: numberOrZero(product?.cost_price),
        isPackaging: item_category === 'PACKAGING' || product?.item_type === 'PACKAGING',
      }
      const { needed, cost } = componentFigures(component)
      show(row, 'unit', product ? formatProductUnit(product.unit) : '-')
      show(row, 'needed', numberText(needed))
      show(row, 'unit-cost', moneyText(component.unitCost))
      show(row, 'cost', moneyText(cost))
      return component
    })
  }

  #productOf(row: Element): ProductAnswer | undefined {
    return this.#pickers.get(row)?.chosen ?? undefined
  }

  #add(line?: Partial<BomLine>): HTMLTableRowElement {
    const row = document.createElement('tr')
    const product = this.#products.find(({ id }) => id === line?.raw_material_id)
    const stored = line?.item_category || (product?.item_type === 'PACKAGING' ? 'PACKAGING' : 'MATERIAL')
    render(
      row,
      html`<td><select class="input" name="item_category" aria-label="نوع المكون">${selectOptions(CATEGORIES, { stored })}</select></td>
        <td></td>
        <td>${lineInput({ name: 'quantity', label: 'كمية الدفعة', type: 'amount', value: line?.quantity ?? 1, more: html`required` })}</td>
        <td data-figure="unit">-</td>
        <td>${lineInput({ name: 'scrap_percentage', label: 'الهالك %', type: 'amount', value: line?.scrap_percentage ?? 0, least: 0 })}</td>
        <td class="num" data-figure="needed">-</td><td class="num" data-figure="unit-cost">-</td>
        <td class="num strong" data-figure="cost">-</td>
        <td>${lineInput({ name: 'notes', label: 'ملاحظات', value: line?.notes, more: html`placeholder="ملاحظات..."` })}</td>
        <td class="table-actions"><button type="button" class="btn btn-sm btn-quiet text-danger line-remove"
          title="حذف هذا المكون" aria-label="حذف هذا المكون">${icon('close')}</button></td>`,
    )
    this.#offer(row, stored, product)
    this.#body.append(row)
    return row
  }

  #offer(row: HTMLTableRowElement, category: string, chosen?: ProductAnswer): void {
    const picker = createPicker<ProductAnswer>({
      id: `bom-component-${++this.#made}`,
      name: 'raw_material_id',
      label: 'الصنف / المادة الخام',
      placeholder: '-- اختر مادة خام / مكون --',
      required: true,
      noMatchText: noMatchText('products'),
      rows: productsFor(category, this.#products),
      show: (product) => {
        const { item_type, cost_price } = product
        const kind = item_type === 'PACKAGING' ? 'تعبئة وتغليف' : MATERIALS[item_type]
        return productOption(product, moneyText(cost_price), kind)
      },
      chosen,
      findCode: (code) => findNewProduct(code, this.#products, isActive),
      onChoose: (product) => this.#take(row, product),
      onNextScan: (product) => this.#takeNext(product),
    })
    this.#pickers.set(row, picker)
    row.cells[1]?.replaceChildren(picker.element)
  }

  #takeNext(product: ProductAnswer): void {
    const row = this.#rows().find((one) => this.#productOf(one)?.id === product.id)
    if (row) addPiece(row.querySelector('[name=quantity]') as HTMLInputElement)
    else this.#take(this.#add({ raw_material_id: product.id }), product)
  }

  #take(row: Element, product: ProductAnswer | null): void {
    if (product && product.id === this.#finishedId) {
      showToast(
        'لا يمكن أن تحتوي شجرة المنتج على المنتج التام نفسه كأحد مكوناته المباشرة (Circular BOM)!',
        'error',
      )
      this.#pickers.get(row)?.choose(null)
    }
    this.onChange()
  }

  #listen(): void {
    this.#body.addEventListener('change', ({ target }) => {
      const select = target as HTMLSelectElement
      const row = select.closest('tr') as HTMLTableRowElement
      if (select.name !== 'item_category') return
      // If the new category does not offer the chosen product, the user has to choose again.
      const offered = productsFor(select.value, this.#products)
      this.#offer(
        row,
        select.value,
        offered.find((product) => product === this.#productOf(row)),
      )
      this.onChange()
    })
    forwardScans(this.#body, (field) => this.#pickers.get(field.closest('tr') as Element))
    enableLineEditing(
      this.element,
      () => this.#add(),
      () => this.onChange(),
    )
  }
}

const fieldsOf = (row: Element): Fields => readFields<Fields & Record<string, string>>(row)

function show(row: Element, figure: string, text: string): void {
  const cell = row.querySelector(`[data-figure="${figure}"]`)
  if (cell && cell.textContent !== text) cell.textContent = text
}

const FRAME = html`<div class="table-wrap"><table class="table">
    <thead><tr><th>نوع المكون</th><th>الصنف / المادة الخام</th><th class="num">كمية الدفعة</th><th>الوحدة</th><th class="num">الهالك %</th
      ><th class="num">الكمية بالهالك</th><th class="num">تكلفة الوحدة</th><th class="num">إجمالي التكلفة</th><th>ملاحظات</th><th><span class="unseen">الإجراءات</span></th></tr></thead>
    <tbody data-lines></tbody>
  </table></div>
  <button type="button" class="btn btn-quiet line-add">${icon('plus')}إضافة مادة خام / مكون</button>`
