/** The dialog that returns goods of an invoice, or corrects a posted return by replacing it with a new one. */
import { FILE_CREDIT_NOTE_YOURSELF } from '../../../../core/einvoicing.ts'
import { PAYMENT_METHODS } from '../../../../core/paymentMethods.ts'
import { whyTooEarly } from '../../../../core/returns.ts'
import type { ReturnSearchRow } from '../../../../src/trading/returns/eligibility.ts'
import type { ReturnAnswer } from '../../../../src/trading/returns/reading.ts'
import type { ReturnableItems } from '../../../../src/trading/returns/returnable.ts'
import { getLocalToday, moneyText } from '../../../engines/index.ts'
import { badge, totalFigure } from '../../../frame/index.ts'
import { postingButtons, preventPostingByEnter } from '../../../frame/posting.ts'
import {
  askToConfirm,
  callApi,
  createPicker,
  type FieldValues,
  field,
  type Html,
  html,
  icon,
  inputField,
  latest,
  loadRows,
  openForm,
  type Picker,
  pickerField,
  readFields,
  refused,
  refusedField,
  render,
  selectField,
  selectOptions,
  showToast,
  textareaField,
} from '../../../kit/index.ts'
import { addMembers } from '../../../shell/modules.ts'
import { withRight } from '../../../shell/session.ts'
import { assertFiscalYearModifiable } from '../../fiscal/model.ts'
import { usualWarehouse, withoutInactive } from '../../stock/activeRecords.ts'
import { tradeChanged } from '../changes.ts'
import {
  loadPaymentAccounts,
  onPaymentMethodChange,
  pairPaymentFields,
  paymentAccountOptions,
} from '../editors/paymentAccounts.ts'
import { SIDES, type Side } from '../sides.ts'
import { ReturnLines, type ReturnSums } from './lines.ts'
import { RETURNS } from './texts.ts'
import { loadReturn } from './view.ts'

interface Fields {
  return_date: string
  warehouse_id: string
  return_reason: string
  refund_method: string
  payment_method: string
  refund_account_id: string
  payment_reference: string
  notes: string
  asDraft: boolean
  /** Exists once the server has asked on which day to undo the wrong document. */
  cancellation_date?: string
}

const INVOICES_PER_REQUEST = 25

const FULLY_RETURNED =
  'تم إرجاع كامل أصناف هذه الفاتورة مسبقاً، ولا توجد كميات متبقية قابلة للإرجاع. إن كان المردود السابق خاطئاً، فصححه من سجل المردودات.'

interface Warehouse {
  id: string
  name: string
  is_default: number
  is_active: number
}

/** One open dialog with its invoice, lines and sums. */
class ReturnEditor {
  readonly #side: Side
  readonly #texts: (typeof RETURNS)[Side]
  readonly #warehouses: readonly Warehouse[]
  /** The posted return that is corrected: the new one replaces it. */
  readonly #replaced: ReturnAnswer | undefined
  /** The invoice that the dialog was opened for, or an empty text. */
  readonly #initialInvoiceId: string
  readonly #picker: Picker<ReturnSearchRow>
  readonly #lines: ReturnLines
  #form!: HTMLFormElement
  #invoice: ReturnableItems['invoice'] | undefined
  /** Loading an invoice sets warehouse and refund method, unless the user or the corrected return has chosen them. */
  #isWarehouseChosen: boolean
  #isRefundMethodChosen: boolean
  /** The request for the lines of the chosen invoice. Sending the form waits for it. */
  #loading: Promise<void> | undefined

  constructor(side: Side, warehouses: readonly Warehouse[], invoiceId: string, replaced?: ReturnAnswer) {
    this.#side = side
    this.#texts = RETURNS[side]
    this.#warehouses = warehouses
    this.#replaced = replaced
    this.#initialInvoiceId = invoiceId
    this.#isWarehouseChosen = replaced !== undefined
    this.#isRefundMethodChosen = replaced !== undefined
    this.#picker = this.#createPicker()
    this.#lines = new ReturnLines(side, this.#texts.choose)
  }

  #createPicker(): Picker<ReturnSearchRow> {
    const { paths, party, unknownParty } = SIDES[this.#side]
    return createPicker<ReturnSearchRow>({
      id: `${this.#texts.prefix}-invoice-search`,
      name: 'invoice',
      placeholder: this.#texts.invoiceHint,
      rows: (query, from) =>
        callApi(
          'GET',
          `tenant/${paths.invoices}/search?limit=${INVOICES_PER_REQUEST}&offset=${from}&q=${encodeURIComponent(query)}`,
        ),
      partSize: INVOICES_PER_REQUEST,
      show: (row) => ({
        id: row.id,
        name: `${row.invoice_number} — ${row[`${party}_name`] || unknownParty}`,
        code: row.invoice_date,
        numbers: [row.invoice_number],
        note: row.warehouse_name,
        figures: `${moneyText(row.total_amount)} | ${row.eligibility_label}`,
        // The form shows the date with the other facts of the invoice.
        about: '',
      }),
      stored: this.#initialInvoiceId ? { id: this.#initialInvoiceId, name: '...' } : null,
      onChoose: (row) => {
        this.#loading = this.#load(row?.id ?? '')
      },
    })
  }

