/** The lists of sales and purchase invoices. */
import { isPosted, isVoid } from '../../../../core/invoiceStates.ts'
import type { PermissionKey } from '../../../../src/db/permissionCatalogue.ts'
import type { ListedInvoice } from '../../../../src/trading/invoices/reading.ts'
import { isEgyptCompany } from '../../../engines/index.ts'
import { defineList, type RowAction, roundDec } from '../../../frame/index.ts'
import { hasPermission } from '../../../shell/session.ts'
import { SIDES, type Side, type SideName } from '../sides.ts'
import { INVOICE_WORDS, invoiceState, paidOf, remainingOf } from './state.ts'

interface ListOfSide {
  name: string
  searchPlaceholder: string
  printTitle: string
  printSubtitle: string
  filenamePrefix: string
  /** The printed heading of the amounts before tax. */
  net: string
  nothingFound: string
  /** The kind of document that the print preview expects. */
  kind: 'SALES' | 'PURCHASE'
  calls: {
    view: `openView${SideName}InvoiceModal`
    post: `post${SideName}Invoice`
    pay: 'openAddCustomerReceiptModal' | 'openAddSupplierPaymentModal'
    createReturn: `openCreate${SideName}ReturnModal`
    cancel: `openVoid${SideName}InvoiceModal`
  }
  payText: string
  payKey: PermissionKey
  editKey: PermissionKey
}

const LISTS: Record<Side, ListOfSide> = {
  sales: {
    name: 'sales_invoices',
    searchPlaceholder: 'ابحث برقم الفاتورة أو اسم العميل...',
    printTitle: 'سجل فواتير المبيعات',
    printSubtitle: 'فواتير المبيعات الصادرة وضريبة القيمة المضافة',
    filenamePrefix: 'فواتير_المبيعات',
    net: 'قبل الضريبة',
    nothingFound: 'لا توجد فواتير مبيعات تطابق بحثك عن',
    kind: 'SALES',
    calls: {
      view: 'openViewSalesInvoiceModal',
      post: 'postSalesInvoice',
      pay: 'openAddCustomerReceiptModal',
      createReturn: 'openCreateSalesReturnModal',
      cancel: 'openVoidSalesInvoiceModal',
    },
    payText: 'سند قبض',
    payKey: 'sales.collection.create',
    editKey: 'sales.invoice.edit',
  },
  purchases: {
    name: 'purchase_invoices',
    searchPlaceholder: 'ابحث برقم الفاتورة أو اسم المورد...',
    printTitle: 'سجل فواتير المشتريات',
    printSubtitle: 'فواتير المشتريات والتوريدات والمبالغ المستحقة للموردين',
    filenamePrefix: 'فواتير_المشتريات',
    net: 'المجموع',
    nothingFound: 'لا توجد فواتير مشتريات تطابق بحثك عن',
    kind: 'PURCHASE',
    calls: {
      view: 'openViewPurchaseInvoiceModal',
      post: 'postPurchaseInvoice',
      pay: 'openAddSupplierPaymentModal',
      createReturn: 'openCreatePurchaseReturnModal',
      cancel: 'openVoidPurchaseInvoiceModal',
    },
    payText: 'سند دفع',
    payKey: 'purchasing.invoice.post',
    editKey: 'purchasing.invoice.edit',
  },
}

/** Void invoices stay in the list, but not in its totals. */
const isInTotal = (invoice: ListedInvoice): boolean => !isVoid(invoice)

/** The stored subtotal of an invoice whose prices include tax contains the tax, which has a column of its own. */
const beforeTax = (invoice: ListedInvoice): number =>
  invoice.prices_contain_tax ? roundDec(invoice.subtotal - invoice.tax_amount) : invoice.subtotal

