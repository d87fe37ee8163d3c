/** The dialog that writes a new invoice, with its payment, or corrects a stored one. */
import { FILE_CREDIT_NOTE_YOURSELF } from '../../../../core/einvoicing.ts'
import { computeInvoice, type InvoiceAmounts, tolerances } from '../../../../core/invoice.ts'
import { isPosted } from '../../../../core/invoiceStates.ts'
import { numberOrZero, round } from '../../../../core/numbers.ts'
import { PAYMENT_METHODS } from '../../../../core/paymentMethods.ts'
import { isolateLeftToRight } from '../../../../core/text.ts'
import type { Product } from '../../../../src/stock/products/products.ts'
import type { DraftPayment } from '../../../../src/trading/invoices/payment.ts'
import type { InvoiceAnswer } from '../../../../src/trading/invoices/reading.ts'
import {
  getCurrencyLabelAr,
  getDecimalPlaces,
  getDefaultTaxRate,
  getLocalToday,
  isEgyptCompany,
  moneyText,
} from '../../../engines/index.ts'
import { badge, roundDec } from '../../../frame/index.ts'
import { postingButtons, preventPostingByEnter } from '../../../frame/posting.ts'
import {
  approvalField,
  askToConfirm,
  callApi,
  callMember,
  cancelButton,
  createPicker,
  type FieldValues,
  forwardScans,
  type Html,
  hasMember,
  html,
  inputField,
  loadRows,
  modalHeader,
  notice,
  openForm,
  openModal,
  type Picker,
  type PickerOption,
  pickerField,
  pickFields,
  readFields,
  refused,
  refusedField,
  render,
  reportFailure,
  selectField,
  selectOptions,
  showToast,
  suspendDialog,
  typedNumber,
} from '../../../kit/index.ts'
import { noMatchText } from '../../../shell/lists.ts'
import { erpModules } from '../../../shell/modules.ts'
import { hasPermission, withRight } from '../../../shell/session.ts'
import { assertFiscalYearModifiable } from '../../fiscal/model.ts'
import { inUse } from '../../stock/inUse.ts'
import { tradeChanged } from '../changes.ts'
import { loadInvoice, taxHeading } from '../documents/invoice.ts'
import { SIDES, type Side } from '../sides.ts'
import { unpaidQuestion } from '../unpaid.ts'
import { InvoiceLines, type PreparedLine } from './lines.ts'
import {
  loadPaymentAccounts,
  onPaymentMethodChange,
  pairPaymentFields,
  paymentAccountOptions,
} from './paymentAccounts.ts'
import { createQuickSearch } from './quickSearch.ts'
import { openPurchaseTerms } from './terms.ts'

interface Texts {
  prefix: 'sinv' | 'pinv'
  title: string
  party: string
  partyHint: string
  /** The button that adds a missing party, and the `erpModules` member that it calls. */
  addParty: { text: string; call: string }
  partyId: 'customer_id' | 'supplier_id'
  warehouse: string
  noWarehouse: string
  account: string
  noAccount: string
  remaining: string
  /** The label of the party's advance payments. */
  credit: string
  noParty: string
  line: string
  posted: string
  paid: string
  draft: string
  /** The title for a stored invoice, the message after saving it, and the warning about a posted one. */
  correct: string
  corrected: string
  correction: string
  states: Record<'paid' | 'partial' | 'credit', string>
}

