import { db } from '../db/connections.ts'
import type { PartyKind } from './kinds.ts'

type Numbered = Pick<PartyKind, 'table' | 'codePrefix'>

/** Compares codes without regard to case and surrounding spaces. */
export function isCodeTaken(companyId: string, { table }: Numbered, code: string): boolean {
  const same = `SELECT 1 FROM ${table} WHERE company_id = ? AND LOWER(TRIM(code)) = LOWER(?)`
  return db.get(same, companyId, code) !== undefined
}

/**
 * The code after the highest existing one. If no code has the usual form, numbering starts after the number of parties.
 */
export function nextPartyCode(companyId: string, kind: Numbered): string {
  const { table, codePrefix } = kind
  // Numbers with more than 15 digits are not exact, so they are ignored.
  const given = db.get<{ count: number; highest: number | null }>(
    `SELECT COUNT(*) AS count, MAX(CASE WHEN code LIKE ? AND number NOT GLOB '*[^0-9]*' AND LENGTH(number) <= 15
       THEN CAST(number AS INTEGER) END) AS highest
     FROM (SELECT TRIM(code) AS code, SUBSTR(TRIM(code), ?) AS number FROM ${table} WHERE company_id = ?)`,
    `${codePrefix}%`,
    codePrefix.length + 1,
    companyId,
  )
  let number = given?.highest || given?.count || 0
  let code: string
  do code = codePrefix + String(++number).padStart(4, '0')
  while (isCodeTaken(companyId, kind, code))
  return code
}
