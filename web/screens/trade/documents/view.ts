/** The dialog that shows an invoice with its lines and payments, and offers the actions on it. */
import { contains } from '../../../../core/dates.ts'
import { differenceSinceRestore } from '../../../../core/einvoicing.ts'
import { isPosted } from '../../../../core/invoiceStates.ts'
import { unitOfLine } from '../../../../core/units.ts'
import type { InvoiceAnswer } from '../../../../src/trading/invoices/reading.ts'
import { isEgyptCompany, moneyText, priceText } from '../../../engines/index.ts'
import { badge, figureCard, type Words, wordBadge } from '../../../frame/index.ts'
import {
  type Call,
  callOnClick,
  cancelButton,
  fact,
  type Html,
  hasMember,
  html,
  type IconName,
  icon,
  modalHeader,
  notice,
  openModal,
} from '../../../kit/index.ts'
import { addMembers } from '../../../shell/modules.ts'
import { hasPermission, session, withRight } from '../../../shell/session.ts'
import { INVOICE_WORDS, invoiceState, openAmountTolerance } from '../lists/state.ts'
import { SIDES, type Side } from '../sides.ts'
import {
  codeOf,
  type Figures,
  figuresOf,
  loadInvoice,
  nameOf,
  type Payment,
  taxHeading,
  unitPriceOf,
} from './invoice.ts'

interface Texts {
  title: string
  partyTitle: string
  code: string
  warehouse: string
  lines: string
  unitPrice: string
  figures: Record<'discount' | 'total' | 'paid' | 'remaining', string>
  payments: string
  noPayments: string
  method: string
  account: string
  pay: { text: string; call: 'openAddCustomerReceiptModal' | 'openAddSupplierPaymentModal' }
  kind: 'SALES' | 'PURCHASE'
}

const TEXTS: Record<Side, Texts> = {
  sales: {
    title: 'تفاصيل فاتورة المبيعات',
    partyTitle: 'بيانات العميل',
    code: 'كود العميل:',
    warehouse: 'مخزن الصرف:',
    lines: 'بنود الفاتورة',
    unitPrice: 'سعر الوحدة',
    figures: {
      discount: '2. إجمالي الخصم الممنوح',
      total: '6. صافي إجمالي الفاتورة',
      paid: '7. المسدد حتى الآن',
      remaining: '8. المتبقي المطلوب',
    },
    payments: 'سجل التحصيلات وسندات القبض المرتبطة',
    noPayments: 'لا توجد سندات قبض مسجلة على هذه الفاتورة حتى الآن.',
    method: 'طريقة القبض',
    account: 'حساب الإيداع',
    pay: { text: 'تسجيل سند قبض جديد', call: 'openAddCustomerReceiptModal' },
    kind: 'SALES',
  },
  purchases: {
    title: 'تفاصيل فاتورة المشتريات',
    partyTitle: 'بيانات المورد',
    code: 'كود المورد:',
    warehouse: 'مخزن الاستلام:',
    lines: 'بنود ومواد الفاتورة',
    unitPrice: 'سعر التكلفة',
    figures: {
      discount: '2. إجمالي الخصم المكتسب',
      total: '6. صافي الفاتورة والمستحق',
      paid: '7. المسدد للمورد',
      remaining: '8. المتبقي للمورد',
    },
    payments: 'سجل المدفوعات وسندات الصرف المرتبطة',
    noPayments: 'لا توجد سندات صرف مسجلة على هذه الفاتورة حتى الآن.',
    method: 'طريقة الصرف',
    account: 'حساب الخزينة',
    pay: { text: 'تسجيل سند صرف جديد', call: 'openAddSupplierPaymentModal' },
    kind: 'PURCHASE',
  },
}

