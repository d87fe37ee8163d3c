/** Accepts inquiries that visitors send from the public pages, without a session. */
import { randomUUID } from 'node:crypto'
import { isValidEmail, isValidPhone } from '../../../core/contact.ts'
import {
  INQUIRY_CATEGORIES,
  type InquiryCategory,
  type InquiryStatus,
  isInquiryCategory,
} from '../../../core/inquiries.ts'
import { latinDigits, textOf } from '../../../core/text.ts'
import { platformInquiriesDb } from '../../db/central.ts'
import { insertion, type Row } from '../../db/sql.ts'
import { Refusal } from '../../http/refusal.ts'
import type { RequestData } from '../../http/requestFields.ts'
import { forgetOldSubmissions, getRateLimitStatus } from './limits.ts'

export interface IntakeResult {
  id: string
  success: true
  message: string
  fullName?: string
  email?: string
  subject?: string
  category?: InquiryCategory
  promoCode?: string | null
  promo_code?: string | null
  status?: InquiryStatus
  /** The same inquiry was stored a moment ago. */
  isDuplicate?: true
}

export interface Inquiry {
  full_name: string
  email: string
  phone: string | null
  company_name: string | null
  category: InquiryCategory
  subject: string
  message: string
  promo_code: string | null
}

type StoredInquiry = Inquiry & { id: string; status: InquiryStatus }

export function createInquiry(body: RequestData, { ip = '127.0.0.1', userAgent = '' } = {}): IntakeResult {
  // This field is hidden from people, so only a bot fills it in. The answer must not tell the bot that its
  // inquiry was discarded.
  if (body.website_hp && String(body.website_hp).trim()) {
    console.warn(`[Inquiries] Discarded an inquiry from ${ip}`)
    return {
      id: 'inq_discarded',
      success: true,
      message: 'تم استلام استفسارك بنجاح وسيتواصل معك فريق الدعم قريباً.',
    }
  }
  assertBelowLimit(ip)
  const inquiry = readInquiry(body)
  const earlier = findDuplicate(inquiry)
  if (earlier) {
    console.info(`[Inquiries] ${inquiry.email} has sent ${earlier.id} again`)
    return { ...resultOf(earlier), isDuplicate: true }
  }
  const stored: StoredInquiry = { id: newId('inq_'), status: 'NEW', ...inquiry }
  platformInquiriesDb.transaction(() => {
    insert('customer_inquiries', { ...stored, ip_address: ip, user_agent: userAgent })
    insert('inquiry_rate_limits', { id: newId('rl_'), ip_address: ip })
  })
  return resultOf(stored)
}

const newId = (prefix: string): string => prefix + randomUUID().replaceAll('-', '').slice(0, 16)

function insert(table: string, row: Row): void {
  const { sql, params } = insertion(table, row)
  platformInquiriesDb.run(sql, ...params)
}

function assertBelowLimit(ip: string): void {
  forgetOldSubmissions()
  const status = getRateLimitStatus(ip)
  if (!status?.isLimited) return
  const { count, limit, windowMinutes } = status
  console.warn(`[Inquiries] ${ip} has sent ${count} of ${limit} in ${windowMinutes} minutes`)
  throw new Refusal(
    `تم تجاوز الحد المسموح به لإرسال الاستفسارات من هذا الجهاز مؤقتاً (${limit} استفسارات خلال ${windowMinutes} دقيقة). يرجى الانتظار قليلاً قبل المحاولة مرة أخرى.`,
    { status: 429, code: 'RATE_LIMIT_EXCEEDED' },
  )
}

/** No real mail address or phone number is longer, and the inbox shows both. */
const MAX_EMAIL_LENGTH = 254
const MAX_PHONE_LENGTH = 50

function readInquiry(body: RequestData): Inquiry {
  const fullName = textOf(body.fullName) || textOf(body.full_name) || textOf(body.name)
  const email = textOf(body.email).toLowerCase()
  const phone = latinDigits(textOf(body.phone))
  const companyName = textOf(body.companyName) || textOf(body.company_name)
  const message = textOf(body.message)

  assertField(isBetween(fullName, 3, 100), 'INVALID_NAME', 'يرجى إدخال الاسم الكامل (من 3 إلى 100 حرف).')
  assertField(
    email.length <= MAX_EMAIL_LENGTH && isValidEmail(email),
    'INVALID_EMAIL',
    'يرجى إدخال بريد إلكتروني صحيح وصالح للتواصل.',
  )
  assertField(
    !phone || (phone.length <= MAX_PHONE_LENGTH && isValidPhone(phone)),
    'INVALID_PHONE',
    'رقم الهاتف غير صالح. يرجى إدخال رقم هاتف صحيح بصيغة دولية أو محلية.',
  )
  assertField(companyName.length <= 150, 'INVALID_COMPANY', 'اسم الشركة يجب ألا يتجاوز 150 حرفاً.')
  assertField(
    isBetween(message, 10, 3000),
    'INVALID_MESSAGE',
    'يرجى كتابة نص الاستفسار بوضوح (من 10 إلى 3000 حرف).',
  )

  const category = readCategory(body.category)
  const promoCode = body.promoCode === undefined ? body.promo_code : body.promoCode
  return {
    full_name: fullName,
    email,
    phone: phone || null,
    company_name: companyName || null,
    category,
    subject: shorten(textOf(body.subject), 200) || subjectFrom(category, message),
    message,
    promo_code: textOf(promoCode).slice(0, 50) || null,
  }
}

function assertField(isValid: boolean, code: string, message: string): void {
  if (!isValid) throw new Refusal(message, { code })
}

const isBetween = (text: string, fewest: number, most: number): boolean =>
  text.length >= fewest && text.length <= most

function readCategory(value: unknown): InquiryCategory {
  if (!value) return 'SALES'
  const code = textOf(value).toUpperCase()
  return isInquiryCategory(code) ? code : 'GENERAL'
}

const subjectFrom = (category: InquiryCategory, message: string): string =>
  `${INQUIRY_CATEGORIES[category].subject} — ${shorten(message.replace(/[\r\n\t]+/g, ' ').trim(), 70)}`

const shorten = (text: string, most: number): string =>
  text.length > most ? `${text.slice(0, most - 3)}...` : text

/**
 * Finds the same inquiry of the last 30 seconds, because a visitor who gets no answer at once sends it again.
 */
const findDuplicate = ({ email, message }: Inquiry): StoredInquiry | undefined =>
  platformInquiriesDb.get<StoredInquiry>(
    `SELECT * FROM customer_inquiries
     WHERE created_at BETWEEN datetime('now', '-30 seconds') AND datetime('now') AND email = ? AND message = ?
     ORDER BY created_at DESC LIMIT 1`,
    email,
    message,
  )

function resultOf({
  id,
  full_name,
  email,
  subject,
  category,
  promo_code,
  status,
}: StoredInquiry): IntakeResult {
  return {
    id,
    success: true,
    fullName: full_name,
    email,
    subject,
    category,
    promoCode: promo_code,
    promo_code,
    status,
    message: 'تم استلام استفسارك بنجاح وسيتواصل معك فريق QORVELIUM في أقرب وقت.',
  }
}
