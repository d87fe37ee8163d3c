/*
 * Checks the income statement, the balance sheet and the trial balance against a small chart of
 * accounts that is rebuilt before each test. A table of ledgers with figures worked out by hand
 * covers single rules, and a reproducible run of random entries checks that the reports agree with
 * their own accounts over several windows. The last cases provoke an imbalance, drafts and invalid
 * dates. Entries are written through `post`, whose account ids follow from the codes in the chart.
 */
import assert from 'node:assert/strict'
import { beforeEach, describe, it } from 'node:test'
import { sum } from '../../core/aggregates.ts'
import { sectionsOf } from '../../core/statements.ts'
import { addYear, clearCalendar } from '../../tests/fiscal.ts'
import { COMPANY, ctxOf } from '../../tests/harness.ts'
import { settings } from '../company/settings.ts'
import { recomputeAccountDays } from '../db/accountDays.ts'
import { db } from '../db/connections.ts'
import { insertRow } from '../db/rows.ts'
import { Refusal } from '../http/refusal.ts'
import { type AccountType, insertAccount } from '../ledger/chart/accounts.ts'
import { reverseJournalEntry } from '../ledger/journal/posting.ts'
import { insertEntry } from '../ledger/journal/writer.ts'
import { getBalanceSheet } from './balanceSheet.ts'
import { getIncomeStatement } from './incomeStatement.ts'
import { updateAccountMapping } from './mappings.ts'
import { getTrialBalanceReport } from './trialBalance.ts'
import type { BalanceLine, BalanceSheet, IncomeFigures, StatementFilters } from './types.ts'

const ctx = ctxOf()

/** The chart of accounts for all cases below. */
const ACCOUNTS: Readonly<Record<string, readonly [AccountType, string]>> = {
  111001: ['ASSET', 'آلات'],
  112001: ['ASSET', 'مجمع إهلاك الآلات'],
  121001: ['ASSET', 'الخزينة'],
  122001: ['ASSET', 'عميل'],
  123001: ['ASSET', 'مخزن'],
  211001: ['EQUITY', 'رأس المال'],
  212001: ['EQUITY', 'أرباح مرحلة'],
  221001: ['LIABILITY', 'مخصص إهلاك المباني'],
  231001: ['LIABILITY', 'مورد'],
  233002: ['LIABILITY', 'ضريبة القيمة المضافة'],
  311001: ['EXPENSE', 'تكلفة البضاعة المباعة'],
  311004: ['EXPENSE', 'مردودات المشتريات'],
  321001: ['EXPENSE', 'رواتب'],
  326001: ['EXPENSE', 'إهلاك الآلات'],
  331001: ['EXPENSE', 'تسويق'],
  411000: ['REVENUE', 'مبيعات'],
  411001: ['REVENUE', 'مردودات المبيعات'],
  421001: ['REVENUE', 'إيرادات أخرى'],
}

/**
 * Not reset between tests, so entry numbers never repeat within a run.
 */
let written = 0

/** Posts one entry. `debited` and `credited` are account codes. */
function post(date: string, debited: number, credited: number, amount: number, type = 'MANUAL'): string {
  const header = { company_id: COMPANY, entry_number: `JE-${++written}`, date, description: 'قيد' }
  return insertEntry({ ...header, reference_type: type, created_by: null }, [
    { account_id: `acc_${debited}`, debit: amount },
    { account_id: `acc_${credited}`, credit: amount },
  ])
}

/**
 * Takes the id that `post` returns, so the two calls can be nested.
 */
const reverse = (entryId: string, date: string) => reverseJournalEntry(ctx, entryId, 'خطأ', { date })

