/**
 * The detailed trial balance, with filters and an audit of the ledger. The tab of the accounting workspace
 * uses `getTrialBalance` instead.
 */
import { tolerances } from '../../core/invoice.ts'
import { round } from '../../core/numbers.ts'
import { getCompanyLocalizationConfig } from '../company/localization.ts'
import { readAccounts } from '../ledger/chart/accountList.ts'
import type { Account } from '../ledger/chart/accounts.ts'
import { AccountTree } from '../ledger/chart/accountTree.ts'
import type { EntryTypes } from '../ledger/journal/days.ts'
import type { Movement } from '../ledger/journal/scope.ts'
import { normalBalance } from '../ledger/journal/writer.ts'
import { add, NO_MOVEMENT, netDebit, plainAmount, splitSides } from './amounts.ts'
import { companyOf } from './company.ts'
import { type EntrySelection, sumLines } from './movements.ts'
import { reconciliationAudit } from './reconciliationAudit.ts'
import type { BalanceCheck, TrialBalanceFilters, TrialBalanceRow, TrialBalanceStatement } from './types.ts'
import {
  type AccountMovements,
  openingAndPeriod,
  type ReportWindow,
  repeatedIn,
  reportWindow,
  type WindowFilters,
} from './window.ts'

/** Account codes are a range with both ends included. */
export interface TrialBalanceRequest extends Omit<WindowFilters, 'periodId'> {
  reportType?: string
  accountCodeFrom?: string
  accountCodeTo?: string
  accountType?: string
  costCenterId?: string
  showZeroAccounts?: boolean
  includeDrafts?: boolean
  /** How many levels of the chart to show: 1, 2, 3 or all. */
  level?: string
}

/** Entry types by report type. Any other report type counts all entries. */
const REPORT_TYPES: ReadonlyMap<string, EntryTypes> = new Map([
  ['unadjusted', { except: ['ADJUSTMENT', 'CLOSING'] }],
  ['adjusted', { except: ['CLOSING'] }],
  ['adjusting_only', { only: ['ADJUSTMENT'] }],
])

const COLUMNS = ['opening', 'period', 'closing'] as const

type Amounts = Record<(typeof COLUMNS)[number], Movement>

/** Opening balance, movement and closing balance of accounts. Groups include their descendants. */
export async function getTrialBalanceReport(
  companyId: string,
  request: TrialBalanceRequest = {},
): Promise<TrialBalanceStatement> {
  const { decimals } = getCompanyLocalizationConfig(companyId)
  const { year = null, filters, rows, totals, differences } = trialBalanceRows(companyId, request)
  const company = { ...companyOf(companyId), decimals }
  const balanceCheck = checkOf(differences, company)
  const audit = await reconciliationAudit(companyId, decimals)
  const shown = (column: keyof Amounts, side: keyof Movement) => round(totals[column][side], decimals)
  return {
    company,
    year,
    filters,
    balanceCheck,
    reconciliationAudit: { ...audit, isReconciled: audit.isReconciled && balanceCheck.isBalanced },
    totals: {
      openingDebit: shown('opening', 'debit'),
      openingCredit: shown('opening', 'credit'),
      periodDebit: shown('period', 'debit'),
      periodCredit: shown('period', 'credit'),
      closingDebit: shown('closing', 'debit'),
      closingCredit: shown('closing', 'credit'),
    },
    rowsCount: rows.length,
    rows,
  }
}

/** The report without its audit: its rows, and the differences between debit and credit of the whole ledger. */
export function trialBalanceRows(companyId: string, request: TrialBalanceRequest) {
  const { decimals } = getCompanyLocalizationConfig(companyId)
  const { fiscalYearId, dateFrom, dateTo } = request
  const window = reportWindow(companyId, { fiscalYearId, dateFrom, dateTo }, 'unnamed')
  const filters = effectiveFilters(request, window)
  const selection: EntrySelection = {
    types: REPORT_TYPES.get(filters.reportType),
    drafts: filters.includeDrafts,
    costCenterId: filters.costCenterId,
    repeated: repeatedIn(companyId, window),
  }
  const movements = openingAndPeriod(companyId, window, selection)
  const accounts = readAccounts(companyId).filter(
    ({ code, type }) =>
      (!filters.accountType || type === filters.accountType) &&
      (!filters.accountCodeFrom || code >= filters.accountCodeFrom) &&
      (!filters.accountCodeTo || code <= filters.accountCodeTo),
  )
  const direct = new Map(accounts.map(({ id }) => [id, amountsOf(movements.get(id))]))
  return {
    year: window.year,
    filters,
    rows: rowsOf(accounts, direct, filters, decimals),
    totals: sumOf(direct.values()),
    differences: differencesOf(companyId, window, selection, movements),
  }
}

function effectiveFilters(
  request: TrialBalanceRequest,
  { year, from, to }: ReportWindow,
): TrialBalanceFilters {
  const given = (text: string | undefined) => text?.trim() || null
  return {
    fiscalYearId: year?.id ?? null,
    fiscalYearName: year?.name ?? null,
    dateFrom: from,
    dateTo: to,
    reportType: request.reportType?.toLowerCase() || 'adjusted',
    accountCodeFrom: given(request.accountCodeFrom),
    accountCodeTo: given(request.accountCodeTo),
    accountType: given(request.accountType)?.toUpperCase() ?? null,
    costCenterId: given(request.costCenterId),
    showZeroAccounts: Boolean(request.showZeroAccounts),
    includeDrafts: Boolean(request.includeDrafts),
    level: request.level?.toLowerCase() || 'all',
  }
}

