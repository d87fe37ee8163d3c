import assert from 'node:assert/strict'
import { test } from 'node:test'
import { type DescribedPayment, formatPaymentDescription } from './paymentDescription.ts'

const RECEIPT = { type: 'CUSTOMER_RECEIPT' }
const PAYMENT = { type: 'SUPPLIER_PAYMENT' }
const party_name = ' شركة الأمل '

test("describes what a voucher's money was for, without notes that the system wrote", () => {
  const cases: [DescribedPayment, string][] = [
    [PAYMENT, 'سند صرف'],
    [{ ...PAYMENT, notes: ' - ' }, 'سند صرف'],
    [{ ...RECEIPT, notes: 'عربون' }, 'سند قبض: عربون'],
    [{ ...RECEIPT, party_name, notes: 'عربون' }, 'سند قبض - شركة الأمل: عربون'],
    [
      { ...RECEIPT, party_name, invoice_number: 'INV-7', notes: 'تحصيل فوري عند إصدار الفاتورة رقم INV-7' },
      'تحصيل فاتورة مبيعات رقم INV-7 - شركة الأمل',
    ],
    [
      { ...PAYMENT, party_name, resolved_invoice_number: 'PO-7', invoice_number: 'PO-7, PO-8', notes: 'شيك' },
      'سداد فاتورة مشتريات رقم PO-7 - شركة الأمل (شيك)',
    ],
    [
      { ...PAYMENT, party_name, party_type: 'CUSTOMER', return_number: 'SR-7', notes: 'شيك' },
      'رد نقدية لمردود مبيعات رقم SR-7 - شركة الأمل',
    ],
    [
      { ...RECEIPT, return_type: 'PURCHASE_RETURN', return_number: 'PR-7' },
      'استرداد نقدية لمردود مشتريات رقم PR-7',
    ],
    [{ ...RECEIPT, return_number: 'SR-7' }, 'سند قبض'],
  ]
  for (const [payment, text] of cases) assert.equal(formatPaymentDescription(payment), text)
})
