/** The dialog that records a receipt or a payment and chooses the invoice that it pays. */
import { sum } from '../../../../core/aggregates.ts'
import { tolerances } from '../../../../core/invoice.ts'
import { numberOrZero } from '../../../../core/numbers.ts'
import type { Voucher } from '../../../../src/trading/vouchers/reading.ts'
import { getCurrencyLabelAr, getDecimalPlaces, getLocalToday, moneyText } from '../../../engines/index.ts'
import { preventPostingByEnter } from '../../../frame/posting.ts'
import {
  type Answer,
  approvalField,
  callApi,
  createPicker,
  field,
  type Html,
  html,
  inputField,
  loadAddedRows,
  notice,
  openForm,
  type Picker,
  pickerField,
  refusedField,
  render,
  selectField,
  selectOptions,
  showToast,
  typedNumber,
} from '../../../kit/index.ts'
import { addMembers } from '../../../shell/modules.ts'
import { withRight } from '../../../shell/session.ts'
import { assertFiscalYearModifiable } from '../../fiscal/model.ts'
import { vouchersChanged } from '../changes.ts'
import {
  loadPaymentAccounts,
  onPaymentMethodChange,
  pairPaymentFields,
  paymentAccountOptions,
} from '../editors/paymentAccounts.ts'
import {
  accountOf,
  type Counterpart,
  counterpartOption,
  loadCounterparts,
  loadParties,
  type Party,
  partyOfAccount,
} from './accounts.ts'
import { KINDS, type VoucherType } from './kinds.ts'
import { type OpenInvoice, offerOpenInvoices } from './openInvoices.ts'
import { accountScore } from './ranking.ts'

interface Fields {
  counterAccountId: string
  invoiceId: string
  date: string
  amount: string
  payment_method: string
  accountId: string
  reference: string
  notes: string
  managerPassword: string
}

/** One open dialog with its account, its party and the invoices that the money can pay. */
class VoucherEditor {
  readonly #type: VoucherType
  readonly #parties: Party[]
  readonly #counterparts: readonly Counterpart[]
  readonly #accountPicker: Picker<Counterpart>
  /** The invoice that the dialog was opened for. */
  readonly #initialInvoice: OpenInvoice | undefined
  /** Offered even if it is not among the open invoices, until the user chooses an account of another party. */
  #alwaysOffered: OpenInvoice | undefined
  /** True for an invoice without customer or supplier. The server knows its account, so the form asks for none. */
  readonly #hasNoParty: boolean
  /** The customer or supplier to whom the chosen account belongs, if any. */
  #partyId: string
  #offeredInvoices: readonly OpenInvoice[]
  #isAmountTyped = false
  #form!: HTMLFormElement

  constructor(
    type: VoucherType,
    parties: Party[],
    counterparts: readonly Counterpart[],
    partyId: string,
    invoice?: OpenInvoice,
  ) {
    this.#type = type
    this.#parties = parties
    this.#counterparts = counterparts
    this.#partyId = partyId
    this.#initialInvoice = invoice
    this.#alwaysOffered = invoice
    this.#hasNoParty = Boolean(invoice && !partyId)
    this.#offeredInvoices = invoice ? [invoice] : []
    this.#accountPicker = this.#createPicker()
  }

