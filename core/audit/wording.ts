import { formatDateOnly, formatDateTime, isCalendarDateOnly } from '../dates.ts'
import { round } from '../numbers.ts'
import { ROLE_MATRIX_RESOURCES } from '../roles.ts'
import { type EntityKind, kindOfId, mentionOf } from './entities.ts'
import { fieldsOf, type Values } from './values.ts'
import {
  ACTION_TOKEN_DICT,
  isSensitiveKey,
  isUuid,
  translateAction,
  translateField,
  translateModule,
  translateValue,
} from './vocabulary.ts'

/** A changed field, in the words that users see. */
export interface AuditFieldChange {
  key: string
  label: string
  isSensitive: boolean
  oldValue: string
  newValue: string
}

/** What the wording of a value depends on besides the value. */
export interface Reader {
  /** Finds the record that an id refers to. Without it, the text names only the kind of record. */
  find?(kind: EntityKind, id: string): Values | undefined
  /** The type of the record that holds the value. */
  recordType?: string | undefined
  /** The zone in which times are shown; by default the host's. */
  timeZone?: string | null
}

const HIDDEN = '•••••••• [محمي]'
const RENEWED = 'تم تحديث كلمة المرور'
const NOTHING_BEFORE = 'لا توجد قيمة سابقة'

/** Labels for true and false. */
type Answers = readonly [yes: string, no: string]

const DEFAULT_ANSWERS: Answers = ['مفعّل', 'غير مفعّل']
const STATE_ANSWERS: Readonly<Record<string, Answers>> = {
  closed: ['مغلقة', 'مفتوحة'],
  locked: ['مقفلة', 'غير مقفلة'],
  deleted: ['محذوف', 'غير محذوف'],
}

/** Fields that hold true or false, even if they are stored as a number or a text. */
const SWITCHES: ReadonlySet<string> = new Set(
  `enabled active is_active isactive is_default isdefault is_closed isclosed is_locked islocked is_deleted isdeleted
   is_parent is_posting is_contra is_chosen is_paid is_overnight requires_approval requires_attachment allow_negative_balance
   is_super_admin is_primary_super_admin sessions_invalidated inactivity_logout_enabled auto_backup_enabled
   notify_inquiries notify_failed_logins prices_contain_tax`.split(/\s+/),
)

/** Ids of records that have no name to show. */
const NAMELESS_ID = /^(adv|cmd|dtomb|eta|inq|lot|pay|pmt|prj|prun|ser|sess|sm)_\w+$/

const isYes = (value: unknown): boolean => [true, 1, '1', 'true'].includes(value as string)
const isNo = (value: unknown): boolean => [false, 0, '0', 'false'].includes(value as string)

const arabicNumbers = new Intl.NumberFormat('ar-EG')

export const arabicNumber = (value: unknown): string => arabicNumbers.format(Number(value))

/** The text that users see for a recorded value. It depends on the name of the field. */
export function formatValue(value: unknown, keyName = '', isOldValue = false, reader: Reader = {}): string {
  if (value === null || value === undefined || value === '') return isOldValue ? NOTHING_BEFORE : '—'
  const field = keyName.toLowerCase()
  return (
    ownAnswer(value, field, isOldValue) ??
    maskedText(keyName, isOldValue) ??
    switchText(value, field) ??
    plain()
  )

  function plain(): string {
    if (typeof value === 'number') return numberText(value, keyName)
    if (typeof value === 'string') return stringText(value.trim(), field, reader)
    if (Array.isArray(value)) return listText(value, isOldValue)
    return field.includes('cost') || field === 'breakdown' ? 'تفاصيل التكلفة' : 'بيانات تفصيلية'
  }
}

/** Fields with their own labels for true and false. Every value that is not true counts as false. */
function ownAnswer(value: unknown, field: string, isOld: boolean): string | undefined {
  const answers: Readonly<Record<string, Answers>> = {
    passwordupdated: isOld ? ['تم تحديثها سابقاً', NOTHING_BEFORE] : [RENEWED, 'لم تتغير'],
    markactive: ['تحديد كعنصر نشط', 'غير نشط'],
    autogenerate: ['توليد تلقائي', 'يدوي'],
  }
  return answers[field.replaceAll('_', '')]?.[isYes(value) ? 0 : 1]
}

function maskedText(keyName: string, isOld: boolean): string | undefined {
  if (!isSensitiveKey(keyName)) return undefined
  return isOld ? HIDDEN : RENEWED
}

function switchText(value: unknown, field: string): string | undefined {
  if (typeof value !== 'boolean' && !SWITCHES.has(field)) return undefined
  const [, state = ''] = /^(?:is_?)?(closed|locked|deleted)$/.exec(field) ?? []
  const [yes, no] = STATE_ANSWERS[state] ?? DEFAULT_ANSWERS
  if (isYes(value)) return yes
  return isNo(value) ? no : undefined
}

