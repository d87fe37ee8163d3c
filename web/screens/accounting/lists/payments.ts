/** Receipt and payment vouchers: what customers, suppliers and others have paid or been paid. */
import { moneyText } from '../../../engines/index.ts'
import { badge, defineList, headerButton, withNote } from '../../../frame/index.ts'
import { callMember, callOnClick, type Html, html, icon } from '../../../kit/index.ts'
import { erpModules } from '../../../shell/modules.ts'

type Text = string | null

/** A voucher as the list gets it. */
interface ListedVoucher {
  id: string
  type: 'CUSTOMER_RECEIPT' | 'SUPPLIER_PAYMENT'
  status: string
  payment_number: string
  date: string
  account_name: Text
  account_code: Text
  payment_method: string
  /** Never below zero; the type says which way it went. */
  amount: number
  reference: Text
  notes: Text
  party_name: Text
  party_type: 'CUSTOMER' | 'SUPPLIER' | '' | null
  /** The return whose money the voucher gives back. */
  return_id?: Text
  return_number?: Text
  return_type?: 'SALES_RETURN' | 'PURCHASE_RETURN' | null
  invoice_id?: Text
  resolved_invoice_id?: Text
  invoice_number?: Text
  resolved_invoice_number?: Text
  display_description?: Text
}

const isReceipt = ({ type }: ListedVoucher): boolean => type === 'CUSTOMER_RECEIPT'
const isVoid = ({ status }: ListedVoucher): boolean => status === 'VOID' || status === 'CANCELLED'

defineList<ListedVoucher>({
  name: 'payments',
  searchPlaceholder: 'ابحث برقم السند أو الحساب أو المرجع...',
  searchConfig: {
    nameFields: ['account_name', 'notes', 'party_name', 'invoice_number', 'display_description'],
    codeFields: ['payment_number', 'reference'],
  },
  sortDefaultField: 'date',
  sortDefaultDir: 'desc',
  sortFields: {
    date: 'التاريخ',
    payment_number: 'رقم السند',
    type: 'النوع',
    amount: 'المبلغ',
    payment_method: 'طريقة السداد',
  },
  printTitle: 'سجل سندات القبض والصرف',
  printSubtitle: 'تقرير التحصيلات والمدفوعات النقدية والبنكية',
  filenamePrefix: 'سندات_القبض_والصرف',
  extraHeaderButtons: () => html`
    <button type="button" class="btn" ${callOnClick('switchAccTab', 'expenses')}>سجل المصروفات</button>
    ${headerButton('سند قبض', 'openAddCustomerReceiptModal')}
    ${headerButton('سند صرف', 'openAddSupplierPaymentModal')}`,
  columns: [
    { key: 'payment_number', label: 'رقم السند', type: 'code', look: 'strong' },
    { key: 'date', label: 'التاريخ', type: 'date' },
    {
      key: 'type',
      label: 'النوع',
      words: {
        CUSTOMER_RECEIPT: { print: 'قبض', workbook: 'سند قبض' },
        other: { print: 'صرف', workbook: 'سند صرف' },
      },
      cell: kindOf,
    },
    { key: 'party_name', label: { print: 'الطرف', workbook: 'الطرف (عميل/مورد)' } },
    { key: 'invoice_number', label: { workbook: 'الفاتورة المرتبطة' }, empty: '-' },
    {
      key: 'account_name',
      label: { table: 'الحساب المالي', print: 'الحساب', workbook: 'الحساب المالي' },
      cell: ({ account_name, account_code }) =>
        withNote(account_name || '-', account_code && `(${account_code})`),
    },
    { key: 'payment_method', label: 'طريقة السداد' },
    {
      key: 'amount',
      label: 'المبلغ',
      type: 'money',
      total: true,
      look: (voucher) => `strong ${isReceipt(voucher) ? 'text-success' : 'text-danger'}`,
      cell: (voucher) => `${isReceipt(voucher) ? '+' : '-'}${moneyText(voucher.amount)}`,
    },
    { key: 'reference', label: { table: 'المرجع', workbook: 'المرجع' }, empty: '-' },
    {
      key: 'display_description',
      label: { table: 'البيان والملاحظات', print: 'البيان', workbook: 'البيان والملاحظات' },
      value: descriptionOf,
      cell: (voucher) => html`${descriptionOf(voucher)} ${sourceOf(voucher)}`,
    },
    { key: 'reference', label: { print: 'المرجع' } },
    {
      key: 'status',
      label: { table: 'الحالة', workbook: 'الحالة' },
      value: (voucher) => (isVoid(voucher) ? 'VOID' : 'POSTED'),
      words: {
        VOID: { table: 'ملغي ومسترد', workbook: 'ملغي', tone: 'quiet' },
        POSTED: { table: 'مرحل للأستاذ العام ✓', workbook: 'مرحل', tone: 'success' },
      },
    },
  ],
  actions: (voucher) => [
    { text: 'عرض', icon: 'view', call: 'openViewPaymentModal', args: [voucher.id] },
    {
      text: 'طباعة',
      tooltip: 'معاينة وطباعة إيصال السند',
      icon: 'print',
      call: 'openPrintPaymentVoucher',
      args: [voucher.id],
    },
    !isVoid(voucher) && {
      text: 'إلغاء',
      icon: 'undo',
      tone: 'danger',
      call: 'openVoidPaymentModal',
      args: [voucher.id, voucher.payment_number],
    },
  ],
  nothingFound: 'لا توجد سندات تطابق بحثك عن',
})