const TAX_AUTHORITY: Words = {
  VALID: { text: 'معتمدة بالضرائب', tone: 'success' },
  SUBMITTED: { text: 'مرسلة للضرائب', tone: 'info' },
  QUEUED: { text: 'مجدولة للإرسال', tone: 'warning' },
  REJECTED: { text: 'مرفوضة من الضرائب', tone: 'danger' },
  INVALID: { text: 'بها أخطاء لدى الضرائب', tone: 'danger' },
  CANCELLED: { text: 'ملغاة بالضرائب', tone: 'quiet' },
  other: { text: 'غير مرسلة للضرائب', tone: 'quiet' },
}

/** A submission that was cancelled while it waited has never reached the tax authority. */
const taxState = ({ eta_status: status, eta_submission: submission }: InvoiceAnswer): string =>
  status === 'CANCELLED' && !submission?.document_uuid ? 'NOT_SUBMITTED' : status

/** `returnPaymentId` is the voucher from which the invoice was opened; a button leads back to it. */
async function openView(side: Side, id: string, returnPaymentId = ''): Promise<void> {
  const invoice = await loadInvoice(side, id)
  if (!invoice) return
  const texts = TEXTS[side]
  const difference = differenceSinceRestore(invoice.eta_submission, invoice.status === 'DRAFT')
  void openModal(
    html`${modalHeader({ title: `${texts.title} (${invoice.invoice_number})`, icon: 'document' })}
      <div class="modal-body">
        <div class="invoice-marks">
          ${wordBadge(INVOICE_WORDS, invoiceState(invoice, openAmountTolerance()))}
          ${side === 'sales' && isEgyptCompany() && wordBadge(TAX_AUTHORITY, taxState(invoice))}
          ${returnPaymentId && button({ text: 'العودة لسند الدفع', icon: 'view', call: 'openViewPaymentModal', args: [returnPaymentId] })}
        </div>
        ${difference && notice('warning', 'warning', html`${difference}`)}
        <div class="invoice-boxes">${partyBox(side, invoice)}${invoiceBox(texts, invoice)}</div>
        ${linesTable(side, invoice)}
        ${summary(texts, figuresOf(side, invoice), invoice.tax_inclusive)}
        ${payments(side, invoice)}
      </div>
      <footer class="modal-footer">
        ${cancelButton('إغلاق')}
        ${actionsOf(side, invoice).map(button)}
      </footer>`,
    'modal-xl',
  )
}

function partyBox(side: Side, invoice: InvoiceAnswer): Html {
  const { partyTitle, code } = TEXTS[side]
  const { party, unknownParty } = SIDES[side]
  return html`<section class="card">
    <h3 class="card-title">${partyTitle}: ${invoice[`${party}_name`] || unknownParty}</h3>
    <dl class="facts">
      ${fact(code, invoice[`${party}_code`])}
      ${fact('الهاتف:', invoice[`${party}_phone`])}
      ${fact('الرقم الضريبي:', invoice[`${party}_tax`])}
      ${fact('العنوان:', invoice[`${party}_address`])}
    </dl>
  </section>`
}

function invoiceBox({ warehouse }: Texts, invoice: InvoiceAnswer): Html {
  const { warehouse_name, warehouse_code, journal_entry_number, created_by, notes } = invoice
  const warehouseText = `${warehouse_name || 'المخزن الرئيسي'}${warehouse_code ? ` (${warehouse_code})` : ''}`
  return html`<section class="card">
    <h3 class="card-title">بيانات الفاتورة</h3>
    <dl class="facts">
      ${fact('تاريخ الفاتورة:', invoice.invoice_date)}
      ${fact('تاريخ الاستحقاق:', invoice.due_date)}
      ${fact(warehouse, warehouseText)}
      ${fact('قيد اليومية:', journal_entry_number || 'قيد تلقائي / غير مرحل')}
      ${fact('حررت بواسطة:', created_by || 'User')}
      ${notes && fact('ملاحظات:', notes)}
    </dl>
  </section>`
}

