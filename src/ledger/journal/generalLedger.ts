import { numberOrZero, round } from '../../../core/numbers.ts'
import { formatReferenceType } from '../../../core/referenceTypes.ts'
import { db } from '../../db/connections.ts'
import { and } from '../../db/sql.ts'
import { Refusal } from '../../http/refusal.ts'
import { flatMapInTurns } from '../../http/turns.ts'
import { type AccountWithBalance, getAccounts } from '../chart/accountList.ts'
import { type Account, getAccount } from '../chart/accounts.ts'
import type { FiscalYear } from '../fiscal/context.ts'
import { movementsNotBroughtForward } from '../fiscal/earlierYears.ts'
import { isRollupParent, ledgerAccounts } from './rollups.ts'
import { dateCondition, movementsIn, type ReportFilters, type ReportScope, reportScope } from './scope.ts'
import { amountOnNormalSide, normalBalance } from './writer.ts'

export interface LedgerFilters extends ReportFilters {
  accountId?: string
}

export interface GeneralLedgerRow {
  id: string
  entry_id: string
  entry_number: string
  date: string
  description: string | null
  /** The line's memo. In the ledger of a group, the account comes before it. */
  memo: string
  reference_type: string
  reference_type_ar: string
  reference_type_label: string
  reference_id: string | null
  debit: number
  credit: number
  running_balance: number
}

type PartnerType = 'CUSTOMER' | 'SUPPLIER' | 'EMPLOYEE' | 'WAREHOUSE'

interface LedgerAccount
  extends Pick<Account, 'id' | 'code' | 'name_ar' | 'name_en' | 'type' | 'category'>,
    Owner {
  normal_balance: 'DEBIT' | 'CREDIT'
}

interface Owner {
  partnerType: PartnerType | null
  partner: { id: string; name: string; code: string } | null
}

/** Balances are positive on the account's normal side. */
export interface GeneralLedgerResult {
  /** The accounts that can be selected. */
  accounts: AccountWithBalance[]
  account: LedgerAccount | null
  /** Null if the figures cover all years. */
  year: Pick<FiscalYear, 'name' | 'start_date' | 'end_date'> | null
  openingBalance: number
  totalPeriodDebit: number
  totalPeriodCredit: number
  totalDebit?: number
  totalCredit?: number
  netMovement: number
  closingBalance: number
  /**
   * Balance from earlier years that no opening entry has brought into this year. Other figures do not include
   * it. Only for balance sheet accounts.
   */
  unopenedBalance: number
  rows: GeneralLedgerRow[]
  filters: { accountId?: string; dateFrom: string | null; dateTo: string | null }
}

interface StoredLine {
  id: string
  account_id: string
  entry_id: string
  entry_number: string
  date: string
  description: string | null
  memo: string | null
  reference_type: string | null
  reference_id: string | null
  debit: number
  credit: number
  /** Creation time and rowid of the entry, for sorting. */
  written: string
  entryRow: number
}

export async function getGeneralLedger(
  companyId: string,
  filters: LedgerFilters = {},
): Promise<GeneralLedgerResult> {
  const scope = reportScope(companyId, filters)
  const { year = null, dateFrom, dateTo, decimals } = scope
  const accounts = selectableAccounts(companyId, scope)
  const { accountId } = filters
  if (!accountId) {
    const nothing = { openingBalance: 0, totalPeriodDebit: 0, totalPeriodCredit: 0, netMovement: 0 }
    const balances = { ...nothing, closingBalance: 0, unopenedBalance: 0 }
    return { accounts, account: null, year, ...balances, rows: [], filters: { dateFrom, dateTo } }
  }

  const account = getAccount(companyId, accountId)
  if (!account) throw new Refusal('الحساب المالي المحدد غير مسجل.')
  const shown = ledgerAccounts(companyId, account)
  const ids = shown.map(({ id }) => id)
  const opening = openingBalance(companyId, scope, ids, account.type)
  const lines = await flatMapInTurns(storedLines(scope, ids), (found) => found)
  const names = new Map(
    shown.map(({ id, code, name_ar }) => [id, id === accountId || !code ? '' : `[${code} - ${name_ar}] `]),
  )
  const { rows, debit, credit, closing } = await ledgerRows(account.type, names, lines, opening, decimals)
  const { id, code, name_ar, name_en, type, category } = account
  return {
    accounts,
    account: {
      id,
      code,
      name_ar,
      name_en,
      type,
      category,
      normal_balance: normalBalance(type),
      ...ownerOf(companyId, id),
    },
    year,
    openingBalance: round(opening, decimals),
    totalPeriodDebit: debit,
    totalPeriodCredit: credit,
    totalDebit: debit,
    totalCredit: credit,
    netMovement: round(amountOnNormalSide(type, debit, credit), decimals),
    closingBalance: round(closing, decimals),
    unopenedBalance: round(unopenedBalance(year, ids, type), decimals),
    rows,
    filters: { accountId, dateFrom, dateTo },
  }
}

