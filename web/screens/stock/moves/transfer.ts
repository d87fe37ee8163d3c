/** The dialog that transfers goods between warehouses. */
import { isMovable } from '../../../../core/itemTypes.ts'
import { numberOrZero } from '../../../../core/numbers.ts'
import type { ProductAnswer } from '../../../../src/stock/products/products.ts'
import type { getWarehouseVoucherProducts } from '../../../../src/stock/warehouses/stock.ts'
import type { WarehouseAnswer } from '../../../../src/stock/warehouses/warehouses.ts'
import { getLocalToday } from '../../../engines/index.ts'
import { preventPostingByEnter } from '../../../frame/index.ts'
import {
  callApi,
  createPicker,
  type Failure,
  forwardScans,
  hasWholeYear,
  html,
  icon,
  inputField,
  latest,
  lineInput,
  openForm,
  type Picker,
  readFields,
  recordChoices,
  refusedField,
  removeLine,
  render,
  selectField,
  selectOptions,
  showToast,
} from '../../../kit/index.ts'
import { addMembers } from '../../../shell/modules.ts'
import { withRight } from '../../../shell/session.ts'
import { assertFiscalYearModifiable } from '../../fiscal/model.ts'
import { withoutInactive } from '../activeRecords.ts'
import { stockChanged } from '../changes.ts'
import { unitCell } from '../lists.ts'
import { productOption } from '../productOption.ts'
import { addPiece, findNewProduct } from '../scans.ts'

interface Line {
  productId: string
  quantity: string
}

interface Fields {
  fromWarehouseId: string
  toWarehouseId: string
  date: string
  notes: string
}

/** The source's stock of each product on the day of the transfer, once loaded. */
type StockByProduct = ReadonlyMap<string, number> | undefined

/** The table of products to transfer. Its `element` is placed in a dialog like that of a picker. */
class TransferLines {
  readonly id = 'transfer-lines'
  readonly element = document.createElement('div')
  readonly #products: ProductAnswer[]
  readonly #body: HTMLTableSectionElement
  readonly #pickers = new WeakMap<Element, Picker<ProductAnswer>>()
  #held: StockByProduct
  #hasSource = false
  #count = 0

