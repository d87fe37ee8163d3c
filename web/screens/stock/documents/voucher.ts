/** The dialogs for a stock receipt or issue of one product, saved as a draft or posted at once. */
import { ISSUE_PURPOSES, RECEIPT_PURPOSES } from '../../../../core/choices.ts'
import { numberOrZero, round } from '../../../../core/numbers.ts'
import type { WarehouseDocument } from '../../../../src/stock/documents/documents.ts'
import type { getWarehouseVoucherProducts } from '../../../../src/stock/warehouses/stock.ts'
import type { WarehouseAnswer } from '../../../../src/stock/warehouses/warehouses.ts'
import { getLocalToday, moneyText } from '../../../engines/index.ts'
import { postingButtons, preventPostingByEnter } from '../../../frame/index.ts'
import {
  type Answer,
  accepted,
  beginChoice,
  type Choice,
  callApi,
  createPicker,
  type Failure,
  forwardScans,
  html,
  inputField,
  latest,
  notice,
  openForm,
  type Picker,
  recordChoices,
  refusedField,
  render,
  selectField,
  selectOptions,
  showToast,
  suggestAmount,
  typedNumber,
} from '../../../kit/index.ts'
import { addMembers } from '../../../shell/modules.ts'
import { withRight } from '../../../shell/session.ts'
import { assertFiscalYearModifiable } from '../../fiscal/model.ts'
import { withoutInactive } from '../activeRecords.ts'
import { stockChanged } from '../changes.ts'
import { unitCell } from '../lists.ts'
import { leftOverText, newYearNote } from '../newYear.ts'
import { productOption } from '../productOption.ts'
import { takeNextScan } from '../scans.ts'
import { formatProductUnit } from '../units.ts'

type VoucherProduct = ReturnType<typeof getWarehouseVoucherProducts>[number]

interface Fields {
  warehouseId: string
  documentDate: string
  productId: string
  quantity: string
  unitCost: string
  purpose: string
  notes: string
  asDraft: boolean
}

interface Texts {
  docType: 'RECEIPT' | 'ISSUE'
  /** The field of the request that names the warehouse. */
  warehouseField: 'destinationWarehouseId' | 'sourceWarehouseId'
  title: string
  warehouse: string
  noWarehouse: string
  /** Shown in place of the products until a warehouse is chosen. */
  chooseWarehouse: string
  productHint: string
  stock: string
  noMatch: string
  quantity: string
  /** The question that the purpose answers, and its choices with the account that each one credits or debits. */
  purpose: string
  purposes: readonly Choice[]
  missing: Record<'warehouse' | 'product' | 'quantity' | 'purpose', string>
  name: string
  failure: string
}

const RECEIPT: Texts = {
  docType: 'RECEIPT',
  warehouseField: 'destinationWarehouseId',
  title: 'سند إضافة مخزنية جديد (Stock Receipt Voucher)',
  warehouse: 'المستودع المستلم (الوجهة)',
  noWarehouse: '-- اختر مستودع الاستلام أولاً --',
  chooseWarehouse: 'يرجى اختيار مستودع الاستلام أولاً لتفعيل قائمة المنتجات وعرض الأرصدة.',
  productHint: 'ابحث باسم المنتج (عربي / English) أو SKU أو الباركود...',
  stock: 'الرصيد',
  noMatch: 'لا توجد منتجات مطابقة للبحث',
  quantity: 'الكمية المستلمة',
  purpose: 'مصدر البضاعة',
  purposes: [
    { id: 'OPENING', name: `${RECEIPT_PURPOSES.OPENING} (تُضاف إلى رأس المال)` },
    { id: 'PURCHASE', name: `${RECEIPT_PURPOSES.PURCHASE} (تُسجَّل مستحقة للموردين)` },
    { id: 'GAIN', name: `${RECEIPT_PURPOSES.GAIN} (تُسجَّل ربحاً)` },
  ],
  missing: {
    warehouse: 'يرجى اختيار مستودع الاستلام (الوجهة).',
    product: 'يرجى اختيار المنتج المراد إضافته.',
    quantity: 'الكمية المستلمة يجب أن تكون أكبر من الصفر.',
    purpose: 'يرجى اختيار مصدر البضاعة، لأنه يحدد الحساب الذي تُقيَّد عليه.',
  },
  name: 'سند الإضافة المخزنية',
  failure: 'فشل حفظ سند الإضافة المخزنية.',
}

