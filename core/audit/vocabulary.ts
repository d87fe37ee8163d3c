import { ACTION_MAP, ACTION_TOKEN_DICT, ACTION_VERBS } from './actions.ts'
import { type Dictionary, dictionary } from './dictionary.ts'
import { FIELD_MAP } from './fields.ts'
import { ENTITY_MAP } from './recordTypes.ts'
import { findNameInColumn, VALUE_MAP } from './valueNames.ts'

export { ACTION_MAP, ACTION_TOKEN_DICT, ENTITY_MAP, FIELD_MAP, VALUE_MAP }

export const MODULE_MAP: Dictionary = dictionary({
  ACCOUNTING: 'المحاسبة والمالية',
  HR: 'الموارد البشرية',
  INVENTORY: 'المخازن والمستودعات',
  SALES: 'المبيعات والعملاء',
  PURCHASING: 'المشتريات والموردين',
  MANUFACTURING: 'التصنيع والإنتاج',
  PROJECTS: 'إدارة المشاريع',
  REPORTS: 'التقارير والتحليلات',
  SETTINGS: 'إعدادات المنظومة',
  SECURITY: 'الأمان والرقابة',
  SYSTEM: 'النظام والتهيئة',
  AUTH: 'المصادقة وتسجيل الدخول',
  USERS: 'إدارة المستخدمين',
  ROLES: 'الأدوار والصلاحيات',
  STORAGE: 'النسخ الاحتياطي وقاعدة البيانات',
  BRANCHES: 'الفروع والمستودعات',
  CONTACTS: 'جهات الاتصال',
  'SUPER_ADMIN PLATFORM': 'إدارة المنصة والسحاب',
  SAAS: 'تسجيل المنشآت',
  INQUIRIES: 'استفسارات العملاء',
})

export const ROLE_MAP: Dictionary = dictionary({
  admin: 'مدير النظام',
  company_admin: 'مدير الشركة',
  'super_admin superadmin': 'المشرف العام',
  general_manager: 'المدير العام',
  manager: 'مدير تنفيذي',
  accountant: 'محاسب',
  hr: 'الموارد البشرية',
  hr_manager: 'مدير الموارد البشرية',
  sales: 'مسؤول المبيعات',
  sales_rep: 'مندوب مبيعات',
  sales_manager: 'مدير المبيعات',
  purchasing: 'مسؤول المشتريات',
  purchasing_manager: 'مدير المشتريات',
  'inventory warehouse_manager': 'أمين المستودع',
  inventory_manager: 'مدير المخازن',
  employee: 'موظف',
  user: 'مستخدم نظام',
  audit: 'مدقق حسابات / رقابة',
  auditor: 'مدقق حسابات',
})

/** A field whose name contains one of these holds a secret. */
export const SENSITIVE_KEYS: ReadonlySet<string> = new Set([
  'password',
  'password_hash',
  'passwordhash',
  'pass_hash',
  'salt',
  'token',
  'secret',
  'private_key',
  'privatekey',
  'auth_tag',
  'ciphertext',
  'apikey',
  'access_token',
  'refresh_token',
  'credentials',
  'client_secret',
  'pin',
  'encryption_key',
  'db_password',
])

/** These also occur inside other words, as "pin" does in "shipping", so they count only as whole words. */
const WHOLE_WORDS: ReadonlySet<string> = new Set(['pin', 'salt'])

/** The name for a record of unknown type. */
const ANY_RECORD = 'سجل عام'

type Code = string | null | undefined

const trimmed = (code: Code): string => String(code ?? '').trim()

/** The form in which action codes are stored. */
export const normalizeAction = (code: Code): string =>
  trimmed(code)
    .toUpperCase()
    .replace(/[\s-]+/g, '_')

/** Translates an action code. The type of the record is used if the code does not name it. */
export function translateAction(actionCode: Code, entityCode?: Code): string {
  const action = normalizeAction(actionCode)
  if (!action) return 'إجراء نظام'
  const noun = translateEntity(entityCode)
  return (
    ACTION_MAP.get(action) ??
    verbAndRecord(action, noun) ??
    wordByWord(action) ??
    (noun === ANY_RECORD ? 'عملية نظام موثقة' : `عملية إجرائية: ${noun}`)
  )
}

function verbAndRecord(action: string, noun: string): string | undefined {
  const [, start = '', rest = ''] = /^([A-Z]+)_(.*)$/.exec(action) ?? []
  const verb = ACTION_VERBS.get(start)
  const record = ENTITY_MAP.get(rest) ?? (noun === ANY_RECORD ? translateEntity(rest) : noun)
  return verb && `${verb} ${record}`
}

function wordByWord(action: string): string | undefined {
  const words = action.split('_').filter(Boolean)
  const known = words.map((word) => ACTION_TOKEN_DICT.get(word))
  return known.some(Boolean) ? words.map((word, i) => known[i] ?? word).join(' ') : undefined
}

export function translateEntity(entityCode: Code): string {
  const code = trimmed(entityCode)
  if (!code || code === '-') return ANY_RECORD
  return ENTITY_MAP.get(code) ?? withBlanks(code.replace(/([a-z])([A-Z])/g, '$1 $2'))
}

export function translateModule(moduleCode: Code): string {
  const code = trimmed(moduleCode)
  return code ? (MODULE_MAP.get(code) ?? withBlanks(code)) : 'النظام العام'
}

const withBlanks = (code: string): string => code.replace(/[-_]/g, ' ')

/**
 * Translates a role code. A value that is no code is a role's Arabic name, which may end with a remark in
 * brackets.
 */
export function translateRole(roleCodeOrName: Code): string {
  const role = trimmed(roleCodeOrName)
  return role ? (ROLE_MAP.get(role) ?? (role.replace(/\(.*/s, '').trim() || role)) : 'مستخدم نظام'
}

/** The label of a field. An unknown field gets a general label, because users do not know internal names. */
export function translateField(fieldName: Code): string {
  const name = trimmed(fieldName)
  if (!name) return ''
  const isId = isUuid(name) || /^(comp|usr|prd|bom)_/.test(name)
  return FIELD_MAP.get(name) ?? (isId ? 'معرف تقني موثق' : 'بيانات إضافية')
}

/** Translates a stored code. The same code can have another name in another column or type of record. */
export function translateValue(value: unknown, column = '', recordType?: string): string {
  const text = String(value ?? '').trim()
  return findNameInColumn(text, column, recordType) ?? VALUE_MAP.get(text) ?? text
}

export function isSensitiveKey(key: Code): boolean {
  const name = String(key ?? '')
  const lowerName = name.toLowerCase()
  return [...SENSITIVE_KEYS].some(
    (part) => lowerName.includes(part) && (!WHOLE_WORDS.has(part) || wordsOf(name).includes(part)),
  )
}

/** Splits a name at signs and capitals. */
const wordsOf = (name: string): string[] =>
  name.split(/[^A-Za-z]+|(?<=[a-z])(?=[A-Z])|(?<=[A-Z])(?=[A-Z][a-z])/).map((word) => word.toLowerCase())

export const isUuid = (text: string): boolean => /^[\da-f]{8}(-[\da-f]{4}){3}-[\da-f]{12}$/i.test(text)
