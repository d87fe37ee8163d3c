/** The dialog that writes a new invoice, with its payment, or corrects a stored one. */
import { FILE_CREDIT_NOTE_YOURSELF } from '../../../../core/einvoicing.ts'
import { computeInvoice, type InvoiceAmounts, tolerances } from '../../../../core/invoice.ts'
import { isPosted } from '../../../../core/invoiceStates.ts'
import { numberOrZero, round } from '../../../../core/numbers.ts'
import type { Product } from '../../../../src/stock/products/products.ts'
import type { DraftPayment } from '../../../../src/trading/invoices/payment.ts'
import type { InvoiceAnswer } from '../../../../src/trading/invoices/reading.ts'
import {
  getDecimalPlaces,
  getDefaultTaxRate,
  getLocalToday,
  isEgyptCompany,
  moneyText,
} from '../../../engines/index.ts'
import { badge, roundDec, totalFigure } from '../../../frame/index.ts'
import { postingButtons, preventPostingByEnter } from '../../../frame/posting.ts'
import {
  askToConfirm,
  callApi,
  callMember,
  cancelButton,
  createPicker,
  type Failure,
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
  pickerField,
  readFields,
  recordChoices,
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
import { noMatchText } from '../../../shell/listRights.ts'
import { addMembers, erpModules } from '../../../shell/modules.ts'
import { hasPermission, withRight } from '../../../shell/session.ts'
import { assertFiscalYearModifiable } from '../../fiscal/model.ts'
import { usualWarehouse, withoutInactive } from '../../stock/activeRecords.ts'
import { tradeChanged } from '../changes.ts'
import { loadInvoice, taxHeading } from '../documents/invoice.ts'
import { returnedOf } from '../lists/state.ts'
import { type Party, partyOption } from '../partyOption.ts'
import { SIDES, type Side } from '../sides.ts'
import { unpaidQuestion } from '../unpaid.ts'
import { invoiceAsRead } from './asRead.ts'
import { amountFields, correctionFields, paymentFields } from './fields.ts'
import { InvoiceLines, type PreparedLine } from './lines.ts'
import {
  loadPaymentAccounts,
  onPaymentMethodChange,
  pairPaymentFields,
  paymentAccountOptions,
} from './paymentAccounts.ts'
import { createQuickSearch } from './quickSearch.ts'
import { openPurchaseTerms } from './terms.ts'
import { INVOICES } from './texts.ts'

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
    products: withoutInactive(products, ...goods),
    warehouses: withoutInactive(warehouses, stored?.warehouse_id),
  }
}

/** One open dialog with its fields, lines and totals. */
class InvoiceEditor {
  readonly #side: Side
  readonly #texts: (typeof INVOICES)[Side]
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
    this.#texts = INVOICES[side]
    this.#lists = lists
    this.#stored = stored
    this.#lines = new InvoiceLines(side, lists.products, stored?.lines)
    const { prefix, party, partyHint, partyId } = this.#texts
    const id = stored?.[partyId] ?? prepared.supplierId
    const name = stored?.[`${SIDES[side].party}_name`] ?? ''
    this.#party = createPicker<Party>({
      id: prefix === 'sinv' ? 'sinv-cust' : 'pinv-sup',
      name: 'party',
      label: party,
      placeholder: partyHint,
      required: this.#requiresParty,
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
  get #requiresParty(): boolean {
    return Boolean(this.#stored?.[this.#texts.partyId])
  }

