import assert from 'node:assert/strict'
import { describe, it } from 'node:test'
import { COMPANY, ctxOf, OTHER_COMPANY } from '../../../tests/harness.ts'
import { settings } from '../../company/settings.ts'
import { db } from '../../db/connections.ts'
import { insertRow } from '../../db/rows.ts'
import { type AccountType, insertAccount, type NewAccount } from '../chart/accounts.ts'
import { createJournalEntry } from './entries.ts'
import { getGeneralLedger } from './generalLedger.ts'
import { reverseJournalEntry } from './posting.ts'
import { sentLedgerFilters } from './requests.ts'
import type { ReportFilters } from './scope.ts'
import { getTrialBalance } from './trialBalance.ts'
import { insertEntry } from './writer.ts'

const ctx = ctxOf()

function account(code: string, type: AccountType, more: Partial<NewAccount> = {}): string {
  return insertAccount(COMPANY, { code, name_ar: `حساب ${code}`, type, category: null, ...more }).id
}
const group = { is_parent: 1, is_posting: 0 } as const
const cash = account('121001', 'ASSET')
const capital = account('211000', 'EQUITY')
const sales = account('411000', 'REVENUE')
const local = account('122000', 'ASSET', group)
const abroad = account('122001', 'ASSET', group)
const nile = account('1220001', 'ASSET', { parent_id: local })
const ministry = account('1220002', 'ASSET', { parent_id: local })
const export1 = account('1221001', 'ASSET', { parent_id: abroad })
account('123', 'ASSET', group)
account('1200', 'ASSET')
/** In no group by its own code, but below an account that belongs to one. */
const branch = account('99', 'ASSET', { parent_id: nile })

const company_id = COMPANY
insertRow('customers', { id: 'c1', company_id, code: 'C1', name: 'النيل', sector: 'LOCAL', account_id: nile })
insertRow('customers', {
  id: 'c2',
  company_id,
  code: 'C2',
  name: 'الوزارة',
  sector: 'GOVERNMENT',
  account_id: ministry,
})
insertRow('customers', {
  id: 'c3',
  company_id,
  code: 'C3',
  name: 'تصدير',
  sector: 'EXTERNAL',
  account_id: export1,
})

function post(date: string, debited: string, credited: string, amount: number, description = 'قيد'): string {
  const lines = [
    { account_id: debited, debit: amount },
    { account_id: credited, credit: amount },
  ]
  return createJournalEntry(ctx, { date, description, lines, status: 'POSTED' }).id
}

post('2026-01-01', cash, capital, 1000)
post('2026-02-10', nile, sales, 300, 'فاتورة النيل')
post('2026-02-20', ministry, sales, 200)
post('2026-03-05', export1, sales, 50.5)
post('2026-03-06', branch, sales, 10)
post('2026-03-07', cash, nile, 120, 'تحصيل')
reverseJournalEntry(ctx, post('2026-03-08', cash, sales, 999), 'خطأ', { date: '2026-03-09' })
createJournalEntry(ctx, {
  date: '2026-03-10',
  lines: [
    { account_id: cash, debit: 7 },
    { account_id: sales, credit: 7 },
  ],
})

/**
 * An entry of an earlier year without a fiscal year id, as documents create it. Its date determines the year.
 */
insertRow('fiscal_years', {
  id: 'fy_2025',
  company_id,
  name: '2025',
  start_date: '2025-01-01',
  end_date: '2025-12-31',
})
insertEntry(
  {
    company_id,
    entry_number: 'JE-OLD',
    date: '2025-12-31',
    description: '',
    reference_type: 'SALES',
    created_by: null,
  },
  [
    { account_id: cash, debit: 4000 },
    { account_id: sales, credit: 4000 },
  ],
)

