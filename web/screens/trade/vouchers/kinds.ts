/** The texts, rights and fields in which receipts and payments differ, and the words for their states. */
import { isVoid, UNPAID_INVOICE } from '../../../../core/invoiceStates.ts'
import { findPaymentMethod, PAYMENT_METHODS, SUPPLIER_METHODS } from '../../../../core/paymentMethods.ts'
import type { PermissionKey } from '../../../../src/db/permissionCatalogue.ts'
import type { Voucher } from '../../../../src/trading/vouchers/reading.ts'
import { type Words, wordFor } from '../../../frame/index.ts'
import { hasPermission } from '../../../shell/session.ts'
import { remainingOf, returnedOf } from '../lists/state.ts'
import type { Side } from '../sides.ts'

export type VoucherType = Voucher['type']

/** The rights to see vouchers, and to void some of them, as the server checks them. Any one of them is enough. */
export const VIEW_KEYS: readonly PermissionKey[] = [
  'accounting.journal.view',
  'sales.collection.view',
  'purchasing.invoice.post',
  'purchasing.invoice.cancel',
]
export const CANCEL_KEYS: readonly PermissionKey[] = [
  'accounting.journal.cancel',
  'sales.collection.delete',
  'purchasing.invoice.cancel',
]

export const isReceipt = ({ type }: Pick<Voucher, 'type'>): boolean => type === 'CUSTOMER_RECEIPT'

interface Kind {
  type: VoucherType
  /** The side whose invoices it pays. */
  side: Side
  partyField: 'customerId' | 'supplierId'
  /** Any one of these rights is enough to record such a voucher, as on the server. */
  keys: readonly PermissionKey[]
  title: string
  search: string
  hint: string
  banner: string
  left: string
  invoice: string
  noInvoice: string
  nothingOpen: string
  /** The labels of the credit not yet set off against invoices, and of the amount owed after it. */
  credit: string
  owed: string
  amount: string
  method: string
  methods: readonly { id: string; name: string }[]
  account: string
  reference: string
  /** The description that is proposed for an invoice, a party, another account, or none of them. */
  description: Record<'invoice' | 'party' | 'account' | 'none', string>
  save: string
}

export const KINDS: Record<VoucherType, Kind> = {
  CUSTOMER_RECEIPT: {
    type: 'CUSTOMER_RECEIPT',
    side: 'sales',
    partyField: 'customerId',
    keys: ['accounting.journal.create', 'sales.collection.create'],
    title: 'تسجيل سند قبض (تحصيل مالي / عملاء / إيرادات)',
    search: 'الحساب المالي للقبض (الطرف المقابل / الإيراد أو العميل)',
    hint: 'ابحث بكود أو اسم الحساب (مثال: مبيعات، خدمات، عملاء، أرباح، جاري الشركاء...)',
    banner: 'سداد مرتبط بفاتورة مبيعات رقم:',
    left: 'المتبقي',
    invoice: 'ربط بفاتورة مبيعات مستحقة (اختياري)',
    noInvoice: '-- بدون ربط بفاتورة (تحصيل دفعة على الحساب) --',
    nothingOpen: '-- لا توجد فواتير مبيعات مستحقة (تحصيل على الحساب) --',
    credit: 'رصيد لصالح العميل لم يُخصم من فواتيره المفتوحة',
    owed: 'المستحق عليه فعلياً',
    amount: 'المبلغ المحصل',
    method: 'طريقة التحصيل',
    methods: PAYMENT_METHODS,
    account: 'حساب الإيداع (الخزينة أو البنك)',
    reference: 'مثال: رقم الحوالة أو الشيك',
    description: {
      invoice: 'سداد دفعة من فاتورة مبيعات',
      party: 'تحصيل دفعة نقدية من العميل',
      account: 'سند قبض لحساب:',
      none: 'تحصيل دفعة نقدية',
    },
    save: 'حفظ وترحيل سند القبض',
  },
  SUPPLIER_PAYMENT: {
    type: 'SUPPLIER_PAYMENT',
    side: 'purchases',
    partyField: 'supplierId',
    keys: ['accounting.journal.create', 'purchasing.invoice.post'],
    title: 'تسجيل سند صرف (سداد مالي / مصروفات / موردين)',
    search: 'الحساب المالي للصرف (الطرف المقابل / المصروف أو المورد)',
    hint: 'ابحث بكود أو اسم الحساب (مثال: كهرباء، إيجار، مورد، صيانة، رواتب، نثريات...)',
    banner: 'سداد مرتبط بفاتورة مشتريات رقم:',
    left: 'المستحق',
    invoice: 'ربط بفاتورة مشتريات مستحقة (اختياري)',
    noInvoice: '-- بدون ربط بفاتورة (سداد دفعة على الحساب) --',
    nothingOpen: '-- لا توجد فواتير مشتريات مستحقة (سداد على الحساب) --',
    credit: 'رصيد لنا لدى المورد لم يُخصم من فواتيره المفتوحة',
    owed: 'المستحق له فعلياً',
    amount: 'المبلغ المسدد',
    method: 'طريقة الصرف',
    methods: SUPPLIER_METHODS,
    account: 'حساب الصرف (البنك أو الخزينة)',
    reference: 'مثال: رقم الشيك أو إشعار التحويل البنكي',
    description: {
      invoice: 'سداد دفعة من فاتورة مشتريات',
      party: 'سداد دفعة للمورد',
      account: 'سند صرف لحساب:',
      none: 'سداد دفعة نقدية',
    },
    save: 'حفظ وترحيل سند الصرف',
  },
}

