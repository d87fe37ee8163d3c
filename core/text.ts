const ENTITIES: Record<string, string> = {
  '&': '&amp;',
  '<': '&lt;',
  '>': '&gt;',
  '"': '&quot;',
  "'": '&#39;',
}

/** Escapes a value for markup, both between tags and in quoted attributes. */
export function escapeHtml(value: unknown): string {
  return String(value ?? '').replace(/[&<>"']/g, (character) => ENTITIES[character] as string)
}

/** Reverses `escapeHtml`. */
export const unescapeHtml = (markup: string): string =>
  Object.entries(ENTITIES).reduceRight(
    (text, [character, entity]) => text.replaceAll(entity, character),
    markup,
  )

/**
 * Makes a text such as a path read from left to right inside an Arabic sentence, for places that take no
 * markup.
 */
export const isolateLeftToRight = (text: string): string => `\u2066${text}\u2069`

const LEFT_TO_RIGHT_MARK = '\u200E'

/** The full stop of an abbreviation belongs to the name, even at the end of an Arabic text: "شركة Nile Co." */
const ABBREVIATION = /\b(?:Co|Corp|Inc|Ltd|Bros|Est|(?:[A-Z]\.)+[A-Z])\.(?![\w\u200E])/g

/** A number that belongs to the Latin word after it, even in an Arabic text: "7-Eleven - فرع 19" */
const NUMBERED_NAME = /(?<![\w\u200E./-])\d+[-/](?=[A-Za-z])/g

/** A Latin name that starts with a digit or ends with a sign, such as "7-Eleven" or "Yahoo!" */
const LATIN_NAME = /^(?:\d+[-/]|[A-Za-z].*[.!)]$)/

/**
 * Adds invisible marks to Latin names that an Arabic page would otherwise reorder, such as ".Cairo Stationery Co" for
 * "Cairo Stationery Co."
 */
export function keepLatinNames(text: string): string {
  if (!/[A-Za-z]/.test(text)) return text
  if (LATIN_NAME.test(text) && !hasArabicLetter(text)) return LEFT_TO_RIGHT_MARK + text + LEFT_TO_RIGHT_MARK
  return text
    .replace(NUMBERED_NAME, `${LEFT_TO_RIGHT_MARK}$&`)
    .replace(ABBREVIATION, `$&${LEFT_TO_RIGHT_MARK}`)
}

/** A text with Arabic letters reads from right to left, even if its first letter is Latin. */
export const hasArabicLetter = (text: string): boolean => /[\u0621-\u064A]/.test(text)

/** Replaces Arabic digits, in both of their forms. */
export const latinDigits = (text: string): string =>
  text.replace(/[٠-٩۰-۹]/g, (digit) => String(digit.charCodeAt(0) & 0xf))

/**
 * Invisible marks that set the direction of a text. Users never type them, but text copied from a chat
 * contains them.
 */
const DIRECTION_MARKS = /[\u061C\u200E\u200F\u202A-\u202E\u2066-\u2069]/g

export const withoutDirectionMarks = (text: string): string => text.replace(DIRECTION_MARKS, '')

/**
 * Normalizes a text for searching: unifies letter variants and digits, and removes vowel signs and
 * stretching. White space of any kind and length counts as one blank. It counts as none between digits, as in a
 * telephone number, and between a number and its Arabic unit, so that "5كيلو" finds "5 كيلو". Pages call this function; the
 * database offers it as the SQL function `folded`.
 */
export const normalizeArabic = (value: unknown): string =>
  normalizeWords(value).replace(/(?<=\d) (?=\d)/g, '')

/** Normalizes a text, but keeps the blanks between numbers. */
export function normalizeWords(value: unknown): string {
  return latinDigits(withoutDirectionMarks(String(value ?? '')))
    .toLowerCase()
    .replace(/[\u0640\u064B-\u065F]/g, '')
    .replace(/[إأآٱ]/g, 'ا')
    .replace(/[ىئ]/g, 'ي')
    .replace(/ؤ/g, 'و')
    .replace(/ة/g, 'ه')
    .replace(/\s+/g, ' ')
    .replace(/(?<=\d) (?=[\u0621-\u064A])/g, '')
    .trim()
}

/** The form in which login names and mail addresses are stored and compared. */
export function normalizeLogin(value: unknown): string {
  return textOf(value).toLowerCase()
}

/** In characters. File names may have 255 bytes, an Arabic letter takes two, and callers add to the name. */
const MAX_FILE_NAME_LENGTH = 100

/** Replaces characters that some operating system forbids in file names, and shortens long texts. */
export function safeFileName(text: string): string {
  return text.replace(/[/\\?%*:|"<>]/g, '_').slice(0, MAX_FILE_NAME_LENGTH)
}

/**
 * Reads a request field as trimmed text. Values that are neither text nor a finite number give an empty text.
 */
export function textOf(value: unknown): string {
  if (typeof value === 'string') return withoutDirectionMarks(value).trim()
  return Number.isFinite(value) ? String(value) : ''
}

/** Reads a text field that can be cleared: undefined if it was not sent, null if it was sent empty. */
export const optionalText = (value: unknown): string | null | undefined =>
  value === undefined ? undefined : textOf(value) || null

/** A checkbox as the database stores it; undefined if it was not sent. */
export const flag = (value: unknown): 0 | 1 | undefined => (value === undefined ? undefined : value ? 1 : 0)

const HOST_PART = '[a-z\\d](?:[a-z\\d-]{0,61}[a-z\\d])?'
const MAIL_ADDRESS = new RegExp(`^[\\w.!#$%&'*+/=?^\`{|}~-]+@(?:${HOST_PART}\\.)+${HOST_PART}$`, 'i')

/**
 * Checks a mail address by the rule that browsers apply to the sign-in fields; only the dot in the domain is
 * required in addition. Mail addresses have at most 254 characters.
 */
export function isMailAddress(text: string): boolean {
  return text.length <= 254 && MAIL_ADDRESS.test(text)
}
