/**
 * The support contact that users see until their company enters its own. These are the vendor's own details:
 * set them before the program is delivered.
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

/** Accepts 7 to 16 digits with an optional leading plus. Blanks, hyphens and brackets are ignored. */
export function isValidPhone(value: unknown): boolean {
  return typeof value === 'string' && /^\+?\d{7,16}$/.test(value.replace(/[\s()-]/g, ''))
}

/** Accepts addresses in Latin letters only. */
export function isValidEmail(value: unknown): boolean {
  return typeof value === 'string' && /^[\w.%+-]+@[a-z\d.-]+\.[a-z]{2,}$/i.test(value.trim())
}