const ISSUE: Texts = {
  docType: 'ISSUE',
  warehouseField: 'sourceWarehouseId',
  title: 'سند صرف مخزني جديد (Stock Issue Voucher)',
  warehouse: 'المستودع المصدر (المنصرف منه)',
  noWarehouse: '-- اختر مستودع الصرف أولاً --',
  chooseWarehouse: 'يرجى اختيار مستودع الصرف أولاً لعرض الأصناف المتوفرة برصيد موجب.',
  productHint: 'ابحث بالاسم أو SKU أو الباركود للأصناف المتوفرة...',
  stock: 'المتاح',
  noMatch: 'لا توجد منتجات بها رصيد متاح مطابقة للبحث',
  quantity: 'الكمية المنصرفة',
  purpose: 'مصير البضاعة',
  purposes: [
    { id: 'USED', name: `${ISSUE_PURPOSES.USED} (تُسجَّل تكلفة)` },
    { id: 'LOST', name: `${ISSUE_PURPOSES.LOST} (تُسجَّل خسارة)` },
  ],
  missing: {
    warehouse: 'يرجى اختيار المستودع المصدر (المنصرف منه).',
    product: 'يرجى اختيار المنتج المراد صرفه.',
    quantity: 'الكمية المنصرفة يجب أن تكون أكبر من الصفر.',
    purpose: 'يرجى اختيار مصير البضاعة، لأنه يحدد الحساب الذي تُقيَّد عليه.',
  },
  name: 'سند الصرف المخزني',
  failure: 'فشل حفظ سند الصرف المخزني.',
}

/** Last year's stock of the product: an issue cannot take it, and a receipt probably brings it in. */
function leftStockText(product: VoucherProduct | null, docType: Texts['docType']): string {
  if (!product?.left_stock) return ''
  const left = leftOverText(product.left_stock)
  return docType === 'ISSUE'
    ? `${left}: أدخله أولاً بسند إضافة مخزنية.`
    : `${left}، والتكلفة المقترحة تكلفته فيها.`
}

/** One open dialog. */
class Voucher {
  readonly #texts: Texts
  readonly #picker: Picker<VoucherProduct>
  #form!: HTMLFormElement
  /** The request for the products of the chosen warehouse and day, and its rows once loaded. */
  #productRequest: Promise<Answer<readonly VoucherProduct[]>> = Promise.resolve(accepted([]))
  #rows: readonly VoucherProduct[] | undefined
  /** The saved draft if only its posting has failed, so that a second try does not save it again. */
  #stored: WarehouseDocument | undefined
  /** The product that the dialog was opened for. */
  #initialProductId: string | undefined
  /** Chooses that product without replacing what the user has typed since the dialog was opened. */
  readonly #fillIn = beginChoice()

  constructor(texts: Texts, productId?: string) {
    this.#texts = texts
    this.#initialProductId = productId
    this.#picker = this.#createPicker()
  }

  #createPicker(): Picker<VoucherProduct> {
    const { productHint, stock, noMatch, docType } = this.#texts
    const rows = () => this.#rows ?? this.#awaitRows()
    return createPicker<VoucherProduct>({
      id: 'productId',
      label: 'الصنف / المنتج',
      placeholder: productHint,
      noMatchText: [noMatch, docType === 'ISSUE' && newYearNote()].filter(Boolean).join('. '),
      get rows() {
        return rows()
      },
      show: (product) =>
        productOption(product, `${stock}: ${product.available_stock} ${formatProductUnit(product.unit)}`),
      findCode: (code) => this.#findCode(code),
      next: () => this.#input('quantity'),
      onChoose: (product) => this.#choose(product),
      onNextScan: (product) => takeNextScan(this.#picker, product, this.#input('quantity')),
    })
  }