const TEXTS: Record<Side, Texts> = {
  sales: {
    prefix: 'sinv',
    title: 'إنشاء فاتورة مبيعات جديدة',
    party: 'العميل',
    partyHint: `ابحث بكود العميل (${isolateLeftToRight('CUST-...')}) أو الاسم (عربي / English)...`,
    addParty: { text: '+ إضافة عميل', call: 'openAddCustomerModal' },
    partyId: 'customer_id',
    warehouse: 'مخزن الصرف',
    noWarehouse: 'يرجى اختيار مخزن الصرف قبل ترحيل الفاتورة.',
    account: 'حساب التحصيل / الخزينة',
    noAccount: 'يرجى اختيار حساب التحصيل / الخزينة لإيداع الدفعة النقدية.',
    remaining: 'المتبقي على العميل',
    credit: 'رصيد لصالح العميل',
    noParty: 'اختر العميل الذي يُقيد عليه المتبقي، أو سجّل سداد الفاتورة كاملة.',
    line: 'بند مبيعات',
    posted: 'تم حفظ وترحيل فاتورة المبيعات',
    paid: ' وسداد دفعة بقيمة ',
    draft: 'تم حفظ فاتورة المبيعات كمسودة بنجاح.',
    correct: 'تعديل فاتورة مبيعات',
    corrected: 'تم حفظ تعديلات فاتورة المبيعات بنجاح.',
    correction: 'حفظ التعديلات سيقوم بضبط رصيد العميل وتسوية حركات المخزون تلقائياً.',
    states: {
      paid: 'مدفوعة بالكامل (Fully Paid)',
      partial: 'مدفوعة جزئياً (Partially Paid)',
      credit: 'غير مدفوعة / آجلة (Credit Sale)',
    },
  },
  purchases: {
    prefix: 'pinv',
    title: 'إنشاء فاتورة مشتريات جديدة',
    party: 'المورد',
    partyHint: 'ابحث بكود المورد أو الاسم (عربي / English)...',
    addParty: { text: '+ إضافة مورد', call: 'openAddSupplierModal' },
    partyId: 'supplier_id',
    warehouse: 'مخزن الاستلام',
    noWarehouse: 'يرجى اختيار مخزن الاستلام قبل ترحيل الفاتورة.',
    account: 'حساب الصرف / الخزينة',
    noAccount: 'يرجى اختيار حساب الصرف / الخزينة لسداد الدفعة للمورد.',
    remaining: 'المتبقي للمورد',
    credit: 'رصيد لنا لدى المورد',
    noParty: 'اختر المورد الذي يُقيد له المتبقي، أو سجّل سداد الفاتورة كاملة.',
    line: 'بند مشتريات',
    posted: 'تم حفظ وترحيل فاتورة المشتريات',
    paid: ' وإثبات السداد بقيمة ',
    draft: 'تم حفظ مسودة فاتورة المشتريات بنجاح.',
    correct: 'تصحيح فاتورة مشتريات',
    corrected: 'تم تصحيح فاتورة المشتريات بنجاح.',
    correction:
      'إذا غيّرت ما قُيد منها، تُلغى وتحل محلها فاتورة جديدة برقم جديد، وينتقل إليها ما سُدد، حتى لو بيعت بضاعتها.',
    states: {
      paid: 'مسددة بالكامل (Fully Paid)',
      partial: 'مسددة جزئياً (Partially Paid)',
      credit: 'غير مسددة / آجلة (Credit Purchase)',
    },
  },
}

interface Party {
  id: string
  code: string
  name: string
  phone?: string | null
  tax_number?: string | null
  national_id?: string | null
  balance?: number
  /** The total open amount. Below 0 it is what the party has paid in advance. */
  owed?: number
}

export function partyOption({
  id,
  name,
  code,
  phone,
  tax_number,
  national_id,
  balance,
}: Party): PickerOption {
  const note = phone && `هاتف: ${phone}`
  const figures = balance === undefined ? '' : `رصيد: ${moneyText(balance)}`
  const numbers = [phone, tax_number, national_id]
  return { id, name, code, numbers, note, figures, about: [code, note, figures].filter(Boolean).join(' | ') }
}

interface Warehouse {
  id: string
  name: string
  code: string
  is_default: number
  is_active: number
}

interface Fields {
  party: string
  warehouse_id: string
  invoice_date: string
  due_date: string
  tax_inclusive: boolean
  discount_type: string
  discount: string
  freight_amount: string
  customs_amount: string
  paid_amount: string
  payment_method: string
  account_id: string
  payment_reference: string
  notes: string
  managerPassword: string
  asDraft: boolean
  /** Exists once the server has asked on which day to undo the wrong document. */
  cancellation_date?: string
}

