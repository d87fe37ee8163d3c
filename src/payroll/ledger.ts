/** The accounts that payroll uses, and the entries that reverse its entries. */
import { db } from '../db/connections.ts'
import { and, equal, inList } from '../db/sql.ts'
import type { Ctx } from '../http/context.ts'
import { Refusal } from '../http/refusal.ts'
import { type Account, KNOWN_CODE, knownCode } from '../ledger/chart/accounts.ts'
import { repairOrWarn } from '../ledger/chart/balances.ts'
import { completeChart } from '../ledger/chart/template.ts'
import { resolveFiscalYearIdForDate } from '../ledger/fiscal/context.ts'
import { assertOpenFor } from '../ledger/fiscal/postingGate.ts'
import { auditActionOf, auditEntry, authorOf } from '../ledger/journal/audit.ts'
import { validateLines } from '../ledger/journal/checks.ts'
import { getJournalEntry } from '../ledger/journal/queries.ts'
import { writeReversal } from '../ledger/journal/writer.ts'
import './documentKinds.ts'

/** Account codes by purpose, the preferred one first. */
const SALARY_ACCOUNTS = {
  salariesExpId: ['321000', '5200'],
  transportExpId: ['321001', '321000'],
  housingExpId: ['321002', '321000'],
  overtimeExpId: ['321003', '321000'],
  deductionsAccId: ['321004', '321000'],
  advancesAccId: ['125001', '125'],
  empParentLiabId: ['235', '2100'],
} as const

export type SalaryAccounts = Record<keyof typeof SALARY_ACCOUNTS, string | undefined>

/** The ids of the salary accounts; undefined where the company has none. */
export function _resolveDefaultSalaryAccounts(companyId: string): SalaryAccounts {
  repairOrWarn('Completion of the chart', () => completeChart(companyId))
  const { sql, params } = and(
    equal('company_id', companyId),
    inList(KNOWN_CODE('accounts'), Object.values(SALARY_ACCOUNTS).flat()),
  )
  const accounts = db.all<Pick<Account, 'id' | 'code' | 'known_as'>>(
    `SELECT id, code, known_as FROM accounts WHERE ${sql}`,
    ...params,
  )
  const ids = new Map(accounts.map((account) => [knownCode(account), account.id]))
  return Object.fromEntries(
    Object.entries(SALARY_ACCOUNTS).map(([role, codes]) => [
      role,
      codes.map((code) => ids.get(code)).find(Boolean),
    ]),
  ) as SalaryAccounts
}

/** The refusals for an account that cannot be paid from. */
export interface PayingAccountRefusals {
  /** No account was named. */
  missing: string
  /** The account does not exist or is inactive. */
  unusable: string
  /** The account is a group of others. */
  group: string
}

/** The account to pay from, found by its id or code. */
export function payingAccount(companyId: string, idOrCode: string, refusals: PayingAccountRefusals): Account {
  if (!idOrCode) throw new Refusal(refusals.missing)
  const account = db.get<Account>(
    'SELECT * FROM accounts WHERE company_id = ? AND (id = ? OR code = ?) AND is_active = 1 ORDER BY id = ? DESC',
    companyId,
    idOrCode,
    idOrCode,
    idOrCode,
  )
  if (!account) throw new Refusal(refusals.unusable)
  if (account.is_posting === 0 || account.is_parent === 1) throw new Refusal(refusals.group)
  return account
}

interface CounterEntry {
  date: string
  type: string
  description: string
  /** The memo of each line. */
  memo: string
}

/**
 * Reverses a document's entry by posting one with debit and credit exchanged, on a date that must be open.
 * The original entry stays posted. Returns the id of the new one.
 */
export function postCounterEntry(
  ctx: Ctx,
  entryId: string,
  { date, type, description, memo }: CounterEntry,
): string {
  const { companyId } = ctx
  const entry = getJournalEntry(companyId, entryId)
  if (!entry?.reference_id) throw new Error(`No document has posted the entry ${entryId}.`)
  assertOpenFor(ctx, 'ENTRY_REVERSAL', date)
  validateLines(companyId, entry.lines, { allowsGroups: true })
  assertOpenFor(ctx, 'ENTRY', date, { fiscalYearId: resolveFiscalYearIdForDate(companyId, date) })
  const id = writeReversal(entry, {
    date,
    description,
    reason: memo,
    authorizedBy: authorOf(ctx),
    counterEntry: { reference_type: type, reference_id: entry.reference_id, memo },
  })
  auditEntry(ctx, auditActionOf('CREATE', type), id, {
    refType: type,
    reversedEntryNumber: entry.entry_number,
  })
  return id
}
