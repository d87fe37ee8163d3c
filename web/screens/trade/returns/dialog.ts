/** Takes back what an invoice has sold or bought. */
import { NOTE_BY_HAND } from '../../../../core/einvoicing.ts'
import type { ReturnSearchRow } from '../../../../src/trading/returns/eligibility.ts'
import type { ReturnAnswer } from '../../../../src/trading/returns/reading.ts'
import type { ReturnableItems } from '../../../../src/trading/returns/returnable.ts'
import { getLocalToday, moneyText } from '../../../engines/index.ts'
import { badge } from '../../../frame/index.ts'
import { postingButtons, postOnlyOnPurpose } from '../../../frame/posting.ts'
import {
  ask,
  callApi,
  createPicker,
  type FieldValues,
  field,
  type Html,
  html,
  icon,
  inputField,
  latest,
  linesField,
  loadRows,
  openForm,
  pickerField,
  refused,
  refusedAt,
  render,
  selectField,
  selectOptions,
  showToast,
} from '../../../kit/index.ts'
import { erpModules } from '../../../shell/modules.ts'
import { withRight } from '../../../shell/session.ts'
import { assertFiscalYearModifiable } from '../../fiscal/model.ts'
import { inUse } from '../../stock/inUse.ts'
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
}

/** So many invoices are asked for at a time. */
const PART = 25

const ALL_BACK =
  'تم إرجاع كامل أصناف هذه الفاتورة مسبقاً، ولا توجد كميات متبقية قابلة للإرجاع. إن كان المردود السابق خاطئاً، فصححه من سجل المردودات.'

const METHODS = [
  { id: 'CASH', name: 'نقداً بالخزينة (Cash)' },
  { id: 'BANK', name: 'تحويل بنكي (Bank Transfer)' },
  { id: 'CHEQUE', name: 'شيك بنكي (Cheque)' },
]

