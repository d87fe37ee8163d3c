/** Records money that comes in or goes out, and what it pays. */
import { sum } from '../../../../core/aggregates.ts'
import { tolerances } from '../../../../core/invoice.ts'
import { numberOrZero } from '../../../../core/numbers.ts'
import type { Voucher } from '../../../../src/trading/vouchers/reading.ts'
import { getCurrencyLabelAr, getDecimalPlaces, getLocalToday, moneyText } from '../../../engines/index.ts'
import { postOnlyOnPurpose } from '../../../frame/posting.ts'
import {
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
  pickerField,
  refusedAt,
  render,
  selectField,
  selectOptions,
  showToast,
  typedNumber,
} from '../../../kit/index.ts'
import { erpModules } from '../../../shell/modules.ts'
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

async function openVoucher(
  type: VoucherType,
  invoiceId = '',
  partyId = '',
  defaultAmount = 0,
  invoiceNumber = '',
): Promise<void> {
  if (!assertFiscalYearModifiable()) return
  const kind = KINDS[type]
  const [known, money] = await Promise.all([loadParties(kind.side), loadPaymentAccounts()])
  const searchable = await loadCounterparts(known)
  const asked = known.find(({ id }) => id === partyId)
  const own =
    asked &&
    searchable.find((row) => {
      const { id, name_ar } = accountOf(row)
      return asked.account_id ? id === asked.account_id : name_ar === asked.name
    })

  /** Whose voucher it is. It follows the account on the other side. */
  let party: (Pick<Party, 'id'> & Partial<Pick<Party, 'owed'>>) | undefined =
    asked ?? (partyId ? { id: partyId } : undefined)
  let given: OpenInvoice | undefined = invoiceId
    ? { id: invoiceId, number: invoiceNumber, remaining: defaultAmount }
    : undefined
  /** What was sold to nobody in particular, or bought from him, stands on one account, which the server knows. */
  const isOfNobody = Boolean(given && !partyId)
  let offered: readonly OpenInvoice[] = given ? [given] : []
  let form: HTMLFormElement | undefined

  const list = () => form?.elements.namedItem('invoiceId') as HTMLSelectElement | undefined
  const showAllocation = () => {
    if (!form) return
    const banner = form.querySelector<HTMLElement>('.voucher-banner')
    if (banner) banner.hidden = list()?.value !== invoiceId
    if (!isOfNobody) tellAllocation(form, offered)
    tellCredit(form, type, offered, party?.owed)
    const invoice = offered.find(({ id }) => id === list()?.value)
    const notes = form.elements.namedItem('notes') as HTMLInputElement
    notes.placeholder = statementFor(
      type,
      invoice,
      known.find(({ id }) => id === party?.id),
      account.chosen,
    )
  }
  const follow = async () => {
    const place = list()
    if (!place) return
    ;(place.closest('.field') as HTMLElement).hidden = !party
    const open = await offerOpenInvoices(place, type, party?.id ?? '', given)
    if (!open) return
    offered = open
    showAllocation()
  }
  const forgetInvoice = () => {
    given = undefined
    const place = list()
    if (!place) return
    place.value = ''
    place.dispatchEvent(new Event('change', { bubbles: true }))
  }

  const followAccount = (row: Counterpart | null) => {
    const next = row ? partyOfAccount(known, accountOf(row)) : undefined
    if (next?.id !== party?.id) forgetInvoice()
    party = next
    void follow()
  }

  const account = createPicker<Counterpart>({
    id: 'pmt-account-search-input',
    name: 'counterAccountId',
    placeholder: kind.hint,
    nothing: 'لا يوجد حساب مطابق للبحث',
    rows: searchable,
    show: counterpartOption,
    takesBest: true,
    rank: (row, words) => {
      const score = accountScore(accountOf(row), words.join(' '))
      return score > 0 ? -score : null
    },
    chosen: own ?? null,
    onChoose: async (row) => {
      followAccount(row)
      if (!row || searchable.includes(row)) return
      // A colleague has added the account since this form was opened, perhaps with its customer or supplier.
      known.push(...(await loadAddedRows(known)))
      if (account.chosen === row) followAccount(row)
    },
  })

  const saved = await openForm<Fields & Record<keyof Fields, string>, Voucher>({
    title: kind.title,
    sign: 'money',
    size: 'modal-lg',
    body: bodyOf(type, given, isOfNobody, proposal(given, party?.owed), paymentAccountOptions(money)),
    pickers: isOfNobody ? [] : [account],
    submit: { label: kind.save, busy: 'جارٍ الحفظ والترحيل...' },
    onOpen: (opened) => {
      form = opened
      postOnlyOnPurpose(opened)
      begin(opened, showAllocation, (id) =>
        proposal(
          offered.find((invoice) => invoice.id === id),
          party?.owed,
        ),
      )
      void follow()
    },
    onSubmit: ({ managerPassword: password, counterAccountId, invoiceId: paid, ...fields }) => {
      if (!counterAccountId && !party && !isOfNobody)
        return refusedAt(account.id, 'يرجى تحديد أو كتابة الحساب المالي أو الطرف المستفيد من قائمة البحث')
      const amount = numberOrZero(fields.amount)
      if (amount <= 0) return refusedAt('amount', 'مبلغ السند يجب أن يكون أكبر من الصفر')
      // What is too much would wait on the account of a party, and there is none.
      if (isOfNobody && given && isExcess(given, amount))
        return refusedAt('amount', `مبلغ السند أكبر من المتبقي على الفاتورة (${moneyText(given.remaining)})`)
      return callApi<Voucher>('POST', 'tenant/payments', {
        type,
        ...fields,
        amount,
        ...(counterAccountId ? { counterAccountId } : {}),
        ...(party ? { partyId: party.id } : {}),
        ...(paid ? { invoiceId: paid } : {}),
        managerApproval: { password },
        [kind.partyField]: party?.id ?? '',
      })
    },
  })
  if (!saved) return
  showToast(saved.message || 'تم تسجيل سند الدفع وترحيل القيد بنجاح.', 'success')
  await vouchersChanged('payment-voucher')
}

