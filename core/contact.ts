/**
 * Whom users reach for help, as long as their company names nobody else. These are the maker's own details: set
 * them before the program is handed out.
 */
export const AUTHORITATIVE_CONTACT_DEFAULTS = {
  companyName: 'Vuvidazur AZE',
  companyNameAr: 'فوفيدازور',
  location: 'Cairo, Egypt',
  locationAr: 'القاهرة، مصر',
  phone: '+12025550143',
  email: 'support@vuvidazur.example',
  supportPhone: '+12025550143',
  supportEmail: 'support@vuvidazur.example',
  supportHours: '24/7 الدعم الفني والاستشارات',
  supportHoursEn: '24/7 Technical Support & Inquiries',
  website: 'https://vuvidazur.example',
} as const

/** Whether a value is a telephone number: 7 to 16 digits, which blanks, hyphens and brackets may part. */
export function isValidPhone(value: unknown): boolean {
  return typeof value === 'string' && /^\+?\d{7,16}$/.test(value.replace(/[\s()-]/g, ''))
}

/** Whether a value is a mail address in Latin letters. */
export function isValidEmail(value: unknown): boolean {
  return typeof value === 'string' && /^[\w.%+-]+@[a-z\d.-]+\.[a-z]{2,}$/i.test(value.trim())
}
