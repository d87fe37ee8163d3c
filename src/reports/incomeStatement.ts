import { round } from '../../core/numbers.ts'
import { sectionsOf } from '../../core/statements.ts'
import type { Movement } from '../ledger/journal/scope.ts'
import { compareControl, onSide, plainAmount } from './amounts.ts'
import {
  type AccountBalanceEntry,
  type AccountBalanceSet,
  computeAccountBalances,
  describeAccount,
  type StatementLine,
  scopeOf,
  sumByLine,
} from './balances.ts'
import type {
  IncomeAccount,
  IncomeFigures,
  IncomeLine,
  IncomeStatement,
  MisplacedAccount,
  StatementFilters,
} from './types.ts'

/** Subtotals of the statement, by the section before them. */
const SUBTOTALS: Readonly<
  Record<string, { key: string; figure: keyof IncomeFigures; label_ar: string; label_en: string }>
> = {
  SALES_DISCOUNTS: {
    key: 'net_sales',
    figure: 'netSales',
    label_ar: '4. صافي المبيعات',
    label_en: 'Net Sales',
  },
  COGS: {
    key: 'gross_profit',
    figure: 'grossProfit',
    label_ar: '6. مجمل الربح (الخسارة)',
    label_en: 'Gross Profit / Loss',
  },
  OPERATING_EXPENSES_SELLING: {
    key: 'operating_profit',
    figure: 'operatingProfit',
    label_ar: '9. أرباح (خسائر) النشاط التشغيلي',
    label_en: 'Operating Profit / Loss',
  },
  NON_OPERATING_EXPENSE: {
    key: 'profit_before_tax',
    figure: 'profitBeforeTax',
    label_ar: '11. صافي الأرباح (الخسائر) قبل الضريبة',
    label_en: 'Profit / Loss Before Tax',
  },
  TAX_EXPENSE: {
    key: 'net_profit',
    figure: 'netProfit',
    label_ar: '13. صافي ربح (خسارة) الفترة',
    label_en: 'Net Profit / Loss for the Period',
  },
}

export function getIncomeStatement(companyId: string, filters: StatementFilters = {}): IncomeStatement {
  const balances = computeAccountBalances(companyId, filters)
  const lines = incomeLines(balances, ({ period }) => period)
  const figures = figuresOf(lines, balances.decimals)
  const { grossSales, cogs, totalOperatingExpenses, nonOperatingIncome, netProfit } = figures
  return {
    company: balances.company,
    filters: scopeOf(balances),
    summary: {
      hasActivity: [grossSales, cogs, totalOperatingExpenses, nonOperatingIncome].some(Boolean),
      ...figures,
      isNetProfit: netProfit >= 0,
    },
    sections: sectionsOf('INCOME_STATEMENT').flatMap(({ key, line, side, labels }): IncomeLine[] => {
      const { amount = 0, accounts = [] } = lines.get(key) ?? {}
      const own: IncomeLine = {
        key: line,
        label_ar: labels.screen,
        label_en: labels.en,
        amount: round(amount, balances.decimals),
        is_contra: side === 'DEBIT',
        is_subtotal: false,
        accounts,
      }
      return [own, ...subtotalAfter(key, figures)]
    }),
    reconciliation: reconcile(balances, netProfit),
  }
}

function subtotalAfter(section: string, figures: IncomeFigures): IncomeLine[] {
  const subtotal = SUBTOTALS[section]
  if (!subtotal) return []
  const { figure, ...labels } = subtotal
  const isFinal = figure === 'netProfit'
  return [
    {
      ...labels,
      amount: figures[figure],
      is_contra: false,
      is_subtotal: true,
      highlight: true,
      ...(isFinal ? { is_final: true } : {}),
    },
  ]
}

/** Net profit, as shown and before rounding. */
export function profitOf(
  balances: AccountBalanceSet,
  movementOf: (entry: AccountBalanceEntry) => Movement,
): { shown: number; exact: number } {
  const lines = incomeLines(balances, movementOf)
  const exact = sectionsOf('INCOME_STATEMENT').reduce(
    (profit, { key, side }) => profit + (side === 'CREDIT' ? 1 : -1) * (lines.get(key)?.exact ?? 0),
    0,
  )
  return { shown: figuresOf(lines, balances.decimals).netProfit, exact }
}

type Lines = Map<string, StatementLine<IncomeAccount>>