/** Writes a return, or the one that takes the place of another. */
async function openReturn(side: Side, invoiceId = '', replaced?: ReturnAnswer): Promise<void> {
  if (!assertFiscalYearModifiable()) return
  const texts = RETURNS[side]
  const { paths, mutation, party, partyLabel, nobody } = SIDES[side]
  const [warehouses, accounts] = await Promise.all([
    loadRows<{ id: string; name: string; is_active: number }>('warehouses'),
    loadPaymentAccounts(),
  ])

  const places = inUse(warehouses)
  let invoice: ReturnableItems['invoice'] | undefined
  let form: HTMLFormElement | undefined
  const warehouse = () => form?.elements.namedItem('warehouse_id') as HTMLSelectElement
  /** Whether somebody has said where the goods go. That stays, whichever invoice he turns to and however late it comes. */
  let isPlaceChosen = false
  /** The same of how the return is settled. */
  let isSettlementChosen = replaced !== undefined
  const lines = new ReturnLines(side, texts.choose)
  /** Whoever sends the form before the lines are there waits for them. */
  let loading: Promise<void> | undefined

  /** What belonged to an earlier choice is gone at once; an answer that comes too late changes nothing. */
  async function choose(id: string): Promise<void> {
    const isLatest = latest(lines)
    invoice = undefined
    lines.say(id ? 'جاري التحميل...' : texts.choose)
    showInvoice()
    if (!id) return
    const answer = await callApi<ReturnableItems>(
      'GET',
      `tenant/${paths.invoices}/${encodeURIComponent(id)}/returnable-items${replaced ? `?replaced=${replaced.id}` : ''}`,
    )
    if (!isLatest() || !lines.element.isConnected) return
    if (!answer.ok) {
      lines.say(texts.choose)
      return showToast(`خطأ: ${answer.message || 'تعذر تحميل بنود الفاتورة.'}`, 'error')
    }
    invoice = answer.data.invoice
    showInvoice()
    if (invoice.warehouse_id && !isPlaceChosen) {
      // Goods go back to where they were, also if nothing new is kept there.
      const { warehouse_id: stored, warehouse_name: storedName } = invoice
      render(warehouse(), selectOptions(places, { stored, storedName }))
    }
    // Nobody has an account on which the money could wait for him.
    if (form && !isSettlementChosen)
      settle(form, invoice[`${party}_id`] || !invoice.paid_amount ? 'ON_ACCOUNT' : 'CASH')
    if (id === invoiceId) picker.name(invoice.invoice_number)
    if (answer.data.lines.some(({ remaining_base_quantity: left }) => left > 0)) {
      lines.show(answer.data.lines)
      if (replaced) lines.enter(replaced.lines)
    } else lines.say(ALL_BACK, 'text-danger')
  }

  function showInvoice(): void {
    const place = form?.querySelector<HTMLElement>('.return-invoice')
    if (!place || !form) return
    place.hidden = !invoice
    if (!invoice) return
    const { invoice_number, invoice_date, total_amount, can_return, eligibility_label, is_filed } = invoice
    render(
      place,
      html`<b><bdi>${invoice_number}</bdi></b> | ${partyLabel}: <b>${invoice[`${party}_name`] || nobody}</b> | تاريخ الفاتورة:
        <bdi>${invoice_date ?? '-'}</bdi> | إجمالي الفاتورة الأصلية: <b>${moneyText(total_amount)}</b>
        ${badge(eligibility_label, can_return ? 'success' : 'danger')}
        ${is_filed && html`<br><span class="text-warning">${NOTE_BY_HAND}</span>`}`,
    )
  }

  const picker = createPicker<ReturnSearchRow>({
    id: `${texts.prefix}-invoice-search`,
    name: 'invoice',
    placeholder: texts.invoiceHint,
    rows: (query, from) =>
      callApi(
        'GET',
        `tenant/${paths.invoices}/search?limit=${PART}&offset=${from}&q=${encodeURIComponent(query)}`,
      ),
    part: PART,
    show: (row) => ({
      id: row.id,
      name: `${row.invoice_number} — ${row[`${party}_name`] || nobody}`,
      code: row.invoice_date,
      numbers: [row.invoice_number],
      note: row.warehouse_name,
      figures: `${moneyText(row.total_amount)} | ${row.eligibility_label}`,
    }),
    stored: invoiceId ? { id: invoiceId, name: '...' } : null,
    onChoose: (row) => {
      loading = choose(row?.id ?? '')
    },
  })

  let sent: Fields | undefined
  const saved = await openForm<Fields & FieldValues<Fields>, ReturnAnswer>({
    title: replaced ? `${texts.correct} (${replaced.return_number})` : texts.create,
    sign: 'return',
    size: 'modal-xl',
    body: bodyOf(side, places, paymentAccountOptions(accounts), replaced),
    pickers: [picker, lines],
    ...(replaced
      ? { submit: { label: 'اعتماد التصحيح', busy: 'جارٍ التصحيح...' } }
      : postingButtons(
          SIDES[side].keys.post,
          { label: 'اعتماد وترحيل المردود', busy: 'جارٍ الترحيل...' },
          { label: 'حفظ كمسودة', busy: 'جاري الحفظ...', name: 'asDraft' },
        )),
    onOpen: (opened) => {
      form = opened
      isPlaceChosen = replaced !== undefined
      const account = opened.elements.namedItem('refund_account_id') as HTMLSelectElement
      account.value = replaced?.refund_account_id ?? account.value
      postOnlyOnPurpose(opened)
      lines.onChange = (sums) => showSums(side, opened, sums)
      opened.querySelector('.return-all')?.addEventListener('click', () => lines.fill())
      followSettlement(side, opened)
      warehouse().addEventListener('change', () => {
        isPlaceChosen = true
      })
      opened.querySelector('[name=refund_method]')?.addEventListener('input', () => {
        isSettlementChosen = true
      })
      loading = choose(invoiceId)
    },
    onSubmit: async (fields) => {
      sent = fields
      await loading
      const inCash = fields.refund_method === 'CASH'
      if (!invoice) return refusedAt(picker.id, texts.noInvoice)
      const excess = lines.findExcess()
      if (excess) return refused(excess)
      const differs = fields.warehouse_id && fields.warehouse_id !== invoice.warehouse_id
      const items = lines.read(differs ? fields.warehouse_id : null)
      if (items.length === 0) {
        lines.begin()
        return refused('يرجى تحديد كمية للإرجاع لصنف واحد على الأقل.')
      }
      if (inCash && !fields.refund_account_id)
        return refusedAt(`${texts.prefix}-refund-account-id`, texts.noRefundAccount)
      if (!fields.asDraft && !(await ask(inCash ? texts.askCash : texts.askAccount))) return refused('')
      const path = `tenant/${paths.returns}${replaced ? `/${replaced.id}/replace` : ''}`
      return callApi<ReturnAnswer>('POST', path, {
        original_invoice_id: invoice.id,
        return_date: fields.return_date || getLocalToday(),
        warehouse_id: fields.warehouse_id || invoice.warehouse_id,
        refund_method: fields.refund_method,
        refund_account_id: inCash ? fields.refund_account_id : null,
        payment_method: fields.payment_method,
        payment_reference: inCash ? fields.payment_reference.trim() : '',
        return_reason: fields.return_reason.trim(),
        notes: fields.notes,
        post_now: !fields.asDraft,
        lines: items,
      })
    },
  })
  if (!saved || !sent) return
  const posted = sent.refund_method === 'CASH' ? texts.doneCash : texts.donePosted
  if (replaced) showToast('تم تصحيح المردود: أُلغي السابق وحل هذا محله.', 'success')
  else showToast(sent.asDraft ? texts.doneDraft : posted, 'success')
  await tradeChanged(side, 'returns', sent.asDraft ? null : mutation('return', 'post'))
}

