/**
 * What visitors of the public pages can ask about: the label in the back office, and the subject of an
 * inquiry that was sent without one.
 */
export const INQUIRY_CATEGORIES = {
  SALES: { label: 'المبيعات والتراخيص', subject: 'استفسار مبيعات وتراخيص' },
  SUPPORT: { label: 'الدعم الفني والتقني', subject: 'طلب دعم فني وتقني' },
  PRICING: { label: 'الباقات والأسعار', subject: 'استفسار عن الباقات والأسعار' },
  ENTERPRISE: { label: 'المؤسسات والمشاريع الخاصة', subject: 'طلب حلول مؤسسات ومشاريع خاصة' },
  GENERAL: { label: 'استفسار عام', subject: 'استفسار عام' },
}

/** The progress of an inquiry. It may change from every status to every other. */
export const INQUIRY_STATUSES = {
  NEW: 'جديد',
  IN_PROGRESS: 'قيد المعالجة',
  REPLIED: 'تم الرد',
  CLOSED: 'مغلق',
}

export type InquiryCategory = keyof typeof INQUIRY_CATEGORIES
export type InquiryStatus = keyof typeof INQUIRY_STATUSES

export const isInquiryCategory = (code: string): code is InquiryCategory =>
  Object.hasOwn(INQUIRY_CATEGORIES, code)

export const isInquiryStatus = (code: string): code is InquiryStatus => Object.hasOwn(INQUIRY_STATUSES, code)
