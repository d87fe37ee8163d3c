/** Where pay meets the books: the accounts that it goes by, and the entries that take others back. */
import { db } from '../db/connections.ts'
import { and, equal, inList } from '../db/sql.ts'
import type { Ctx } from '../http/context.ts'
import { Refusal } from '../http/refusal.ts'
import { type Account, KNOWN_CODE, knownCode } from '../ledger/chart/accounts.ts'
import { tryToRepair } from '../ledger/chart/balances.ts'
import { completeChart } from '../ledger/chart/template.ts'
import { resolveFiscalYearIdForDate } from '../ledger/fiscal/context.ts'
import { assertOpenFor } from '../ledger/fiscal/postingGate.ts'
import { actOn, auditEntry, authorOf } from '../ledger/journal/audit.ts'
import { checkedLines } from '../ledger/journal/checks.ts'
import { getJournalEntry } from '../ledger/journal/queries.ts'
import { mirrorEntry } from '../ledger/journal/writer.ts'
import './documentKinds.ts'

/** The codes of each account, the one to be preferred first. */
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

/** The accounts that pay is booked on, as far as the company has them. */
export function _resolveDefaultSalaryAccounts(companyId: string): SalaryAccounts {
  tryToRepair('Completion of the chart', () => completeChart(companyId))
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

/** What is said of an account that money cannot come from. */
export interface PayingAccountRefusals {
  /** None has been named. */
  missing: string
  /** The company has none like it, or no longer uses it. */
  unusable: string
  /** It is a group of others. */
  group: string
}

/** The account that money is paid from, named by its id or its code. */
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
  /** What each of its lines says. */
  memo: string
}

/**
 * Takes back what a document has posted by an entry with the sides exchanged, which its day must be open for. The
 * entry itself stays posted. Gives the id of the new one.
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
  checkedLines(companyId, entry.lines)
  assertOpenFor(ctx, 'ENTRY', date, { fiscalYearId: resolveFiscalYearIdForDate(companyId, date) })
  const id = mirrorEntry(entry, {
    date,
    description,
    reason: memo,
    authorizedBy: authorOf(ctx),
    counterEntry: { reference_type: type, reference_id: entry.reference_id, memo },
  })
  auditEntry(ctx, actOn('CREATE', type), id, { refType: type, reversedEntryNumber: entry.entry_number })
  return id
}