// Runs before each test of both suites, so no case sees the entries, mappings or settings of
// another.
beforeEach(() => {
  // Lines go before the entries and accounts they refer to.
  for (const table of ['journal_lines', 'journal_entries', 'account_financial_mappings', 'accounts'])
    db.run(`DELETE FROM ${table}`)
  clearCalendar()
  // One case below switches to three decimals. Without this, the setting would leak into the cases
  // after it.
  settings.remove(COMPANY, 'number_decimal_places')
  addYear(2025)
  // 2026 is the active year, and the cases without filters expect its figures.
  addYear(2026, { is_active: 1 })
  insertRow('accounting_periods', {
    id: 'q2',
    company_id: COMPANY,
    fiscal_year_id: 'fy_2026',
    name: 'الربع الثاني',
    period_number: 2,
    start_date: '2026-04-01',
    end_date: '2026-06-30',
    status: 'OPEN',
  })
  // The id is built from the code in the same way as in `post`, which therefore needs no lookup.
  for (const [code, [type, name_ar]] of Object.entries(ACCOUNTS))
    insertAccount(COMPANY, { id: `acc_${code}`, code, name_ar, type, category: null })
})

/**
 * One case of the table: what is booked, how the statements are requested and what they must show.
 */
interface Ledger {
  what: string
  /**
   * A function and not a list, because the entries may be written only after `beforeEach` has
   * emptied the tables.
   */
  entries: () => void
  filters?: StatementFilters
  /** Only the figures that are not 0. */
  income: Partial<IncomeFigures>
  /**
   * Totals left out here are not compared, but a missing `profit` or `depreciation` is expected to
   * be 0.
   */
  sheet: Partial<BalanceSheet['equation']> & { profit?: number; depreciation?: number }
}