/** Initial values that another screen provides for a new invoice. */
export interface PreparedInvoice {
  supplierId?: string
  warehouseId?: string
  lines?: readonly PreparedLine[]
}

interface Lists {
  parties: Party[]
  products: Product[]
  warehouses: readonly Warehouse[]
}

/** Loads what the form offers. A stored invoice keeps its product and warehouse even if they are no longer in use. */
async function loadLists(side: Side, stored?: InvoiceAnswer): Promise<Lists> {
  const [parties, products, warehouses] = await Promise.all([
    loadRows<Party>(SIDES[side].paths.parties),
    loadRows<Product>('products'),
    loadRows<Warehouse>('warehouses'),
  ])
  const goods = stored?.lines.map(({ product_id }) => product_id) ?? []
  return {
    parties,
    products: inUse(products, ...goods),
    warehouses: inUse(warehouses, stored?.warehouse_id),
  }
}

/** One open dialog with its fields, lines and totals. */
class InvoiceEditor {
  readonly #side: Side
  readonly #texts: Texts
  readonly #lists: Lists
  readonly #stored: InvoiceAnswer | undefined
  readonly #lines: InvoiceLines
  readonly #party: Picker<Party>
  #form!: HTMLFormElement
  /** The fields of a stored invoice as the form showed them first, to detect whether anything was changed. */
  #initialState = ''
  #amounts!: InvoiceAmounts
  /** The full amount as last filled in by "pay all". It follows the total until the user types another amount. */
  #proposedPayment: string | undefined