describe('the trial balance', () => {
  const row = (code: string, filters?: ReportFilters) => {
    const found = getTrialBalance(COMPANY, filters).rows.find((one) => one.code === code)
    assert.ok(found, code)
    const { opening_debit, opening_credit, period_debit, period_credit, ending_debit, ending_credit } = found
    return [opening_debit, opening_credit, period_debit, period_credit, ending_debit, ending_credit]
  }

  it('starts each year at zero and includes reversed entries with their reversals', () => {
    assert.deepEqual(row('121001'), [0, 0, 2119, 999, 1120, 0])
    assert.deepEqual(row('411000'), [0, 0, 999, 1559.5, 0, 560.5])
  })

  it('brings forward earlier movements of the year, or of all years if requested', () => {
    const dateFrom = '2026-03-01'
    assert.deepEqual(row('121001', { dateFrom }), [1000, 0, 1119, 999, 1120, 0])
    assert.deepEqual(row('121001', { dateFrom, fiscalYearId: 'ALL' }), [5000, 0, 1119, 999, 5120, 0])
    assert.deepEqual(row('121001', { allYears: true, dateTo: '2025-12-31' }), [0, 0, 4000, 0, 4000, 0])
    assert.throws(
      () => row('121001', { dateFrom: '2026-12-31', dateTo: '2026-12-01' }),
      /تاريخ البداية يجب أن يسبق تاريخ النهاية/,
    )
  })

  it('shows a group as one row, and every account in one group only', () => {
    const { rows, isBalanced, totalDebit, totalCredit } = getTrialBalance(COMPANY)
    const groups = rows.filter(({ is_aggregated_parent }) => is_aggregated_parent)
    assert.deepEqual(
      groups.map((one) => [one.code, one.aggregated_subaccounts_count, one.balance]),
      [
        ['122000', 3, 390],
        ['122001', 1, 50.5],
        ['123', 1, 0],
      ],
    )
    assert.deepEqual(
      rows.filter(({ code }) => ['1220001', '1221001', '99', '1200'].includes(code)),
      [],
    )
    assert.deepEqual([isBalanced, totalDebit, totalCredit], [true, 1560.5, 1560.5])
  })

  it('is empty and balanced without a chart', () => {
    const { rows, isBalanced, totalDebit } = getTrialBalance(OTHER_COMPANY)
    assert.deepEqual([rows, isBalanced, totalDebit], [[], true, 0])
  })

  it('is balanced if amounts have more decimals than are shown', () => {
    const accounts = ['1', '2', '3'].map(
      (code) => insertAccount(OTHER_COMPANY, { code, name_ar: code, type: 'ASSET', category: null }).id,
    )
    const [first = '', second = '', third = ''] = accounts
    insertEntry(
      {
        company_id: OTHER_COMPANY,
        entry_number: 'JE-1',
        date: '2026-02-01',
        description: '',
        reference_type: 'MANUAL',
        created_by: null,
      },
      [
        { account_id: first, debit: 1.633 },
        { account_id: second, debit: 1.633 },
        { account_id: third, credit: 3.266 },
      ],
    )
    const { isBalanced, totalDebit, totalCredit } = getTrialBalance(OTHER_COMPANY)
    assert.deepEqual([isBalanced, totalDebit, totalCredit], [true, 3.27, 3.27])
  })
})

