import { type CodeSequence, nextFreeCode } from '../../db/codes.ts'
import { db } from '../../db/connections.ts'
import { getAccount } from './accounts.ts'

/** How the accounts below a parent are numbered: from 1, and a number that was passed by is not given later. */
interface Series extends Pick<CodeSequence, 'digits' | 'fewestDigits' | 'first' | 'fillGaps'> {
  /** Where the codes begin, if not with the parent's code. */
  prefix?: string
  /** Codes that may be given again although their accounts were deleted. */
  reusable?: RegExp
}

const SERIES: Readonly<Record<string, Series>> = {
  '123': { digits: 3, first: 0, fillGaps: true },
  '122000': { digits: 1, fillGaps: true, reusable: /./ },
  '231000': { digits: 1, fillGaps: true },
  '122001': { digits: 3, prefix: '1221' },
  '231001': { digits: 3, prefix: '2311' },
  // Shorter codes beside the advances are those of other accrued expenses.
  '233001': { digits: 3, fewestDigits: 3 },
  // Earlier versions blocked the first four numbers in every company.
  '235': { digits: 3, reusable: /^23500[0-3]$/ },
}

/**
 * The code for the next account below a parent, which is named by its code or id. Nothing is reserved: until the
 * account is inserted, the next call gives the same.
 */
export function generateNextSubAccountCode(companyId: string, parent: string): string {
  const parentCode = getAccount(companyId, parent)?.code ?? parent
  const { prefix = parentCode, reusable, ...series } = SERIES[parentCode] ?? { digits: 2 }
  const deleted = deletedAccountCodes(companyId).filter((code) => !reusable?.test(code))
  const blocked = [...deleted, ...separatedCodes(companyId, prefix), ...formerCodes(companyId, prefix)]
  return nextFreeCode({ ...series, table: 'accounts', companyId, prefix, blocked })
}

/** Codes that somebody has written as "1221-009" count as if the mark were not there. */
function separatedCodes(companyId: string, prefix: string): string[] {
  const rows = db.all<{ code: string }>(
    // Each mark has a range of its own: an index does not know the patterns of GLOB.
    `SELECT code FROM accounts
     WHERE company_id = ? AND code > ? AND code < ? OR company_id = ? AND code > ? AND code < ?`,
    companyId,
    `${prefix}-`,
    `${prefix}.`,
    companyId,
    `${prefix}_`,
    `${prefix}\``,
  )
  return rows.map(({ code }) => prefix + code.slice(prefix.length + 1))
}

/** By these the program still finds accounts that somebody has given other codes. */
function formerCodes(companyId: string, prefix: string): string[] {
  const rows = db.all<{ code: string }>(
    `SELECT known_as AS code FROM accounts
     WHERE company_id = ? AND known_as > '' AND known_as BETWEEN ? AND ?`,
    companyId,
    prefix,
    `${prefix}:`,
  )
  return rows.map(({ code }) => code)
}

/** The codes of deleted accounts, which nothing that runs by itself gives to another account. */
export function deletedAccountCodes(companyId: string): string[] {
  const rows = db.all<{ code: string }>(
    'SELECT code FROM deleted_account_codes WHERE company_id = ?',
    companyId,
  )
  return rows.map(({ code }) => code)
}

export function rememberDeletedCode(companyId: string, code: string): void {
  db.run(
    `INSERT INTO deleted_account_codes (company_id, code) VALUES (?, ?)
     ON CONFLICT DO UPDATE SET deleted_at = datetime('now')`,
    companyId,
    code,
  )
}

export function forgetDeletedCode(companyId: string, code: string): void {
  db.run('DELETE FROM deleted_account_codes WHERE company_id = ? AND code = ?', companyId, code)
}