function bodyOf(
  type: VoucherType,
  given: OpenInvoice | undefined,
  isOfNobody: boolean,
  amount: number | '',
  accounts: Html,
): Html {
  const kind = KINDS[type]
  return html`${
    given?.number &&
    html`<div class="voucher-banner">${notice(
      'success',
      'document',
      html`${kind.banner} <b>${given.number}</b> | المبلغ ${kind.left}: <b>${moneyText(given.remaining)}</b>`,
    )}</div>`
  }
    ${!isOfNobody && pickerField({ id: 'pmt-account-search-input', label: kind.search, required: true })}
    ${selectField({ id: 'invoiceId', label: kind.invoice, options: html`<option value="">${kind.noInvoice}</option>` })}
    <div class="form-grid">
      ${inputField({ id: 'date', label: 'تاريخ السند', type: 'date', required: true, value: getLocalToday() })}
      ${inputField({
        id: 'amount',
        label: `${kind.amount} (${getCurrencyLabelAr()})`,
        type: 'amount',
        required: true,
        value: amount,
        more: html`placeholder="${(0).toFixed(getDecimalPlaces())}"`,
      })}
      <p class="field-wide text-warning" id="pmt-credit-hint" role="status" hidden></p>
      <p class="field-wide text-soft" id="pmt-overpayment-hint" role="status" hidden></p>
      ${selectField({ id: 'payment_method', label: kind.method, required: true, options: selectOptions(kind.methods, { stored: kind.methods[0]?.id }) })}
      ${field(
        { id: 'pmt-account-id', label: kind.account, required: true },
        html`<select class="input" id="pmt-account-id" name="accountId" required>${accounts}</select>`,
      )}
      ${inputField({ id: 'reference', label: 'رقم المرجع / الشيك / الحوالة', more: html`placeholder="${kind.reference}"` })}
      ${inputField({ id: 'notes', label: 'البيان والملاحظات', more: html`placeholder="${kind.statement.none}"` })}
      ${approvalField({
        label: 'كلمة مرور المدير لحماية العمليات (إذا تم تفعيل الحماية)',
        required: false,
        wide: true,
        more: html`placeholder="أدخل كلمة مرور حماية العمليات للمتابعة..."`,
      })}
    </div>`
}

