import { isMailAddress, normalizeLogin, textOf } from '../../core/text.ts'
import { Refusal } from '../http/refusal.ts'
import type { RequestData } from '../http/requestFields.ts'

/** The client of a request. Neither value is taken from the request body. */
export interface Caller {
  ipAddress: string
  userAgent: string
}

/** The company as entered in the setup form. Missing values are empty. */
export interface CompanyForm {
  name: string
  englishName: string
  email: string
  phone: string
  address: string
  taxNumber: string
  commercialReg: string
  activity: string
  country: string
  currency: string
}

export interface AdminForm {
  name: string
  username: string
  email: string
  password: string
}

export interface FirstRunForm {
  company: CompanyForm
  admin: AdminForm
}

/** Reads a member of a request that should be an object. */
export const recordOf = (value: unknown): RequestData =>
  value && typeof value === 'object' ? { ...value } : {}

/**
 * The error code for a field of the setup form, by its path in the request. The page shows the message at
 * that field.
 */
export const fieldCode = (field: string): string => `FIELD:${field}`

const SUBJECTS = { company: 'بيانات الشركة', admin: 'بيانات المسؤول' }

export function readFirstRun(sent: RequestData): FirstRunForm {
  const company = readCompany(recordOf(sent.company))
  const admin = readAdmin(recordOf(sent.admin))
  return { company, admin: { ...admin, email: admin.email || company.email } }
}

function readCompany(sent: RequestData): CompanyForm {
  const name = textOf(sent.nameAr)
  const email = normalizeLogin(sent.email)
  requireField(name, 'company.nameAr', 'اسم الشركة باللغة العربية مطلوب.')
  requireField(email, 'company.email', 'البريد الإلكتروني للشركة مطلوب.')
  requireField(isMailAddress(email), 'company.email', 'صيغة البريد الإلكتروني للشركة غير صحيحة.')
  return {
    name,
    englishName: textOf(sent.nameEn),
    email,
    phone: textOf(sent.phone),
    address: textOf(sent.address),
    taxNumber: textOf(sent.taxNumber),
    commercialReg: textOf(sent.commercialReg),
    activity: textOf(sent.activity),
    country: textOf(sent.country),
    currency: textOf(sent.currency),
  }
}

function readAdmin(sent: RequestData): AdminForm {
  const name = textOf(sent.fullName)
  const username = normalizeLogin(sent.username)
  const password = typeof sent.password === 'string' ? sent.password : ''
  requireField(name, 'admin.fullName', 'اسم المسؤول الكامل مطلوب.')
  requireField(username, 'admin.username', 'اسم مستخدم المسؤول مطلوب.')
  requireField(username.length >= 3, 'admin.username', 'اسم المستخدم يجب أن يتكون من 3 أحرف على الأقل.')
  requireField(password.length >= 8, 'admin.password', 'كلمة المرور يجب أن تكون 8 أحرف أو أكثر.')
  return { name, username, email: normalizeLogin(sent.email), password }
}

function requireField(met: unknown, field: `${keyof typeof SUBJECTS}.${string}`, message: string): void {
  const subject = SUBJECTS[field.split('.')[0] as keyof typeof SUBJECTS]
  if (!met) throw new Refusal(`[خطوة 1: ${subject}] ${message}`, { code: fieldCode(field) })
}
