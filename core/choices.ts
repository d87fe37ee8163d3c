/**
 * Names of stored values. Forms and lists take them from here, and so does the audit trail: it calls a value by the
 * name under which users know it.
 */
export const CUSTOMER_SECTORS = {
  PRIVATE: 'عملاء محليون',
  /** The code of all foreign customers, not only of governments. */
  GOVERNMENT: 'عملاء خارجيون',
}

export const SUPPLIER_TYPES = {
  LOCAL: 'مورد محلي',
  FOREIGN: 'مورد خارجي',
}

export const ITEM_TYPES = {
  FINISHED_GOODS: 'منتج تام الصنع',
  RAW_MATERIAL: 'مادة خام أولية',
  SEMI_FINISHED: 'نصف مصنع / وسيط تجميعي',
  PACKAGING: 'تعبئة وتغليف',
  SERVICE: 'خدمة / مصنعية تشغيل',
}

export const ACCOUNT_TYPES = {
  ASSET: 'أصول (Asset)',
  LIABILITY: 'التزامات وخصوم (Liability)',
  EQUITY: 'حقوق ملكية (Equity)',
  REVENUE: 'إيرادات (Revenue)',
  EXPENSE: 'مصروفات (Expense)',
}

/** The category of an account below the group of cash and cash equivalents. */
export const PAYMENT_ACCOUNT_KINDS = {
  CASH: 'خزينة نقدية',
  BANK: 'حساب بنكي',
}

export const EMPLOYMENT_TYPES = {
  FULL_TIME: 'دوام كامل (Full-time)',
  PART_TIME: 'دوام جزئي (Part-time)',
  CONTRACT: 'عقد مؤقت (Contract)',
  PROBATION: 'تدريب (Internship)',
  TEMPORARY: 'استشاري (Consultant)',
}

export const EMPLOYEE_STATES = {
  ACTIVE: 'نشط',
  ON_LEAVE: 'في إجازة',
  SUSPENDED: 'موقوف عن العمل',
  TERMINATED: 'منتهي الخدمة',
}

export const USER_STATES = {
  ACTIVE: 'نشط',
  SUSPENDED: 'معلق',
  DISABLED: 'معطل',
}

export const LEAVE_ACCRUALS = {
  ANNUAL_UPFRONT: 'سنوي مقدم',
  MONTHLY_ACCRUAL: 'استحقاق شهري',
  NONE: 'بدون رصيد مسبق',
}

export const LEAVE_STATES = {
  PENDING: 'قيد الاعتماد',
  APPROVED: 'معتمدة',
  REJECTED: 'مرفوضة',
  CANCELLED: 'ملغاة',
  REVERSED: 'معكوسة',
}

export const ATTENDANCE_STATES = {
  PRESENT: 'حضور منتظم',
  LATE: 'حضور متأخر',
  ABSENT: 'غياب',
  ON_LEAVE: 'في إجازة',
  WEEKEND: 'عطلة أسبوعية',
  HOLIDAY: 'عطلة رسمية',
  EXCUSED: 'مأذون',
}

export const ATTENDANCE_SOURCES = {
  MANUAL: 'إدخال يدوي',
  CHECK_IN_OUT: 'بصمة حضور/انصراف',
  IMPORT_CONNECTOR: 'ربط خارجي',
  LEAVE_SYNC: 'مزامنة إجازة',
}

export const ORDER_STATES = {
  DRAFT: 'مسودة',
  RELEASED: 'مطلق — بانتظار صرف الخامات',
  IN_PROGRESS: 'قيد التشغيل',
  PARTIALLY_COMPLETED: 'مكتمل جزئياً',
  COMPLETED: 'مكتمل',
  CANCELLED: 'ملغي',
}

/** Why goods were received. The purpose decides which account the receipt credits. */
export const RECEIPT_PURPOSES = {
  OPENING: 'بضاعة أول المدة',
  PURCHASE: 'بضاعة من مورد لم تصل فاتورتها',
  GAIN: 'زيادة جرد أو هدية أو عينة',
}

/** Why goods were issued. The purpose decides which account the issue debits. */
export const ISSUE_PURPOSES = {
  USED: 'استهلاك أو استخدام',
  LOST: 'تالف أو مفقود أو عجز جرد',
}

/** The costs of a production order besides its materials. */
export const COST_TYPES = {
  LABOR: 'أجور مباشرة',
  MACHINE: 'تشغيل آلات',
  OVERHEAD: 'أعباء صناعية',
  PACKAGING: 'تغليف وتعبئة',
  OTHER_DIRECT: 'تكلفة مباشرة',
}

/** The codes of an invoice that is partly paid differ between versions. */
export const INVOICE_STATES = {
  DRAFT: 'مسودة',
  POSTED: 'مرحلة (مستحقة)',
  PARTIAL: 'مسددة جزئياً',
  PARTIALLY_PAID: 'مسددة جزئياً',
  PAID: 'مسددة بالكامل',
  VOID: 'ملغاة',
  CANCELLED: 'ملغاة',
}

export const PERIOD_STATES = {
  OPEN: 'مفتوحة',
  CLOSED: 'مغلقة',
  LOCKED: 'مقفلة نهائياً',
}