function begin(
  form: HTMLFormElement,
  showAllocation: () => unknown,
  proposed: (invoiceId: string) => number | '',
): void {
  const method = form.elements.namedItem('payment_method') as HTMLSelectElement
  pairPaymentFields(method)
  onPaymentMethodChange(method)
  const amount = form.elements.namedItem('amount') as HTMLInputElement
  let isTyped = false
  amount.addEventListener('input', () => {
    isTyped = typedNumber(amount) !== 0
    showAllocation()
  })
  const invoices = form.elements.namedItem('invoiceId') as HTMLSelectElement
  invoices.addEventListener('change', () => {
    if (!isTyped) amount.value = String(proposed(invoices.value))
    showAllocation()
  })
}

/** What to pay of an invoice: no more than its party owes altogether, since credits settle no invoice by themselves. */
function proposal(invoice: OpenInvoice | undefined, owed = Number.POSITIVE_INFINITY): number | '' {
  const amount = Math.min(invoice?.remaining ?? 0, owed)
  return amount > 0 ? amount : ''
}

/** Says what stands to the credit of a party that owes less than its invoices say. */
function tellCredit(
  form: HTMLFormElement,
  type: VoucherType,
  offered: readonly OpenInvoice[],
  owed = Number.POSITIVE_INFINITY,
): void {
  const place = form.querySelector<HTMLElement>('#pmt-credit-hint')
  if (!place) return
  const credit = sum(offered, 'remaining', getDecimalPlaces()) - owed
  const words = KINDS[type]
  place.hidden = offered.length === 0 || credit < tolerances(getDecimalPlaces()).zero
  if (!place.hidden)
    render(
      place,
      html`${words.credit}: <b>${moneyText(credit)}</b> — ${words.owed}: <b>${moneyText(Math.max(0, owed))}</b>`,
    )
}

/** What to write about the money, by what it is for. */
function statementFor(
  type: VoucherType,
  invoice: OpenInvoice | undefined,
  party: Party | undefined,
  account: Counterpart | null,
): string {
  const { statement } = KINDS[type]
  if (invoice?.number) return `${statement.invoice} ${invoice.number}`
  if (party) return `${statement.party} (${party.name})`
  return account ? `${statement.account} ${accountOf(account).name_ar}` : statement.none
}

/** Says beforehand what the server will do with the amount. */
function tellAllocation(form: HTMLFormElement, offered: readonly OpenInvoice[]): void {
  const place = form.querySelector<HTMLElement>('#pmt-overpayment-hint')
  if (!place) return
  const amount = typedNumber(form.elements.namedItem('amount') as HTMLInputElement)
  const chosen = (form.elements.namedItem('invoiceId') as HTMLSelectElement).value
  const text = chosen
    ? excessText(
        offered.find(({ id }) => id === chosen),
        amount,
      )
    : shareText(offered.length, amount)
  place.hidden = !text
  render(place, html`${text}`)
}

const isExcess = ({ remaining }: OpenInvoice, amount: number): boolean =>
  remaining > 0 && amount > remaining + tolerances(getDecimalPlaces()).excess

function excessText(invoice: OpenInvoice | undefined, amount: number): Html | false {
  if (!invoice || !isExcess(invoice, amount)) return false
  return html`المبلغ المدخل (<b>${moneyText(amount)}</b>) أكبر من المتبقي على الفاتورة <b>${invoice.number}</b> (<b>${moneyText(invoice.remaining)}</b>) — سيتم تسديد الفاتورة بالكامل وترحيل الفائض (<b>${moneyText(amount - invoice.remaining)}</b>) تلقائياً لأقدم فواتير مفتوحة إن وجدت ثم لحساب الطرف.`
}

const shareText = (count: number, amount: number): Html | false =>
  count > 0 &&
  amount > 0.0001 &&
  html`سيتم تخصيص المبلغ (<b>${moneyText(amount)}</b>) تلقائياً لتسديد ما بقي من الرصيد الافتتاحي إن وجد، ثم الفواتير المفتوحة بالأقدمية (<b>${count}</b> فواتير مستحقة)، وترحيل أي فائض إلى رصيد الحساب.`

type Opening = [invoiceId?: string, partyId?: string, amount?: number, invoiceNumber?: string]

Object.assign(
  erpModules,
  withRight(KINDS.CUSTOMER_RECEIPT.keys, {
    openAddCustomerReceiptModal: (...given: Opening) => openVoucher('CUSTOMER_RECEIPT', ...given),
  }),
  withRight(KINDS.SUPPLIER_PAYMENT.keys, {
    openAddSupplierPaymentModal: (...given: Opening) => openVoucher('SUPPLIER_PAYMENT', ...given),
  }),
)
