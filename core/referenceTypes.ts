import { textOf } from './text.ts'

/** What journal entries and stock moves stem from, as readers are told. */
export const REFERENCE_TYPE_LABELS_AR: Readonly<Record<string, string>> = {
  OPENING: 'رصيد افتتاحي',
  PRODUCT_OPENING: 'رصيد مخزني افتتاحي',
  SALES: 'فاتورة مبيعات',
  SALES_INVOICE: 'فاتورة مبيعات',
  SALES_RETURN: 'مردود مبيعات',
  PURCHASE: 'فاتورة مشتريات',
  PURCHASE_INVOICE: 'فاتورة مشتريات',
  PURCHASE_RETURN: 'مردود مشتريات',
  CUSTOMER_RECEIPT: 'سند قبض عميل',
  SUPPLIER_PAYMENT: 'سند صرف مورد',
  RECEIPT: 'سند قبض',
  PAYMENT: 'سند صرف',
  EXPENSE: 'سند مصروف',
  WAREHOUSE_DOCUMENT: 'حركة مخزنية',
  STOCK_MOVE: 'حركة مخزنية',
  TRANSFER: 'تحويل مخزني',
  PRODUCTION: 'أمر تصنيع',
  COST_CHANGE: 'إعادة تقييم مخزون',
  ADJUSTMENT: 'قيد تسوية',
  CLOSING: 'قيد إقفال',
  REVERSAL: 'قيد عكسي',
  MANUAL: 'قيد يومية يدوي',
  GENERAL: 'قيد عام',
  PAYROLL: 'مسير رواتب',
  INITIAL: 'رصيد تأسيسي',
  PRODUCTION_ORDER: 'أمر تصنيع',
  PAYROLL_RUN: 'مسير رواتب',
  PAYROLL_REVERSAL: 'عكس مسير رواتب',
  PAYROLL_SETTLEMENT: 'صرف رواتب',
  PAYROLL_SETTLEMENT_REVERSAL: 'عكس صرف رواتب',
  EMPLOYEE_ADVANCE_DISBURSEMENT: 'صرف سلفة موظف',
  EMPLOYEE_ADVANCE_DISBURSEMENT_REVERSAL: 'عكس صرف سلفة موظف',
  MANUAL_JOURNAL: 'قيد يومية يدوي',
  OPENING_STOCK: 'رصيد مخزني افتتاحي',
  PAYMENT_VOUCHER: 'سند مالي',
  PURCHASE_RECEIPT: 'فاتورة مشتريات',
  SALES_INVOICE_EDIT: 'تعديل فاتورة مبيعات',
  SALES_INVOICE_CANCEL: 'إلغاء فاتورة مبيعات',
  SALES_RETURN_CANCEL: 'إلغاء مردود مبيعات',
  PURCHASE_INVOICE_CANCEL: 'إلغاء فاتورة مشتريات',
  PURCHASE_RETURN_CANCEL: 'إلغاء مردود مشتريات',
  WAREHOUSE: 'حركة مخزنية',
  PRODUCTION_ISSUE: 'صرف خامات للتصنيع',
  PRODUCTION_RETURN: 'إرجاع خامات من التصنيع',
  PRODUCTION_REVERSAL: 'عكس صرف خامات للتصنيع',
  FINISHED_GOODS_REVERSAL: 'عكس استلام منتج تام',
  FINISHED_GOODS_RECEIPT: 'استلام منتج تام',
  MANUFACTURING: 'أمر تصنيع',
}

/** The label of a type. An entry without one has been written by hand. */
export function formatReferenceType(type: unknown): string {
  const code = textOf(type).toUpperCase() || 'MANUAL'
  return REFERENCE_TYPE_LABELS_AR[code] ?? String(type).replaceAll('_', ' ')
}