function bodyOf(
  side: Side,
  places: readonly { id: string; name: string }[],
  accounts: Html,
  replaced?: ReturnAnswer,
): Html {
  const texts = RETURNS[side]
  const settlements = [
    { id: 'ON_ACCOUNT', name: texts.onAccount },
    { id: 'CASH', name: texts.inCash },
  ]
  return html`<p class="text-soft">${texts.intro}</p>
    <div class="invoice-head">
      ${pickerField({ id: `${texts.prefix}-invoice-search`, label: texts.invoice, required: true })}
      ${inputField({ id: 'return_date', label: 'تاريخ المردود', type: 'date', required: true, value: replaced?.return_date ?? getLocalToday() })}
      ${selectField({ id: 'warehouse_id', label: texts.warehouse, options: selectOptions(places, { stored: replaced?.warehouse_id ?? places[0]?.id }) })}
    </div>
    <p class="return-invoice" role="status" hidden></p>
    <div class="invoice-payments"><h3 class="card-title">الأصناف والكميات القابلة للإرجاع</h3>
      <button type="button" class="btn return-all">${icon('return')}إرجاع كامل الفاتورة</button></div>
    <div data-picker="lines"></div>
    <div class="invoice-sums" role="status"></div>
    <div class="form-grid">
      ${inputField({ id: 'return_reason', label: 'سبب الإرجاع', required: true, value: replaced?.return_reason, more: html`placeholder="${texts.reason}" data-missing="يرجى إدخال سبب الإرجاع."` })}
      ${selectField({ id: 'refund_method', label: 'طريقة تسوية المردود', options: selectOptions(settlements, { stored: replaced?.refund_method ?? 'ON_ACCOUNT' }) })}
    </div>
    <fieldset class="invoice-pay return-refund" ${replaced?.refund_method !== 'CASH' && html`hidden`}>
      <legend>تفاصيل السداد النقدي / البنكي الفوري (إصدار سند مالي تلقائي)</legend>
      ${selectField({ id: 'payment_method', label: 'طريقة السداد', options: selectOptions(METHODS, { stored: replaced?.payment_method ?? 'CASH' }) })}
      ${field(
        { id: `${texts.prefix}-refund-account-id`, label: texts.refundAccount },
        html`<select class="input" id="${texts.prefix}-refund-account-id" name="refund_account_id"><option value="">-- اختر الخزينة أو البنك --</option>${accounts}</select>`,
      )}
      ${inputField({ id: 'payment_reference', label: 'رقم المرجع / الشيك (اختياري)', value: replaced?.payment_reference })}
      <p class="text-soft">✓ ${texts.refundNote}</p>
    </fieldset>
    ${linesField({ id: 'notes', label: 'ملاحظات إضافية', value: replaced?.notes })}`
}

function settle(form: HTMLFormElement, way: 'ON_ACCOUNT' | 'CASH'): void {
  const settlement = form.elements.namedItem('refund_method') as HTMLSelectElement
  if (settlement.value === way) return
  settlement.value = way
  settlement.dispatchEvent(new Event('change', { bubbles: true }))
}

/** Money that goes back at once needs an account. */
function followSettlement(side: Side, form: HTMLFormElement): void {
  const settlement = form.elements.namedItem('refund_method') as HTMLSelectElement
  const method = form.elements.namedItem('payment_method') as HTMLSelectElement
  const accountsId = `${RETURNS[side].prefix}-refund-account-id`
  pairPaymentFields(method, accountsId)
  settlement.addEventListener('change', () => {
    const inCash = settlement.value === 'CASH'
    ;(form.querySelector('.return-refund') as HTMLElement).hidden = !inCash
    if (inCash) onPaymentMethodChange(method, accountsId)
  })
}

function showSums(side: Side, form: HTMLFormElement, { subtotal, discount, tax, total }: ReturnSums): void {
  const { sums } = RETURNS[side]
  const sum = (label: string, amount: number, look = '') =>
    html`<div class="${look}"><span>${label}</span><b>${moneyText(amount)}</b></div>`
  render(
    form.querySelector('.invoice-sums') as Element,
    html`${sum('المجموع قبل الضريبة:', subtotal)}${sum(sums.discount, discount)}${sum(sums.tax, tax)}
      ${sum(sums.total, total, 'invoice-total')}`,
  )
}

async function openCorrection(side: Side, id: string): Promise<void> {
  if (!assertFiscalYearModifiable()) return
  const wrong = await loadReturn(side, id)
  if (wrong) await openReturn(side, wrong.original_invoice_id, wrong)
}

for (const side of ['sales', 'purchases'] as const) {
  const { returnCalls, keys } = SIDES[side]
  Object.assign(
    erpModules,
    withRight(keys.cancel, { [returnCalls.correct]: (id: string) => openCorrection(side, id) }),
  )
}

Object.assign(
  erpModules,
  withRight(SIDES.sales.keys.create, {
    openCreateSalesReturnModal: (invoiceId?: string) => openReturn('sales', invoiceId),
  }),
  withRight(SIDES.purchases.keys.create, {
    openCreatePurchaseReturnModal: (invoiceId?: string) => openReturn('purchases', invoiceId),
  }),
)
