/** How screens round and write numbers and durations. */
import { leadingNumber, numberOrZero, roundFromZero, wholeNumber } from '../../core/numbers.ts'
import { textOf } from '../../core/text.ts'
import { getDecimalPlaces } from '../engines/index.ts'

/** An amount rounded to the company's decimals. Also reads a text that starts with a number. */
export function roundDec(value: unknown, decimals = getDecimalPlaces()): number {
  return roundFromZero(leadingNumber(value), decimals)
}

const plain = new Intl.NumberFormat('en-US')

/** A quantity with up to three decimals. */
export const numberText = (value: unknown): string => plain.format(leadingNumber(value) ?? 0)

/** A figure with its sign, for incoming and outgoing quantities or amounts. Zero has no sign. */
export const signedText = (sign: '+' | '-', figure: string | number): string =>
  /[1-9]/.test(String(figure)) ? `${sign}${figure}` : String(figure)

/** 75 minutes as 1:15. */
export function formatMinutesToHHMM(value: unknown): string {
  const minutes = Math.max(0, Math.round(numberOrZero(value)))
  return `${Math.floor(minutes / 60)}:${String(minutes % 60).padStart(2, '0')}`
}

/** The minutes from midnight to a time such as "08:30". */
export function timeToMinutes(time: unknown): number {
  const [hours, minutes] = textOf(time).split(':').map(wholeNumber)
  return (hours ?? 0) * 60 + (minutes ?? 0)
}
