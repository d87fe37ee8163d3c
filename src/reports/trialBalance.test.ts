import assert from 'node:assert/strict'
import { describe, it } from 'node:test'
import { addYear } from '../../tests/fiscal.ts'
import { COMPANY, ctxOf } from '../../tests/harness.ts'
import { settings } from '../company/settings.ts'
import { recomputeAccountDays } from '../db/accountDays.ts'
import { db } from '../db/connections.ts'
import { insertRow } from '../db/rows.ts'
import { type AccountType, insertAccount } from '../ledger/chart/accounts.ts'
import { reverseJournalEntry } from '../ledger/journal/posting.ts'
import { insertEntry } from '../ledger/journal/writer.ts'
import { getTrialBalanceReport, type TrialBalanceRequest } from './trialBalance.ts'

const ctx = ctxOf()
const company_id = COMPANY
addYear(2025)
addYear(2026, { is_active: 1 })

const account = (code: string, type: AccountType, parent_id: string | null = null) =>
  insertAccount(COMPANY, {
    id: `acc_${code}`,
    code,
    name_ar: `حساب ${code}`,
    type,
    category: null,
    parent_id,
  }).id
const assets = account('900', 'ASSET')
const money = account('901', 'ASSET', assets)
const cash = account('9011', 'ASSET', money)
const bank = account('9012', 'ASSET', money)
const sales = account('940', 'REVENUE')
const retained = account('950', 'EQUITY')
const idle = account('960', 'ASSET')

let written = 0
function post(
  date: string,
  debited: string,
  credited: string,
  amount: number,
  type = 'MANUAL',
  center?: string,
) {
  const header = { company_id, entry_number: `JE-${++written}`, date, description: 'قيد', created_by: null }
  return insertEntry({ ...header, reference_type: type }, [
    { account_id: debited, debit: amount, cost_center_id: center },
    { account_id: credited, credit: amount },
  ])
}

post('2025-06-01', cash, sales, 1000)
post('2026-01-10', cash, sales, 100, 'MANUAL', 'cc_1')
post('2026-02-10', sales, bank, 30)
post('2026-02-11', money, sales, 5)
post('2026-03-10', cash, sales, 7, 'ADJUSTMENT')
reverseJournalEntry(ctx, post('2026-03-11', cash, sales, 40, 'ADJUSTMENT'), 'خطأ', { date: '2026-03-12' })
post('2026-12-31', sales, retained, 82, 'CLOSING')

const report = (request: TrialBalanceRequest = {}) =>
  getTrialBalanceReport(COMPANY, { accountCodeFrom: '9', ...request })

/**
 * Opening, period and closing amounts of a row, each as debit and credit. Undefined if the row is not listed.
 */
async function amounts(code: string, request?: TrialBalanceRequest): Promise<number[] | undefined> {
  const { rows } = await report(request)
  const row = rows.find((one) => one.code === code)
  return (
    row && [
      row.opening_debit,
      row.opening_credit,
      row.period_debit,
      row.period_credit,
      row.closing_debit,
      row.closing_credit,
    ]
  )
}

describe('the trial balance statement', () => {
  it('shows groups with their descendants, without netting or double counting', async () => {
    const whole = await report()
    assert.deepEqual(await amounts('900'), [0, 0, 152, 70, 112, 30])
    assert.deepEqual(await amounts('901'), [0, 0, 152, 70, 112, 30])
    assert.deepEqual(await amounts('900', { level: '1' }), [0, 0, 152, 70, 112, 30])
    assert.deepEqual(
      (await report({ level: '1' })).rows.map(({ code }) => code),
      ['900', '940'],
    )
    assert.deepEqual((await report({ level: '1' })).totals, whole.totals)
    assert.equal(whole.totals.closingDebit, whole.totals.closingCredit)
    assert.deepEqual(
      whole.rows.map(({ code, depth, is_leaf }) => [code, depth, is_leaf]),
      [
        ['900', 1, false],
        ['901', 2, false],
        ['9011', 3, true],
        ['9012', 3, true],
        ['940', 1, true],
      ],
    )
  })

  it('builds the tree from the selected accounts, and handles loops', async () => {
    const { rows } = await report({ accountCodeFrom: '901', accountCodeTo: '9011' })
    assert.deepEqual(
      rows.map(({ code, depth }) => [code, depth]),
      [
        ['901', 1],
        ['9011', 2],
      ],
    )
    db.run('UPDATE accounts SET parent_id = ? WHERE id = ?', cash, assets)
    assert.deepEqual(await amounts('900'), [0, 0, 152, 70, 112, 30])
    db.run('UPDATE accounts SET parent_id = NULL WHERE id = ?', assets)
  })

  it('filters entries by type, and treats a reversal like its original', async () => {
    assert.deepEqual(await amounts('940', { reportType: 'unadjusted' }), [0, 0, 30, 105, 0, 75])
    assert.deepEqual(await amounts('940', { reportType: 'ADJUSTED' }), [0, 0, 70, 152, 0, 82])
    assert.deepEqual(await amounts('940', { reportType: 'post_closing' }), [0, 0, 152, 152, 0, 0])
    assert.deepEqual(await amounts('940', { reportType: 'adjusting_only' }), [0, 0, 40, 47, 0, 7])
    assert.equal((await report({ reportType: 'xyz' })).filters.reportType, 'xyz')
  })

  it('brings forward movements of the year, or the whole history over all years', async () => {
    const dateFrom = '2026-02-01'
    assert.deepEqual(await amounts('9011', { dateFrom }), [100, 0, 47, 40, 107, 0])
    const years = { fiscalYearId: 'ALL', dateFrom, dateTo: '2026-12-31' }
    assert.deepEqual((await amounts('9011', years))?.slice(0, 2), [1100, 0])
    const unknown = await report({ fiscalYearId: 'all', dateFrom, dateTo: '2026-12-31' })
    assert.equal(unknown.filters.fiscalYearId, null)
  })

  it('is balanced for every part of the ledger', async () => {
    const dateFrom = '2026-02-01'
    for (const request of [
      { accountType: 'asset' },
      { costCenterId: 'cc_1' },
      { fiscalYearId: 'ALL', dateFrom, dateTo: '2026-12-31' },
      { accountCodeTo: '9011' },
    ])
      assert.equal((await report(request)).balanceCheck.isBalanced, true, JSON.stringify(request))
    assert.deepEqual(await amounts('9011', { costCenterId: 'cc_1' }), [0, 0, 100, 0, 100, 0])
  })

  it('lists active accounts without movements if requested', async () => {
    assert.equal(await amounts('960'), undefined)
    assert.deepEqual(await amounts('960', { showZeroAccounts: true }), [0, 0, 0, 0, 0, 0])
    db.run('UPDATE accounts SET is_active = 0 WHERE id IN (?, ?)', idle, bank)
    assert.equal(await amounts('960', { showZeroAccounts: true }), undefined)
    assert.ok(await amounts('9012'))
  })
})