/** Money that comes back from a supplier is a receipt as well, and money given back to a customer a payment. */
function kindOf(voucher: ListedVoucher): Html {
  const { return_type, party_type } = voucher
  if (isReceipt(voucher)) {
    const isRefund = return_type === 'PURCHASE_RETURN' || party_type === 'SUPPLIER'
    return badge(isRefund ? 'سند قبض (استرداد مردود)' : 'سند قبض (تحصيل)', 'info')
  }
  const isRefund = return_type === 'SALES_RETURN' || party_type === 'CUSTOMER'
  return badge(isRefund ? 'سند صرف (رد للعميل)' : 'سند صرف (سداد)')
}

function descriptionOf(voucher: ListedVoucher): string {
  if (voucher.display_description) return voucher.display_description
  if (erpModules.formatPaymentDescription) return String(callMember('formatPaymentDescription', voucher))
  return voucher.notes || '-'
}

/** The document that the voucher has settled. */
function sourceOf(voucher: ListedVoucher): Html | undefined {
  const { return_id, return_number, return_type, party_type } = voucher
  const receipt = isReceipt(voucher)
  if (return_id) {
    const isSale = return_type === 'SALES_RETURN' || (!receipt && party_type === 'CUSTOMER')
    const text = `مردود ${isSale ? 'مبيعات' : 'مشتريات'}: ${return_number || return_id}`
    const call = isSale ? 'openViewSalesReturnModal' : 'openViewPurchaseReturnModal'
    return sourceLink(text, 'عرض تفاصيل المردود المرتبط', call, return_id)
  }
  const invoiceId = voucher.invoice_id || voucher.resolved_invoice_id
  const number = voucher.invoice_number || voucher.resolved_invoice_number || invoiceId
  const text = `فاتورة: ${number}`
  if (!invoiceId) return number ? html`<small class="cell-note">${text}</small>` : undefined
  const call = receipt ? 'openViewSalesInvoiceModal' : 'openViewPurchaseInvoiceModal'
  return sourceLink(text, 'عرض تفاصيل الفاتورة المرتبطة', call, invoiceId)
}

const sourceLink = (text: string, tooltip: string, call: string, id: string): Html =>
  html`<button type="button" class="link cell-note" title="${tooltip}" ${callOnClick(call, id)}>${icon('document')} ${text}</button>`