  /** Posted invoices are paid by vouchers instead. */
  get #isPaidHere(): boolean {
    return !this.#stored || !isPosted(this.#stored)
  }

  async open(warehouseId?: string): Promise<void> {
    const { title, correctionTitle } = this.#texts
    const side = this.#side
    const stored = this.#stored
    const payment =
      this.#isPaidHere && paymentFields(side, paymentAccountOptions(await loadPaymentAccounts()), stored)
    const search = createQuickSearch(side, this.#lists.products, (product) => this.#lines.add(product))
    let sent: Fields | undefined
    const saved = await openForm<Fields & FieldValues<Fields>, InvoiceAnswer>({
      title: stored ? `${correctionTitle} (${stored.invoice_number})` : title,
      icon: stored ? 'edit' : 'plus',
      size: 'modal-xl',
      body: html`${this.#head(warehouseId)}${amountFields(side, stored)}${payment}${stored && correctionFields(side, stored)}`,
      pickers: [this.#party, search, this.#lines],
      ...(stored
        ? { submit: { label: 'حفظ تعديلات الفاتورة', busy: 'جاري الحفظ...' } }
        : postingButtons(
            SIDES[side].keys.post,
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
    const chosen = warehouseId ?? invoice?.warehouse_id ?? usualWarehouse(warehouses)?.id
    return html`<div class="invoice-head">
        <div>${pickerField({ id: this.#party.id, label: party, required: this.#requiresParty })}
          ${!invoice && hasMember(addParty.call) && html`<button type="button" class="btn btn-sm btn-quiet add-party">${addParty.text}</button>`}</div>
        ${selectField({
          id: 'warehouse_id',
          label: warehouse,
          options: selectOptions(recordChoices(warehouses), {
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
    this.#lists.parties.push(added)
    this.#party.choose(added)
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
    const returned = this.#stored ? returnedOf(this.#stored) : 0
    const left = Math.max(0, roundDec(totalAmount - paid - returned))
    render(
      this.#form.querySelector('.invoice-sums') as Element,
      html`${totalFigure('1. الإجمالي قبل الخصم', moneyText(grossSubtotal))}
        ${totalFigure('2. إجمالي الخصم الممنوح', moneyText(totalDiscounts))}
        ${totalFigure('3. الوعاء بعد الخصم', moneyText(netTaxableAmount))}
        ${totalFigure('4. نسبة الضريبة VAT', `${rate}%`)}
        ${totalFigure(taxHeading(containsTax), moneyText(taxAmount))}
        ${this.#side === 'purchases' && totalFigure('شحن وجمارك', moneyText(landedCharges))}
        ${totalFigure('6. صافي الفاتورة', moneyText(totalAmount), 'invoice-total')}
        ${totalFigure(`7. المبلغ ${this.#stored ? 'المسدد' : 'المدفوع'}`, moneyText(paid))}
        ${totalFigure(`8. ${this.#stored ? 'المتبقي المطلوب' : this.#texts.remaining}`, moneyText(left))}`,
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
    return paid > 0 && paid < total ? badge(states.partial, 'warning') : badge(states.unpaid, 'info')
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
    const paid = this.#isPaidHere ? numberOrZero(fields.paid_amount) : 0
    const refusal = await this.#findRefusal(fields, paid)
    if (refusal) return refusal
    const content = this.#contentOf(fields)
    // A draft keeps its payment until it is posted.
    const draft_payment = paid > 0 ? paymentIn(fields, paid) : null
    const path = `tenant/${SIDES[this.#side].paths.invoices}`
    if (this.#stored)
      return callApi<InvoiceAnswer>('PUT', `${path}/${this.#stored.id}`, {
        ...content,
        ...(this.#isPaidHere ? { draft_payment } : {}),
        notes: fields.notes,
        cancellation_date: fields.cancellation_date,
        asRead: invoiceAsRead(this.#stored),
        managerApproval: { password: fields.managerPassword },
        isUnchanged: this.#serialize() === this.#initialState,
      })
    return callApi<InvoiceAnswer>('POST', path, {
      ...content,
      auto_post: !fields.asDraft,
      ...(fields.asDraft ? { draft_payment } : {}),
      paid_amount: fields.asDraft ? 0 : paid,
      payment_method: fields.payment_method,
      account_id: fields.account_id || null,
      payment_reference: fields.payment_reference.trim(),
    })
  }

  /** Checks the form. If no customer or supplier is chosen for the unpaid rest, asks whether that is meant. */
  async #findRefusal(fields: Fields, paid: number): Promise<Failure | undefined> {
    const { prefix, noWarehouse, noAccount, noParty } = this.#texts
    const isPosting = !this.#stored && !fields.asDraft
    if (isPosting && !fields.warehouse_id && this.#lists.warehouses.length > 0)
      return refusedField('warehouse_id', noWarehouse)
    if (paid > 0 && !fields.account_id) return refusedField(`${prefix}-payment-account-id`, noAccount)
    if (this.#lines.count === 0) return refused('يجب إضافة بند واحد على الأقل بالفاتورة')
    const empty = this.#lines.findWithoutQuantity()
    if (empty) return refused(`أدخل كمية البند رقم ${empty}، أو احذف السطر.`)
    const question =
      (isPosting || this.#raisesDebt()) && unpaidQuestion(this.#side, fields.party, this.#unpaid(paid))
    return question && !(await askToConfirm(question)) ? refusedField(this.#party.id, noParty) : undefined
  }

  /** What a new invoice and a correction send alike. */
  #contentOf(fields: Fields): object {
    const { partyId, unnamedLine } = this.#texts
    const isRate = fields.discount_type === 'PERCENT'
    return {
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
        .map((line) => ({ ...line, description: line.description || (this.#stored ? '' : unnamedLine) })),
    }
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

async function openNew(side: Side, prepared?: PreparedInvoice): Promise<void> {
  if (!assertFiscalYearModifiable()) return
  await new InvoiceEditor(side, await loadLists(side), undefined, prepared).open(prepared?.warehouseId)
}

const ACCEPTED_INVOICE_NOTICE = html`<b>تنبيه قانوني:</b> هذه الفاتورة تم إرسالها واعتمادها رسمياً في منظومة الفاتورة الإلكترونية لمصلحة الضرائب المصرية (ETA).<br>
  طبقاً للوائح والقوانين الضريبية المصرية، لا يجوز تعديل الفواتير المعتمدة مباشرة. لمعالجة أي فروقات أو مرتجعات، يجب إصدار <b>إشعار دائن (Credit Note)</b> أو <b>إشعار مدين (Debit Note)</b>. ${FILE_CREDIT_NOTE_YOURSELF}`

function explain(title: string, text: Html): void {
  void openModal(
    html`${modalHeader({ title, icon: 'warning' })}<div class="modal-body">${notice('danger', 'warning', text)}</div>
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
    return openPurchaseTerms(invoice)
  await new InvoiceEditor(side, await loadLists(side, invoice), invoice).open()
}

export const members = addMembers(
  withRight(SIDES.sales.keys.create, { openCreateSalesInvoiceModal: () => openNew('sales') }),
  withRight(SIDES.purchases.keys.create, {
    openCreatePurchaseInvoiceModal: (prepared?: PreparedInvoice) => openNew('purchases', prepared),
  }),
  withRight('sales.invoice.edit', { openEditSalesInvoiceModal: (id: string) => openStored('sales', id) }),
  withRight('purchasing.invoice.edit', {
    openEditPurchaseInvoiceModal: (id: string) => openStored('purchases', id),
  }),
)