  begin(form: HTMLFormElement): void {
    this.#form = form
    preventPostingByEnter(form)
    forwardScans(form, () => {
      if (this.#picker.element.isConnected) return this.#picker
      showToast(this.#texts.chooseWarehouse, 'warning')
      return undefined
    })
    for (const name of ['warehouseId', 'documentDate'])
      this.#input(name).addEventListener('change', () => this.#loadProducts())
    for (const name of ['quantity', 'unitCost', 'purpose'])
      this.#input(name)?.addEventListener('input', () => this.#showSummary())
    void this.#loadProducts()
  }

  #input(name: string): HTMLInputElement {
    return this.#form.elements.namedItem(name) as HTMLInputElement
  }

  /** Holds the picker, or the reason why no product can be chosen. */
  get #productPlace(): HTMLElement {
    return this.#form.querySelector('#voucher-product') as HTMLElement
  }

  /** The chosen product with its stock in the chosen warehouse. */
  get #product(): VoucherProduct | null {
    const { chosen, element } = this.#picker
    if (!chosen || !element.isConnected) return null
    return this.#rows?.find(({ id }) => id === chosen.id) ?? chosen
  }

  /**
   * Loads the products of the chosen warehouse and ignores answers for an earlier choice. The picker can be used
   * meanwhile and waits for the rows.
   */
  async #loadProducts(): Promise<void> {
    const isLatest = latest(this)
    this.#rows = undefined
    if (!this.#input('warehouseId').value) {
      this.#picker.choose(null)
      render(this.#productPlace, notice('warning', 'info', html`${this.#texts.chooseWarehouse}`))
      return this.#showSummary()
    }
    this.#productRequest = this.#askForProducts()
    if (!this.#picker.element.isConnected) this.#productPlace.replaceChildren(this.#picker.element)
    this.#showSummary()
    const answer = await this.#productRequest
    if (!isLatest() || !this.#form.isConnected) return
    if (answer.ok) this.#offer(answer.data)
    else render(this.#productPlace, notice('danger', 'warning', html`${answer.message}`))
  }

  /** Waits for the latest request, even if the warehouse is changed meanwhile. */
  async #awaitRows(): Promise<Answer<readonly VoucherProduct[]>> {
    const asked = this.#productRequest
    const answer = await asked
    return asked === this.#productRequest ? answer : this.#awaitRows()
  }

  #askForProducts(search = ''): Promise<Answer<VoucherProduct[]>> {
    const { docType: type } = this.#texts
    const date = this.#input('documentDate').value
    const query = new URLSearchParams({ type, search, date, _t: String(Date.now()) })
    return callApi('GET', `tenant/warehouses/${this.#input('warehouseId').value}/voucher-products?${query}`)
  }

  /** A colleague may have added the product since the list was loaded. */
  async #findCode(code: string): Promise<VoucherProduct | undefined> {
    const answer = await this.#askForProducts(code)
    const found = answer.ok
      ? answer.data.find(({ sku, barcode }) => [sku, barcode].includes(code))
      : undefined
    if (!found) showToast(answer.ok ? this.#texts.noMatch : answer.message, 'warning')
    return found
  }

  #offer(rows: readonly VoucherProduct[]): void {
    const isIssue = this.#texts.docType === 'ISSUE'
    const { chosen } = this.#picker
    this.#rows = rows
    const initialProduct = rows.find(({ id }) => id === this.#initialProductId)
    this.#initialProductId = undefined
    // The user may have searched for another product while the list was loading.
    if (initialProduct && this.#picker.isEmpty)
      this.#fillIn(this.#form, () => {
        this.#input('quantity').value = String(initialProduct.left_stock || 1)
        if (initialProduct.left_stock) this.#input('purpose').value = 'OPENING'
        this.#picker.choose(initialProduct)
      })
    if (isIssue && chosen && !rows.some(({ id }) => id === chosen.id)) {
      showToast('تم إلغاء اختيار الصنف لعدم وجود رصيد متاح في المستودع المحدد.', 'warning')
      this.#picker.choose(null)
    }
    this.#showSummary()
    if (isIssue && rows.length === 0)
      render(
        this.#stockLine,
        html`<span class="text-danger">لا توجد منتجات بها رصيد متاح في هذا المستودع للصرف.</span> ${newYearNote()}`,
      )
  }

  #choose(product: VoucherProduct | null): void {
    const cost = this.#input('unitCost')
    if (product && cost) suggestAmount(cost, numberOrZero(product.cost_price))
    this.#showSummary()
  }

  /** Tells below the product how much of it is in stock, and warns about the quantity. */
  get #stockLine(): HTMLElement {
    return this.#form.querySelector('#voucher-line') as HTMLElement
  }

  #number(name: string): number {
    return typedNumber(this.#input(name)) || 0
  }

  /** Shows the total of the voucher and the stock of the product. */
  #showSummary(): void {
    // The stock is unknown until the warehouse's products are loaded.
    const product = this.#rows ? this.#product : null
    const { docType, stock } = this.#texts
    const quantity = this.#number('quantity')
    const held = product?.available_stock ?? 0
    const isOpening = this.#input('purpose').value === 'OPENING'
    const more = isOpening && product?.left_stock ? round(quantity - product.left_stock, 4) : 0
    const isShort = docType === 'ISSUE' && product !== null && quantity > held
    render(
      this.#stockLine,
      html`${product && html`${stock}: <b>${held}</b> ${unitCell(product)}`}
        ${product && product.left_stock > 0 && html`— ${leftStockText(product, docType)}`}
        ${more > 0 && html`<span class="text-warning">ما زاد على الباقي (${more}) ليس من بضاعة السنة السابقة، ويزيد به رأس المال.</span>`}
        ${isShort && html`<span class="text-danger">الكمية المطلوبة (${quantity}) تتجاوز الرصيد المتاح بالمستودع (${held}).</span>`}`,
    )
    const invoiceHint = this.#form.querySelector<HTMLElement>('#invoice-hint')
    if (invoiceHint) invoiceHint.hidden = this.#input('purpose').value !== 'PURCHASE'
    const total = this.#form.querySelector('#voucher-total')
    if (total) render(total, html`${moneyText(quantity * this.#number('unitCost'))}`)
  }

  async save(fields: Fields): Promise<Answer<string>> {
    const { name } = this.#texts
    const { chosen } = this.#picker
    await this.#awaitRows()
    const refusal = this.#stored ? undefined : this.#refusalOf(fields, chosen)
    if (refusal) return refusal
    if (!this.#stored) {
      const made = await this.#create(fields)
      if (!made.ok) return made
      this.#stored = made.data
    }
    const { id, document_number: number } = this.#stored
    if (fields.asDraft) return accepted(`تم حفظ ${name} (${number}) كمسودة بنجاح.`)
    const posted = await callApi('POST', `tenant/warehouse-documents/${id}/post`, {})
    if (posted.ok) return accepted(`تم إنشاء وترحيل ${name} (${number}) بنجاح.`)
    this.#disableFields()
    return { ...posted, message: `تم إنشاء السند (${number}) ولكن فشل الترحيل: ${posted.message}` }
  }

  /** Also refuses a product that was chosen only while the list was loading: the user has not seen its cost. */
  #refusalOf(
    { warehouseId, quantity, unitCost, purpose, notes, asDraft }: Fields,
    chosen: VoucherProduct | null,
  ): Failure | undefined {
    const { missing, docType } = this.#texts
    if (!warehouseId) return refusedField('warehouseId', missing.warehouse)
    if (!chosen || !this.#product) return refusedField('productId', missing.product)
    if (numberOrZero(quantity) <= 0) return refusedField('quantity', missing.quantity)
    if (docType === 'RECEIPT' && numberOrZero(unitCost) < 0)
      return refusedField('unitCost', 'سعر التكلفة يجب أن يكون صفراً أو أكثر.')
    if (!purpose) return refusedField('purpose', missing.purpose)
    if (docType === 'RECEIPT') return undefined
    if (!notes.trim()) return refusedField('notes', 'يرجى توضيح سبب أو غرض الصرف.')
    const { available_stock: held } = this.#product
    if (asDraft || numberOrZero(quantity) <= held) return undefined
    return refusedField(
      'quantity',
      `الرصيد المتاح بالمستودع (${held}) غير كافٍ لصرف كمية (${quantity}). لا يسمح بالرصيد السالب. ${leftStockText(this.#product, docType)}`.trim(),
    )
  }

  async #create(fields: Fields): Promise<Answer<WarehouseDocument>> {
    const { docType, warehouseField, failure } = this.#texts
    const { warehouseId, documentDate, quantity, unitCost, purpose, notes } = fields
    const line = { productId: this.#product?.id ?? '', quantity: numberOrZero(quantity), notes }
    const answer = await callApi<WarehouseDocument>('POST', 'tenant/warehouse-documents', {
      docType,
      [warehouseField]: warehouseId,
      documentDate: documentDate || getLocalToday(),
      purpose,
      notes,
      reason: notes || 'سند إضافة مخزنية',
      items: [docType === 'RECEIPT' ? { ...line, unitCost: numberOrZero(unitCost) } : line],
    })
    return answer.ok ? answer : { ...answer, message: answer.message || failure }
  }

  /** A saved draft cannot be edited here, only posted again or left as it is. */
  #disableFields(): void {
    for (const control of this.#form.querySelectorAll<HTMLInputElement>('.modal-body :is(input, select)'))
      control.disabled = true
  }
}

