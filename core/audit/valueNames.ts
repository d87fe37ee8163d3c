import {
  ACCOUNT_TYPES,
  ATTENDANCE_SOURCES,
  ATTENDANCE_STATES,
  COST_TYPES,
  CUSTOMER_SECTORS,
  EMPLOYEE_STATES,
  EMPLOYMENT_TYPES,
  INVOICE_STATES,
  ISSUE_PURPOSES,
  ITEM_TYPES,
  LEAVE_ACCRUALS,
  LEAVE_STATES,
  ORDER_STATES,
  PAYMENT_ACCOUNT_KINDS,
  PERIOD_STATES,
  RECEIPT_PURPOSES,
  SUPPLIER_TYPES,
  USER_STATES,
} from '../choices.ts'
import { countries, currencies, timezones } from '../countries.ts'
import { EXPENSE_METHODS, PAYMENT_METHODS } from '../paymentMethods.ts'
import { REFERENCE_TYPE_LABELS_AR } from '../referenceTypes.ts'
import { FINANCIAL_SECTIONS } from '../statements.ts'
import { type Dictionary, dictionary, plainCode } from './dictionary.ts'

type Names = Readonly<Record<string, string>>

const namesOf = (choices: readonly { id: string; name: string }[]): Names =>
  Object.fromEntries(choices.map(({ id, name }) => [id, name]))

const SECTIONS = Object.fromEntries(FINANCIAL_SECTIONS.map(({ key, label }) => [key, label]))

/**
 * Names of values whose codes mean something else in other columns. The type of the record stands before a column that
 * several types have.
 */
export const NAMES_BY_COLUMN: Readonly<Record<string, Names>> = {
  'Account.category': PAYMENT_ACCOUNT_KINDS,
  'Account.type': ACCOUNT_TYPES,
  'AccountingPeriod.status': PERIOD_STATES,
  'AttendanceRecord.source': ATTENDANCE_SOURCES,
  'Employee.status': EMPLOYEE_STATES,
  'Expense.payment_method': namesOf(EXPENSE_METHODS),
  'LeaveRequest.status': LEAVE_STATES,
  'ProductionOrder.status': ORDER_STATES,
  'PurchaseInvoice.status': INVOICE_STATES,
  'SalesInvoice.status': INVOICE_STATES,
  cost_type: COST_TYPES,
  country: namesOf(countries(null)),
  currency: namesOf(currencies()),
  payment_method: namesOf(PAYMENT_METHODS),
  purpose: { ...RECEIPT_PURPOSES, ...ISSUE_PURPOSES },
  section: SECTIONS,
  supplier_type: SUPPLIER_TYPES,
  timezone: namesOf(timezones),
}

const BY_COLUMN: ReadonlyMap<string, string> = new Map(
  Object.entries(NAMES_BY_COLUMN).flatMap(([column, names]) =>
    Object.entries(names).map(([code, name]) => [plainCode(`${column}:${code}`), name]),
  ),
)

/** The name of a value that has its own name in this column. */
export const findNameInColumn = (value: string, column: string, recordType = ''): string | undefined =>
  BY_COLUMN.get(plainCode(`${recordType}.${column}:${value}`)) ??
  BY_COLUMN.get(plainCode(`${column}:${value}`))

