import { type CodeSequence, nextFreeCode } from '../../db/codes.ts'
import { db } from '../../db/connections.ts'
import { type Account, type AccountType, getAccount, getKnownAccount, knownCode } from './accounts.ts'
import { UNIVERSAL_CHART_OF_ACCOUNTS } from './templateChart.ts'

/**
 * Numbering of the accounts below a parent. Numbers start at 1. Skipped numbers are not used later, unless
 * `fillGaps` is set.
 */
interface Series extends Pick<CodeSequence, 'digits' | 'fewestDigits' | 'first' | 'fillGaps'> {
  /** Defaults to the parent's code. */
  prefix?: string
  /** Codes of deleted accounts that may be reused. */
  reusable?: RegExp
}

const SERIES: Readonly<Record<string, Series>> = {
  '123': { digits: 3, first: 0, fillGaps: true },
  '122000': { digits: 1, fillGaps: true, reusable: /./ },
  '231000': { digits: 1, fillGaps: true },
  '122001': { digits: 3, prefix: '1221' },
  '231001': { digits: 3, prefix: '2311' },
  // Shorter codes below 233001 belong to other accrued expenses.
  '233001': { digits: 3, fewestDigits: 3 },
  // Earlier versions marked the first four numbers as deleted in every company.
  '235': { digits: 3, reusable: /^23500[0-3]$/ },
}

/**
 * The next code below a parent, which is given by code or id. Nothing is reserved: the next call returns the
 * same code until the account is inserted.
 */
export function generateNextSubAccountCode(companyId: string, parent: string): string {
  const parentCode = getAccount(companyId, parent)?.code ?? parent
  const { prefix = parentCode, reusable, ...series } = SERIES[parentCode] ?? { digits: 2 }
  const deleted = deletedAccountCodes(companyId).filter((code) => !reusable?.test(code))
  const blocked = [...deleted, ...separatedCodes(companyId, prefix), ...formerCodes(companyId, prefix)]
  return nextFreeCode({ ...series, table: 'accounts', companyId, prefix, blocked })
}

/** Codes with a separator, such as "1221-009", also block the number that they contain. */
function separatedCodes(companyId: string, prefix: string): string[] {
  const rows = db.all<{ code: string }>(
    // One range per separator, because GLOB patterns would not use the index.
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

/** Codes under which the program still finds accounts whose code has changed. */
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

/** Codes of deleted accounts. Automatic numbering must not reuse them. */
export function deletedAccountCodes(companyId: string): string[] {
  const rows = db.all<{ code: string }>(
    'SELECT code FROM deleted_account_codes WHERE company_id = ?',
    companyId,
  )
  return rows.map(({ code }) => code)
}

/**
 * Whether a new account is one of the template that the company lacks: it has the same code and type, and a group to which the
 * code belongs.
 */
export function isMissingStandard(
  companyId: string,
  { code, type, parent }: { code: string; type: AccountType; parent: Account | undefined },
): boolean {
  const group = parent && knownCode(parent)
  return (
    Boolean(group && code.startsWith(group)) &&
    UNIVERSAL_CHART_OF_ACCOUNTS.some((standard) => standard.code === code && standard.type === type) &&
    !getKnownAccount(companyId, code)
  )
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