async function openVoucher(texts: Texts, warehouseId = '', productId?: string): Promise<void> {
  if (!assertFiscalYearModifiable()) return
  const answer = await callApi<WarehouseAnswer[]>('GET', 'tenant/warehouses')
  if (!answer.ok) return showToast(answer.message, 'error')
  const warehouses = recordChoices(withoutInactive(answer.data))
  const isReceipt = texts === RECEIPT
  const voucher = new Voucher(texts, productId)
  const saved = await openForm<Fields, string>({
    title: texts.title,
    icon: 'plus',
    body: html`<div class="form-grid">
      ${selectField({
        id: 'warehouseId',
        label: texts.warehouse,
        required: true,
        options: selectOptions(warehouses, {
          stored: warehouses.some(({ id }) => id === warehouseId) ? warehouseId : '',
          none: texts.noWarehouse,
        }),
      })}
      ${inputField({ id: 'documentDate', label: 'تاريخ السند', type: 'date', required: true, value: getLocalToday() })}
      <div class="field field-wide"><span class="field-label">الصنف / المنتج <span class="field-mark">*</span></span>
        <div id="voucher-product"></div><p class="field-hint" id="voucher-line" role="status"></p></div>
      ${inputField({ id: 'quantity', label: texts.quantity, type: 'amount', required: true, value: 1, more: html`placeholder="مثال: 10 أو 2.5"` })}
      ${
        isReceipt &&
        html`${inputField({ id: 'unitCost', label: 'سعر التكلفة للوحدة', type: 'amount', least: 0, required: true, value: 0, more: html`placeholder="سعر التكلفة"` })}
          <p class="field-wide">إجمالي قيمة سند الإضافة: <b id="voucher-total"></b></p>`
      }
      ${selectField({
        id: 'purpose',
        label: texts.purpose,
        required: true,
        wide: isReceipt,
        options: selectOptions(texts.purposes, { stored: '' }),
      })}
      ${
        isReceipt &&
        html`<p class="field-wide text-warning" id="invoice-hint" role="status" hidden>عندما تصل الفاتورة سجّلها ثم اعكس هذا السند، وإلا سُجّلت البضاعة مرتين.</p>`
      }
      ${inputField({
        id: 'notes',
        label: isReceipt ? 'السبب / ملاحظات السند' : 'السبب / الغرض من الصرف',
        required: !isReceipt,
        wide: true,
        more: isReceipt
          ? html`placeholder="مثال: بضاعة أول مدة، تبرع، مرتجع تصنيع، تسوية مخزنية..."`
          : html`placeholder="مثال: عينات مجانية، مواد تشغيلية، استهلاك داخلي، هالك..."`,
      })}
    </div>`,
    ...postingButtons(
      'inventory.receipt.post',
      { label: 'حفظ وترحيل فوراً', busy: 'جارٍ الحفظ والترحيل...' },
      { label: 'حفظ كمسودة', busy: 'جاري الحفظ...', name: 'asDraft' },
    ),
    onOpen: (form) => voucher.begin(form),
    onSubmit: (fields) => voucher.save(fields),
  })
  if (!saved) return
  showToast(saved.data, 'success')
  await stockChanged('documents')
}

export const members = addMembers(
  withRight('inventory.receipt.create', {
    openStockReceiptModal: (warehouseId?: string, productId?: string) =>
      openVoucher(RECEIPT, warehouseId, productId),
    openStockIssueModal: (defaultSourceId?: string) => openVoucher(ISSUE, defaultSourceId),
  }),
)
