/** The dialog for a single stock move without a document: goods in, goods out, or a count. */
import { isMovable } from '../../../../core/itemTypes.ts'
import { numberOrZero, readNumber, round } from '../../../../core/numbers.ts'
import type { ProductAnswer } from '../../../../src/stock/products/products.ts'
import type { getWarehouseStock } from '../../../../src/stock/warehouses/stock.ts'
import type { WarehouseAnswer } from '../../../../src/stock/warehouses/warehouses.ts'
import { getLocalToday } from '../../../engines/index.ts'
import { preventPostingByEnter } from '../../../frame/index.ts'
import {
  type Answer,
  callApi,
  callMember,
  createPicker,
  forwardScans,
  type Html,
  hasMember,
  hasWholeYear,
  html,
  icon,
  inputField,
  latest,
  notice,
  openForm,
  type Picker,
  pickerField,
  readFields,
  recordChoices,
  refusedField,
  render,
  reportFailure,
  selectField,
  selectOptions,
  showToast,
  suspendDialog,
} from '../../../kit/index.ts'
import { addMembers } from '../../../shell/modules.ts'
import { withRight } from '../../../shell/session.ts'
import { usualWarehouse, withoutInactive } from '../activeRecords.ts'
import { stockChanged } from '../changes.ts'
import { leftOverText } from '../newYear.ts'
import { productOption } from '../productOption.ts'
import { findNewProduct, takeNextScan } from '../scans.ts'
import { formatProductUnit } from '../units.ts'

const COUNT = 'ADJUSTMENT'

const TYPES = [
  { id: 'IN', name: 'وارد للمخزن (+)' },
  { id: 'OUT', name: 'صادر من المخزن (-)' },
  { id: COUNT, name: 'تسوية جردية (تعيين رصيد محدد)' },
]

interface Fields {
  /** Missing if the company has no warehouse. */
  warehouseId: string
  productId: string
  type: string
  quantity: string
  date: string
  notes: string
}

/**
 * The last saved count. The next move starts with its warehouse, type and, if it was in the past, date, because a
 * warehouse is counted product by product.
 */
let previousCount: (Pick<Fields, 'warehouseId' | 'type'> & { earlierDay?: string | undefined }) | undefined

type HeldProduct = Pick<
  ReturnType<typeof getWarehouseStock>['items'][number],
  'product_id' | 'quantity' | 'held_on_day' | 'left_stock'
>

/** Includes archived products, so that their remaining stock can be taken out. */
async function loadGoods(): Promise<Answer<ProductAnswer[]>> {
  const answer = await callApi<ProductAnswer[]>('GET', 'tenant/products')
  return answer.ok ? { ...answer, data: answer.data.filter(isMovable) } : answer
}

/** One open dialog. */
class ManualMove {
  readonly products: Picker<ProductAnswer>
  #form!: HTMLFormElement
  /** The stock of the chosen warehouse on the chosen day, by product id, once loaded. */
  #held: ReadonlyMap<string, HeldProduct> | undefined