const LEDGERS: readonly Ledger[] = [
  {
    what: 'nothing',
    entries: () => {},
    income: {},
    sheet: { totalAssets: 0, profit: 0 },
  },
  {
    what: 'a year of trade with purchase returns, which lower the cost',
    // Purchase returns are credited to an expense account, so the cost of goods is 200 - 30 = 170.
    // Sales returns are debited to a revenue account and shown as a positive 50, which gives net
    // sales of 500 - 50 = 450.
    entries: () => {
      post('2026-01-01', 121001, 211001, 1000, 'OPENING')
      post('2026-02-01', 123001, 231001, 600)
      post('2026-02-02', 122001, 411000, 500)
      post('2026-02-02', 311001, 123001, 200)
      post('2026-02-03', 231001, 311004, 30)
      post('2026-02-04', 411001, 122001, 50)
      post('2026-02-28', 321001, 121001, 80)
      post('2026-03-01', 331001, 121001, 20)
      post('2026-03-02', 121001, 421001, 15)
    },
    income: {
      grossSales: 500,
      salesReturns: 50,
      netSales: 450,
      cogs: 170,
      grossProfit: 280,
      adminExpenses: 80,
      sellingExpenses: 20,
      totalOperatingExpenses: 100,
      operatingProfit: 180,
      nonOperatingIncome: 15,
      profitBeforeTax: 195,
      netProfit: 195,
    },
    // Cash 915, customers 450, stock 400; suppliers 570; capital 1000 plus the profit.
    sheet: { totalAssets: 1765, totalLiabilities: 570, totalEquity: 1195, profit: 195 },
  },
  {
    what: 'accumulated depreciation among assets and among liabilities',
    // One account is an asset and the other a liability, yet both must be deducted from the
    // assets: 1000 - 100 - 60 = 840. The liabilities stay at 0.
    entries: () => {
      post('2026-01-01', 111001, 211001, 1000)
      post('2026-12-31', 326001, 112001, 100)
      post('2026-12-31', 326001, 221001, 60)
    },
    income: {
      adminExpenses: 160,
      totalOperatingExpenses: 160,
      grossProfit: 0,
      operatingProfit: -160,
      profitBeforeTax: -160,
      netProfit: -160,
    },
    sheet: { totalAssets: 840, totalLiabilities: 0, totalEquity: 840, profit: -160, depreciation: 160 },
  },
  {
    what: 'reversed depreciation of earlier years',
    // A debit balance on the depreciation account makes the deduction negative. Assets are 960 for
    // the machines plus 40, which is 1000 again, and no income arises.
    entries: () => {
      post('2026-01-01', 111001, 211001, 1000)
      post('2026-06-30', 112001, 111001, 40)
    },
    income: {},
    sheet: { totalAssets: 1000, totalEquity: 1000, depreciation: -40 },
  },
  {
    what: 'one period, with earlier profit on the balance sheet',
    // The period must prevail over the earlier `dateFrom`, so the income is only the 50 of April.
    // The balance sheet runs up to the end of the period: it includes the 300 of January but not
    // the 7 of July.
    entries: () => {
      post('2026-01-15', 121001, 411000, 300)
      post('2026-04-15', 121001, 411000, 50)
      post('2026-07-15', 121001, 411000, 7)
    },
    filters: { periodId: 'q2', dateFrom: '2026-01-01' },
    income: {
      grossSales: 50,
      netSales: 50,
      grossProfit: 50,
      operatingProfit: 50,
      profitBeforeTax: 50,
      netProfit: 50,
    },
    sheet: { totalAssets: 350, totalEquity: 350, profit: 350 },
  },
  {
    what: 'all years, with the balances of earlier ones',
    // The dates limit the income to 50, although all years are requested. The balance sheet still
    // carries the 300 of 2025, so assets and profit are 350.
    entries: () => {
      post('2025-05-01', 121001, 411000, 300)
      post('2026-05-01', 121001, 411000, 50)
    },
    filters: { fiscalYearId: 'ALL', dateFrom: '2026-01-01', dateTo: '2026-12-31' },
    income: {
      grossSales: 50,
      netSales: 50,
      grossProfit: 50,
      operatingProfit: 50,
      profitBeforeTax: 50,
      netProfit: 50,
    },
    sheet: { totalAssets: 350, totalEquity: 350, profit: 350 },
  },
  {
    what: 'a year that was closed twice, the first time by mistake',
    // Closing entries must not empty the income statement: sales stay at 90 although the account
    // itself ends at 0. The reversal has to be left out together with the entry it reverses, or
    // its 80 would be added to the sales.
    entries: () => {
      post('2026-05-01', 121001, 411000, 90)
      reverse(post('2026-12-31', 411000, 212001, 80, 'CLOSING'), '2026-12-31')
      post('2026-12-31', 411000, 212001, 90, 'CLOSING')
    },
    income: {
      grossSales: 90,
      netSales: 90,
      grossProfit: 90,
      operatingProfit: 90,
      profitBeforeTax: 90,
      netProfit: 90,
    },
    sheet: { totalAssets: 90, totalEquity: 90, profit: 90 },
  },
  {
    what: 'amounts with three decimals',
    // The setting is written here because `beforeEach` removes it. Both amounts need their third
    // decimal to reach a profit of 1.005.
    entries: () => {
      settings.write(COMPANY, 'number_decimal_places', '3', 'general')
      post('2026-05-01', 121001, 411000, 0.502)
      post('2026-05-01', 121001, 421001, 0.503)
    },
    income: {
      grossSales: 0.502,
      netSales: 0.502,
      grossProfit: 0.502,
      operatingProfit: 0.502,
      nonOperatingIncome: 0.503,
      profitBeforeTax: 1.005,
      netProfit: 1.005,
    },
    sheet: { totalAssets: 1.005, totalEquity: 1.005, profit: 1.005 },
  },
]

/**
 * A zero for each figure of the income statement. A case overrides only what differs, and the deep
 * comparison then also fails on a figure that should have stayed 0.
 */
const NO_FIGURES = Object.fromEntries(
  `grossSales salesReturns salesDiscounts netSales cogs grossProfit otherOperatingRevenue adminExpenses sellingExpenses
   totalOperatingExpenses operatingProfit nonOperatingIncome nonOperatingExpenses profitBeforeTax taxExpense netProfit`
    .split(/\s+/)
    .map((figure) => [figure, 0]),
)