const incomeLines = (
  balances: AccountBalanceSet,
  movementOf: (entry: AccountBalanceEntry) => Movement,
): Lines =>
  sumByLine(balances, 'INCOME_STATEMENT', movementOf, (entry, shown, side) => ({
    ...describeAccount(entry),
    period_debit: shown.debit,
    period_credit: shown.credit,
    net_amount: round(onSide(side, shown), balances.decimals),
  }))

function figuresOf(lines: Lines, decimals: number): IncomeFigures {
  const inDecimals = (amount: number) => round(amount, decimals)
  const total = (section: string) => inDecimals(lines.get(section)?.amount ?? 0)
  const grossSales = total('OPERATING_REVENUE')
  const salesReturns = total('SALES_RETURNS')
  const salesDiscounts = total('SALES_DISCOUNTS')
  const netSales = inDecimals(grossSales - salesReturns - salesDiscounts)
  const cogs = total('COGS')
  const grossProfit = inDecimals(netSales - cogs)
  const otherOperatingRevenue = total('OTHER_OPERATING_REVENUE')
  const adminExpenses = total('OPERATING_EXPENSES_ADMIN')
  const sellingExpenses = total('OPERATING_EXPENSES_SELLING')
  const totalOperatingExpenses = inDecimals(adminExpenses + sellingExpenses)
  const operatingProfit = inDecimals(grossProfit + otherOperatingRevenue - totalOperatingExpenses)
  const nonOperatingIncome = total('NON_OPERATING_INCOME')
  const nonOperatingExpenses = total('NON_OPERATING_EXPENSE')
  const profitBeforeTax = inDecimals(operatingProfit + nonOperatingIncome - nonOperatingExpenses)
  const taxExpense = total('TAX_EXPENSE')
  return {
    grossSales,
    salesReturns,
    salesDiscounts,
    netSales,
    cogs,
    grossProfit,
    otherOperatingRevenue,
    adminExpenses,
    sellingExpenses,
    totalOperatingExpenses,
    operatingProfit,
    nonOperatingIncome,
    nonOperatingExpenses,
    profitBeforeTax,
    taxExpense,
    netProfit: inDecimals(profitBeforeTax - taxExpense),
  }
}

/** Computes the same profit by account type. A difference reveals accounts on a wrong line or on none. */
function reconcile(
  { company, calculatedMap, decimals }: AccountBalanceSet,
  netProfit: number,
): IncomeStatement['reconciliation'] {
  const total = (type: string, side: 'DEBIT' | 'CREDIT') =>
    round(
      [...calculatedMap.values()]
        .filter(({ account }) => account.type === type)
        .reduce((sum, { direct }) => sum + onSide(side, { debit: direct.pDebit, credit: direct.pCredit }), 0),
      decimals,
    )
  const tbRevenueTotal = total('REVENUE', 'CREDIT')
  const tbExpenseTotal = total('EXPENSE', 'DEBIT')
  const tbNetProfit = round(tbRevenueTotal - tbExpenseTotal, decimals)
  const { status, difference } = compareControl(tbNetProfit, netProfit, decimals)
  const isReconciled = status === 'RECONCILED'
  return {
    isReconciled,
    tbRevenueTotal,
    tbExpenseTotal,
    tbNetProfit,
    difference,
    message: isReconciled
      ? 'قائمة الدخل متطابقة بنسبة 100% مع ميزان المراجعة ودفتر الأستاذ العام.'
      : `يوجد فارق في مطابقة قائمة الدخل مع ميزان المراجعة بقيمة (${plainAmount(difference, company.currency)}).`,
    accounts: isReconciled ? [] : misplacedAccounts(calculatedMap, decimals),
  }
}

const INCOME_LINES: ReadonlySet<string> = new Set(sectionsOf('INCOME_STATEMENT').map(({ key }) => key))

/** Revenue and expense accounts that are missing from the statement, and other accounts that appear on it. */
function misplacedAccounts(
  accounts: AccountBalanceSet['calculatedMap'],
  decimals: number,
): MisplacedAccount[] {
  return [...accounts.values()].flatMap(({ account: { id, code, name_ar, ...account }, direct }) => {
    const isIncome = account.type === 'REVENUE' || account.type === 'EXPENSE'
    const isListed = account.statement === 'INCOME_STATEMENT' && INCOME_LINES.has(account.section)
    const amount = round(Math.abs(direct.pDebit - direct.pCredit), decimals)
    return isIncome === isListed || amount === 0 ? [] : [{ id, code, name_ar, amount }]
  })
}