  constructor(products: ProductAnswer[]) {
    this.#products = products
    render(
      this.element,
      html`<div class="table-wrap"><table class="table"><thead><tr><th>#</th><th>الصنف / المنتج</th><th>الرصيد المتاح بالمصدر</th
        ><th>الكمية المحولة</th><th><span class="unseen">الإجراءات</span></th></tr></thead><tbody data-lines></tbody></table></div>
        <button type="button" class="btn">${icon('plus')}إضافة منتج</button>`,
    )
    this.#body = this.element.querySelector('tbody') as HTMLTableSectionElement
    forwardScans(this.#body, (field) => this.#pickers.get(field.closest('tr') as Element))
    this.element.querySelector(':scope > button')?.addEventListener('click', () => this.add())
    this.add()
  }

  /** The picker of the last row, which takes the next scan. */
  get search(): Picker<ProductAnswer> | undefined {
    return this.#pickers.get([...this.#body.rows].at(-1) as Element)
  }

  add(): HTMLTableRowElement {
    const row = document.createElement('tr')
    const number = ++this.#count
    render(
      row,
      html`<td></td><td></td><td class="nowrap">-</td>
        <td>${lineInput({ name: 'quantity', label: 'الكمية', type: 'amount', value: 1, more: html`id="transfer-quantity-${number}"` })}</td>
        <td><button type="button" class="btn btn-sm btn-quiet" aria-label="حذف السطر">${icon('close')}</button></td>`,
    )
    const picker = createPicker<ProductAnswer>({
      id: `transfer-product-${number}`,
      name: 'productId',
      label: 'الصنف',
      placeholder: 'ابحث بالاسم، الكود، الباركود...',
      noMatchText: 'لا توجد منتجات مطابقة للبحث',
      limit: 60,
      more: (shown, all) => `عرض أول ${shown} صنفاً من أصل ${all}. اكتب في البحث للمزيد.`,
      hint: () => (this.#hasSource ? '' : 'يرجى اختيار المستودع المصدر لعرض الرصيد المتاح بدقة.'),
      rows: this.#products,
      takesFirst: true,
      findCode: (code) => findNewProduct(code, this.#products, isOffered),
      show: (product) => productOption(product, this.#heldText(product.id), product.category),
      onChoose: (product) => {
        if (product && this.#isTaken(product, row)) {
          showToast(`الصنف (${product.name}) محدد بالفعل في سطر آخر. يرجى تعديل الكمية هناك.`, 'warning')
          picker.choose(null)
          return
        }
        this.#showStock(row)
      },
      next: () => quantityOf(row),
      onNextScan: (product) => this.#addPiece(product),
    })
    this.#pickers.set(row, picker)
    row.cells[1]?.append(picker.element)
    quantityOf(row).addEventListener('input', () => this.#showStock(row))
    row.querySelector('button')?.addEventListener('click', () => this.#remove(row))
    this.#body.append(row)
    this.#renumber()
    picker.element.querySelector('input')?.focus()
    return row
  }

  #addPiece(product: ProductAnswer): void {
    const row = [...this.#body.rows].find((one) => this.#pickers.get(one)?.chosen?.id === product.id)
    if (row) addPiece(quantityOf(row))
    else this.#pickers.get(this.add())?.choose(product)
  }

  #remove(row: HTMLTableRowElement): void {
    if (this.#body.rows.length > 1) removeLine(row)
    else showToast('يجب أن يحتوي التحويل على صنف واحد على الأقل.', 'warning')
    this.#renumber()
  }

  #renumber(): void {
    for (const [index, row] of [...this.#body.rows].entries())
      (row.cells[0] as HTMLElement).textContent = String(index + 1)
  }

  /** Takes the stock of the source warehouse; undefined while it is loading. */
  setStock(held: StockByProduct, hasSource = true): void {
    this.#held = held
    this.#hasSource = hasSource
    for (const row of this.#body.rows) this.#showStock(row)
  }

  #isTaken({ id }: ProductAnswer, row: HTMLTableRowElement): boolean {
    return [...this.#body.rows].some((other) => other !== row && this.#pickers.get(other)?.chosen?.id === id)
  }

  #heldText(id: string): string {
    return this.#held ? `المتاح: ${this.#held.get(id) ?? 0}` : ''
  }

  #showStock(row: HTMLTableRowElement): void {
    const { quantity } = readFields<Line & Record<string, string>>(row) as Line
    const product = this.#pickers.get(row)?.chosen
    const left = this.#held?.get(product?.id ?? '') ?? 0
    const isShort = Boolean(product && this.#held) && numberOrZero(quantity) > left
    render(
      row.cells[2] as Element,
      html`${!this.#hasSource ? 'اختر المستودع' : product && this.#held ? html`<b class="${left > 0 ? 'text-success' : 'text-danger'}">${left}</b> ${unitCell(product)}` : '-'}`,
    )
    const field = quantityOf(row)
    field.ariaInvalid = isShort ? 'true' : null
    field.title = isShort ? `الكمية المدخلة (${quantity}) تتجاوز الرصيد المتاح (${left})` : ''
  }

  /**
   * The entered items, or the first error. The stock is checked by the server only, which can name where the goods are.
   */
  read(): { items: { productId: string; quantity: number }[]; fault?: Failure } {
    const items: { productId: string; quantity: number }[] = []
    for (const [index, row] of [...this.#body.rows].entries()) {
      const { productId, quantity: typed } = readFields<Line & Record<string, string>>(row) as Line
      const quantity = numberOrZero(typed)
      const name = this.#products.find(({ id }) => id === productId)?.name ?? productId
      const failed = (fault: string, field = this.#pickers.get(row)?.id ?? '') => ({
        items,
        fault: refusedField(field, fault),
      })
      if (!productId) return failed(`السطر رقم ${index + 1}: يرجى اختيار الصنف المراد تحويله.`)
      if (quantity <= 0)
        return failed(`السطر رقم ${index + 1}: كمية التحويل يجب أن تكون أكبر من الصفر.`, quantityOf(row).id)
      if (items.some((item) => item.productId === productId))
        return failed(`الصنف (${name}) مكرر في أكثر من سطر. يرجى تعديل الكمية في سطر واحد.`)
      items.push({ productId, quantity })
    }
    return { items }
  }
}

const quantityOf = (row: Element): HTMLInputElement =>
  row.querySelector('[name=quantity]') as HTMLInputElement

const isOffered = (product: ProductAnswer): boolean => Boolean(product.is_active) && isMovable(product)

async function openStockTransferModal(defaultSourceId = '', defaultDestId = ''): Promise<void> {
  if (!assertFiscalYearModifiable()) return
  const [warehouses, products] = await Promise.all([
    callApi<WarehouseAnswer[]>('GET', 'tenant/warehouses'),
    callApi<ProductAnswer[]>('GET', 'tenant/products'),
  ])
  if (!warehouses.ok || !products.ok)
    return showToast(
      (!warehouses.ok && warehouses.message) || (!products.ok && products.message) || '',
      'error',
    )
  const choices = recordChoices(withoutInactive(warehouses.data))
  const lines = new TransferLines(products.data.filter(isOffered))
  const choice = (id: 'fromWarehouseId' | 'toWarehouseId', label: string, none: string, stored: string) =>
    selectField({ id, label, required: true, options: selectOptions(choices, { stored, none }) })
  const saved = await openForm<Fields, unknown>({
    title: 'التحويل بين المستودعات (Inter-Warehouse Transfer)',
    icon: 'transfer',
    size: 'modal-lg',
    pickers: [lines],
    body: html`<div class="form-grid">
        ${choice('fromWarehouseId', 'المستودع المصدر (من)', '-- اختر مستودع المصدر --', defaultSourceId)}
        ${choice('toWarehouseId', 'المستودع الوجهة (إلى)', '-- اختر مستودع الاستلام --', defaultDestId)}
        ${inputField({ id: 'date', label: 'تاريخ التحويل', type: 'date', required: true, value: getLocalToday() })}
      </div>
      <h3 class="card-title">بنود وأصناف التحويل:</h3>
      <div data-picker="transfer-lines"></div>
      ${inputField({ id: 'notes', label: 'ملاحظات / سبب التحويل', more: html`placeholder="مثال: تغذية فرع الإسكندرية بناء على طلب تشغيل أو أمر تحويل داخلي..."` })}`,
    submit: { label: 'تنفيذ التحويل بين المستودعات', busy: 'جاري تنفيذ التحويل...' },
    onOpen: (form) => {
      preventPostingByEnter(form)
      forwardScans(form, () => lines.search)
      followWarehouses(form, lines)
    },
    onSubmit: ({ fromWarehouseId, toWarehouseId, date, notes }) => {
      if (!fromWarehouseId || !toWarehouseId)
        return refusedField(
          fromWarehouseId ? 'toWarehouseId' : 'fromWarehouseId',
          'يجب تحديد مستودع المصدر ومستودع الوجهة.',
        )
      if (fromWarehouseId === toWarehouseId)
        return refusedField(
          'toWarehouseId',
          'لا يمكن التحويل إلى نفس المستودع. يرجى اختيار مستودع مختلف للوجهة.',
        )
      const { items, fault } = lines.read()
      if (fault) return fault
      const body = { fromWarehouseId, toWarehouseId, date, items, notes: notes.trim() }
      return callApi('POST', 'tenant/stock-transfers', body)
    },
    done: 'تم تنفيذ التحويل بين المستودعات وتحديث الأرصدة بنجاح.',
  })
  if (saved) await stockChanged('warehouses')
}

function followWarehouses(form: HTMLFormElement, lines: TransferLines): void {
  const source = form.elements.namedItem('fromWarehouseId') as HTMLSelectElement
  const destination = form.elements.namedItem('toWarehouseId') as HTMLSelectElement
  const day = form.elements.namedItem('date') as HTMLInputElement
  const keepApart = () => {
    // Disabled options are skipped by the arrow keys.
    for (const option of destination.options)
      option.disabled = source.value !== '' && option.value === source.value
    if (!source.value || source.value !== destination.value) return
    showToast('لا يمكن اختيار نفس مستودع المصدر كمستودع للوجهة.', 'warning')
    destination.value = ''
  }
  const loadHeld = async () => {
    const isLatest = latest(lines)
    lines.setStock(undefined, source.value !== '')
    if (!source.value || !hasWholeYear(day.value)) return
    const query = new URLSearchParams({ type: 'ISSUE', date: day.value, _t: String(Date.now()) })
    const path = `tenant/warehouses/${source.value}/voucher-products?${query}`
    const answer = await callApi<ReturnType<typeof getWarehouseVoucherProducts>>('GET', path)
    if (!isLatest()) return
    // If the stock is unknown, leave the check to the server instead of showing 0.
    if (!answer.ok) return showToast(`تعذر تحميل رصيد مستودع المصدر: ${answer.message}`, 'error')
    lines.setStock(new Map(answer.data.map(({ id, available_stock }) => [id, available_stock])))
  }
  source.addEventListener('change', () => {
    keepApart()
    void loadHeld()
  })
  day.addEventListener('change', loadHeld)
  keepApart()
  void loadHeld()
}

export const members = addMembers(withRight('inventory.transfer.create', { openStockTransferModal }))
