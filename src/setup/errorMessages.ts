import { isDiskFull } from '../db/files.ts'
import { Refusal } from '../http/refusal.ts'

const NOT_WRITABLE = 'لا يمكن الكتابة في هذا المجلد. يرجى التحقق من الصلاحيات أو اختيار مجلد آخر.'
const DAMAGED = 'ملف قاعدة البيانات في هذا المجلد تالف أو ليس قاعدة بيانات. يرجى اختيار مجلد آخر.'
const FULL = 'امتلأ القرص. يرجى إخلاء مساحة عليه أو اختيار مجلد على قرص آخر.'

/**
 * Errors that the user can solve by choosing another folder or changing something, by the code of the system
 * or the database.
 */
const KNOWN: Readonly<Record<string, string>> = {
  EACCES: NOT_WRITABLE,
  EPERM: NOT_WRITABLE,
  EROFS: NOT_WRITABLE,
  SQLITE_READONLY: NOT_WRITABLE,
  SQLITE_CANTOPEN: NOT_WRITABLE,
  SQLITE_NOTADB: DAMAGED,
  SQLITE_CORRUPT: DAMAGED,
  SQLITE_BUSY: 'قاعدة البيانات في هذا المجلد مفتوحة في برنامج آخر. يرجى إغلاقه ثم إعادة المحاولة.',
}

/** The reason why a setup has failed, for the user. */
export function userMessageOf(error: unknown): string {
  if (error instanceof Refusal) return error.message
  if (isDiskFull(error)) return FULL
  const { code = '', message } = error as Error & { code?: string }
  return KNOWN[code] ?? `تعذر إعداد المنشأة: ${message}`
}
