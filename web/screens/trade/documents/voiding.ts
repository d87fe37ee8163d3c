/** Voids an invoice, and on request the payment that was recorded with it. */
import { isPosted } from '../../../../core/invoiceStates.ts'
import type { InvoiceAnswer } from '../../../../src/trading/invoices/reading.ts'
import { moneyText } from '../../../engines/index.ts'
import { type Html, html, notice, pickFields, showToast } from '../../../kit/index.ts'
import { addMembers } from '../../../shell/modules.ts'
import { withRight } from '../../../shell/session.ts'
import { goodsCancellationDayField, loadProposedDay } from '../../fiscal/cancellationDay.ts'
import { tradeChanged } from '../changes.ts'
import { SIDES, type Side } from '../sides.ts'
import { askToVoid, voucherDayField } from '../voiding.ts'
import { loadInvoice } from './invoice.ts'

interface Texts {
  title: string
  warning: string
  placeholder: string
  done: string
}

const TEXTS: Record<Side, Texts> = {
  sales: {
    title: 'إلغاء فاتورة مبيعات',
    warning:
      'سيتم عكس أثر الفاتورة المالي والمخزني وإعادة الأصناف إلى المستودع، وتحديث رصيد العميل، وإنشاء قيد محاسبي عكسي تلقائي وفقاً للمعايير المحاسبية.',
    placeholder: 'اكتب سبب إلغاء الفاتورة بالتفصيل...',
    done: 'تم إلغاء فاتورة المبيعات وعكس القيود بنجاح.',
  },
  purchases: {
    title: 'إلغاء فاتورة مشتريات',
    warning:
      'سيتم عكس أثر الفاتورة المالي والمخزني وخصم الأصناف من المستودع، وتحديث حساب المورد، وإنشاء قيد محاسبي عكسي تلقائي.',
    placeholder: 'اكتب سبب إلغاء فاتورة المشتريات...',
    done: 'تم إلغاء فاتورة المشتريات وعكس القيود بنجاح.',
  },
}

const DRAFT_WARNING = 'هذه الفاتورة مسودة لم تُرحل: إلغاؤها لا يغير المخزون ولا الحسابات.'

async function openVoidDialog(side: Side, id: string, number: string): Promise<void> {
  const { title, warning, placeholder, done } = TEXTS[side]
  const invoice = await loadInvoice(side, id)
  if (!invoice) return
  const vouchers = vouchersToVoid(side, invoice)
  const days = await loadDayFields(`${SIDES[side].paths.invoices}/${id}`, invoice, vouchers)
  if (!days) return
  const voided = await askToVoid({
    title: `${title} (${number})`,
    warning: html`<b>تنبيه هام:</b> ${isPosted(invoice) ? warning : DRAFT_WARNING}`,
    day: days.ofInvoice,
    defaultDay: days.defaultDay,
    choices: html`${paymentChoice(side, invoice, vouchers)}${days.ofVoucher}`,
    reason: html`placeholder="${placeholder}" data-missing="يرجى توضيح سبب إلغاء الفاتورة."`,
    submit: 'تأكيد إلغاء الفاتورة',
    path: `${SIDES[side].paths.invoices}/${id}/void`,
    asRead: pickFields(invoice, 'status', 'paid_amount'),
  })
  if (!voided) return
  showToast(voided.message || done, 'success')
  await tradeChanged(side, 'invoices', SIDES[side].mutation('invoice', 'void'))
}

/** Undefined if the days cannot be loaded. A draft has booked nothing, so it needs none. */
async function loadDayFields(
  record: string,
  invoice: InvoiceAnswer,
  [latest]: InvoiceAnswer['payments'],
): Promise<{ ofInvoice?: Html | false; defaultDay?: string; ofVoucher?: Html } | undefined> {
  if (!isPosted(invoice)) return {}
  const [proposed, forVoucher] = await Promise.all([
    loadProposedDay(record),
    latest && loadProposedDay(`payments/${latest.id}`),
  ])
  if (!proposed || (latest && !forVoucher)) return undefined
  const ofInvoice = goodsCancellationDayField(proposed, 'تاريخ إلغاء الفاتورة')
  const ofVoucher = forVoucher && voucherDayField(forVoucher, { id: 'paymentVoidDate', hasHint: !ofInvoice })
  return { ofInvoice, defaultDay: proposed.day, ofVoucher }
}

const hasNoParty = (side: Side, invoice: InvoiceAnswer): boolean => !invoice[`${SIDES[side].party}_id`]

/** The vouchers that can be voided together with their invoice, the latest first. */
const vouchersToVoid = (side: Side, invoice: InvoiceAnswer): InvoiceAnswer['payments'] =>
  invoice.payments.filter(
    ({ status, paid_at_once }) => status === 'POSTED' && (hasNoParty(side, invoice) || paid_at_once),
  )

/**
 * What happens to the payments of a voided invoice. The user chooses whether the voucher recorded with it is voided
 * too. Without a party, no account could hold the money, so all vouchers are voided. The payment of a draft was never
 * posted.
 */
function paymentChoice(side: Side, invoice: InvoiceAnswer, vouchers: InvoiceAnswer['payments']): Html {
  const { kept_payment: kept } = invoice
  if (kept)
    return notice(
      'warning',
      'money',
      html`دُفع مع هذه المسودة <b>${moneyText(kept.amount)}</b> ولم يُسجل له سند: يُرد إلى صاحبه، وإلا فسجّل به سنداً.`,
    )
  if (vouchers.length === 0) return html``
  const named = vouchers.map(
    ({ voucher_number, amount }) => html` <b><bdi>${voucher_number}</bdi></b> (${moneyText(amount)})`,
  )
  if (hasNoParty(side, invoice))
    return notice(
      'info',
      'money',
      html`يُلغى معها سند السداد${named} ويعود مبلغه إلى الخزينة أو البنك كما كان، إذ لا حساب باسم «${SIDES[side].unknownParty}» يبقى رصيداً له.`,
    )
  return html`<label class="check"><input type="checkbox" name="voidPayment" checked>
    <span>إلغاء سند السداد الذي سُجل مع الفاتورة أيضاً:${named}. بدون ذلك يبقى المبلغ رصيداً في حساب الطرف.</span></label>`
}

export const members = addMembers(
  withRight(SIDES.sales.keys.cancel, {
    openVoidSalesInvoiceModal: (id: string, number: string) => openVoidDialog('sales', id, number),
  }),
  withRight(SIDES.purchases.keys.cancel, {
    openVoidPurchaseInvoiceModal: (id: string, number: string) => openVoidDialog('purchases', id, number),
  }),
)
