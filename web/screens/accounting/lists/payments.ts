/** Payment vouchers: receipts and payments of cash and bank accounts. */

import { isVoid } from '../../../../core/invoiceStates.ts'
import type { Voucher } from '../../../../src/trading/vouchers/reading.ts'
import { moneyText } from '../../../engines/index.ts'
import { badge, callButton, defineList, type RowAction } from '../../../frame/index.ts'
import { callOnClick, type Html, hasMember, html, type MemberFor } from '../../../kit/index.ts'
import { currentNameText, namesText } from '../../trade/currentName.ts'
import { mayVoid } from '../../trade/vouchers/kinds.ts'

const isReceipt = ({ type }: Voucher): boolean => type === 'CUSTOMER_RECEIPT'

/** The amount received or paid. Void vouchers count as zero. */
const amountMoved =
  (direction: 'in' | 'out') =>
  (payment: Voucher): number =>
    isVoid(payment) || isReceipt(payment) !== (direction === 'in') ? 0 : payment.amount

const currentNameOf = ({ current_party_name: current }: Voucher): Html | null =>
  current ? html`<small class="cell-note">${currentNameText(current)}</small>` : null

const describe = ({ display_description, notes }: Voucher): string => display_description || notes || '-'

defineList<Voucher>({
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
  outputRights: null,
  filenamePrefix: 'سندات_القبض_والصرف',
  sums: {
    received: { label: 'المقبوض', of: amountMoved('in') },
    paid: { label: 'المدفوع', of: amountMoved('out') },
  },
  extraHeaderButtons: () => html`
    ${callButton({ text: 'سجل المصروفات', icon: 'document', call: 'openExpenses' })}
    ${callButton({ text: 'سند قبض', icon: 'money', call: 'openAddCustomerReceiptModal', isMain: true })}
    ${callButton({ text: 'سند صرف', icon: 'money', call: 'openAddSupplierPaymentModal' })}`,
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
      cell: kindBadge,
    },
    {
      key: 'party_name',
      label: { print: 'الطرف', workbook: 'الطرف (عميل/مورد)' },
      value: ({ party_name, current_party_name }) => namesText(party_name, current_party_name),
    },
    { key: 'invoice_number', label: { workbook: 'الفاتورة المرتبطة' }, empty: '-' },
    {
      key: 'account_name',
      label: { table: 'الحساب المالي', print: 'الحساب', workbook: 'الحساب المالي' },
      cell: ({ account_name, account_code }) =>
        html`${account_name || '-'} ${account_code && `(${account_code})`}`,
    },
    { key: 'payment_method', label: 'طريقة السداد' },
    {
      key: 'received',
      label: { print: 'المقبوض', workbook: 'المقبوض' },
      type: 'money',
      total: true,
      value: amountMoved('in'),
    },
    {
      key: 'paid',
      label: { print: 'المدفوع', workbook: 'المدفوع' },
      type: 'money',
      total: true,
      value: amountMoved('out'),
    },
    {
      key: 'amount',
      label: { table: 'المبلغ' },
      type: 'money',
      cell: (payment) => (isReceipt(payment) ? '+' : '-') + moneyText(payment.amount),
      look: (payment) => `strong ${isReceipt(payment) ? 'text-success' : 'text-danger'}`,
    },
    { key: 'reference', label: 'المرجع', empty: '-' },
    {
      key: 'display_description',
      label: { table: 'البيان والملاحظات', print: 'البيان', workbook: 'البيان والملاحظات' },
      value: describe,
      cell: (payment) => html`${describe(payment)} ${documentLink(payment)}${currentNameOf(payment)}`,
    },
    {
      key: 'status',
      label: 'الحالة',
      value: (payment) => (isVoid(payment) ? 'VOID' : 'POSTED'),
      words: {
        VOID: { table: 'ملغي ومسترد', text: 'ملغي', tone: 'quiet' },
        POSTED: { table: 'مرحل للأستاذ العام ✓', text: 'مرحل', tone: 'success' },
      },
    },
  ],
  actions: actionsOf,
  nothingFound: 'لا توجد سندات تطابق بحثك عن',
})

function actionsOf(payment: Voucher): (RowAction | false)[] {
  return [
    { text: 'عرض', icon: 'view', call: 'openViewPaymentModal', args: [payment.id] },
    {
      text: 'طباعة',
      tooltip: 'معاينة وطباعة إيصال السند',
      icon: 'print',
      call: 'openPrintPaymentVoucher',
      args: [payment.id],
    },
    mayVoid(payment) && {
      text: 'إلغاء',
      icon: 'close',
      tone: 'danger',
      call: 'openVoidPaymentModal',
      args: [payment.id, payment.payment_number],
    },
  ]
}

/** A receipt from a supplier or a payment to a customer is a refund for a return. */
function kindBadge(payment: Voucher): Html {
  const { return_type, party_type } = payment
  if (isReceipt(payment)) {
    const isRefund = return_type === 'PURCHASE_RETURN' || party_type === 'SUPPLIER'
    return badge(isRefund ? 'سند قبض (استرداد مردود)' : 'سند قبض (تحصيل)', 'info')
  }
  const isRefund = return_type === 'SALES_RETURN' || party_type === 'CUSTOMER'
  return badge(isRefund ? 'سند صرف (رد للعميل)' : 'سند صرف (سداد)', 'quiet')
}

function documentLink(payment: Voucher): Html | false {
  const { return_id, return_number, return_type, party_type } = payment
  if (return_id) {
    const isSale = return_type === 'SALES_RETURN' || (!isReceipt(payment) && party_type === 'CUSTOMER')
    const text = `مردود ${isSale ? 'مبيعات' : 'مشتريات'}: ${return_number || return_id}`
    return link(text, `openView${isSale ? 'Sales' : 'Purchase'}ReturnModal`, return_id)
  }
  const id = payment.invoice_id || payment.resolved_invoice_id
  const number = payment.invoice_number || payment.resolved_invoice_number || id
  if (!number) return false
  return link(`فاتورة: ${number}`, `openView${isReceipt(payment) ? 'Sales' : 'Purchase'}InvoiceModal`, id)
}

function link(text: string, call: MemberFor<[id: string]>, id: string | null): Html {
  return id && hasMember(call)
    ? html`<button type="button" class="link nowrap" title="عرض تفاصيل المستند المرتبط" ${callOnClick(call, id)}>${text}</button>`
    : html`<small class="text-soft nowrap">${text}</small>`
}
