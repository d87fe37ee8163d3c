import { tolerances } from '../../core/invoice.ts'
import { round } from '../../core/numbers.ts'
import { sectionsOf } from '../../core/statements.ts'
import { fiscalYears, yearBefore } from '../ledger/fiscal/context.ts'
import { yearsInBalance } from '../ledger/fiscal/earlierYears.ts'
import type { Movement } from '../ledger/journal/scope.ts'
import { amountOnNormalSide } from '../ledger/journal/writer.ts'
import { add, NO_MOVEMENT, netDebit, plainAmount, splitSides } from './amounts.ts'
import {
  type AccountBalanceEntry,
  type AccountBalanceSet,
  computeAccountBalances,
  describeAccount,
  type StatementLine,
  scopeOf,
  sumByLine,
} from './balances.ts'
import { profitOf } from './incomeStatement.ts'
import { sumLines } from './movements.ts'
import type { BalanceAccount, BalanceSheet, StatementFilters } from './types.ts'
import { type ReportWindow, reportWindow } from './window.ts'

export function getBalanceSheet(companyId: string, filters: StatementFilters = {}): BalanceSheet {
  const window = reportWindow(companyId, filters)
  const balances = computeAccountBalances(companyId, { ...filters, ...balanceFilters(companyId, window) })
  const lines = sumByLine(balances, 'BALANCE_SHEET', closingOf, (entry) =>
    accountOf(entry, balances.decimals),
  )
  const { decimals } = balances
  const profit = profitOf(balances, movementsSinceOpening(companyId, balances))

  const current: BalanceSheet['assets']['current'] = blockOf(balances, lines, 'assets', 'current')
  const nonCurrent: BalanceSheet['assets']['nonCurrent'] = blockOf(balances, lines, 'assets', 'nonCurrent')
  const totalAssets = round(current.total + nonCurrent.total, decimals)
  const currentLiabilities: BalanceSheet['liabilities']['current'] = blockOf(
    balances,
    lines,
    'liabilities',
    'current',
  )
  const nonCurrentLiabilities: BalanceSheet['liabilities']['nonCurrent'] = blockOf(
    balances,
    lines,
    'liabilities',
    'nonCurrent',
  )
  const totalLiabilities = round(currentLiabilities.total + nonCurrentLiabilities.total, decimals)
  const { total: equityBeforeProfit, ...equity }: EquityBlock = blockOf(balances, lines, 'equity')
  const totalEquity = round(equityBeforeProfit + profit.shown, decimals)

  const totals = {
    totalAssets,
    totalLiabilities,
    totalEquity,
    totalLiabilitiesAndEquity: round(totalLiabilities + totalEquity, decimals),
  }
  return {
    company: balances.company,
    filters: scopeOf({ ...balances, window }),
    equation: equationOf(totals, Math.abs(gapOf(lines) - profit.exact), balances),
    assets: { current, nonCurrent, totalAssets },
    liabilities: { current: currentLiabilities, nonCurrent: nonCurrentLiabilities, totalLiabilities },
    equity: {
      ...equity,
      currentPeriodProfit: {
        amount: profit.shown,
        note: 'صافي أرباح (خسائر) الفترة من قائمة الدخل',
      },
      totalEquity,
    },
    hasActivity: [totalAssets, totalLiabilities, totalEquity].some(Boolean),
  }
}

/**
 * Filters for the balances on the last day if the window spans several years. They start at the last year
 * with an opening entry, or at the beginning of the ledger.
 */
function balanceFilters(companyId: string, { year, from, to }: ReportWindow): StatementFilters {
  const ofDay = fiscalYears(companyId).find(({ start_date }) => start_date <= to)
  if (!ofDay || (ofDay.id === year?.id && from >= ofDay.start_date)) return {}
  const [first = ofDay] = yearsInBalance(ofDay)
  const fiscalYearId = yearBefore(first) ? first.id : 'ALL'
  return { fiscalYearId, periodId: undefined, dateFrom: first.start_date, dateTo: to }
}