describe('the statements of', () => {
  for (const { what, entries, filters, income, sheet } of LEDGERS)
    it(what, () => {
      entries()
      const { summary, reconciliation } = getIncomeStatement(COMPANY, filters)
      // The two flags are taken out because the remaining figures are compared as numbers.
      const { hasActivity, isNetProfit, ...figures } = summary
      assert.deepEqual(figures, { ...NO_FIGURES, ...income })
      // A result of exactly 0 counts as a profit.
      assert.equal(isNetProfit, (income.netProfit ?? 0) >= 0)
      assert.deepEqual([reconciliation.isReconciled, reconciliation.difference], [true, 0])

      const { equation, equity, assets } = getBalanceSheet(COMPANY, filters)
      // These two are not part of the equation and are checked separately, so only the rest is
      // compared with it.
      const { profit = 0, depreciation = 0, ...totals } = sheet
      assert.partialDeepStrictEqual(equation, { ...totals, isBalanced: true, discrepancy: 0 })
      assert.equal(equity.currentPeriodProfit.amount, profit)
      assert.equal(assets.nonCurrent.accumulatedDepreciation.amount, depreciation)
    })
})

describe('random entries', () => {
  /** Always the same sequence, so that failures are reproducible. */
  let state = 20260322
  // Returns a whole number from 0 to `below` - 1. The product stays near 10^14 at most, within the
  // range where numbers are exact, so the sequence is the same on every machine.
  const random = (below: number): number => {
    state = (state * 48271) % 2147483647
    return state % below
  }
  const pick = <T>(list: readonly T[]): T => list[random(list.length)] as T
  const codes = Object.keys(ACCOUNTS).map(Number)
  // 2026 is listed twice and so is twice as likely as 2025. The day lies between 10 and 19, which
  // exists in every month.
  const day = () => `${pick([2025, 2026, 2026])}-${String(1 + random(12)).padStart(2, '0')}-1${random(10)}`

  function bookAtRandom(): void {
    for (let i = 0; i < 40; i++) {
      const type = pick(['MANUAL', 'SALES', 'ADJUSTMENT', 'OPENING', 'CLOSING'])
      const date = day()
      // Amounts run from 0 to 999.999, so they may have three decimals. Both sides may also fall
      // on the same account.
      const entryId = post(date, pick(codes), pick(codes), random(1_000_000) / 1000, type)
      // About one in five entries of 2026 is reversed. The reversal falls between 20 and 28
      // December, after every possible date of an entry. The number is drawn before the year is
      // tested, so each entry uses it up in either case.
      if (random(5) === 0 && date.startsWith('2026')) reverse(entryId, `2026-12-${20 + random(9)}`)
    }
  }

  // The windows cover a default request, a single year, a period, ranges within one year and
  // across two, and all years with dates.
  const WINDOWS: readonly StatementFilters[] = [
    {},
    { fiscalYearId: 'fy_2025' },
    { periodId: 'q2' },
    { dateFrom: '2026-03-05', dateTo: '2026-10-05' },
    { dateFrom: '2025-08-01', dateTo: '2026-10-05' },
    { fiscalYearId: 'ALL', dateFrom: '2026-03-01', dateTo: '2026-12-31' },
    { fiscalYearId: 'ALL', dateFrom: '2025-06-01', dateTo: '2025-12-31' },
  ]

  it('give a balanced sheet, and lines that are the sums of their accounts', async () => {
    // An account assigned to the opposite side reduces its new line.
    updateAccountMapping(ctx, 'acc_122001', { section: 'OTHER_CURRENT_LIABILITIES' })
    updateAccountMapping(ctx, 'acc_231001', { section: 'OTHER_CURRENT_ASSETS' })
    bookAtRandom()
    for (const filters of WINDOWS) {
      // Serves as the message of a failed assertion, to tell which window broke.
      const what = JSON.stringify(filters)
      const { sections, reconciliation } = getIncomeStatement(COMPANY, filters)
      assert.equal(reconciliation.difference, 0, what)
      // Sections without a list of accounts are skipped, since there is nothing to add up.
      for (const { key, amount, accounts } of sections)
        if (accounts) assert.equal(amount, sum(accounts, 'net_amount'), `${key} ${what}`)

      const { equation, assets, liabilities, equity } = getBalanceSheet(COMPANY, filters)
      assert.deepEqual([equation.isBalanced, equation.discrepancy], [true, 0], what)
      const blocks = [assets.current, assets.nonCurrent, liabilities.current, liabilities.nonCurrent, equity]
      // Gathers the lines of all blocks under their names, because `sectionsOf` names a line but
      // not the block that holds it.
      const lines = new Map<string, BalanceLine>(
        blocks.flatMap((block) => Object.entries(block) as [string, BalanceLine][]),
      )
      for (const { line, side } of sectionsOf('BALANCE_SHEET')) {
        const { amount, accounts } = lines.get(line) as BalanceLine
        // Debit minus credit for both kinds of line. With closing debits of 30 and credits of 100
        // this is -70, which a line on the credit side must show as 70.
        const behind = sum(accounts, ({ closing_debit, closing_credit }) => closing_debit - closing_credit)
        // Subtracting from 0 avoids negative zero: `-behind` would be -0 for an empty line, and
        // the strict comparison tells -0 from 0.
        assert.equal(amount, side === 'DEBIT' ? behind : 0 - behind, `${line} ${what}`)
      }

      const { dateFrom, dateTo, fiscalYearId } = filters
      for (const reportType of ['unadjusted', 'adjusted', 'post_closing', 'adjusting_only']) {
        // The period is not passed on, so that window repeats the default one here. Only assets
        // are requested, whose debits and credits need not agree by themselves, yet the check must
        // still report a balance.
        const request = { dateFrom, dateTo, fiscalYearId, reportType, accountType: 'ASSET' }
        const { balanceCheck } = await getTrialBalanceReport(COMPANY, request)
        assert.equal(balanceCheck.isBalanced, true, `${reportType} ${what}`)
      }
    }
  })

  it('show a difference if an account is on no line, or on the other statement', () => {
    post('2026-05-01', 121001, 411000, 90)
    // Takes the sales account off every line. Its 90 is then missing from the income, and the
    // balance sheet has assets of 90 with nothing opposite.
    updateAccountMapping(ctx, 'acc_411000', { section: 'UNCLASSIFIED' })
    assert.partialDeepStrictEqual(getIncomeStatement(COMPANY).reconciliation, {
      isReconciled: false,
      difference: 90,
      message: 'يوجد فارق في مطابقة قائمة الدخل مع ميزان المراجعة بقيمة (90 EGP).',
      accounts: [{ id: 'acc_411000', code: '411000', name_ar: 'مبيعات', amount: 90 }],
    })
    assert.deepEqual(getBalanceSheet(COMPANY).equation.banner, {
      status: 'OUT_OF_BALANCE',
      message:
        'تنبيه محاسبي: الميزانية غير متوازنة بفارق (90 EGP). الأصول: 90 | الالتزامات وحقوق الملكية: 0.',
      discrepancy: 90,
    })
  })

  it('include drafts only if requested, and refuse invalid dates', () => {
    // The entry is posted first, since `post` supplies the id for the update. The status is
    // changed directly in the table, so `recomputeAccountDays` has to run before the statements
    // are read.
    db.run("UPDATE journal_entries SET status = 'DRAFT' WHERE id = ?", post('2026-05-01', 121001, 411000, 90))
    recomputeAccountDays(db)
    const sales = (filters: StatementFilters) => getIncomeStatement(COMPANY, filters).summary.grossSales
    assert.deepEqual([sales({}), sales({ includeDrafts: true })], [0, 90])
    // This date is well formed but does not exist. The next request has two valid dates in the
    // wrong order.
    assert.throws(() => sales({ dateFrom: '2026-02-30' }), Refusal)
    assert.throws(() => sales({ dateFrom: '2026-06-01', dateTo: '2026-05-01' }), Refusal)
  })
})
