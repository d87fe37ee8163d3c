/** The balances of all accounts, from which the financial statements are built. */
import { SECTIONS, type Side, type Statement } from '../../core/statements.ts'
import { bookDecimals } from '../company/localization.ts'
import { db } from '../db/connections.ts'
import type { Account } from '../ledger/chart/accounts.ts'
import type { Movement } from '../ledger/journal/scope.ts'
import { normalBalance } from '../ledger/journal/writer.ts'
import { add, NO_MOVEMENT, netDebit, onSide, rounded, splitSides } from './amounts.ts'
import { companyOf } from './company.ts'
import { ensureAccountMappings } from './mappings.ts'
import type { EntrySelection } from './movements.ts'
import type { AccountMapping, Company, StatementFilters, StatementScope } from './types.ts'
import {
  type AccountMovements,
  openingAndPeriod,
  type ReportWindow,
  repeatedIn,
  reportWindow,
} from './window.ts'

type MappedAccount = Account &
  Pick<
    AccountMapping,
    'statement' | 'section' | 'line_item' | 'normal_balance' | 'is_contra' | 'display_order'
  >

/** An account with its own figures, without those of its descendants. */
export interface AccountBalanceEntry extends AccountMovements {
  account: MappedAccount
  is_leaf: boolean
  direct: BalanceFigures
}

/** Rounded for display. Opening and closing balances appear on one side only. */
interface BalanceFigures {
  opDebit: number
  opCredit: number
  pDebit: number
  pCredit: number
  clDebit: number
  clCredit: number
}

export interface AccountBalanceSet {
  company: Company
  window: ReportWindow
  /** Filters of the entries that were counted. */
  selection: EntrySelection
  /** All accounts by id, ordered by code. */
  calculatedMap: Map<string, AccountBalanceEntry>
  /** Decimals of amounts: those of the company, or more if its entries have more. */
  decimals: number
}

/**
 * Opening balance, movement and closing balance of every account, from which the income statement and the
 * balance sheet are built. Closing entries are left out.
 */
export function computeAccountBalances(companyId: string, filters: StatementFilters = {}): AccountBalanceSet {
  ensureAccountMappings(companyId)
  const window = reportWindow(companyId, filters)
  const decimals = bookDecimals(companyId)
  const selection = {
    types: { except: ['CLOSING'] },
    drafts: filters.includeDrafts,
    repeated: repeatedIn(companyId, window),
  }
  const movements = openingAndPeriod(companyId, window, selection)
  const accounts = db.all<MappedAccount>(
    `SELECT account.*, statement, section, line_item, normal_balance, is_contra, display_order
     FROM accounts account JOIN account_financial_mappings mapping
       ON mapping.account_id = account.id AND mapping.company_id = account.company_id
     WHERE account.company_id = ? ORDER BY code`,
    companyId,
  )
  const parents = new Set(accounts.map(({ parent_id }) => parent_id))
  const calculatedMap = new Map(
    accounts.map((account) => {
      const moved = movements.get(account.id) ?? { opening: NO_MOVEMENT, period: NO_MOVEMENT }
      const is_leaf = !parents.has(account.id)
      return [account.id, { account, is_leaf, ...moved, direct: figuresOf(moved, decimals) }]
    }),
  )
  return { company: companyOf(companyId), window, selection, calculatedMap, decimals }
}

function figuresOf({ opening, period }: AccountMovements, decimals: number): BalanceFigures {
  const opened = rounded(splitSides(netDebit(opening)), decimals)
  const moved = rounded(period, decimals)
  const closed = rounded(splitSides(netDebit(add(opening, period))), decimals)
  return {
    opDebit: opened.debit,
    opCredit: opened.credit,
    pDebit: moved.debit,
    pCredit: moved.credit,
    clDebit: closed.debit,
    clCredit: closed.credit,
  }
}

export const scopeOf = ({ window, selection }: AccountBalanceSet): StatementScope => ({
  fiscalYearId: window.year?.id ?? null,
  fiscalYearName: window.year?.name ?? null,
  periodId: window.period?.id ?? null,
  periodName: window.period?.name ?? null,
  dateFrom: window.from,
  dateTo: window.to,
  includeDrafts: Boolean(selection.drafts),
})

export interface StatementLine<Shown> {
  /** Sum of the rounded amounts of its accounts. */
  amount: number
  /** The sum before rounding. */
  exact: number
  accounts: Shown[]
}

/**
 * Sums the accounts of a statement by line, positive on the line's own side. A group is listed only if it has
 * movements of its own.
 */
export function sumByLine<Shown>(
  { calculatedMap, decimals }: AccountBalanceSet,
  statement: Statement,
  movementOf: (entry: AccountBalanceEntry) => Movement,
  show: (entry: AccountBalanceEntry, shown: Movement, side: Side) => Shown,
): Map<string, StatementLine<Shown>> {
  const lines = new Map<string, StatementLine<Shown> & { side: Side }>()
  for (const { key, side, ...section } of SECTIONS)
    if (section.statement === statement) lines.set(key, { side, amount: 0, exact: 0, accounts: [] })
  for (const entry of calculatedMap.values()) {
    const line = entry.account.statement === statement ? lines.get(entry.account.section) : undefined
    if (!line) continue
    const movement = movementOf(entry)
    line.exact += onSide(line.side, movement)
    if (!entry.is_leaf && !Object.values(entry.direct).some(Boolean)) continue
    const shown = rounded(movement, decimals)
    line.amount += onSide(line.side, shown)
    line.accounts.push(show(entry, shown, line.side))
  }
  return lines
}

export const describeAccount = ({ account }: AccountBalanceEntry) => ({
  id: account.id,
  code: account.code,
  name: account.name_ar,
  name_ar: account.name_ar,
  name_en: account.name_en,
  type: account.type,
  category: account.category,
  is_contra: Boolean(account.is_contra),
  normal_balance: account.normal_balance || normalBalance(account.type),
})