  constructor() {
    this.products = createPicker<ProductAnswer>({
      id: 'productId',
      placeholder: '-- اختر المنتج --',
      noMatchText: 'لا توجد منتجات مطابقة للبحث',
      required: true,
      autofocus: true,
      rows: loadGoods(),
      show: (product) => {
        const held = this.#heldOf(product)
        const figures = held === undefined ? '' : `رصيد: ${held}`
        return productOption(product, figures, product.is_active ? '' : '(مؤرشف)')
      },
      onChoose: () => this.#showStock(),
      findCode: (code) => findNewProduct(code, [], isMovable),
      next: () => this.#quantity,
      onNextScan: (product) => takeNextScan(this.products, product, this.#quantity),
    })
  }

  begin(form: HTMLFormElement): void {
    this.#form = form
    preventPostingByEnter(form)
    forwardScans(form, () => this.products)
    for (const field of form.querySelectorAll('#warehouseId, #date'))
      field.addEventListener('change', () => this.#loadHeld())
    form.addEventListener('input', () => this.#showStock())
    form.addEventListener('click', ({ target }) => {
      if ((target as Element).closest('.bring-in')) void this.#openReceipt().catch(reportFailure)
    })
    void this.#loadHeld()
  }

  get #quantity(): HTMLInputElement {
    return this.#form.elements.namedItem('quantity') as HTMLInputElement
  }

  async #loadHeld(): Promise<void> {
    const isLatest = latest(this)
    const { warehouseId, date } = readFields<Fields>(this.#form)
    this.#held = undefined
    this.#showStock()
    if (!warehouseId || !hasWholeYear(date)) return
    const path = `tenant/warehouses/${warehouseId}/stock?date=${date}&_t=${Date.now()}`
    const answer = await callApi<ReturnType<typeof getWarehouseStock>>('GET', path)
    if (!isLatest()) return
    if (!answer.ok) return showToast(`تعذر تحميل رصيد المستودع: ${answer.message}`, 'error')
    this.#held = new Map(answer.data.items.map((held) => [held.product_id, held]))
    this.#showStock()
  }

  /** A count is compared with the stock on its day, other moves with the stock of the fiscal year. */
  #heldOf({ id, stock_quantity }: ProductAnswer): number | undefined {
    if (!this.#form?.querySelector('#warehouseId')) return stock_quantity
    const figure = readFields<Fields>(this.#form).type === COUNT ? 'held_on_day' : 'quantity'
    return this.#held && (this.#held.get(id)?.[figure] ?? 0)
  }

  /** Shows the stock of the product, and for a count the change that it makes. */
  #showStock(): void {
    const { chosen } = this.products
    const held = chosen ? this.#heldOf(chosen) : undefined
    const { type, quantity: typed } = readFields<Fields>(this.#form)
    const quantity = typed.trim() ? readNumber(typed) : Number.NaN
    const unit = formatProductUnit(chosen?.unit)
    render(
      this.#form.querySelector('#move-line') as Element,
      held === undefined
        ? html``
        : html`الرصيد: ${type === COUNT && quantity >= 0 ? changeText(held, round(quantity, 4)) : html`<b><bdi>${held}</bdi></b>`} ${unit}
          ${this.#leftStockWarning(chosen)}`,
    )
  }

  /**
   * Stock left over from last year has to be brought in by a receipt, because a count would not bring its value along.
   */
  #leftStockWarning(product: ProductAnswer | null): Html | false {
    const left = this.#held?.get(product?.id ?? '')?.left_stock
    return (
      Boolean(left) &&
      html`<br><span class="text-warning">${leftOverText(left ?? 0)}. الحركة اليدوية لا تسجل قيمته في الدفاتر: أدخله بسند إضافة مخزنية.</span>
        ${hasMember('openStockReceiptModal') && html`<button type="button" class="btn btn-sm bring-in">${icon('plus')}سند إضافة مخزنية</button>`}`
    )
  }

  async #openReceipt(): Promise<void> {
    const { warehouseId, productId } = readFields<Fields>(this.#form)
    await suspendDialog(async () => callMember('openStockReceiptModal', warehouseId, productId))
    await this.#loadHeld()
  }
}

/** Such as "38 ← 36: −2". */
function changeText(before: number, after: number): Html {
  const change = round(after - before, 4)
  const sign = change < 0 ? '−' : change > 0 ? '+' : ''
  const tone = change < 0 ? 'text-danger' : 'text-success'
  return html`<bdi>${before}</bdi> ← <bdi>${after}</bdi>: <b class="${change !== 0 && tone}"><bdi>${sign}${Math.abs(change)}</bdi></b>`
}

async function openStockMoveModal(): Promise<void> {
  const answer = await callApi<WarehouseAnswer[]>('GET', 'tenant/warehouses')
  if (!answer.ok) return showToast(answer.message, 'error')
  const warehouses = withoutInactive(answer.data)
  const move = new ManualMove()
  const counted = warehouses.find(({ id }) => id === previousCount?.warehouseId)
  let sent: Fields | undefined
  const saved = await openForm<Fields, unknown>({
    title: 'تسجيل حركة مخزنية يدوية',
    icon: 'plus',
    pickers: [move.products],
    body: html`<div class="form-grid">
        ${
          warehouses.length > 0 &&
          selectField({
            id: 'warehouseId',
            label: 'المستودع',
            required: true,
            options: selectOptions(recordChoices(warehouses), {
              stored: (counted ?? usualWarehouse(warehouses))?.id,
            }),
          })
        }
        ${inputField({ id: 'date', label: 'تاريخ الحركة', type: 'date', required: true, value: previousCount?.earlierDay ?? getLocalToday() })}
      </div>
      ${pickerField({ id: 'productId', label: 'المنتج', required: true })}
      <div class="form-grid">
        ${selectField({ id: 'type', label: 'نوع الحركة', required: true, options: selectOptions(TYPES, { stored: previousCount?.type ?? 'IN' }) })}
        ${inputField({ id: 'quantity', label: 'الكمية', type: 'amount', least: 0, required: true, value: 1 })}
      </div>
      <p class="field-hint" id="move-line" role="status"></p>
      ${inputField({ id: 'notes', label: 'البيان والملاحظات', more: html`placeholder="سبب الحركة أو رقم الإذن الورقي..."` })}
      ${notice('info', 'info', html`لا تُنشئ الحركة اليدوية قيداً محاسبياً: تتغير كمية المخزون، ويبقى حساب المخزون كما هو. لقيد عجز الجرد أو زيادته، سجّل الفرق بسند صرف أو إضافة مخزنية بدلاً من التسوية الجردية.`)}`,
    submit: { label: 'تنفيذ الحركة المخزنية', busy: 'جارٍ التنفيذ...' },
    onOpen: (form) => move.begin(form),
    onSubmit: (fields) => {
      const quantity = numberOrZero(fields.quantity)
      if (quantity === 0 && fields.type !== COUNT)
        return refusedField('quantity', 'كمية الحركة المخزنية يجب أن تكون أكبر من الصفر.')
      sent = fields
      return callApi('POST', 'tenant/stock-moves', { ...fields, quantity })
    },
    done: 'تم تسجيل الحركة المخزنية وتحديث الرصيد بنجاح.',
  })
  if (!saved) return
  const earlierDay = sent && sent.date < getLocalToday() ? sent.date : undefined
  previousCount = sent?.type === COUNT ? { ...sent, earlierDay } : undefined
  await stockChanged('moves')
}

export const members = addMembers(withRight('inventory.transfer.create', { openStockMoveModal }))
