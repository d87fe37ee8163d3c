import { latinDigits, textOf } from './text.ts'

/** The tax authority's systems: one to try things out, and the real one. */
export type Environment = 'preprod' | 'prod'

/** What is settled by a return stands with the authority as it did, until somebody files the note there. */
export const NOTE_BY_HAND =
  'لا يرسل النظام المردود إلى مصلحة الضرائب، ولا تعلم به: سجّل إشعاره الدائن بنفسك على بوابة المصلحة.'

/** Which invoice nobody may change before he has looked on the authority's portal: it may be there. */
export const MAY_BE_FILED = 'MAY_BE_FILED'

/** After an answer that says neither yes nor no, or none at all. */
export const MAY_HAVE_ARRIVED = 'وربما وصلت الفاتورة إليها: راجع بوابة مصلحة الضرائب قبل إعادة الإرسال'

/** Whether nobody knows if the authority has what was sent. */
export const mayHaveArrived = (submission: { status: string; validation_errors: string | null }): boolean =>
  submission.status === 'REJECTED' && Boolean(submission.validation_errors?.includes(MAY_HAVE_ARRIVED))

/** Whether a submission still says something of its invoice: what was tried out does not, once a company files for real. */
export const isBinding = (submission: { environment: string }, inForce: string): boolean =>
  submission.environment === 'prod' || submission.environment === inForce

/**
 * A taxpayer's number in the country, in whatever digits it was written, and with blanks or hyphens between them. Anything
 * else, such as the number of a foreign business, is none.
 */
export function registrationNumber(text: unknown): string | undefined {
  const number = latinDigits(textOf(text)).replace(/[\s\p{Pd}]/gu, '')
  return /^\d{9}$/.test(number) ? number : undefined
}