for (const side of ['sales', 'purchases'] as const) {
  const list = LISTS[side]
  const { party, partyLabel, unknownParty, keys } = SIDES[side]
  defineList<ListedInvoice>({
    name: list.name,
    searchPlaceholder: list.searchPlaceholder,
    searchConfig: { nameFields: [`${party}_name`], codeFields: ['invoice_number'] },
    sortDefaultField: 'invoice_date',
    sortDefaultDir: 'desc',
    sortFields: {
      invoice_date: 'التاريخ',
      invoice_number: 'رقم الفاتورة',
      [`${party}_name`]: partyLabel,
      total_amount: 'الإجمالي',
      paid_amount: 'المدفوع',
      remaining_amount: 'المتبقي',
      status: 'الحالة',
    },
    printTitle: list.printTitle,
    printSubtitle: list.printSubtitle,
    outputRights: keys,
    filenamePrefix: list.filenamePrefix,
    columns: [
      { key: 'invoice_number', label: 'رقم الفاتورة', type: 'code', look: 'strong' },
      { key: 'invoice_date', label: 'التاريخ', type: 'date' },
      { key: `${party}_name` as const, label: partyLabel, empty: unknownParty, look: 'strong' },
      {
        key: 'subtotal',
        label: { table: 'المجموع', print: list.net, workbook: 'المجموع قبل الضريبة' },
        type: 'money',
        total: true,
        isInTotal,
        value: beforeTax,
      },
      {
        key: 'tax_amount',
        label: { table: 'ضريبة VAT', print: 'الضريبة', workbook: 'ضريبة VAT' },
        type: 'money',
        total: true,
        isInTotal,
        look: 'text-soft',
      },
      { key: 'total_amount', label: 'الإجمالي', type: 'money', total: true, isInTotal, look: 'strong' },
      {
        key: 'paid_amount',
        label: 'المدفوع',
        type: 'money',
        total: true,
        isInTotal,
        value: paidOf,
        look: 'text-success',
      },
      {
        key: 'remaining_amount',
        label: 'المتبقي',
        type: 'money',
        total: true,
        isInTotal,
        value: remainingOf,
        look: (invoice) => (isInTotal(invoice) && remainingOf(invoice) > 0 ? 'text-danger' : 'text-soft'),
      },
      {
        key: 'status',
        label: 'الحالة',
        value: (invoice, medium) => (medium === 'workbook' ? invoice.status : invoiceState(invoice)),
        words: INVOICE_WORDS,
      },
    ],
    actions: (invoice) => actionsOf(side, list, invoice),
    nothingFound: list.nothingFound,
  })
}

function actionsOf(side: Side, list: ListOfSide, invoice: ListedInvoice): (RowAction | false)[] {
  const { calls, kind } = list
  const { id, invoice_number: number, status } = invoice
  const { party, keys } = SIDES[side]
  const isInBooks = isPosted(invoice)
  const remaining = remainingOf(invoice)
  const partyId = invoice[`${party}_id`] ?? ''
  const mayEdit = hasPermission(list.editKey)
  return [
    { text: mayEdit ? 'عرض وتعديل' : 'عرض الفاتورة', icon: 'view', call: calls.view, args: [id] },
    hasPermission(keys.print) && {
      text: 'طباعة',
      icon: 'print',
      call: 'openInvoicePrintPreview',
      args: [id, kind],
    },
    status === 'DRAFT' &&
      hasPermission(keys.post) && { text: 'ترحيل الفاتورة', tone: 'primary', call: calls.post, args: [id] },
    isInBooks &&
      remaining > 0 &&
      hasPermission(list.payKey) && {
        text: list.payText,
        icon: 'money',
        call: calls.pay,
        args: [id, partyId, remaining, number],
      },
    side === 'sales' &&
      isInBooks &&
      isEgyptCompany() &&
      hasPermission(keys.post) && {
        text: 'الضرائب',
        icon: 'percent',
        call: 'openEtaSubmitModal',
        args: [id],
      },
    isInBooks &&
      hasPermission(keys.create) && {
        text: 'مردود',
        tooltip: side === 'sales' ? 'إنشاء فاتورة مردود مبيعات' : 'إنشاء فاتورة مردود مشتريات',
        icon: 'return',
        call: calls.createReturn,
        args: [id],
      },
    !isVoid(invoice) &&
      hasPermission(keys.cancel) && {
        text: 'إلغاء الفاتورة',
        icon: 'close',
        tone: 'danger',
        call: calls.cancel,
        args: [id, number],
      },
  ]
}