export const methodLabel = (method: string | null): string =>
  findPaymentMethod(method)?.name ?? (method || 'نقداً')

export const STATUS: Words = {
  VOID: { text: 'ملغي ومسترد', tone: 'danger' },
  CANCELLED: { text: 'ملغي ومسترد', tone: 'danger' },
  other: { text: 'مرحل للأستاذ العام ✓', tone: 'success' },
}

const INVOICE_STATUS: Words = {
  VOID: { text: 'ملغاة' },
  CANCELLED: { text: 'ملغاة' },
  PAID: { text: 'مسددة بالكامل ✓' },
  RETURNED: { text: 'مردودة بالكامل' },
  ...Object.fromEntries(UNPAID_INVOICE.map((state) => [state, { text: 'مرحلة (مستحقة)' }])),
}

/** An open status with nothing remaining means that the invoice was returned on account. */
export function invoiceStatusOf(voucher: Voucher, medium: 'table' | 'print'): string {
  const { invoice_status: status, invoice_remaining_amount: remaining } = voucher
  const isReturned = remaining === 0 && UNPAID_INVOICE.some((state) => state === status)
  return wordFor(INVOICE_STATUS, isReturned ? 'RETURNED' : status, medium)
}

/** The amounts of the voucher's invoice that were returned on account and that remain; null if unknown. */
export function restOfInvoice(voucher: Voucher): Record<'returned' | 'remaining', number | null> {
  const { invoice_total_amount: total_amount, invoice_status: status } = voucher
  if (total_amount === null || status === null) return { returned: null, remaining: null }
  const { invoice_paid_amount: paid_amount, invoice_remaining_amount: remaining_amount } = voucher
  const invoice = { status, total_amount, paid_amount, remaining_amount }
  return { returned: returnedOf(invoice) || null, remaining: remainingOf(invoice) }
}

/**
 * Whether the party is a customer. Without a party type, receipts count as from customers and payments as to suppliers.
 */
export const concernsCustomer = (voucher: Pick<Voucher, 'type' | 'party_type'>): boolean =>
  voucher.party_type === 'CUSTOMER' || (voucher.party_type !== 'SUPPLIER' && isReceipt(voucher))

/**
 * Whether the user may void this voucher: sellers may void those of customers, and buyers those of suppliers. Money of
 * other accounts, such as wages or capital, is not theirs.
 */
export function mayVoid(voucher: Voucher): boolean {
  const own = concernsCustomer(voucher) ? 'sales.collection.delete' : 'purchasing.invoice.cancel'
  return (
    !isVoid(voucher) &&
    hasPermission('accounting.journal.cancel', ...(voucher.is_of_side ? ([own] as const) : []))
  )
}

interface OtherSide {
  card: string
  name: string
}

const ACCOUNT: OtherSide = { card: 'بيانات الحساب (Account)', name: 'اسم الحساب:' }
const CUSTOMER: OtherSide = { card: 'بيانات العميل (Customer)', name: 'اسم العميل:' }
const SUPPLIER: OtherSide = { card: 'بيانات المورد (Supplier)', name: 'اسم المورد:' }

/** What to call the other side. Employees sign vouchers too, and must not appear as suppliers there. */
export function otherSideOf(voucher: Pick<Voucher, 'type' | 'party_type' | 'names_account'>): OtherSide {
  if (voucher.names_account) return ACCOUNT
  return concernsCustomer(voucher) ? CUSTOMER : SUPPLIER
}