function linesTable(side: Side, invoice: InvoiceAnswer): Html {
  const { lines: title, unitPrice } = TEXTS[side]
  return html`<h3 class="card-title">${title} (${invoice.lines.length})</h3>
    <div class="table-wrap"><table class="table">
      <thead><tr>
        <th>#</th><th class="code">كود الصنف</th><th>اسم الصنف / البيان</th><th class="num">الكمية</th>
        <th class="num">${unitPrice}</th><th class="num">الخصم</th><th class="num">نسبة VAT</th>
        <th class="num">مبلغ الضريبة</th><th class="num">الإجمالي</th>
      </tr></thead>
      <tbody>${invoice.lines.map(
        (line, i) => html`<tr>
          <td>${i + 1}</td><td class="code">${codeOf(line)}</td><td class="strong">${nameOf(line)}</td>
          <td class="num">${line.quantity} (${unitOfLine(line)})</td>
          <td class="num">${priceText(unitPriceOf(side, line))}</td>
          <td class="num">${moneyText(line.discount_amount ?? 0)}</td>
          <td class="num">${line.tax_rate}%</td>
          <td class="num">${moneyText(line.tax_amount ?? 0)}</td>
          <td class="num strong">${moneyText(line.total_amount)}</td>
        </tr>`,
      )}</tbody>
    </table></div>`
}

function summary({ figures: words }: Texts, figures: Figures, containsTax: boolean): Html {
  return html`<div class="figures invoice-figures">
    ${figureCard('1. الإجمالي قبل الخصم', moneyText(figures.gross))}
    ${figureCard(words.discount, moneyText(figures.discount), containsTax ? '' : '(قبل الضريبة VAT-Exclusive)')}
    ${figureCard('3. الوعاء بعد الخصم', moneyText(figures.taxable))}
    ${figureCard('4. نسبة الضريبة VAT', `${figures.taxRate}%`)}
    ${figureCard(taxHeading(containsTax), moneyText(figures.tax))}
    ${figures.landed > 0 && figureCard('شحن وجمارك', moneyText(figures.landed))}
    ${figureCard(words.total, moneyText(figures.total), '', 'text-primary')}
    ${figureCard(words.paid, moneyText(figures.paid), '', 'text-success')}
    ${figures.returned > 0 && figureCard('مردود على الحساب', moneyText(figures.returned))}
    ${figureCard(words.remaining, moneyText(figures.remaining), '', figures.remaining > 0 && 'text-danger')}
  </div>`
}

function payments(side: Side, invoice: InvoiceAnswer): Html {
  const texts = TEXTS[side]
  const { payments: vouchers, kept_payment: kept, id, invoice_number, remaining_amount: remaining } = invoice
  const partyId = invoice[`${SIDES[side].party}_id`] ?? ''
  const mayPay = isPosted(invoice) && remaining > 0
  return html`<div class="invoice-payments">
      <h3 class="card-title">${texts.payments} (${vouchers.length})</h3>
      ${kept && invoice.status === 'DRAFT' && html`<p class="text-soft">مدفوع مع المسودة: <b>${moneyText(kept.amount)}</b>. يُسجل سنده عند ترحيل الفاتورة.</p>`}
      ${mayPay && button({ ...texts.pay, icon: 'money', args: [id, partyId, remaining, invoice_number] })}
    </div>
    ${
      vouchers.length === 0
        ? html`<p class="text-soft">${texts.noPayments}</p>`
        : html`<div class="table-wrap"><table class="table">
          <thead><tr>
            <th class="code">رقم السند</th><th class="code">التاريخ</th><th class="num">المبلغ المسدد</th>
            <th>${texts.method}</th><th>${texts.account}</th><th>المرجع</th><th>الحالة</th><th><span class="unseen">الإجراءات</span></th>
          </tr></thead>
          <tbody>${vouchers.map(paymentRow)}</tbody>
        </table></div>`
    }`
}

