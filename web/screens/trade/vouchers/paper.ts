/** The printed receipt or payment voucher. */
import { isVoid } from '../../../../core/invoiceStates.ts'
import { safeFileName } from '../../../../core/text.ts'
import type { Voucher, VoucherAnswer } from '../../../../src/trading/vouchers/reading.ts'
import {
  getCurrencyTafqeetUnits,
  moneyText,
  openReportPreview,
  tafqeetArabic,
} from '../../../engines/index.ts'
import { wordFor } from '../../../frame/index.ts'
import { a4Document, companyBlock, factCard, html, printedAt, signatureRow } from '../../../kit/index.ts'
import { addMembers } from '../../../shell/modules.ts'
import { session, withRight } from '../../../shell/session.ts'
import {
  invoiceStatusOf,
  isReceipt,
  methodLabel,
  otherSideOf,
  restOfInvoice,
  STATUS,
  VIEW_KEYS,
} from './kinds.ts'
import { isSplit, paidInvoices } from './paidInvoices.ts'
import { describe, entryOf, loadVoucher, notesOf, numberOf, orDash } from './view.ts'

const RECEIPT = {
  title: 'إيصال استلام نقدية (سند قبض)',
  titleLook: 'text-info',
  subtitle: 'OFFICIAL CASH RECEIPT VOUCHER',
  amount: 'إجمالي المبلغ المقبوض المحصل:',
  sign: '+',
  amountLook: 'text-success',
  account: 'حساب الإيداع / الخزينة:',
  signature: 'توقيع المحصل / المستلم — Receiver Signature',
  file: 'Receipt',
}

const PAYMENT: typeof RECEIPT = {
  title: 'إيصال صرف نقدية (سند صرف)',
  titleLook: 'text-danger',
  subtitle: 'OFFICIAL PAYMENT VOUCHER',
  amount: 'إجمالي المبلغ المصروف المسدد:',
  sign: '-',
  amountLook: 'text-danger',
  account: 'حساب الصرف / الخزينة:',
  signature: 'توقيع المستفيد / المستلم — Beneficiary Signature',
  file: 'Payment',
}

const textsOf = (voucher: Voucher): typeof RECEIPT => (isReceipt(voucher) ? RECEIPT : PAYMENT)

export function buildPrintablePaymentVoucherHtml(voucher: VoucherAnswer): string {
  const { title, titleLook, subtitle, amount, sign, amountLook, account, signature } = textsOf(voucher)
  const number = numberOf(voucher)
  const { majorSg, minorSg } = getCurrencyTafqeetUnits()
  const invoice = voucher.invoice_number || voucher.resolved_invoice_number
  const { returned, remaining } = restOfInvoice(voucher)
  const otherSide = otherSideOf(voucher)
  return a4Document({
    title: `${title} - ${number}`,
    css: CSS,
    body: html`<header class="print-header">
        ${companyBlock(session.currentCompany)}
        <div><h1 class="${titleLook}">${title}</h1><div>${subtitle}</div>
          <b class="print-state ${isVoid(voucher) ? 'text-danger' : 'text-success'}">${wordFor(STATUS, voucher.status, 'print')}</b></div>
      </header>
      <section class="voucher-amount">
        <div>${amount}<b class="${amountLook}"><bdi>${sign}${moneyText(voucher.amount)}</bdi></b></div>
        <div>المبلغ بالحروف والتفقيط المعتمد:<b>${tafqeetArabic(voucher.amount, majorSg, minorSg)}</b></div>
      </section>
      <div class="print-row">
        ${factCard(otherSide.card, {
          [otherSide.name]: voucher.party_name || '-',
          'كود الطرف:': voucher.party_code,
          'الرقم الضريبي:': voucher.party_tax,
          'الهاتف:': voucher.party_phone,
          'العنوان:': voucher.party_address,
          'الرصيد الدفتري الحالي:': voucher.party_balance == null ? null : moneyText(voucher.party_balance),
        })}
        ${factCard('بيانات السند والتوثيق المحاسبي', {
          'رقم السند:': number,
          'تاريخ السند:': voucher.date || '-',
          'طريقة الدفع:': methodLabel(voucher.payment_method),
          [account]: `${voucher.account_name || '-'}${voucher.account_code ? ` (${voucher.account_code})` : ''}`,
          'رقم المرجع / الشيك:': voucher.reference || 'لا يوجد',
          'القيد المحاسبي:': entryOf(voucher, 'قيد آلي مرحل'),
        })}
      </div>
      <div class="print-row">${factCard('وذلك عن (البيان المالي المعتمد للمعاملة):', {
        'البيان:': describe(voucher),
        'ملاحظات مسجلة:': notesOf(voucher),
      })}</div>
      ${
        isSplit(voucher)
          ? html`<table class="print-table">${paidInvoices(voucher)}
          <tbody class="print-totals"><tr><td colspan="3">إجمالي السند</td><td class="num">${moneyText(voucher.amount)}</td><td></td></tr></tbody>
        </table>`
          : invoice &&
            html`<div class="print-row">${factCard(`الفاتورة المرتبطة بالسند: ${invoice}`, {
              'تاريخ الفاتورة:': voucher.invoice_date,
              'إجمالي الفاتورة:': orDash(voucher.invoice_total_amount),
              'المدفوع الكلي:': html`<span class="text-success">${orDash(voucher.invoice_paid_amount)}</span>`,
              'المردود على الحساب:': returned && moneyText(returned),
              'المتبقي المطلوب:': html`<span class="text-danger">${orDash(remaining)}</span>`,
              'حالة الفاتورة:': invoiceStatusOf(voucher, 'print') || '-',
            })}</div>`
      }
      ${signatureRow([
        'أمين الخزينة / الحسابات — Cashier Signature',
        'المراجع / المدير المالي — Accountant / Financial Manager',
        signature,
      ])}
      <footer class="print-footer">
        <span>نظام VUVIDAZUR AZE — إصدار سطح المكتب المعتمد لإدارة الحسابات والمخازن</span>
        <span>حررت بواسطة: ${voucher.created_by || session.currentUser?.name || 'مدير النظام'} | تاريخ الاستخراج:
          ${printedAt()}</span>
      </footer>`,
  })
}

async function openPrintPaymentVoucher(id: string): Promise<void> {
  const voucher = await loadVoucher(id)
  if (!voucher) return
  const { title, file } = textsOf(voucher)
  const number = numberOf(voucher)
  const name = `${file}_${safeFileName(number)}.pdf`
  await openReportPreview(buildPrintablePaymentVoucherHtml(voucher), name, `${title} (${number})`)
}

const CSS = `
@page {
  margin: 12mm 12mm 14mm;
  @bottom-right { content: "نظام VUVIDAZUR AZE — سند مالي رسمي معتمد"; }
}
.voucher-amount { display: flex; gap: 12px; margin-bottom: 12px; padding: 10px; border: 2px solid #111827; border-radius: 6px; break-inside: avoid; }
.voucher-amount > div { flex: 1; }
.voucher-amount b { display: block; font-size: 15px; }
.voucher-amount > :first-child b { font-size: 22px; }
`

export const members = addMembers(
  { buildPrintablePaymentVoucherHtml },
  withRight(VIEW_KEYS, { openPrintPaymentVoucher }),
)