function selectableAccounts(companyId: string, { year, dateTo }: ReportScope): AccountWithBalance[] {
  return getAccounts(companyId, dateTo, { fiscalYearId: year?.id ?? 'ALL' }).filter(
    (account) => account.is_posting === 1 || isRollupParent(account),
  )
}

const OWNERS: readonly (readonly [PartnerType, table: string])[] = [
  ['CUSTOMER', 'customers'],
  ['SUPPLIER', 'suppliers'],
  ['EMPLOYEE', 'employees'],
  ['WAREHOUSE', 'warehouses'],
]

function ownerOf(companyId: string, accountId: string): Owner {
  for (const [partnerType, table] of OWNERS) {
    const partner = db.get<NonNullable<Owner['partner']>>(
      `SELECT id, name, code FROM ${table} WHERE company_id = ? AND account_id = ?`,
      companyId,
      accountId,
    )
    if (partner) return { partnerType, partner }
  }
  return { partnerType: null, partner: null }
}

function openingBalance(companyId: string, scope: ReportScope, accountIds: string[], type: string): number {
  if (!scope.dateFrom) return 0
  const before = movementsIn(companyId, scope, { before: scope.dateFrom, accountIds })
  return [...before.values()].reduce(
    (sum, { debit, credit }) => sum + amountOnNormalSide(type, debit, credit),
    0,
  )
}

/** Revenue and expense accounts start each year at zero. */
function unopenedBalance(year: FiscalYear | null, accountIds: readonly string[], type: string): number {
  if (!year || type === 'REVENUE' || type === 'EXPENSE') return 0
  const left = movementsNotBroughtForward(year, accountIds)
  return [...left.values()].reduce(
    (sum, { debit, credit }) => sum + amountOnNormalSide(type, debit, credit),
    0,
  )
}

const BATCH_SIZE = 1000
const LINES_AFTER = 'FROM journal_lines WHERE account_id = ? AND rowid > ? ORDER BY rowid'

/**
 * Reads the lines of accounts in batches, so that other requests are served in between. Lines are unsorted.
 * Other years count towards a batch, because skipping their lines takes time too.
 */
function* storedLines(
  { entries, dateFrom, dateTo }: ReportScope,
  accountIds: readonly string[],
): Generator<StoredLine[]> {
  const { sql, params } = and(entries, dateCondition('>=', dateFrom), dateCondition('<=', dateTo))
  for (const accountId of accountIds) {
    for (let after: number | undefined = 0; after !== undefined; after = lastRowOfBatch(accountId, after))
      yield db.all<StoredLine>(
        `SELECT line.id, line.account_id, line.entry_id, je.entry_number, je.date, je.description, line.memo,
           je.reference_type, je.reference_id, line.debit, line.credit,
           COALESCE(je.created_at, je.date) AS written, je.rowid AS entryRow
         FROM (SELECT * ${LINES_AFTER} LIMIT ${BATCH_SIZE}) line
           CROSS JOIN journal_entries je ON je.id = line.entry_id
         WHERE ${sql}`,
        accountId,
        after,
        ...params,
      )
  }
}

/** The rowid of the last line in a batch, or undefined if the batch was not full and so was the last one. */
const lastRowOfBatch = (accountId: string, after: number): number | undefined =>
  db.get<{ row: number }>(
    `SELECT rowid AS row ${LINES_AFTER} LIMIT 1 OFFSET ${BATCH_SIZE - 1}`,
    accountId,
    after,
  )?.row

const compareLines = (a: StoredLine, b: StoredLine): number =>
  compareTexts(a.written, b.written) || a.entryRow - b.entryRow || compareTexts(a.id, b.id)

const compareTexts = (a: string, b: string): number => (a < b ? -1 : a > b ? 1 : 0)

/** Running sums are not rounded, only the returned figures are. */
async function ledgerRows(
  type: string,
  names: ReadonlyMap<string, string>,
  lines: readonly StoredLine[],
  opening: number,
  decimals: number,
) {
  let closing = opening
  const total = { debit: 0, credit: 0 }
  const rowOf = (line: StoredLine): GeneralLedgerRow => {
    const debit = numberOrZero(line.debit)
    const credit = numberOrZero(line.credit)
    total.debit += debit
    total.credit += credit
    closing += amountOnNormalSide(type, debit, credit)
    const label = formatReferenceType(line.reference_type)
    return {
      id: line.id,
      entry_id: line.entry_id,
      entry_number: line.entry_number,
      date: line.date,
      description: line.description,
      memo: `${names.get(line.account_id)}${line.memo || line.description || ''}`,
      reference_type: line.reference_type || 'MANUAL',
      reference_type_ar: label,
      reference_type_label: label,
      reference_id: line.reference_id,
      debit: round(debit, decimals),
      credit: round(credit, decimals),
      running_balance: round(closing, decimals),
    }
  }
  const days = [...Map.groupBy(lines, ({ date }) => date)].sort(([a], [b]) => compareTexts(a, b))
  const rows = await flatMapInTurns(days, ([, ofDay]) => ofDay.sort(compareLines).map(rowOf))
  return { rows, debit: round(total.debit, decimals), credit: round(total.credit, decimals), closing }
}