function paymentRow(voucher: Payment): Html {
  const { id, voucher_number, date, allocated_amount, payment_method, reference, status } = voucher
  const number = voucher_number || id
  const call = 'openViewPaymentModal'
  return html`<tr>
    <td class="code">${hasMember(call) ? html`<button type="button" class="link" title="عرض تفاصيل السند" ${callOnClick(call, id)}>${number}</button>` : number}</td>
    <td class="code">${date || '-'}</td>
    <td class="num">${moneyText(allocated_amount)}</td>
    <td>${payment_method || 'CASH'}</td>
    <td>${voucher.account_name || voucher.account_code || '-'}</td>
    <td>${reference || '-'}</td>
    <td>${status === 'POSTED' ? badge('معتمد', 'info') : badge('ملغي', 'quiet')}</td>
    <td class="table-actions">${button({ text: 'معاينة وطباعة إيصال السند', icon: 'print', call: 'openPrintPaymentVoucher', args: [id], isSmall: true })}</td>
  </tr>`
}

type ViewButton = Call & {
  text: string
  icon?: IconName
  look?: string
  /** Shows only the icon, with the text as its tooltip. */
  isSmall?: true
}

/** Returns nothing if the user has no right to the member that it calls. */
function button({ text, call, args = [], icon: iconName, look = '', isSmall }: ViewButton): Html {
  if (!hasMember(call)) return html``
  return html`<button type="button" class="btn ${look} ${isSmall && 'btn-sm btn-quiet'}" ${isSmall && html`title="${text}" aria-label="${text}"`}
    ${callOnClick(call, ...args)}>${iconName && icon(iconName)}${!isSmall && text}</button>`
}

/** An invoice of another fiscal year can only be voided here. To correct it, the user switches to that year. */
function isOfShownYear({ invoice_date }: InvoiceAnswer): boolean {
  const year = session.currentEffectiveFiscalYear
  return !year || contains(year, invoice_date)
}

function actionsOf(side: Side, invoice: InvoiceAnswer): ViewButton[] {
  const { id, invoice_number, status } = invoice
  const state = invoiceState(invoice, openAmountTolerance())
  const print: ViewButton = {
    text: 'معاينة وطباعة الفاتورة',
    icon: 'print',
    call: 'openInvoicePrintPreview',
    args: [id, TEXTS[side].kind],
  }
  const prints = hasPermission(SIDES[side].keys.print) ? [print] : []
  if (state === 'VOID') return prints
  const cancel: ViewButton = {
    text: 'إلغاء الفاتورة',
    icon: 'close',
    call: side === 'sales' ? 'openVoidSalesInvoiceModal' : 'openVoidPurchaseInvoiceModal',
    args: [id, invoice_number],
    look: 'btn-quiet text-danger',
  }
  if (side === 'sales') {
    const submit: ViewButton = { text: 'إرسال للضرائب', call: 'openEtaSubmitModal', args: [id] }
    const edit: ViewButton = {
      text: 'تعديل الفاتورة',
      icon: 'edit',
      call: 'openEditSalesInvoiceModal',
      args: [id],
    }
    return [
      ...prints,
      ...(state !== 'DRAFT' && isEgyptCompany() ? [submit] : []),
      state === 'DRAFT' || isOfShownYear(invoice) ? edit : cancel,
    ]
  }
  const post: ViewButton = {
    text: 'ترحيل الفاتورة',
    call: 'postPurchaseInvoice',
    args: [id],
    look: 'btn-primary',
  }
  const correct: ViewButton = {
    text: 'تصحيح الفاتورة',
    icon: 'edit',
    call: 'openEditPurchaseInvoiceModal',
    args: [id],
  }
  return [cancel, ...prints, correct, ...(status === 'DRAFT' ? [post] : [])]
}

export const members = addMembers(
  withRight(SIDES.sales.keys.view, {
    openViewSalesInvoiceModal: (id: string, from?: string) => openView('sales', id, from),
  }),
  withRight(SIDES.purchases.keys.view, {
    openViewPurchaseInvoiceModal: (id: string, from?: string) => openView('purchases', id, from),
  }),
)