  get #party(): Party | undefined {
    return this.#parties.find(({ id }) => id === this.#partyId)
  }

  #createPicker(): Picker<Counterpart> {
    const party = this.#party
    const partyRow =
      party &&
      this.#counterparts.find((row) => {
        const { id, name_ar } = accountOf(row)
        return party.account_id ? id === party.account_id : name_ar === party.name
      })
    const ofParties = new Map(this.#parties.map((one) => [one.account_id, one]))
    return createPicker<Counterpart>({
      id: 'pmt-account-search-input',
      name: 'counterAccountId',
      placeholder: KINDS[this.#type].hint,
      noMatchText: 'لا يوجد حساب مطابق للبحث',
      rows: this.#counterparts,
      show: (row) => counterpartOption(row, ofParties.get(accountOf(row).id)),
      takesFirst: true,
      // A company that is both customer and supplier has two accounts of the same name. The one whose invoices this
      // voucher pays comes first.
      rank: (row, typed) => {
        const account = accountOf(row)
        const score = accountScore(account, typed)
        return score > 0 ? -score - (ofParties.has(account.id) ? 0.5 : 0) : null
      },
      chosen: partyRow ?? null,
      next: () => this.#input('amount'),
      onChoose: (row) => this.#chooseAccount(row),
    })
  }

  async open(accounts: Html): Promise<void> {
    const { title, save } = KINDS[this.#type]
    const saved = await openForm<Fields & Record<keyof Fields, string>, Voucher>({
      title,
      icon: 'money',
      size: 'modal-lg',
      body: this.#body(accounts),
      pickers: this.#hasNoParty ? [] : [this.#accountPicker],
      submit: { label: save, busy: 'جارٍ الحفظ والترحيل...' },
      onOpen: (form) => this.#begin(form),
      onSubmit: (fields) => this.#send(fields),
    })
    if (!saved) return
    showToast(saved.message || 'تم تسجيل سند الدفع وترحيل القيد بنجاح.', 'success')
    await vouchersChanged('payment-voucher')
  }

  #body(accounts: Html): Html {
    const kind = KINDS[this.#type]
    const invoice = this.#initialInvoice
    return html`${
      invoice?.number &&
      html`<div class="voucher-banner">${notice(
        'success',
        'document',
        html`${kind.banner} <b>${invoice.number}</b> | المبلغ ${kind.left}: <b>${moneyText(invoice.remaining)}</b>`,
      )}</div>`
    }
      ${!this.#hasNoParty && pickerField({ id: 'pmt-account-search-input', label: kind.search, required: true })}
      ${selectField({ id: 'invoiceId', label: kind.invoice, options: html`<option value="">${kind.noInvoice}</option>` })}
      <div class="form-grid">
        ${inputField({ id: 'date', label: 'تاريخ السند', type: 'date', required: true, value: getLocalToday() })}
        ${inputField({
          id: 'amount',
          label: `${kind.amount} (${getCurrencyLabelAr()})`,
          type: 'amount',
          required: true,
          value: this.#proposeAmount(invoice),
          // A number typed into the field of a chosen account would replace it.
          more: html`placeholder="${(0).toFixed(getDecimalPlaces())}" ${this.#accountPicker.chosen && html`autofocus`}`,
        })}
        <p class="field-wide text-warning" id="pmt-credit-hint" role="status" hidden></p>
        <p class="field-wide text-soft" id="pmt-overpayment-hint" role="status" hidden></p>
        ${selectField({ id: 'payment_method', label: kind.method, required: true, options: selectOptions(kind.methods, { stored: kind.methods[0]?.id }) })}
        ${field(
          { id: 'pmt-account-id', label: kind.account, required: true },
          html`<select class="input" id="pmt-account-id" name="accountId" required>${accounts}</select>`,
        )}
        ${inputField({ id: 'reference', label: 'رقم المرجع / الشيك / الحوالة', more: html`placeholder="${kind.reference}"` })}
        ${inputField({ id: 'notes', label: 'البيان والملاحظات', more: html`placeholder="${kind.description.none}"` })}
        ${approvalField({
          label: 'كلمة مرور المدير لحماية العمليات (إذا تم تفعيل الحماية)',
          required: false,
          wide: true,
          more: html`placeholder="أدخل كلمة مرور حماية العمليات للمتابعة..."`,
        })}
      </div>`
  }

  #begin(form: HTMLFormElement): void {
    this.#form = form
    preventPostingByEnter(form)
    const method = this.#select('payment_method')
    pairPaymentFields(method)
    onPaymentMethodChange(method)
    const amount = this.#input('amount')
    amount.addEventListener('input', () => {
      this.#isAmountTyped = typedNumber(amount) !== 0
      this.#showSummary()
    })
    this.#select('invoiceId').addEventListener('change', () => {
      if (!this.#isAmountTyped) amount.value = String(this.#proposeAmount(this.#chosenInvoice))
      this.#showSummary()
    })
    void this.#offerInvoices()
  }

  #input(name: keyof Fields): HTMLInputElement {
    return this.#form.elements.namedItem(name) as HTMLInputElement
  }

  #select(name: keyof Fields): HTMLSelectElement {
    return this.#form.elements.namedItem(name) as HTMLSelectElement
  }

  /** The invoice that is chosen in the form. */
  get #chosenInvoice(): OpenInvoice | undefined {
    const chosen = this.#select('invoiceId').value
    return this.#offeredInvoices.find(({ id }) => id === chosen)
  }

  async #chooseAccount(account: Counterpart | null): Promise<void> {
    this.#followAccount(account)
    if (!account || this.#counterparts.includes(account)) return
    // A colleague has added the account since this form was opened, perhaps with its customer or supplier.
    this.#parties.push(...(await loadAddedRows(this.#parties)))
    if (this.#accountPicker.chosen === account) this.#followAccount(account)
  }

  /** Finds the customer or supplier to whom the account belongs, and offers the open invoices of that party. */
  #followAccount(account: Counterpart | null): void {
    const party = account ? partyOfAccount(this.#parties, accountOf(account)) : undefined
    const partyId = party?.id ?? ''
    if (partyId !== this.#partyId) this.#clearInvoice()
    this.#partyId = partyId
    void this.#offerInvoices()
  }

  #clearInvoice(): void {
    this.#alwaysOffered = undefined
    const invoices = this.#select('invoiceId')
    invoices.value = ''
    invoices.dispatchEvent(new Event('change', { bubbles: true }))
  }

  async #offerInvoices(): Promise<void> {
    const invoices = this.#select('invoiceId')
    ;(invoices.closest('.field') as HTMLElement).hidden = !this.#partyId
    const open = await offerOpenInvoices(invoices, this.#type, this.#partyId, this.#alwaysOffered)
    if (!open) return
    this.#offeredInvoices = open
    this.#showSummary()
  }

  /**
   * The remaining amount of the invoice, but no more than the party owes in total: a credit on its account reduces that
   * total without paying any invoice.
   */
  #proposeAmount(invoice: OpenInvoice | undefined): number | '' {
    const amount = Math.min(invoice?.remaining ?? 0, this.#party?.owed ?? Number.POSITIVE_INFINITY)
    return amount > 0 ? amount : ''
  }

  /** Updates what depends on the invoice, the party and the amount. */
  #showSummary(): void {
    const banner = this.#form.querySelector<HTMLElement>('.voucher-banner')
    if (banner) banner.hidden = this.#select('invoiceId').value !== this.#initialInvoice?.id
    if (!this.#hasNoParty) this.#showDistribution()
    this.#showCredit()
    this.#input('notes').placeholder = this.#suggestNotes()
  }

  /** Shows how the server will distribute the amount. */
  #showDistribution(): void {
    const amount = typedNumber(this.#input('amount'))
    const text = this.#select('invoiceId').value
      ? excessText(this.#chosenInvoice, amount)
      : distributionText(this.#offeredInvoices.length, amount)
    this.#showHint('#pmt-overpayment-hint', text)
  }

  /** Shows the credit of a party that owes less than its open invoices add up to. */
  #showCredit(): void {
    const kind = KINDS[this.#type]
    const owed = this.#party?.owed ?? Number.POSITIVE_INFINITY
    const credit = sum(this.#offeredInvoices, 'remaining', getDecimalPlaces()) - owed
    const hasCredit = this.#offeredInvoices.length > 0 && credit >= tolerances(getDecimalPlaces()).zero
    this.#showHint(
      '#pmt-credit-hint',
      hasCredit &&
        html`${kind.credit}: <b>${moneyText(credit)}</b> — ${kind.owed}: <b>${moneyText(Math.max(0, owed))}</b>`,
    )
  }

  #showHint(selector: string, text: Html | false): void {
    const place = this.#form.querySelector(selector) as HTMLElement
    place.hidden = !text
    render(place, html`${text}`)
  }

  #suggestNotes(): string {
    const { description } = KINDS[this.#type]
    const number = this.#chosenInvoice?.number
    const party = this.#party
    const account = this.#accountPicker.chosen
    if (number) return `${description.invoice} ${number}`
    if (party) return `${description.party} (${party.name})`
    return account ? `${description.account} ${accountOf(account).name_ar}` : description.none
  }

  #send({
    managerPassword: password,
    counterAccountId,
    invoiceId,
    ...fields
  }: Fields): Answer<Voucher> | Promise<Answer<Voucher>> {
    const partyId = this.#partyId
    if (!counterAccountId && !partyId && !this.#hasNoParty)
      return refusedField(
        this.#accountPicker.id,
        'يرجى تحديد أو كتابة الحساب المالي أو الطرف المستفيد من قائمة البحث',
      )
    const amount = numberOrZero(fields.amount)
    if (amount <= 0) return refusedField('amount', 'مبلغ السند يجب أن يكون أكبر من الصفر')
    const invoice = this.#initialInvoice
    // An excess would go to the account of the party, which this invoice does not have.
    if (this.#hasNoParty && invoice && isExcess(invoice, amount))
      return refusedField(
        'amount',
        `مبلغ السند أكبر من المتبقي على الفاتورة (${moneyText(invoice.remaining)})`,
      )
    return callApi<Voucher>('POST', 'tenant/payments', {
      type: this.#type,
      ...fields,
      amount,
      ...(counterAccountId ? { counterAccountId } : {}),
      ...(partyId ? { partyId } : {}),
      ...(invoiceId ? { invoiceId } : {}),
      managerApproval: { password },
      [KINDS[this.#type].partyField]: partyId,
    })
  }
}

async function openVoucher(
  type: VoucherType,
  invoiceId = '',
  partyId = '',
  remaining = 0,
  number = '',
): Promise<void> {
  if (!assertFiscalYearModifiable()) return
  const [parties, accounts] = await Promise.all([loadParties(KINDS[type].side), loadPaymentAccounts()])
  const counterparts = await loadCounterparts(type, parties)
  const invoice = invoiceId ? { id: invoiceId, number, remaining } : undefined
  await new VoucherEditor(type, parties, counterparts, partyId, invoice).open(paymentAccountOptions(accounts))
}

const isExcess = ({ remaining }: OpenInvoice, amount: number): boolean =>
  remaining > 0 && amount > remaining + tolerances(getDecimalPlaces()).excess

function excessText(invoice: OpenInvoice | undefined, amount: number): Html | false {
  if (!invoice || !isExcess(invoice, amount)) return false
  return html`المبلغ المدخل (<b>${moneyText(amount)}</b>) أكبر من المتبقي على الفاتورة <b>${invoice.number}</b> (<b>${moneyText(invoice.remaining)}</b>) — سيتم تسديد الفاتورة بالكامل وترحيل الفائض (<b>${moneyText(amount - invoice.remaining)}</b>) تلقائياً لأقدم فواتير مفتوحة إن وجدت ثم لحساب الطرف.`
}

const distributionText = (count: number, amount: number): Html | false =>
  count > 0 &&
  amount > 0.0001 &&
  html`سيتم تخصيص المبلغ (<b>${moneyText(amount)}</b>) تلقائياً لتسديد ما بقي من الرصيد الافتتاحي إن وجد، ثم الفواتير المفتوحة بالأقدمية (<b>${count}</b> فواتير مستحقة)، وترحيل أي فائض إلى رصيد الحساب.`

type OpeningArguments = [invoiceId?: string, partyId?: string, amount?: number, invoiceNumber?: string]

export const members = addMembers(
  withRight(KINDS.CUSTOMER_RECEIPT.keys, {
    openAddCustomerReceiptModal: (...given: OpeningArguments) => openVoucher('CUSTOMER_RECEIPT', ...given),
  }),
  withRight(KINDS.SUPPLIER_PAYMENT.keys, {
    openAddSupplierPaymentModal: (...given: OpeningArguments) => openVoucher('SUPPLIER_PAYMENT', ...given),
  }),
)