  constructor(side: Side, lists: Lists, stored?: InvoiceAnswer, prepared: PreparedInvoice = {}) {
    this.#side = side
    this.#texts = TEXTS[side]
    this.#lists = lists
    this.#stored = stored
    this.#lines = new InvoiceLines(side, lists.products, stored?.lines)
    const { prefix, party, partyHint, partyId } = this.#texts
    const id = stored?.[partyId] ?? prepared.supplierId
    const name = String(stored?.[side === 'sales' ? 'customer_name' : 'supplier_name'] ?? '')
    this.#party = createPicker<Party>({
      id: prefix === 'sinv' ? 'sinv-cust' : 'pinv-sup',
      name: 'party',
      label: party,
      placeholder: partyHint,
      required: this.#hasParty,
      noMatchText: noMatchText(side === 'sales' ? 'customers' : 'suppliers'),
      rows: lists.parties,
      show: partyOption,
      chosen: lists.parties.find((one) => one.id === id) ?? null,
      stored: id ? { id: String(id), name } : null,
      onChoose: () => this.#compute(),
    })
    for (const { productId, ...line } of prepared.lines ?? []) {
      const product = lists.products.find((one) => one.id === productId)
      if (product) this.#lines.add(product, line)
    }
  }

  /** An invoice that names a party must keep one, so that a correction cannot drop that party's debt. */
  get #hasParty(): boolean {
    return Boolean(this.#stored?.[this.#texts.partyId])
  }

  /** Posted invoices are paid by vouchers instead. */
  get #isPaidHere(): boolean {
    return !this.#stored || !isPosted(this.#stored)
  }

  async open(warehouseId?: string): Promise<void> {
    const { title, correct } = this.#texts
    const { id, invoice_number } = this.#stored ?? {}
    const accounts = this.#isPaidHere ? paymentAccountOptions(await loadPaymentAccounts()) : html``
    const search = createQuickSearch(this.#side, this.#lists.products, (product) => this.#lines.add(product))
    let sent: Fields | undefined
    const saved = await openForm<Fields & FieldValues<Fields>, InvoiceAnswer>({
      title: id ? `${correct} (${invoice_number})` : title,
      sign: id ? 'edit' : 'plus',
      size: 'modal-xl',
      body: html`${this.#head(warehouseId)}${this.#sums()}${this.#isPaidHere && this.#payment(accounts)}${id && this.#correction()}`,
      pickers: [this.#party, search, this.#lines],
      ...(id
        ? { submit: { label: 'حفظ تعديلات الفاتورة', busy: 'جاري الحفظ...' } }
        : postingButtons(
            SIDES[this.#side].keys.post,
            { label: 'حفظ وترحيل الفاتورة', busy: 'جارٍ الحفظ والترحيل...' },
            { label: 'حفظ كمسودة', busy: 'جاري الحفظ...', name: 'asDraft' },
          )),
      onOpen: (form) => {
        forwardScans(form, () => search)
        this.#begin(form)
      },
      onSubmit: (fields) => {
        sent = fields
        return this.#send(fields)
      },
    })
    if (saved && sent) await this.#finish(sent)
  }

  #head(warehouseId?: string): Html {
    const { prefix, party, addParty, warehouse } = this.#texts
    const { warehouses } = this.#lists
    const invoice = this.#stored
    const usual =
      warehouses.find(({ is_default }) => is_default) ?? (warehouses.length === 1 ? warehouses[0] : undefined)
    const chosen = warehouseId ?? invoice?.warehouse_id ?? usual?.id
    const places = warehouses.map(({ id, name, code }) => ({ id, name: `${name} (${code})` }))
    return html`<div class="invoice-head">
        <div>${pickerField({ id: this.#party.id, label: party, required: this.#hasParty })}
          ${!invoice && hasMember(addParty.call) && html`<button type="button" class="btn btn-sm btn-quiet add-party">${addParty.text}</button>`}</div>
        ${selectField({
          id: 'warehouse_id',
          label: warehouse,
          options: selectOptions(places, {
            stored: chosen,
            storedName: invoice?.warehouse_name ?? undefined,
            none: `-- اختر ${warehouse} --`,
          }),
        })}
        ${inputField({ id: 'invoice_date', label: 'تاريخ الفاتورة', type: 'date', required: true, value: invoice?.invoice_date ?? getLocalToday() })}
        ${inputField({ id: 'due_date', label: 'تاريخ الاستحقاق', type: 'date', value: invoice?.due_date })}
      </div>
      ${pickerField({
        id: `${prefix}-product-search`,
        label: 'إضافة سريعة للأصناف (بحث باسم الصنف عربي / English، كود SKU، أو قارئ الباركود)',
        hint: 'يدعم قارئ الباركود المباشر أو الكتابة والضغط على Enter',
      })}
      <div data-picker="lines"></div>`
  }

  #sums(): Html {
    const invoice = this.#stored
    const ofLines = (invoice?.lines ?? []).reduce((sum, line) => sum + numberOrZero(line.discount_amount), 0)
    const discount = invoice ? Math.max(0, roundDec(numberOrZero(invoice.discount_amount) - ofLines)) : 0
    const charge = (id: 'freight_amount' | 'customs_amount', label: string) =>
      inputField({ id, label, type: 'amount', least: 0, value: invoice?.[id] ?? 0 })
    return html`<div class="invoice-terms">
        ${
          this.#side === 'sales'
            ? html`<label class="check"><input type="checkbox" name="tax_inclusive" ${invoice?.tax_inclusive && html`checked`}>
              <span>الأسعار شاملة ضريبة القيمة المضافة (Tax Inclusive Mode)</span></label>`
            : html`${charge('freight_amount', 'مصاريف الشحن')}${charge('customs_amount', 'الجمارك')}`
        }
        ${badge('خصم قبل الضريبة (VAT-Exclusive)')}
        ${selectField({
          id: 'discount_type',
          label: 'خصم إضافي على الفاتورة',
          options: selectOptions(
            [
              { id: 'FIXED', name: getCurrencyLabelAr() },
              { id: 'PERCENT', name: '%' },
            ],
            { stored: 'FIXED' },
          ),
        })}
        ${inputField({ id: 'discount', label: 'قيمة الخصم', type: 'amount', least: 0, value: discount.toFixed(getDecimalPlaces()) })}
      </div>
      <div class="invoice-sums" role="status"></div>
      <p class="field-hint invoice-formula"></p>`
  }

  #payment(accounts: Html): Html {
    const { prefix, account } = this.#texts
    const { amount = 0, payment_method = 'CASH', reference } = this.#stored?.kept_payment ?? {}
    return html`<fieldset class="invoice-pay">
      <legend>بيانات السداد والدفع الفوري (Integrated Payment) <span class="pay-state"></span></legend>
      ${inputField({ id: 'paid_amount', label: `المبلغ المدفوع الآن (${getCurrencyLabelAr()})`, type: 'amount', least: 0, value: amount.toFixed(getDecimalPlaces()) })}
      <button type="button" class="btn pay-all">كامل المبلغ</button>
      ${selectField({ id: 'payment_method', label: 'طريقة الدفع', options: selectOptions(PAYMENT_METHODS, { stored: payment_method }) })}
      <div class="field"><label class="field-label" for="${prefix}-payment-account-id">${account} (مطلوب عند السداد)</label>
        <select class="input" id="${prefix}-payment-account-id" name="account_id">${accounts}</select></div>
      ${inputField({ id: 'payment_reference', label: 'رقم المرجع / الشيك (اختياري)', value: reference, more: html`placeholder="مثال: رقم الحوالة أو الشيك..."` })}
    </fieldset>`
  }

  #correction(): Html {
    const stored = this.#stored as InvoiceAnswer
    const { paid_amount, notes } = stored
    return html`${
      isPosted(stored) &&
      notice(
        'warning',
        'warning',
        html`<b>تنبيه مالي ومخزني:</b> هذه الفاتورة مرحلة. ${this.#texts.correction}
          ${paid_amount > 0 && html`<br>المبالغ المسددة حتى الآن: <b>${moneyText(paid_amount)}</b>. لا يمكن تقليل إجمالي الفاتورة عن هذا المبلغ دون تعديل سندات ${this.#side === 'sales' ? 'القبض' : 'الصرف'} أولاً، ويُعدّل السند بإلغائه وتسجيل سند جديد.`}`,
      )
    }
      <div class="form-grid">
        ${inputField({ id: 'notes', label: 'البيان والملاحظات', value: notes })}
        ${approvalField({
          label: 'كلمة مرور المدير لحماية التعديل (إذا تم تفعيل الحماية)',
          required: false,
          more: html`placeholder="أدخل كلمة مرور المدير للمتابعة..."`,
        })}
      </div>`
  }

  #begin(form: HTMLFormElement): void {
    this.#form = form
    this.#lines.onChange = () => this.#compute()
    form.addEventListener('input', ({ target }) => {
      if (!(target as Element).closest('.invoice-lines')) this.#compute()
    })
    preventPostingByEnter(form)
    const method = form.querySelector<HTMLSelectElement>('[name=payment_method]')
    const accountsId = `${this.#texts.prefix}-payment-account-id`
    if (method) pairPaymentFields(method, accountsId)
    onPaymentMethodChange(method, accountsId)
    const kept = this.#stored?.kept_payment
    if (method && kept) this.#input('account_id').value = kept.account_id
    this.#initialState = this.#serialize()
    form
      .querySelector('.add-party')
      ?.addEventListener('click', () => void this.#addParty().catch(reportFailure))
    form.querySelector('.pay-all')?.addEventListener('click', () => {
      this.#payAll()
      this.#compute()
    })
    this.#compute()
  }

  /** Opens the dialog for a new party on top, with the name that was searched for, and chooses the new party. */
  async #addParty(): Promise<void> {
    const field = this.#form.querySelector<HTMLInputElement>(`#${this.#party.id}`)
    const name = this.#party.chosen ? '' : field?.value
    const added = await suspendDialog(async () => callMember(this.#texts.addParty.call, name))
    if (!added) return
    this.#lists.parties.push(added as Party)
    this.#party.choose(added as Party)
  }

  #serialize(): string {
    const { managerPassword, ...fields } = readFields<Fields & FieldValues<Fields>>(this.#form)
    return JSON.stringify([fields, this.#lines.read()])
  }

  #input(name: keyof Fields): HTMLInputElement {
    return this.#form.elements.namedItem(name) as HTMLInputElement
  }

  /** Computes the totals by the same rules as the server. */
  #compute(): void {
    const amountIn = (name: keyof Fields) => typedNumber(this.#input(name)) || 0
    const type = this.#input('discount_type').value
    const discount = amountIn('discount')
    this.#amounts = computeInvoice({
      lines: this.#lines.amounts(),
      invoiceDiscountType: type,
      invoiceDiscountRate: type === 'PERCENT' ? discount : 0,
      invoiceDiscount: discount,
      taxInclusive: this.#containsTax(),
      freightAmount: this.#side === 'sales' ? 0 : amountIn('freight_amount'),
      customsAmount: this.#side === 'sales' ? 0 : amountIn('customs_amount'),
      defaultTaxRate: getDefaultTaxRate(),
      decimals: getDecimalPlaces(),
    })
    this.#lines.showTotals(this.#amounts.lines)
    if (this.#proposedPayment && this.#input('paid_amount').value === this.#proposedPayment) this.#payAll()
    const paid = this.#isPaidHere ? amountIn('paid_amount') : numberOrZero(this.#stored?.paid_amount)
    this.#showSums(paid)
  }

  /** Fills in the whole amount less what the party has paid in advance. */
  #payAll(): void {
    const owed = Math.max(0, roundDec(this.#amounts.totalAmount - this.#credit))
    this.#proposedPayment = owed.toFixed(getDecimalPlaces())
    this.#input('paid_amount').value = this.#proposedPayment
  }

  get #credit(): number {
    return Math.max(0, -numberOrZero(this.#party.chosen?.owed))
  }

  #containsTax(): boolean {
    return this.#side === 'sales' && this.#input('tax_inclusive').checked
  }

  #showSums(paid: number): void {
    const { grossSubtotal, totalDiscounts, netTaxableAmount, taxAmount, landedCharges, totalAmount, lines } =
      this.#amounts
    const containsTax = this.#containsTax()
    const net = containsTax ? netTaxableAmount - taxAmount : netTaxableAmount
    const rate = net > 0 ? round((taxAmount / net) * 100, 1) : (lines[0]?.taxRate ?? 0)
    const sum = (label: string, value: string, look = '') =>
      html`<div class="${look}"><span>${label}</span><b>${value}</b></div>`
    const left = Math.max(0, roundDec(totalAmount - paid))
    render(
      this.#form.querySelector('.invoice-sums') as Element,
      html`${sum('1. الإجمالي قبل الخصم', moneyText(grossSubtotal))}
        ${sum('2. إجمالي الخصم الممنوح', moneyText(totalDiscounts))}
        ${sum('3. الوعاء بعد الخصم', moneyText(netTaxableAmount))}
        ${sum('4. نسبة الضريبة VAT', `${rate}%`)}
        ${sum(taxHeading(containsTax), moneyText(taxAmount))}
        ${this.#side === 'purchases' && sum('شحن وجمارك', moneyText(landedCharges))}
        ${sum('6. صافي الفاتورة', moneyText(totalAmount), 'invoice-total')}
        ${sum(`7. المبلغ ${this.#stored ? 'المسدد' : 'المدفوع'}`, moneyText(paid))}
        ${sum(`8. ${this.#stored ? 'المتبقي المطلوب' : this.#texts.remaining}`, moneyText(left))}`,
    )
    const formula = this.#form.querySelector('.invoice-formula') as Element
    formula.textContent = formulaOf(this.#side, containsTax)
    const state = this.#form.querySelector('.pay-state')
    const credit = this.#credit > 0 && badge(`${this.#texts.credit}: ${moneyText(this.#credit)}`, 'success')
    if (state) render(state, html`${this.#payState(paid, totalAmount)} ${credit}`)
  }

  #payState(paid: number, total: number): Html {
    const { states } = this.#texts
    if (total > 0 && paid >= total - tolerances(getDecimalPlaces()).same) return badge(states.paid, 'success')
    return paid > 0 && paid < total ? badge(states.partial, 'warning') : badge(states.credit, 'info')
  }

  #unpaid(paidHere: number): number {
    return this.#amounts.totalAmount - (this.#isPaidHere ? paidHere : numberOrZero(this.#stored?.paid_amount))
  }

  #raisesDebt(): boolean {
    return (
      !this.#isPaidHere && roundDec(this.#amounts.totalAmount - numberOrZero(this.#stored?.total_amount)) > 0
    )
  }

  async #send(fields: Fields) {
    const { prefix, noWarehouse, noAccount, partyId, line: unnamed, noParty } = this.#texts
    const isNew = !this.#stored
    const posts = isNew && !fields.asDraft
    const paid = this.#isPaidHere ? numberOrZero(fields.paid_amount) : 0
    if (posts && !fields.warehouse_id && this.#lists.warehouses.length > 0)
      return refusedField('warehouse_id', noWarehouse)
    if (paid > 0 && !fields.account_id) return refusedField(`${prefix}-payment-account-id`, noAccount)
    if (this.#lines.count === 0) return refused('يجب إضافة بند واحد على الأقل بالفاتورة')
    const empty = this.#lines.findWithoutQuantity()
    if (empty) return refused(`أدخل كمية البند رقم ${empty}، أو احذف السطر.`)
    const question =
      (posts || this.#raisesDebt()) && unpaidQuestion(this.#side, fields.party, this.#unpaid(paid))
    if (question && !(await askToConfirm(question))) return refusedField(this.#party.id, noParty)

    const isRate = fields.discount_type === 'PERCENT'
    const body = {
      warehouse_id: fields.warehouse_id || null,
      [partyId]: fields.party,
      invoice_date: fields.invoice_date,
      due_date: fields.due_date,
      discount_amount: isRate ? this.#amounts.invoiceDiscount : numberOrZero(fields.discount),
      discount_type: fields.discount_type,
      discount_rate: isRate ? numberOrZero(fields.discount) : 0,
      ...(this.#side === 'sales'
        ? { tax_inclusive: fields.tax_inclusive }
        : {
            freight_amount: numberOrZero(fields.freight_amount),
            customs_amount: numberOrZero(fields.customs_amount),
          }),
      items: this.#lines
        .read()
        .map((line) => ({ ...line, description: line.description || (isNew ? unnamed : '') })),
    }
    // A draft keeps its payment until it is posted.
    const draft_payment = paid > 0 ? paymentIn(fields, paid) : null
    const path = `tenant/${SIDES[this.#side].paths.invoices}`
    if (this.#stored) {
      const { notes, managerPassword: password } = fields
      return callApi<InvoiceAnswer>('PUT', `${path}/${this.#stored.id}`, {
        ...body,
        ...(this.#isPaidHere ? { draft_payment } : {}),
        notes,
        cancellation_date: fields.cancellation_date,
        asRead: invoiceAsRead(this.#stored),
        managerApproval: { password },
        isUnchanged: this.#serialize() === this.#initialState,
      })
    }
    return callApi<InvoiceAnswer>('POST', path, {
      ...body,
      auto_post: posts,
      ...(posts ? {} : { draft_payment }),
      paid_amount: posts ? paid : 0,
      payment_method: fields.payment_method,
      account_id: fields.account_id || null,
      payment_reference: fields.payment_reference.trim(),
    })
  }

  async #finish({ asDraft, paid_amount }: Fields): Promise<void> {
    const { posted, paid, draft, corrected } = this.#texts
    const { mutation } = SIDES[this.#side]
    const amount = numberOrZero(paid_amount)
    if (this.#stored) {
      showToast(corrected, 'success')
      return tradeChanged(this.#side, 'invoices', mutation('invoice', 'edit'))
    }
    if (!asDraft) {
      showToast(`${posted}${amount > 0 ? `${paid}${moneyText(amount)}` : ''} بنجاح!`, 'success')
      return tradeChanged(this.#side, 'invoices', mutation('invoice', 'create'))
    }
    showToast(draft, 'success')
    if (amount > 0)
      showToast(
        `حُفظ المبلغ المدفوع (${moneyText(amount)}) مع المسودة: يُسجل السداد عند ترحيل الفاتورة.`,
        'info',
      )
    erpModules._monthlyAnalyticsCache = null
    await tradeChanged(this.#side, 'invoices', null)
  }
}

const paymentIn = (
  { payment_method, account_id, payment_reference }: Fields,
  amount: number,
): DraftPayment => ({ amount, payment_method, account_id, reference: payment_reference.trim() })

/** Explains how the figures add up. Prices that include tax already contain it. */
function formulaOf(side: Side, containsTax: boolean): string {
  const tax = containsTax ? '' : ' + الضريبة بعد الخصم'
  const charges = side === 'purchases' ? ' + الشحن والجمارك' : ''
  return `(المعادلة: الإجمالي قبل الخصم - الخصم${tax}${charges} = صافي الفاتورة)`
}

/**
 * What a correction overwrites, for the server to compare with the stored invoice. Payments made meanwhile are no
 * conflict. A draft also compares its status, because a posted invoice no longer takes the payment typed here.
 */
export const invoiceAsRead = (invoice: InvoiceAnswer): object => ({
  ...(invoice.status === 'DRAFT' && pickFields(invoice, 'status')),
  ...pickFields(
    invoice,
    'customer_id',
    'supplier_id',
    'warehouse_id',
    'invoice_date',
    'due_date',
    'notes',
    'discount_amount',
    'tax_inclusive',
    'freight_amount',
    'customs_amount',
    'draft_payment',
  ),
  lines: invoice.lines.map((line) => ({
    ...pickFields(
      line,
      'product_id',
      'description',
      'quantity',
      'unit',
      'conversion_factor',
      'unit_price',
      'unit_cost',
      'discount_rate',
      'tax_rate',
    ),
  })),
})

async function openNew(side: Side, prepared?: PreparedInvoice): Promise<void> {
  if (!assertFiscalYearModifiable()) return
  await new InvoiceEditor(side, await loadLists(side), undefined, prepared).open(prepared?.warehouseId)
}

const ACCEPTED_INVOICE_NOTICE = html`<b>تنبيه قانوني:</b> هذه الفاتورة تم إرسالها واعتمادها رسمياً في منظومة الفاتورة الإلكترونية لمصلحة الضرائب المصرية (ETA).<br>
  طبقاً للوائح والقوانين الضريبية المصرية، لا يجوز تعديل الفواتير المعتمدة مباشرة. لمعالجة أي فروقات أو مرتجعات، يجب إصدار <b>إشعار دائن (Credit Note)</b> أو <b>إشعار مدين (Debit Note)</b>. ${FILE_CREDIT_NOTE_YOURSELF}`

function explain(title: string, text: Html): void {
  void openModal(
    html`${modalHeader({ title, sign: 'warning' })}<div class="modal-body">${notice('danger', 'warning', text)}</div>
      <footer class="modal-footer">${cancelButton('إغلاق')}</footer>`,
    'modal-md',
  )
}

async function openStored(side: Side, id: string): Promise<void> {
  if (!assertFiscalYearModifiable()) return
  const invoice = await loadInvoice(side, id)
  if (!invoice) return
  if (isEgyptCompany() && invoice.eta_status === 'VALID')
    return explain('قيود التعديل الضريبي', ACCEPTED_INVOICE_NOTICE)
  const { cancel, post } = SIDES[side].keys
  // Every other change of a posted purchase cancels it and posts a new one, which needs both rights.
  if (side === 'purchases' && isPosted(invoice) && !(hasPermission(cancel) && hasPermission(post)))
    return openPurchaseTerms(invoice, invoiceAsRead(invoice))
  await new InvoiceEditor(side, await loadLists(side, invoice), invoice).open()
}

Object.assign(
  erpModules,
  withRight(SIDES.sales.keys.create, { openCreateSalesInvoiceModal: () => openNew('sales') }),
  withRight(SIDES.purchases.keys.create, {
    openCreatePurchaseInvoiceModal: (prepared?: PreparedInvoice) => openNew('purchases', prepared),
  }),
  withRight('sales.invoice.edit', { openEditSalesInvoiceModal: (id: string) => openStored('sales', id) }),
  withRight('purchasing.invoice.edit', {
    openEditPurchaseInvoiceModal: (id: string) => openStored('purchases', id),
  }),
)