type Lines = Map<string, StatementLine<BalanceAccount>>
type EquityBlock = Omit<BalanceSheet['equity'], 'currentPeriodProfit' | 'totalEquity'> & { total: number }

/**
 * Revenue and expenses appear on the balance sheet only as profit, even if an account is assigned to one of
 * its lines.
 */
const isOfResult = ({ account }: AccountBalanceEntry): boolean =>
  !/^(ASSET|LIABILITY|EQUITY)$/.test(account.type)

const closingOf = (entry: AccountBalanceEntry): Movement =>
  isOfResult(entry) ? NO_MOVEMENT : splitSides(netDebit(add(entry.opening, entry.period)))

function accountOf(entry: AccountBalanceEntry, decimals: number): BalanceAccount {
  const { clDebit, clCredit } = entry.direct
  return {
    ...describeAccount(entry),
    closing_debit: clDebit,
    closing_credit: clCredit,
    balance: isOfResult(entry)
      ? 0
      : round(amountOnNormalSide(entry.account.type, clDebit, clCredit), decimals),
  }
}

/**
 * Movements of accounts over the same time as the balances, so that the profit matches them. With all years,
 * balances contain the whole history and not only the window.
 */
function movementsSinceOpening(
  companyId: string,
  { window, selection }: AccountBalanceSet,
): (entry: AccountBalanceEntry) => Movement {
  if (!window.allYears) return ({ opening, period }) => add(opening, period)
  const history = sumLines(companyId, { ...selection, to: window.to })
  return ({ account }) => history.get(account.id) ?? NO_MOVEMENT
}

/**
 * The lines of one block by name, with their total. Lines on the opposite side, such as depreciation, reduce
 * it.
 */
function blockOf<Block extends { total: number }>(
  { decimals }: AccountBalanceSet,
  lines: Lines,
  ...group: string[]
): Block {
  const side = group[0] === 'assets' ? 'DEBIT' : 'CREDIT'
  const sections = sectionsOf('BALANCE_SHEET').filter((section) => section.group?.join() === group.join())
  const shown = sections.map((section) => {
    const { amount = 0, accounts = [] } = lines.get(section.key) ?? {}
    return { section, line: { amount: round(amount, decimals), accounts } }
  })
  const total = shown.reduce(
    (sum, { section, line }) => sum + (section.side === side ? line.amount : -line.amount),
    0,
  )
  return {
    ...Object.fromEntries(shown.map(({ section, line }) => [section.line, line])),
    total: round(total, decimals),
  } as Block
}

/** Assets minus liabilities and equity, before rounding. */
const gapOf = (lines: Lines): number =>
  sectionsOf('BALANCE_SHEET').reduce((gap, { key, side }) => {
    const exact = lines.get(key)?.exact ?? 0
    return gap + (side === 'DEBIT' ? exact : -exact)
  }, 0)

type Totals = Pick<
  BalanceSheet['equation'],
  'totalAssets' | 'totalLiabilities' | 'totalEquity' | 'totalLiabilitiesAndEquity'
>

function equationOf(
  totals: Totals,
  gap: number,
  { company, decimals }: AccountBalanceSet,
): BalanceSheet['equation'] {
  const discrepancy = round(gap, decimals)
  const isBalanced = discrepancy < tolerances(decimals).zero
  const { totalAssets, totalLiabilitiesAndEquity } = totals
  return {
    ...totals,
    discrepancy,
    isBalanced,
    banner: isBalanced
      ? {
          status: 'BALANCED',
          message:
            'الميزانية العمومية متوازنة تماماً وفقاً لمعادلة المركز المالي (الأصول = الالتزامات + حقوق الملكية).',
          discrepancy: 0,
        }
      : {
          status: 'OUT_OF_BALANCE',
          message: `تنبيه محاسبي: الميزانية غير متوازنة بفارق (${plainAmount(discrepancy, company.currency)}). الأصول: ${totalAssets} | الالتزامات وحقوق الملكية: ${totalLiabilitiesAndEquity}.`,
          discrepancy,
        },
  }
}