/** Arabic names of stored statuses, types and options. */
export const VALUE_MAP: Dictionary = dictionary({
  // Later names override earlier ones, so codes with a more general meaning follow below.
  ...SECTIONS,
  ...REFERENCE_TYPE_LABELS_AR,
  ...ACCOUNT_TYPES,
  ...ATTENDANCE_SOURCES,
  ...ATTENDANCE_STATES,
  ...COST_TYPES,
  ...CUSTOMER_SECTORS,
  ...EMPLOYEE_STATES,
  ...EMPLOYMENT_TYPES,
  ...ITEM_TYPES,
  ...LEAVE_ACCRUALS,
  ...USER_STATES,
  SALES: 'مبيعات',
  PURCHASE: 'مشتريات',
  MANUAL: 'يدوي',
  GENERAL: 'عام',
  OPENING: 'افتتاحي',
  ADJUSTMENT: 'تسوية',
  RECEIPT: 'استلام / قبض',
  PAYMENT: 'صرف / دفع',
  PRODUCTION: 'إنتاج',
  EXPENSE: 'مصروفات',

  // States
  INACTIVE: 'غير نشط',
  INVITED: 'مدعو',
  ARCHIVED: 'مؤرشف',
  DELETED: 'محذوف',
  DRAFT: 'مسودة',
  'PENDING PENDING_APPROVAL': 'قيد الانتظار',
  APPROVED: 'معتمد',
  REJECTED: 'مرفوض',
  POSTED: 'مرحّل',
  'CANCELLED CANCELED VOID': 'ملغي',
  REVERSED: 'معكوس',
  OPEN: 'مفتوح',
  CLOSED: 'مغلق',
  LOCKED: 'مقفل نهائياً',
  NEW: 'جديد',
  RELEASED: 'مطلق',
  IN_PROGRESS: 'قيد التنفيذ',
  PARTIALLY_COMPLETED: 'مكتمل جزئياً',
  COMPLETED: 'مكتمل',
  CALCULATED: 'محتسب',
  SETTLED: 'تم الصرف',
  PARTIALLY_SETTLED: 'تم الصرف جزئياً',
  PAID: 'مدفوع',
  UNPAID: 'غير مدفوع',
  'PARTIAL PARTIALLY_PAID': 'مدفوع جزئياً',
  DISBURSED: 'مصروفة',
  PARTIALLY_REPAID: 'مسددة جزئياً',
  DEDUCTED: 'مستقطع',
  DEFERRED: 'مؤجل',
  SCHEDULED: 'مجدول',
  QUEUED: 'في قائمة الانتظار',
  SUBMITTED: 'مرسل',
  DELIVERED: 'تم التسليم',
  APPLIED: 'تم التطبيق',
  REPLIED: 'تم الرد',
  VALID: 'صحيح',
  INVALID: 'غير صحيح',
  EXPIRED: 'منتهي الصلاحية',
  SUCCESS: 'ناجحة',
  FAILED: 'فاشلة',
  PASSED: 'مقبول',
  QUARANTINE: 'محجور للفحص',
  'IN_STOCK AVAILABLE': 'متاح بالمخزون',
  SOLD: 'مباع',
  SCRAPPED: 'تالف',

  // Frequencies
  DAILY: 'يومي',
  WEEKLY: 'أسبوعي',
  MONTHLY: 'شهري',
  QUARTERLY: 'ربع سنوي',
  'SEMI_ANNUAL SEMIANNUAL': 'نصف سنوي',
  'YEARLY ANNUAL': 'سنوي',

  // Money and ledger
  CASH: 'نقدي',
  BANK: 'بنكي',
  BANK_TRANSFER: 'تحويل بنكي',
  ON_ACCOUNT: 'على الحساب',
  PAID_DIRECT: 'مدفوع مباشرة',
  DEBIT: 'مدين',
  CREDIT: 'دائن',
  BALANCE_SHEET: 'الميزانية العمومية',
  INCOME_STATEMENT: 'قائمة الدخل',
  CURRENT_ASSET: 'أصول متداولة',
  'FIXED_ASSET NON_CURRENT_ASSET': 'أصول غير متداولة',
  CURRENT_LIABILITY: 'التزامات متداولة',
  NON_CURRENT_LIABILITY: 'التزامات غير متداولة',
  'COST_OF_GOODS_SOLD COST_OF_SALES COGS': 'تكلفة المبيعات',
  OPERATING_REVENUE: 'إيرادات تشغيلية',
  OTHER_INCOME: 'إيرادات أخرى',
  OPERATING_EXPENSE: 'مصروفات تشغيلية',
  NON_OPERATING_EXPENSE: 'مصروفات غير تشغيلية',
  INCOME_TAX: 'ضرائب الدخل',

  // Parties, products and stock
  CUSTOMER: 'عميل',
  SUPPLIER: 'مورد',
  LOCAL: 'محلي',
  FOREIGN: 'خارجي',
  EXTERNAL: 'خارجي',
  FINISHED_GOOD: ITEM_TYPES.FINISHED_GOODS,
  'PIECE PCS': 'قطعة',
  KG: 'كيلو جرام',
  METER: 'متر',
  PACK: 'عبوة',
  IN: 'وارد',
  OUT: 'صادر',
  ISSUE: 'صرف',
  TRANSFER: 'تحويل',
  COUNT: 'جرد',
  MATERIAL: 'مادة خام',
  SCRAP: 'هالك',

  // Staff and pay
  EARNING: 'استحقاق',
  DEDUCTION: 'استقطاع',
  ALLOWANCE: 'بدل',
  BONUS: 'مكافأة',
  OVERTIME: 'عمل إضافي',
  EMPLOYER_CONTRIBUTION: 'مساهمة صاحب العمل',
  STATUTORY_DEDUCTION: 'استقطاع قانوني',
  'FIXED FIXED_AMOUNT': 'مبلغ ثابت',
  PERCENT: 'نسبة مئوية',
  PERCENT_OF_BASIC: 'نسبة من الراتب الأساسي',
  HOURLY_RATE_MULTIPLIER: 'مضاعف أجر الساعة',
  DAILY_RATE_MULTIPLIER: 'مضاعف أجر اليوم',
  MONTHLY_RECURRING: 'شهري متكرر',
  ONE_TIME: 'مرة واحدة',
  ALL_EMPLOYEES: 'جميع الموظفين',
  'SALARY_ADVANCE EMPLOYEE_LOAN': 'سلفة',
  CUSTODY_ADVANCE: 'عهدة',

  // Approval and platform
  TOKEN: 'تأكيد سابق من المدير',
  'GLOBAL_MANAGER_PROTECTION_PASSWORD ConfiguredProtectionPassword': 'كلمة مرور حماية العمليات',
  ADMIN_CREDENTIAL_VERIFICATION: 'بيانات دخول المدير',
  INVALID_PASSWORD: 'كلمة مرور غير صحيحة',
  LACKS_USER_PERMISSION: 'لا يملك المستخدم الصلاحية',
  ALL: 'الكل',
  ASSIGNED_ONLY: 'المنشآت المسندة فقط',
  SELECTED: 'شركات محددة',
  LOW: 'منخفضة',
  NORMAL: 'عادية',
  HIGH: 'مرتفعة',
  URGENT: 'عاجلة',
})