describe('the audit of the trial balance', () => {
  it('compares control accounts of the year with party balances, whatever the filters', async () => {
    insertRow('customers', { id: 'c1', company_id, code: 'C1', name: 'النيل', balance: 110 })
    const owed = account('122900', 'ASSET')
    // The old balance is repeated in the new year, but owed only once.
    for (const day of ['2025-07-01', '2026-01-01']) post(day, owed, sales, 50)
    const { customerReconciliation, isReconciled } = (await report({ costCenterId: 'none' }))
      .reconciliationAudit
    assert.deepEqual(customerReconciliation, {
      status: 'DISCREPANCY',
      difference: 10,
      glControlBalance: 50,
      subsidiaryTotal: 60,
      customerCount: 1,
    })
    assert.equal(isReconciled, false)
  })

  it('finds no difference if both sides are rounded at a half', async () => {
    settings.write(COMPANY, 'number_decimal_places', '1', 'general')
    post('2026-04-01', 'acc_122900', sales, 1000.25)
    post('2026-04-02', sales, 'acc_122900', 1000.1)
    db.run('UPDATE customers SET balance = 100.15')
    const { customerReconciliation } = (await report()).reconciliationAudit
    assert.deepEqual(customerReconciliation, {
      status: 'RECONCILED',
      difference: 0,
      glControlBalance: 50.2,
      subsidiaryTotal: 50.2,
      customerCount: 1,
    })
  })

  it('lists unbalanced posted entries, and the difference of the ledger', async () => {
    settings.write(COMPANY, 'number_decimal_places', '3', 'general')
    const entryId = post('2026-05-01', cash, sales, 10)
    const raise = (by: number) => {
      db.run('UPDATE journal_lines SET debit = debit + ? WHERE entry_id = ? AND debit > 0', by, entryId)
      recomputeAccountDays(db)
    }
    raise(0.004)
    const slightly = await report()
    assert.equal(slightly.reconciliationAudit.unbalancedEntriesCount, 0)
    assert.equal(slightly.balanceCheck.periodDifference, 0.004)
    raise(12.496)
    const { reconciliationAudit, balanceCheck } = await report()
    assert.deepEqual(
      reconciliationAudit.unbalancedEntries.map(({ id, diff }) => [id, diff]),
      [[entryId, 12.5]],
    )
    assert.equal(
      balanceCheck.banner.message,
      'ميزان المراجعة غير متزن بفارق إجمالي: حركات الفترة (12.5 EGP)، الأرصدة الختامية (12.5 EGP)',
    )
  })

  it('finds unbalanced entries that cancel each other out among thousands', async () => {
    const found = async () => (await report()).reconciliationAudit.unbalancedEntries
    const off = new Set((await found()).map(({ id }) => id))
    const entries = Array.from({ length: 6000 }, () => post('2026-06-01', cash, sales, 1))
    const [first, last] = entries.toSorted().filter((_, i) => i === 0 || i === 5999) as [string, string]
    db.run('UPDATE journal_lines SET debit = debit + 5 WHERE entry_id = ? AND debit > 0', first)
    db.run('UPDATE journal_lines SET credit = credit + 5 WHERE entry_id = ? AND credit > 0', last)
    recomputeAccountDays(db)
    assert.deepEqual(new Set((await found()).map(({ id }) => id)), off.union(new Set([first, last])))
  })
})