function amountsOf(
  { opening, period }: AccountMovements = { opening: NO_MOVEMENT, period: NO_MOVEMENT },
): Amounts {
  const closing = splitSides(netDebit(add(opening, period)))
  return { opening: splitSides(netDebit(opening)), period, closing }
}

/** Sums each column separately, so that balances on opposite sides are not netted. */
function sumOf(amounts: Iterable<Amounts>): Amounts {
  const sum: Amounts = { opening: NO_MOVEMENT, period: NO_MOVEMENT, closing: NO_MOVEMENT }
  for (const one of amounts) for (const column of COLUMNS) sum[column] = add(sum[column], one[column])
  return sum
}

/** Builds the tree from the selected accounts only. An account whose parent is not selected becomes a root. */
function rowsOf(
  accounts: readonly Account[],
  direct: ReadonlyMap<string, Amounts>,
  { level, showZeroAccounts }: TrialBalanceFilters,
  decimals: number,
): TrialBalanceRow[] {
  const tree = new AccountTree(accounts)
  const maxDepth = /^[123]$/.test(level) ? Number(level) : Number.POSITIVE_INFINITY
  const leastActivity = tolerances(decimals).same
  return accounts.flatMap((account) => {
    const depth = tree.path(account).size
    if (depth > maxDepth) return []
    const below = [...tree.branch(account)].map(({ id }) => direct.get(id) as Amounts)
    const amounts = sumOf(below)
    const isActive = COLUMNS.some(
      (column) => Math.max(amounts[column].debit, amounts[column].credit) > leastActivity,
    )
    if (!isActive && !(showZeroAccounts && account.is_active)) return []
    return [rowOf(account, { depth, is_leaf: tree.children(account).length === 0 }, amounts, decimals)]
  })
}

function rowOf(
  account: Account,
  position: Pick<TrialBalanceRow, 'depth' | 'is_leaf'>,
  { opening, period, closing }: Amounts,
  decimals: number,
): TrialBalanceRow {
  const { id, code, name_ar, name_en, type, category, parent_id, is_parent, is_posting } = account
  return {
    id,
    code,
    name: name_ar,
    name_ar,
    name_en,
    type,
    category,
    parent_id,
    is_parent,
    is_posting,
    ...position,
    normal_balance: normalBalance(type),
    opening_debit: round(opening.debit, decimals),
    opening_credit: round(opening.credit, decimals),
    period_debit: round(period.debit, decimals),
    period_credit: round(period.credit, decimals),
    closing_debit: round(closing.debit, decimals),
    closing_credit: round(closing.credit, decimals),
  }
}

type Differences = Record<keyof Amounts, number>

/**
 * Differences between debit and credit. They cover all accounts and all lines, whichever are shown, and with
 * all years the whole history of every account.
 */
function differencesOf(
  companyId: string,
  window: ReportWindow,
  { costCenterId, ...selection }: EntrySelection,
  shown: ReadonlyMap<string, AccountMovements>,
): Differences {
  const movements = costCenterId ? openingAndPeriod(companyId, window, selection) : shown
  const before = window.allYears ? sumLines(companyId, { ...selection, before: window.from }) : undefined
  const openings = before?.values() ?? [...movements.values()].map(({ opening }) => opening)
  const opening = [...openings].reduce((sum, one) => sum + netDebit(one), 0)
  const period = [...movements.values()].reduce((sum, one) => sum + netDebit(one.period), 0)
  return { opening, period, closing: opening + period }
}

const COLUMN_LABELS: Record<keyof Amounts, string> = {
  opening: 'الأرصدة الافتتاحية',
  period: 'حركات الفترة',
  closing: 'الأرصدة الختامية',
}

function checkOf(
  differences: Differences,
  { decimals, currency }: TrialBalanceStatement['company'],
): BalanceCheck {
  const difference = (column: keyof Amounts) => round(Math.abs(differences[column]), decimals)
  const isEven = (column: keyof Amounts) => difference(column) < tolerances(decimals).zero
  const isBalanced = COLUMNS.every(isEven)
  const shown = {
    openingDifference: difference('opening'),
    periodDifference: difference('period'),
    closingDifference: difference('closing'),
  }
  const parts = COLUMNS.filter((column) => !isEven(column)).map(
    (column) => `${COLUMN_LABELS[column]} (${plainAmount(difference(column), currency)})`,
  )
  return {
    isBalanced,
    isOpeningBalanced: isEven('opening'),
    isPeriodBalanced: isEven('period'),
    isClosingBalanced: isEven('closing'),
    ...shown,
    banner: isBalanced
      ? {
          status: 'BALANCED',
          message: 'ميزان المراجعة متزن حسابياً (إجمالي المدين = إجمالي الدائن عبر كافة الأعمدة)',
          openingDifference: 0,
          periodDifference: 0,
          closingDifference: 0,
        }
      : {
          status: 'OUT_OF_BALANCE',
          message: `ميزان المراجعة غير متزن بفارق إجمالي: ${parts.join('، ')}`,
          ...shown,
        },
  }
}
