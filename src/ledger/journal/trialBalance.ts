/** The trial balance of the accounting screen. The detailed one is in `src/reports/trialBalance.ts`. */
import { round, safeAdd } from '../../../core/numbers.ts'
import { readAccounts } from '../chart/accountList.ts'
import type { Account } from '../chart/accounts.ts'
import type { FiscalYear } from '../fiscal/context.ts'
import { accountHolders, membersByParent, type RollupMembers } from './rollups.ts'
import { type Movement, movementsIn, type ReportFilters, type ReportScope, reportScope } from './scope.ts'
import { amountOnNormalSide, normalBalance } from './writer.ts'

/** Opening and ending balances appear on one side only. Debits and credits of the period are not netted. */
interface Amounts {
  opening_debit: number
  opening_credit: number
  period_debit: number
  period_credit: number
  ending_debit: number
  ending_credit: number
}

export interface TrialBalanceRow extends Amounts {
  id: string
  code: string
  name: string
  name_ar: string
  name_en: string | null
  type: string
  category: string | null
  is_parent: number
  is_posting: number
  /** Whether the row combines a group of accounts that are not listed themselves. */
  is_aggregated_parent: boolean
  aggregation_label: string
  aggregated_subaccounts_count: number
  normal_balance: 'DEBIT' | 'CREDIT'
  /** The ending balance, positive on the account's normal side. */
  balance: number
  debit: number
  credit: number
}

export interface TrialBalanceResult {
  rows: TrialBalanceRow[]
  accounts: TrialBalanceRow[]
  totalDebit: number
  totalCredit: number
  totalOpeningDebit: number
  totalOpeningCredit: number
  totalPeriodDebit: number
  totalPeriodCredit: number
  totalEndingDebit: number
  totalEndingCredit: number
  isBalanced: boolean
  /** Null if the figures cover all years. */
  year: Pick<FiscalYear, 'name' | 'start_date' | 'end_date'> | null
  filters: { dateFrom: string | null; dateTo: string | null }
}

/** A row before rounding. */
interface BalanceLine {
  account: Account
  group: RollupMembers | undefined
  amounts: Amounts
}

/** Opening balance, movement and ending balance of every account. Rollup groups appear as one row. */
export function getTrialBalance(companyId: string, filters: ReportFilters = {}): TrialBalanceResult {
  const scope = reportScope(companyId, filters)
  const lines = balanceLines(companyId, scope)
  const sum = (column: keyof Amounts) => safeAdd(...lines.map(({ amounts }) => amounts[column]))
  const total = (column: keyof Amounts) => round(sum(column), scope.decimals)
  const totals = {
    totalOpeningDebit: total('opening_debit'),
    totalOpeningCredit: total('opening_credit'),
    totalPeriodDebit: total('period_debit'),
    totalPeriodCredit: total('period_credit'),
    totalEndingDebit: total('ending_debit'),
    totalEndingCredit: total('ending_credit'),
  }
  const rows = lines.map((line) => rowOf(line, scope.decimals))
  return {
    rows,
    accounts: rows,
    totalDebit: totals.totalEndingDebit,
    totalCredit: totals.totalEndingCredit,
    ...totals,
    isBalanced: sum('ending_debit') === sum('ending_credit') && sum('period_debit') === sum('period_credit'),
    year: scope.year ?? null,
    filters: { dateFrom: scope.dateFrom, dateTo: scope.dateTo },
  }
}

function balanceLines(companyId: string, scope: ReportScope): BalanceLine[] {
  const accounts = readAccounts(companyId)
  const groups = membersByParent(accounts, accountHolders(companyId))
  const hidden = new Set([...groups.values()].flatMap(({ members }) => [...members]))
  const { dateFrom: from, dateTo: to } = scope
  const opening = openingMovements(companyId, scope)
  const period = movementsIn(companyId, scope, { from, to })
  return accounts
    .filter(({ id }) => !hidden.has(id))
    .map((account) => {
      const group = groups.get(account.id)
      const ids = [account.id, ...(group?.members ?? [])]
      return { account, group, amounts: amountsOf(sum(opening, ids), sum(period, ids)) }
    })
}

/** Within a fiscal year, the opening balance contains only that year's own movements before the first day. */
function openingMovements(companyId: string, scope: ReportScope): Map<string, Movement> {
  const { year, dateFrom } = scope
  if (!dateFrom || (year && dateFrom <= year.start_date)) return new Map()
  return movementsIn(companyId, scope, { from: year?.start_date, before: dateFrom })
}

function sum(movements: Map<string, Movement>, accountIds: string[]): Movement {
  const total = { debit: 0, credit: 0 }
  for (const id of accountIds) {
    total.debit += movements.get(id)?.debit ?? 0
    total.credit += movements.get(id)?.credit ?? 0
  }
  return total
}

function amountsOf(opening: Movement, period: Movement): Amounts {
  const opened = opening.debit - opening.credit
  const ended = opened + period.debit - period.credit
  return {
    opening_debit: Math.max(0, opened),
    opening_credit: Math.max(0, -opened),
    period_debit: period.debit,
    period_credit: period.credit,
    ending_debit: Math.max(0, ended),
    ending_credit: Math.max(0, -ended),
  }
}

function rowOf({ account, group, amounts }: BalanceLine, decimals: number): TrialBalanceRow {
  const { id, code, name_ar, name_en, type, category, is_parent, is_posting } = account
  const ending_debit = round(amounts.ending_debit, decimals)
  const ending_credit = round(amounts.ending_credit, decimals)
  return {
    id,
    code,
    name: name_ar,
    name_ar,
    name_en,
    type,
    category,
    is_parent,
    is_posting,
    is_aggregated_parent: group !== undefined,
    aggregation_label: group?.label ?? '',
    aggregated_subaccounts_count: group?.members.size ?? 0,
    normal_balance: normalBalance(type),
    opening_debit: round(amounts.opening_debit, decimals),
    opening_credit: round(amounts.opening_credit, decimals),
    period_debit: round(amounts.period_debit, decimals),
    period_credit: round(amounts.period_credit, decimals),
    ending_debit,
    ending_credit,
    balance: round(amountOnNormalSide(type, amounts.ending_debit, amounts.ending_credit), decimals),
    debit: ending_debit,
    credit: ending_credit,
  }
}