function numberText(value: number, keyName: string): string {
  if (/timeout|duration/.test(keyName)) return `${value} دقيقة`
  if (/retention|days/.test(keyName)) return `${value} يوماً`
  if (keyName === 'default_page_size') return `${value} عناصر / صفحة`
  return arabicNumber(Number.isInteger(value) ? value : round(value))
}

const DAYS: Readonly<Record<string, string>> = {
  SAT: 'السبت',
  SUN: 'الأحد',
  MON: 'الاثنين',
  TUE: 'الثلاثاء',
  WED: 'الأربعاء',
  THU: 'الخميس',
  FRI: 'الجمعة',
}

/** Describes a permission key, such as `sales.invoice.view`. */
function permissionText(key: string): string {
  const [module = '', resource = '', act = ''] = key.split('.')
  const verb = act.split('_').map((word) => ACTION_TOKEN_DICT.get(word) ?? '')
  const name = ROLE_MATRIX_RESOURCES[resource]?.ar ?? ''
  return `${verb.join(' ').trim()} ${name} (${translateModule(module.toUpperCase())})`.trim()
}

function stringText(text: string, field: string, reader: Reader): string {
  if (field.endsWith('_days')) return text.replace(/[A-Z]{3}/g, (day) => DAYS[day] ?? day)
  if (field === 'permissions') return text.replace(/[a-z]+(\.\w+)+/g, permissionText)
  const name = translateValue(text, field, reader.recordType)
  if (name !== text) return name
  if (text === 'true' || text === 'false') return DEFAULT_ANSWERS[text === 'true' ? 0 : 1]
  if (isCalendarDateOnly(text)) return formatDateOnly(text)
  if (/^\d{4}-\d\d-\d\d[T ]\d\d:\d\d/.test(text)) return formatDateTime(text, { timeZone: reader.timeZone })
  if (field === 'action' && /^[A-Z]+(_[A-Z]+)+$/.test(text)) return translateAction(text)
  return (
    idText(text, field, reader) ?? (/^order_?number$/.test(field) && text ? `رقم أمر الإنتاج: ${text}` : text)
  )
}

/** Describes the record behind an id, because ids mean nothing to users. */
function idText(text: string, field: string, reader: Reader): string | undefined {
  if (isUuid(text) || NAMELESS_ID.test(text)) return 'معرف نظام موثق'
  const kind = kindOfId(text, field)
  if (kind) return mentionOf(kind, reader.find?.(kind, text) ?? {})
  return /^(comp|usr|user)_[^@]*$/.test(text) ? 'سجل نظام محمي' : undefined
}

function listText(list: readonly unknown[], isOld: boolean): string {
  if (list.length > 0) return `قائمة (${list.length} عناصر)`
  return isOld ? 'لا توجد عناصر سابقة' : 'قائمة فارغة'
}

/** Not listed as changes, because the audit row has its own time and address. */
const UNLISTED_FIELDS: ReadonlySet<string> = new Set(
  'updated_at updatedAt created_at createdAt deleted_at deletedAt ip_address ip'.split(' '),
)

/**
 * Lists the fields in which two recorded sets of values differ. Secret values are masked; a flag such as
 * `password_updated` that is false says that the secret has not changed.
 */
export function getChangesBreakdown(
  oldValues: unknown,
  newValues: unknown,
  reader?: Reader,
): AuditFieldChange[] {
  const before = fieldsOf(oldValues) ?? {}
  const after = fieldsOf(newValues) ?? {}
  return Object.keys({ ...before, ...after })
    .filter((key) => !UNLISTED_FIELDS.has(key) && JSON.stringify(before[key]) !== JSON.stringify(after[key]))
    .map((key) => ({
      key,
      label: translateField(key),
      isSensitive: isSensitiveKey(key),
      oldValue: maskedText(key, true) ?? formatValue(before[key], key, true, reader),
      newValue: (!isNo(after[key]) && maskedText(key, false)) || formatValue(after[key], key, false, reader),
    }))
}

/** Masks every secret in stored values, at any depth. Values without secrets are returned as they are. */
export function withoutSecrets(stored: unknown): unknown {
  let hasSecrets = false
  const masked = JSON.stringify(fieldsOf(stored) ?? null, (key, value) => {
    if (!isSensitiveKey(key) && !/hash/i.test(key)) return value
    hasSecrets = true
    return HIDDEN
  })
  if (!hasSecrets) return stored
  return typeof stored === 'string' ? masked : JSON.parse(masked)
}
