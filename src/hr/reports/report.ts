import { nowUtc } from '../../../core/dates.ts'
import { numberOrZero, round } from '../../../core/numbers.ts'
import { bookDecimals } from '../../company/localization.ts'
import type { AnyRow } from '../../db/connection.ts'
import { db } from '../../db/connections.ts'
import { Refusal } from '../../http/refusal.ts'
import { type Actor, checkHrPermission, type HrOperation } from '../access.ts'

/** An empty filter restricts nothing. */
export type ReportFilters = Readonly<Record<string, string | null | undefined>>

/**
 * Checks the actor's right and adds the data common to all reports. Server code passes no actor and needs no
 * right. `read` gets the decimal places of the company's amounts.
 */
export function buildReport<Figures extends object>(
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

/** Not rounded. Values that are not numbers count as 0. */
export const sumOf = <Row>(rows: readonly Row[], column: keyof Row): number =>
  rows.reduce((sum, row) => sum + numberOrZero(row[column]), 0)

export const totalOf = <Row>(rows: readonly Row[], column: keyof Row, decimals: number): number =>
  round(sumOf(rows, column), decimals)

/** Percentage with one decimal. */
export const shareOf = (part: number, whole: number): number =>
  whole > 0 ? round((part / whole) * 100, 1) : 0