  async open(accounts: Html): Promise<void> {
    const { correct, create } = this.#texts
    let sent: Fields | undefined
    const saved = await openForm<Fields & FieldValues<Fields>, ReturnAnswer>({
      title: this.#replaced ? `${correct} (${this.#replaced.return_number})` : create,
      icon: 'return',
      size: 'modal-xl',
      body: this.#body(accounts),
      pickers: [this.#picker, this.#lines],
      ...(this.#replaced
        ? { submit: { label: 'اعتماد التصحيح', busy: 'جارٍ التصحيح...' } }
        : postingButtons(
            SIDES[this.#side].keys.post,
            { label: 'اعتماد وترحيل المردود', busy: 'جارٍ الترحيل...' },
            { label: 'حفظ كمسودة', busy: 'جاري الحفظ...', name: 'asDraft' },
          )),
      onOpen: (form) => this.#begin(form),
      onSubmit: (fields) => {
        sent = fields
        return this.#send(fields)
      },
    })
    if (saved && sent) await this.#finish(sent)
  }

  #body(accounts: Html): Html {
    const texts = this.#texts
    const replaced = this.#replaced
    const refundMethods = [
      { id: 'ON_ACCOUNT', name: texts.onAccount },
      { id: 'CASH', name: texts.inCash },
    ]
    return html`<p class="text-soft">${texts.intro}</p>
      <div class="invoice-head">
        ${pickerField({ id: `${texts.prefix}-invoice-search`, label: texts.invoice, required: true })}
        ${inputField({ id: 'return_date', label: 'تاريخ المردود', type: 'date', required: true, value: replaced?.return_date ?? getLocalToday() })}
        ${selectField({ id: 'warehouse_id', label: texts.warehouse, options: selectOptions(this.#warehouses, { stored: replaced?.warehouse_id ?? usualWarehouse(this.#warehouses)?.id }) })}
      </div>
      <p class="return-invoice" role="status" hidden></p>
      <div class="invoice-payments"><h3 class="card-title">الأصناف والكميات القابلة للإرجاع</h3>
        <button type="button" class="btn return-all">${icon('return')}إرجاع كامل الفاتورة</button></div>
      <div data-picker="lines"></div>
      <div class="invoice-sums" role="status"></div>
      <div class="form-grid">
        ${inputField({ id: 'return_reason', label: 'سبب الإرجاع', required: true, value: replaced?.return_reason, more: html`placeholder="${texts.reason}" data-missing="يرجى إدخال سبب الإرجاع."` })}
        ${selectField({ id: 'refund_method', label: 'طريقة تسوية المردود', options: selectOptions(refundMethods, { stored: replaced?.refund_method ?? 'ON_ACCOUNT' }) })}
      </div>
      <fieldset class="invoice-pay return-refund" ${replaced?.refund_method !== 'CASH' && html`hidden`}>
        <legend>تفاصيل السداد النقدي / البنكي الفوري (إصدار سند مالي تلقائي)</legend>
        ${selectField({ id: 'payment_method', label: 'طريقة السداد', options: selectOptions(PAYMENT_METHODS, { stored: replaced?.payment_method ?? 'CASH' }) })}
        ${field(
          { id: `${texts.prefix}-refund-account-id`, label: texts.refundAccount },
          html`<select class="input" id="${texts.prefix}-refund-account-id" name="refund_account_id"><option value="">-- اختر الخزينة أو البنك --</option>${accounts}</select>`,
        )}
        ${inputField({ id: 'payment_reference', label: 'رقم المرجع / الشيك (اختياري)', value: replaced?.payment_reference })}
        <p class="text-soft">✓ ${texts.refundNote}</p>
      </fieldset>
      ${textareaField({ id: 'notes', label: 'ملاحظات إضافية', value: replaced?.notes })}`
  }

  #begin(form: HTMLFormElement): void {
    this.#form = form
    const account = this.#select('refund_account_id')
    account.value = this.#replaced?.refund_account_id ?? account.value
    preventPostingByEnter(form)
    this.#lines.onChange = (sums) => this.#showSums(sums)
    form.querySelector('.return-all')?.addEventListener('click', () => this.#lines.enterAll())
    this.#connectRefundFields()
    this.#select('warehouse_id').addEventListener('change', () => {
      this.#isWarehouseChosen = true
    })
    // Changes by script fire only `change`, so `input` means a choice of the user.
    this.#select('refund_method').addEventListener('input', () => {
      this.#isRefundMethodChosen = true
    })
    this.#loading = this.#load(this.#initialInvoiceId)
  }

  #select(name: keyof Fields): HTMLSelectElement {
    return this.#form.elements.namedItem(name) as HTMLSelectElement
  }

  /** Shows the fields of the payment only if the return is refunded in cash. */
  #connectRefundFields(): void {
    const refundMethod = this.#select('refund_method')
    const method = this.#select('payment_method')
    const accountsId = `${this.#texts.prefix}-refund-account-id`
    pairPaymentFields(method, accountsId)
    refundMethod.addEventListener('change', () => {
      const inCash = refundMethod.value === 'CASH'
      ;(this.#form.querySelector('.return-refund') as HTMLElement).hidden = !inCash
      if (inCash) onPaymentMethodChange(method, accountsId)
    })
  }

  /**
   * Loads what can still be returned of an invoice. The previous invoice disappears at once, and the answer is ignored
   * if the user has chosen another invoice meanwhile.
   */
  async #load(id: string): Promise<void> {
    const isLatest = latest(this.#lines)
    this.#invoice = undefined
    this.#lines.showMessage(id ? 'جاري التحميل...' : this.#texts.choose)
    this.#showInvoice()
    if (!id) return
    const { paths, party } = SIDES[this.#side]
    const answer = await callApi<ReturnableItems>(
      'GET',
      `tenant/${paths.invoices}/${encodeURIComponent(id)}/returnable-items${this.#replaced ? `?replaced=${this.#replaced.id}` : ''}`,
    )
    if (!isLatest() || !this.#lines.element.isConnected) return
    if (!answer.ok) {
      this.#lines.showMessage(this.#texts.choose)
      // Otherwise choosing the same invoice again would not load it again.
      if (readFields<Record<string, string>>(this.#form).invoice === id) this.#picker.choose(null)
      return showToast(`خطأ: ${answer.message || 'تعذر تحميل بنود الفاتورة.'}`, 'error')
    }
    const { invoice, lines } = answer.data
    this.#invoice = invoice
    this.#showInvoice()
    if (invoice.warehouse_id && !this.#isWarehouseChosen) this.#proposeWarehouse(invoice)
    // A paid invoice without customer or supplier is refunded in cash, because no account could hold the credit.
    if (!this.#isRefundMethodChosen)
      this.#setRefundMethod(invoice[`${party}_id`] || !invoice.paid_amount ? 'ON_ACCOUNT' : 'CASH')
    // The search field has shown "..." so far, because the dialog is opened with the id alone.
    if (id === this.#initialInvoiceId) this.#picker.setChoiceText(invoice.invoice_number)
    if (lines.some(({ remaining_base_quantity: left }) => left > 0)) {
      this.#lines.show(lines)
      if (this.#replaced) this.#lines.enterReturned(this.#replaced.lines)
    } else this.#lines.showMessage(FULLY_RETURNED, 'text-danger')
  }

  /** Proposes the invoice's warehouse. If that has been closed since, it can still be chosen. */
  #proposeWarehouse({ warehouse_id: id, warehouse_name: name }: ReturnableItems['invoice']): void {
    const warehouses = this.#warehouses
    const isClosed = warehouses.length > 0 && !warehouses.some((warehouse) => warehouse.id === id)
    const options = isClosed
      ? selectOptions([...warehouses, { id: String(id), name: `${name} (معطل)` }], {
          stored: usualWarehouse(warehouses)?.id,
        })
      : selectOptions(warehouses, { stored: id, storedName: name })
    render(this.#select('warehouse_id'), options)
  }

  #setRefundMethod(refundMethod: 'ON_ACCOUNT' | 'CASH'): void {
    const select = this.#select('refund_method')
    if (select.value === refundMethod) return
    select.value = refundMethod
    select.dispatchEvent(new Event('change', { bubbles: true }))
  }

  #showInvoice(): void {
    const place = this.#form.querySelector('.return-invoice') as HTMLElement
    place.hidden = !this.#invoice
    if (!this.#invoice) return
    const { party, partyLabel, unknownParty } = SIDES[this.#side]
    const { invoice_number, invoice_date, total_amount, can_return, eligibility_label, is_filed } =
      this.#invoice
    render(
      place,
      html`<b><bdi>${invoice_number}</bdi></b> | ${partyLabel}: <b>${this.#invoice[`${party}_name`] || unknownParty}</b> | تاريخ الفاتورة:
        <bdi>${invoice_date ?? '-'}</bdi> | إجمالي الفاتورة الأصلية: <b>${moneyText(total_amount)}</b>
        ${badge(eligibility_label, can_return ? 'success' : 'danger')}
        ${is_filed && html`<br><span class="text-warning">${FILE_CREDIT_NOTE_YOURSELF}</span>`}`,
    )
  }

  #showSums({ subtotal, discount, tax, total }: ReturnSums): void {
    const { sums } = this.#texts
    render(
      this.#form.querySelector('.invoice-sums') as Element,
      html`${totalFigure('المجموع قبل الضريبة:', moneyText(subtotal))}
        ${totalFigure(sums.discount, moneyText(discount))}
        ${totalFigure(sums.tax, moneyText(tax))}
        ${totalFigure(sums.total, moneyText(total), 'invoice-total')}`,
    )
  }

  async #send(fields: Fields) {
    const { prefix, noInvoice, noRefundAccount, askCash, askAccount } = this.#texts
    await this.#loading
    const inCash = fields.refund_method === 'CASH'
    if (!this.#invoice) return refusedField(this.#picker.id, noInvoice)
    const tooEarly = whyTooEarly(fields.return_date, this.#invoice.invoice_date)
    if (tooEarly) return refusedField('return_date', tooEarly)
    const excess = this.#lines.findExcess()
    if (excess) return refused(excess)
    if (!fields.warehouse_id && this.#warehouses.length > 0)
      return refusedField('warehouse_id', `يرجى اختيار ${this.#texts.warehouse}.`)
    const differs = fields.warehouse_id && fields.warehouse_id !== this.#invoice.warehouse_id
    const items = this.#lines.read(differs ? fields.warehouse_id : null)
    if (items.length === 0) {
      this.#lines.focusFirst()
      return refused('يرجى تحديد كمية للإرجاع لصنف واحد على الأقل.')
    }
    if (inCash && !fields.refund_account_id)
      return refusedField(`${prefix}-refund-account-id`, noRefundAccount)
    if (!fields.asDraft && !(await askToConfirm(inCash ? askCash : askAccount))) return refused('')
    const path = `tenant/${SIDES[this.#side].paths.returns}${this.#replaced ? `/${this.#replaced.id}/replace` : ''}`
    return callApi<ReturnAnswer>('POST', path, {
      original_invoice_id: this.#invoice.id,
      return_date: fields.return_date || getLocalToday(),
      cancellation_date: fields.cancellation_date,
      warehouse_id: fields.warehouse_id || this.#invoice.warehouse_id,
      refund_method: fields.refund_method,
      refund_account_id: inCash ? fields.refund_account_id : null,
      payment_method: fields.payment_method,
      payment_reference: inCash ? fields.payment_reference.trim() : '',
      return_reason: fields.return_reason.trim(),
      notes: fields.notes,
      post_now: !fields.asDraft,
      lines: items,
    })
  }

  async #finish({ refund_method, asDraft }: Fields): Promise<void> {
    const { doneCash, donePosted, doneDraft } = this.#texts
    const posted = refund_method === 'CASH' ? doneCash : donePosted
    if (this.#replaced) showToast('تم تصحيح المردود: أُلغي السابق وحل هذا محله.', 'success')
    else showToast(asDraft ? doneDraft : posted, 'success')
    await tradeChanged(this.#side, 'returns', asDraft ? null : SIDES[this.#side].mutation('return', 'post'))
  }
}

async function openReturn(side: Side, invoiceId = '', replaced?: ReturnAnswer): Promise<void> {
  if (!assertFiscalYearModifiable()) return
  const [warehouses, accounts] = await Promise.all([loadRows<Warehouse>('warehouses'), loadPaymentAccounts()])
  await new ReturnEditor(side, withoutInactive(warehouses, replaced?.warehouse_id), invoiceId, replaced).open(
    paymentAccountOptions(accounts),
  )
}

async function openCorrection(side: Side, id: string): Promise<void> {
  if (!assertFiscalYearModifiable()) return
  const wrong = await loadReturn(side, id)
  if (wrong) await openReturn(side, wrong.original_invoice_id, wrong)
}

const { sales, purchases } = SIDES

// A return begins with a search for its invoice.
export const members = addMembers(
  withRight(
    sales.keys.create,
    withRight(sales.keys.view, {
      openCreateSalesReturnModal: (invoiceId?: string) => openReturn('sales', invoiceId),
    }),
  ),
  withRight(sales.keys.cancel, {
    openCorrectSalesReturnModal: (id: string) => openCorrection('sales', id),
  }),
  withRight(
    purchases.keys.create,
    withRight(purchases.keys.view, {
      openCreatePurchaseReturnModal: (invoiceId?: string) => openReturn('purchases', invoiceId),
    }),
  ),
  withRight(purchases.keys.cancel, {
    openCorrectPurchaseReturnModal: (id: string) => openCorrection('purchases', id),
  }),
)
