/** The fields of the invoice editor below its lines. */
import { isPosted } from '../../../../core/invoiceStates.ts'
import { numberOrZero } from '../../../../core/numbers.ts'
import { PAYMENT_METHODS } from '../../../../core/paymentMethods.ts'
import type { InvoiceAnswer } from '../../../../src/trading/invoices/reading.ts'
import { getCurrencyLabelAr, getDecimalPlaces, moneyText } from '../../../engines/index.ts'
import { badge, roundDec } from '../../../frame/index.ts'
import {
  approvalField,
  type Html,
  html,
  inputField,
  notice,
  selectField,
  selectOptions,
} from '../../../kit/index.ts'
import type { Side } from '../sides.ts'
import { INVOICES } from './texts.ts'

/** The charges, the discount on the whole invoice, and the totals. */
export function amountFields(side: Side, invoice?: InvoiceAnswer): Html {
  const ofLines = (invoice?.lines ?? []).reduce((sum, line) => sum + numberOrZero(line.discount_amount), 0)
  const discount = invoice ? Math.max(0, roundDec(numberOrZero(invoice.discount_amount) - ofLines)) : 0
  const percent = invoice?.discount_percent ?? 0
  const charge = (id: 'freight_amount' | 'customs_amount', label: string) =>
    inputField({ id, label, type: 'amount', least: 0, value: invoice?.[id] ?? 0 })
  return html`<div class="invoice-terms">
      ${
        side === 'sales'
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
          { stored: percent > 0 ? 'PERCENT' : 'FIXED' },
        ),
      })}
      ${inputField({ id: 'discount', label: 'قيمة الخصم', type: 'amount', least: 0, value: percent || discount.toFixed(getDecimalPlaces()) })}
    </div>
    <div class="invoice-sums" role="status"></div>
    <p class="field-hint invoice-formula"></p>`
}

/** The payment that is made with the invoice. A draft keeps what was entered. */
export function paymentFields(side: Side, accounts: Html, invoice?: InvoiceAnswer): Html {
  const { prefix, account } = INVOICES[side]
  const { amount = 0, payment_method = 'CASH', reference } = invoice?.kept_payment ?? {}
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

/** The notes and the approval, which only a correction has. */
export function correctionFields(side: Side, invoice: InvoiceAnswer): Html {
  const { paid_amount, notes } = invoice
  return html`${
    isPosted(invoice) &&
    notice(
      'warning',
      'warning',
      html`<b>تنبيه مالي ومخزني:</b> هذه الفاتورة مرحلة. ${INVOICES[side].correctionWarning}
        ${paid_amount > 0 && html`<br>المبالغ المسددة حتى الآن: <b>${moneyText(paid_amount)}</b>. لا يمكن تقليل إجمالي الفاتورة عن هذا المبلغ دون تعديل سندات ${side === 'sales' ? 'القبض' : 'الصرف'} أولاً، ويُعدّل السند بإلغائه وتسجيل سند جديد.`}`,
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
