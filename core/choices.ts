/**
 * Stored values that users choose in forms, with their names. The audit trail reads all lists of this file, so that
 * it calls a value by the name under which it was chosen.
 */

export const CUSTOMER_SECTORS = {
  PRIVATE: 'عملاء محليون',
  /** The code of all foreign customers, not only of governments. */
  GOVERNMENT: 'عملاء خارجيون',
}

export const ITEM_TYPE_NAMES = {
  FINISHED_GOODS: 'منتج تام',
  RAW_MATERIAL: 'مادة خام',
  SEMI_FINISHED: 'نصف مصنع',
  PACKAGING: 'تعبئة وتغليف',
  SERVICE: 'خدمة',
}

export const ACCOUNT_TYPES = {
  ASSET: 'أصول (Asset)',
  LIABILITY: 'التزامات وخصوم (Liability)',
  EQUITY: 'حقوق ملكية (Equity)',
  REVENUE: 'إيرادات (Revenue)',
  EXPENSE: 'مصروفات (Expense)',
}

export const EMPLOYMENT_TYPES = {
  FULL_TIME: 'دوام كامل (Full-time)',
  PART_TIME: 'دوام جزئي (Part-time)',
  CONTRACT: 'عقد مؤقت (Contract)',
  PROBATION: 'تدريب (Internship)',
  TEMPORARY: 'استشاري (Consultant)',
}

export const LEAVE_ACCRUALS = {
  ANNUAL_UPFRONT: 'سنوي مقدم',
  MONTHLY_ACCRUAL: 'استحقاق شهري',
  NONE: 'بدون رصيد مسبق',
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
