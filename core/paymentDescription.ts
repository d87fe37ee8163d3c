export interface DescribedPayment {
  type: string
  party_name?: string | null
  party_type?: string | null
  notes?: string | null
  return_number?: string | null
  return_type?: string | null
  invoice_number?: string | null
  resolved_invoice_number?: string | null
}

/** Beginnings of notes that the system writes. They only repeat the description. */
const SYSTEM_NOTES = [
  'تحصيل فوري عند إصدار الفاتورة',
  'تحصيل عند ترحيل الفاتورة',
  'سداد فوري عند إنشاء فاتورة المشتريات',
  'سداد للمورد عند ترحيل الفاتورة',
]

/** One line that says what the money of a voucher was for. */
export function formatPaymentDescription(payment: DescribedPayment): string {
  const { type, return_number, return_type, party_type } = payment
  const isReceipt = type === 'CUSTOMER_RECEIPT'
  const party = payment.party_name?.trim()
  const withParty = (text: string) => text + (party ? ` - ${party}` : '')
  if (return_number) {
    if (return_type === 'SALES_RETURN' || (!isReceipt && party_type === 'CUSTOMER'))
      return withParty(`رد نقدية لمردود مبيعات رقم ${return_number}`)
    if (return_type === 'PURCHASE_RETURN' || (isReceipt && party_type === 'SUPPLIER'))
      return withParty(`استرداد نقدية لمردود مشتريات رقم ${return_number}`)
  }
  const notes = userNotes(payment.notes)
  const invoice = payment.resolved_invoice_number || payment.invoice_number
  if (invoice) {
    const act = isReceipt ? 'تحصيل فاتورة مبيعات' : 'سداد فاتورة مشتريات'
    return withParty(`${act} رقم ${invoice}`) + (notes && ` (${notes})`)
  }
  return withParty(isReceipt ? 'سند قبض' : 'سند صرف') + (notes && `: ${notes}`)
}

function userNotes(notes: string | null | undefined): string {
  const text = notes?.trim() ?? ''
  return text === '-' || SYSTEM_NOTES.some((beginning) => text.startsWith(beginning)) ? '' : text
}