describe('the general ledger', () => {
  it('continues from the opening balance, on the normal side of the account', async () => {
    const ledger = await getGeneralLedger(COMPANY, {
      accountId: sales,
      dateFrom: '2026-03-01',
      dateTo: '2026-03-08',
    })
    assert.deepEqual(
      ledger.rows.map((row) => [row.date, row.debit, row.credit, row.running_balance]),
      [
        ['2026-03-05', 0, 50.5, 550.5],
        ['2026-03-06', 0, 10, 560.5],
        ['2026-03-08', 0, 999, 1559.5],
      ],
    )
    const { openingBalance, totalPeriodCredit, netMovement, closingBalance, account } = ledger
    assert.deepEqual(
      [openingBalance, totalPeriodCredit, netMovement, closingBalance],
      [500, 1059.5, 1059.5, 1559.5],
    )
    assert.deepEqual([account?.normal_balance, account?.partner], ['CREDIT', null])
  })

  it('names the customer of an account, and the account of each line in a group', async () => {
    const one = await getGeneralLedger(COMPANY, { accountId: nile })
    assert.deepEqual(
      [one.account?.partnerType, one.account?.partner],
      ['CUSTOMER', { id: 'c1', name: 'النيل', code: 'C1' }],
    )
    assert.deepEqual(
      one.rows.map(({ memo }) => memo),
      ['فاتورة النيل', 'تحصيل'],
    )

    const all = await getGeneralLedger(COMPANY, { accountId: local })
    assert.equal(all.rows[0]?.memo, '[1220001 - حساب 1220001] فاتورة النيل')
    assert.equal(all.closingBalance, getTrialBalance(COMPANY).rows.find(({ id }) => id === local)?.balance)
  })

  it('covers the same accounts, year and dates as the report from which it is opened', async () => {
    const assets = account('12', 'ASSET', group)
    const till = account('12901', 'ASSET', { parent_id: assets })
    post('2026-03-15', till, capital, 25)
    const moved = async (accountId: string, query: Record<string, string> = {}) =>
      (await getGeneralLedger(COMPANY, sentLedgerFilters(COMPANY, { accountId, ...query }))).totalPeriodDebit
    assert.equal(await moved(assets), 25)

    const from = '2025-01-01'
    const to = '2026-12-31'
    const lastYear = { fiscalYearId: 'fy_2025', dateFrom: from, dateTo: '2025-12-31' }
    assert.ok((await moved(cash, lastYear)) > 0)
    const both = (await moved(cash)) + (await moved(cash, lastYear))
    assert.equal(await moved(cash, { fiscalYearId: 'fy_2025', dateFrom: from, dateTo: to }), both)
    assert.equal(await moved(cash, { fiscalYearId: 'ALL', dateFrom: from, dateTo: to }), both)
  })

  it('contains every line of a busy account once, ordered by date', async () => {
    const busy = account('121777', 'ASSET')
    const numbers = 'WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < 2500)'
    db.run(
      `${numbers} INSERT INTO journal_entries (id, company_id, entry_number, date, status)
       SELECT 'busy_' || i, ?, 'B-' || i, DATE('2026-01-01', (i * 37 % 300) || ' days'), 'POSTED' FROM n`,
      COMPANY,
    )
    db.run(
      `${numbers} INSERT INTO journal_lines (id, entry_id, account_id, debit)
       SELECT 'busy_' || i, 'busy_' || i, ?, 1 FROM n`,
      busy,
    )
    const { rows, closingBalance } = await getGeneralLedger(COMPANY, { accountId: busy })
    const days = rows.map(({ date }) => date)
    assert.deepEqual([new Set(rows.map(({ id }) => id)).size, closingBalance], [2500, 2500])
    assert.deepEqual(days, days.toSorted())
    assert.deepEqual(
      rows.map((row) => row.running_balance),
      rows.map((_, i) => i + 1),
    )
    db.run('DELETE FROM journal_lines WHERE account_id = ?', busy)
    db.run("DELETE FROM journal_entries WHERE id LIKE 'busy_%'")
  })

  it('lists the available accounts, and refuses an account of another company', async () => {
    const { accounts, rows, account } = await getGeneralLedger(COMPANY)
    assert.deepEqual([rows, account], [[], null])
    const codes = accounts.map(({ code }) => code)
    assert.deepEqual(
      ['121001', '122000', '12'].map((code) => codes.includes(code)),
      [true, true, false],
    )
    await assert.rejects(() => getGeneralLedger(OTHER_COMPANY, { accountId: cash }), /غير مسجل/)
  })
})

it("rounds amounts in both reports to the company's decimals, or more if entries have more", async () => {
  const till = account('121002', 'ASSET')
  settings.write(COMPANY, 'number_decimal_places', '3', 'general')
  post('2026-04-01', till, capital, 1.086)
  const amounts = async () => {
    const { rows, openingBalance, closingBalance } = await getGeneralLedger(COMPANY, {
      accountId: till,
      dateFrom: '2026-04-01',
    })
    const balance = getTrialBalance(COMPANY).rows.find(({ id }) => id === till)
    return [rows[0]?.debit, rows[0]?.running_balance, openingBalance, closingBalance, balance?.ending_debit]
  }
  assert.deepEqual(await amounts(), [1.086, 1.086, 0, 1.086, 1.086])
  settings.write(COMPANY, 'number_decimal_places', '0', 'general')
  assert.deepEqual(await amounts(), [1.09, 1.09, 0, 1.09, 1.09])
})
