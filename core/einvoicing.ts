/** What both the server and the pages know about filing invoices with the tax authority. */
import { latinDigits, textOf } from './text.ts'

/** `preprod` is the tax authority's test system, `prod` the real one. */
export type Environment = 'preprod' | 'prod'

/**
 * Tells users that the system does not file returns with the tax authority: they have to file the credit note
 * on its portal.
 */
export const FILE_CREDIT_NOTE_YOURSELF =
  'لا يرسل النظام المردود إلى مصلحة الضرائب، ولا تعلم به: سجّل إشعاره الدائن بنفسك على بوابة المصلحة.'

/**
 * The error code for an invoice that may have reached the tax authority. A user has to check its portal
 * before he changes the invoice.
 */
export const MAY_BE_FILED = 'MAY_BE_FILED'

/**
 * Ends the message about a submission that got no answer, or an ambiguous one. `mayHaveArrived` searches
 * stored messages for this text.
 */
export const MAY_HAVE_ARRIVED = 'وربما وصلت الفاتورة إليها: راجع بوابة مصلحة الضرائب قبل إعادة الإرسال'

/** Whether it is unknown if the tax authority has received the submission. */
export const mayHaveArrived = (submission: { status: string; validation_errors: string | null }): boolean =>
  submission.status === 'REJECTED' && Boolean(submission.validation_errors?.includes(MAY_HAVE_ARRIVED))

/** How a restored invoice can differ from the one that the authority has. */
const DIFFERENCES: Readonly<Record<string, string>> = {
  OTHER:
    'لدى مصلحة الضرائب بيانات أخرى لهذه الفاتورة، لأنها عُدّلت ثم أُرسلت بعد النسخة الاحتياطية التي استُعيدت. قارنها بما على بوابة المصلحة. ولتعديلها هنا، ألغها بالضرائب أولاً، ثم أرسلها من جديد.',
  DRAFT:
    'لدى مصلحة الضرائب هذه الفاتورة، لكنها مسودة هنا، لأنها رُحّلت وأُرسلت بعد النسخة الاحتياطية التي استُعيدت. رحّلها لتدخل الدفاتر.',
}

/** Tells users how a filed invoice differs from its submission since a restore, if it does. */
export function differenceSinceRestore(
  submission: { status: string; restored_as?: unknown } | null,
  isDraft = false,
): string | undefined {
  if (!submission || !['SUBMITTED', 'VALID'].includes(submission.status)) return undefined
  const { restored_as } = submission
  return restored_as === 'DRAFT' && !isDraft ? undefined : DIFFERENCES[String(restored_as)]
}

/**
 * Whether a submission counts for its invoice. Submissions to the test system count only while the company
 * uses it.
 */
export const isBinding = (submission: { environment: string }, currentEnvironment: string): boolean =>
  submission.environment === 'prod' || submission.environment === currentEnvironment

/**
 * A taxpayer's registration number: nine digits, Arabic or Latin, with blanks or hyphens allowed between
 * them. Undefined for anything else, such as the number of a foreign business.
 */
export function registrationNumber(text: unknown): string | undefined {
  const number = latinDigits(textOf(text)).replace(/[\s\p{Pd}]/gu, '')
  return /^\d{9}$/.test(number) ? number : undefined
}
