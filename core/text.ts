const ENTITIES: Record<string, string> = {
  '&': '&amp;',
  '<': '&lt;',
  '>': '&gt;',
  '"': '&quot;',
  "'": '&#39;',
}

/** A value as text that is safe inside markup, between tags and in quoted attributes alike. */
export function escapeHtml(value: unknown): string {
  return String(value ?? '').replace(/[&<>"']/g, (character) => ENTITIES[character] as string)
}

/** The text that `escapeHtml` has made safe. */
export const unescapeHtml = (markup: string): string =>
  Object.entries(ENTITIES).reduceRight(
    (text, [character, entity]) => text.replaceAll(entity, character),
    markup,
  )

/** A text that reads from left to right by itself, such as a path, wherever an Arabic one takes no markup. */
export const isolated = (text: string): string => `\u2066${text}\u2069`

/** Whether a text is read from right to left, whatever its first letter. */
export const hasArabicLetter = (text: string): boolean => /[\u0621-\u064A]/.test(text)

/** Arabic digits, in either of their forms, as programs write them. */
export const latinDigits = (text: string): string =>
  text.replace(/[٠-٩۰-۹]/g, (digit) => String(digit.charCodeAt(0) & 0xf))

/**
 * Marks by which programs note in which direction a text runs. Nobody types or sees them, but they come along with what is
 * copied from a chat.
 */
const DIRECTION_MARKS = /[\u061C\u200E\u200F\u202A-\u202E\u2066-\u2069]/g

export const withoutMarks = (text: string): string => text.replace(DIRECTION_MARKS, '')

/**
 * The form in which Arabic texts are compared, so that a search finds a word or number however it is typed: without vowel
 * signs, and not stretched. Pages and the database search by it, these as `folded`.
 * White space of any kind and length counts as one blank, and as none between digits, as in a telephone number.
 */
export function normalizeArabic(value: unknown): string {
  return latinDigits(withoutMarks(String(value ?? '')))
    .toLowerCase()
    .replace(/[\u0640\u064B-\u065F]/g, '')
    .replace(/[إأآٱ]/g, 'ا')
    .replace(/[ىئ]/g, 'ي')
    .replace(/ؤ/g, 'و')
    .replace(/ة/g, 'ه')
    .replace(/\s+/g, ' ')
    .replace(/(?<=\d) (?=\d)/g, '')
    .trim()
}

/** A login name or mail address as it is stored and compared. */
export function normalizeLogin(value: unknown): string {
  return textOf(value).toLowerCase()
}

/** Names of files may have 255 bytes, and an Arabic letter has two. What is added to the name needs some of them. */
const LONGEST_FILE_NAME = 100

/** A text without the characters that one system or another refuses in the name of a file, and no longer than that. */
export function safeFileName(text: string): string {
  return text.replace(/[/\\?%*:|"<>]/g, '_').slice(0, LONGEST_FILE_NAME)
}

/** A field of a request as text. Whatever is neither text nor a number was not meant as one and is empty. */
export function textOf(value: unknown): string {
  if (typeof value === 'string') return withoutMarks(value).trim()
  return Number.isFinite(value) ? String(value) : ''
}

/** A text that may be cleared: undefined where none is sent, null where an empty one is. */
export const optionalText = (value: unknown): string | null | undefined =>
  value === undefined ? undefined : textOf(value) || null

/** A tick as it is stored: undefined where none is sent. */
export const flag = (value: unknown): 0 | 1 | undefined => (value === undefined ? undefined : value ? 1 : 0)

const HOST_PART = '[a-z\\d](?:[a-z\\d-]{0,61}[a-z\\d])?'
const MAIL_ADDRESS = new RegExp(`^[\\w.!#$%&'*+/=?^\`{|}~-]+@(?:${HOST_PART}\\.)+${HOST_PART}$`, 'i')

/**
 * Whether a text has the form of a mail address. None is longer. Browsers hold the fields by which people sign in to
 * the same rule; only the point in the last part is ours.
 */
export function isMailAddress(text: string): boolean {
  return text.length <= 254 && MAIL_ADDRESS.test(text)
}
