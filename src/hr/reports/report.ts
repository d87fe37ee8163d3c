import { nowUtc } from '../../../core/dates.ts'
import { numberOrZero, round } from '../../../core/numbers.ts'
import { bookDecimals } from '../../company/localization.ts'
import type { AnyRow } from '../../db/connection.ts'
import { db } from '../../db/connections.ts'
import { Refusal } from '../../http/refusal.ts'
import { type Actor, checkHrPermission, type HrOperation } from '../access.ts'

/** What a report is held to. An empty filter demands nothing. */
export type ReportFilters = Readonly<Record<string, string | null | undefined>>

/**
 * Lets whoever asks see a report, or refuses him, and adds what every report carries. The server itself needs no right.
 * What reads the figures is told how many decimals the company's amounts have.
 */
export function report<Figures extends object>(
  companyId: string,
  operation: HrOperation,
  actor: Actor | undefined,
  read: (decimals: number) => Figures,
): Figures & { company: AnyRow; generated_at: string } {
  if (!companyId) throw new Refusal('معرف الشركة مطلوب')
  if (actor) checkHrPermission(actor, operation)
  const company = db.get('SELECT * FROM companies WHERE id = ?', companyId) ?? {}
  return { company, ...read(bookDecimals(companyId)), generated_at: nowUtc() }
}

/** The unrounded total of a column. What is no number adds nothing. */
export const sumOf = <Row>(rows: readonly Row[], column: keyof Row): number =>
  rows.reduce((sum, row) => sum + numberOrZero(row[column]), 0)

export const totalOf = <Row>(rows: readonly Row[], column: keyof Row, decimals: number): number =>
  round(sumOf(rows, column), decimals)

/** A part in per cent of the whole, to one decimal. */
export const shareOf = (part: number, whole: number): number =>
  whole > 0 ? round((part / whole) * 100, 1) : 0
