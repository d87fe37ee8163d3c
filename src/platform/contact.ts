import { AUTHORITATIVE_CONTACT_DEFAULTS as DEFAULTS, isValidEmail, isValidPhone } from '../../core/contact.ts'
import { textOf } from '../../core/text.ts'
import { auditBy } from '../audit/recorder.ts'
import { type CompanyProfile, getCompanyProfile } from '../company/profile.ts'
import { settings } from '../company/settings.ts'
import { db } from '../db/connections.ts'
import type { Ctx } from '../http/context.ts'
import { Refusal } from '../http/refusal.ts'
import type { RequestData } from '../http/requestFields.ts'

const KEYS = [
  'contact_company_name',
  'contact_location',
  'contact_phone',
  'contact_email',
  'support_phone',
  'support_email',
  'support_hours',
  'support_website',
] as const

/** The contact details that the users of a company see when they need help. */
export interface AuthoritativeContact {
  companyName: string
  location: string
  locationAr: string
  phone: string
  email: string
  supportPhone: string
  supportEmail: string
  supportHours: string
  supportHoursEn: string
  website: string
  companyId: string
}

/** The vendor's contact details, for everyone without a company. */
export const getPublicContact = () => ({ ...DEFAULTS, status: 'OFFICIAL_SUPPORT_ACTIVE' })

/** Each detail comes from the company's settings, else from its profile, else from the vendor's defaults. */
export function getAuthoritativeContact(companyId: string): AuthoritativeContact {
  const set = settings.read(companyId, KEYS)
  const profile: Partial<CompanyProfile> = getCompanyProfile(companyId) ?? {}
  return {
    companyName: set.contact_company_name || profile.name || DEFAULTS.companyName,
    location: set.contact_location || profile.address || DEFAULTS.location,
    locationAr: DEFAULTS.locationAr,
    phone: set.contact_phone || profile.phone || DEFAULTS.phone,
    email: set.contact_email || profile.email || DEFAULTS.email,
    supportPhone: set.support_phone || DEFAULTS.supportPhone,
    supportEmail: set.support_email || DEFAULTS.supportEmail,
    supportHours: set.support_hours || DEFAULTS.supportHours,
    supportHoursEn: DEFAULTS.supportHoursEn,
    website: set.support_website || DEFAULTS.website,
    companyId,
  }
}

/** Details that must be valid, in the order in which they are checked. Empty ones are accepted. */
const CHECKS = [
  [
    'contact_phone',
    isValidPhone,
    `رقم هاتف التواصل غير صالح. يرجى إدخال رقم هاتف صحيح بصيغة دولية أو محلية (مثال: ${DEFAULTS.phone}).`,
  ],
  [
    'support_phone',
    isValidPhone,
    `رقم هاتف الدعم الفني غير صالح. يرجى إدخال رقم هاتف صحيح (مثال: ${DEFAULTS.supportPhone}).`,
  ],
  ['contact_email', isValidEmail, `عنوان البريد الإلكتروني للتواصل غير صالح (مثال: ${DEFAULTS.email}).`],
  [
    'support_email',
    isValidEmail,
    `عنوان البريد الإلكتروني للدعم الفني غير صالح (مثال: ${DEFAULTS.supportEmail}).`,
  ],
] as const

/** Changes only the details that are sent. An empty one falls back to the profile or the defaults. */
export function updateContactSettings(ctx: Ctx, sent: RequestData): AuthoritativeContact {
  const { companyId } = ctx
  for (const [key, isValid, message] of CHECKS) {
    if (sent[key] && !isValid(sent[key])) throw new Refusal(message)
  }
  const given = KEYS.filter((key) => sent[key] !== undefined)
  const before = settings.read(companyId, given)
  const texts = Object.fromEntries(given.map((key) => [key, textOf(sent[key])]))
  db.transaction(() => {
    for (const [key, text] of Object.entries(texts)) settings.write(companyId, key, text, 'general')
  })
  auditBy(ctx, {
    action: 'UPDATE_CONTACT_SETTINGS',
    module: 'SETTINGS',
    entityType: 'CompanySettings',
    entityId: companyId,
    oldValues: before,
    newValues: texts,
  })
  return getAuthoritativeContact(companyId)
}
