/*
 * Checks what migrations 8, 10, 14, 15 and 16 do to the data of an old company. Each test first
 * puts accounts and other rows into the shared database, then calls `migrate` with a version, and
 * finally compares the tables with the expected state. A chart maps each account code to its kind,
 * followed by the code of its parent if it has one. The same notation describes the accounts
 * before and after, so that a whole chart can be compared at once.
 */
import assert from 'node:assert/strict'
import { beforeEach, describe, it } from 'node:test'
import {
  addChart,
  addRows,
  type Chart,
  chartOf,
  linkedAccountCodes,
  migrate,
  namesOf,
  OLD_COMPANY,
  postTo,
} from '../../../tests/oldChart.ts'
import { db } from '../connections.ts'
import type { Row } from '../sql.ts'

/**
 * Takes the first column of each row, whatever its name is, so a query should select just one.
 */
const column = (sql: string) => db.all(sql).map((row) => Object.values(row)[0])

describe('migration 8: accounts for production costs', () => {
  // The last case has both 1000 and 1200, and 1250 must go below 1200. Its closed 5030 is missing
  // from the added accounts because it must stay as it is.
  const cases: [name: string, before: Chart, added: Chart][] = [
    ['have no parent in an empty chart', {}, { 1250: 'posting', 5030: 'posting' }],
    [
      'are placed below existing groups',
      { 1000: 'group', 5000: 'group' },
      { 1250: 'posting 1000', 5030: 'posting 5000' },
    ],
    [
      'are placed below the inventory group, and an existing one is left unchanged',
      { 1000: 'group', 1200: 'group', 5030: 'closed' },
      { 1250: 'posting 1200' },
    ],
  ]
  for (const [name, before, added] of cases)
    it(name, () => {
      addChart(before)
      migrate(8)
      // Comparing the whole chart also fails if an account that was there before has changed or if
      // an unexpected one was added.
      assert.deepEqual(chartOf(), { ...before, ...added })
    })
})

it("migration 10 keeps a company's contact settings, even if they are empty", () => {
  // The empty phone number still counts as a setting, so only the other three contact settings are
  // added, with ids made from the company and the key.
  addRows('company_settings', { own: { setting_key: 'contact_phone', setting_value: '' } })
  migrate(10)
  const settings = `SELECT id FROM company_settings WHERE company_id = '${OLD_COMPANY}' AND setting_key LIKE 'contact_%'`
  assert.deepEqual(column(`${settings} ORDER BY 1`), [
    ...['company_name', 'email', 'location'].map((key) => `${OLD_COMPANY}_contact_${key}`),
    'own',
  ])
})

it('migration 14 marks only the root accounts as system accounts', () => {
  addChart({ 4: 'group', 411000: 'posting' })
  // The second `=` is a comparison: 411000 gets 1 and all other accounts get 0. This is the
  // opposite of the expected result, so the migration has to both set and clear the mark.
  db.exec("UPDATE accounts SET is_system = id = '411000'")
  migrate(14)
  assert.deepEqual(
    column(`SELECT is_system FROM accounts WHERE company_id = '${OLD_COMPANY}' ORDER BY code`),
    [1, 0],
  )
})

it('migration 15 deletes unused example accounts and blocks their codes', () => {
  // Each of these codes is kept for a different reason: a customer's account and advance account,
  // a balance, a child account, a posting, a supplier, an employee and a voucher. Only 121007,
  // added below, has none and must disappear.
  const used = ['1220001', '1220011', '123000', '123001', '123002', '2310001', '235000', '235001']
  const chart = { ...Object.fromEntries(used.map((code) => [code, 'posting'])), 123009: 'posting 123001' }
  addChart({ ...chart, 121007: 'posting' })
  postTo('123002')
  // A balance below zero and smaller than one unit must count as use too.
  db.exec("UPDATE accounts SET balance = -0.5 WHERE id = '123000'")
  addRows('customers', { c: { account_id: '1220001', advance_account_id: '1220011' } })
  addRows('suppliers', { s: { account_id: '2310001' } })
  addRows('employees', { e: { account_id: '235000' } })
  const voucher = { voucher_number: '1', type: 'SUPPLIER_PAYMENT', party_name: 'x', amount: 1 }
  addRows('erp_payments', { v: { ...voucher, account_id: '235001' } })
  // Codes blocked earlier would otherwise be included in the count at the end.
  db.exec('DELETE FROM deleted_account_codes')
  migrate(15)
  assert.deepEqual(chartOf(), chart)
  // DISTINCT reduces equal counts to one, so a single 21 means that each company with blocked
  // codes has exactly 21 of them.
  assert.deepEqual(column('SELECT DISTINCT COUNT(*) FROM deleted_account_codes GROUP BY company_id'), [21])
})

describe('migration 16: accounts of warehouses', () => {
  interface Case {
    chart: Chart
    warehouses: Row[]
    /** The code and Arabic name of each warehouse's account. */
    expected: [code: string, name: string][]
  }
  // In the second case the last number is 4 (123004). The next code would be 12305, which is
  // blocked in all cases, so the warehouse gets 12306. A missing name becomes a default one, while
  // an empty name leaves the linked account's own name unchanged.
  const cases: Record<string, Case> = {
    'are created below the inventory group': {
      chart: {},
      warehouses: [{ name: ' الرئيسي ' }, { name: null }],
      expected: [
        ['12301', 'الرئيسي'],
        ['12302', 'مستودع'],
      ],
    },
    'continue after the last code and skip deleted ones': {
      chart: { 123: 'group', 123000: 'posting 123', 123004: 'posting 123' },
      warehouses: [{ name: 'الدلتا' }],
      expected: [['12306', 'الدلتا']],
    },
    'are shared by warehouses with the same name': {
      chart: { 123: 'group', '123-07': 'posting 123' },
      warehouses: [{ name: 'حساب 123-07' }, { name: 'حساب 123-07' }],
      expected: [
        ['123-07', 'حساب 123-07'],
        ['123-07', 'حساب 123-07'],
      ],
    },
    'are moved below the inventory group and renamed': {
      chart: { 123: 'group', 1400: 'posting', 1500: 'posting' },
      warehouses: [
        { name: 'الدلتا', account_id: '1400' },
        { name: '', account_id: '1500' },
      ],
      expected: [
        ['1400', 'الدلتا'],
        ['1500', 'حساب 1500'],
      ],
    },
    'are never the group accounts': {
      chart: { 12: 'group', 123: 'group 12' },
      warehouses: [
        { name: 'الأول', account_id: '12' },
        { name: 'الثاني', account_id: '123' },
      ],
      expected: [
        ['12301', 'الأول'],
        ['12302', 'الثاني'],
      ],
    },
  }
  for (const [name, { chart, warehouses, expected }] of Object.entries(cases))
    it(name, () => {
      addChart(chart)
      db.run('INSERT INTO deleted_account_codes (company_id, code) VALUES (?, ?)', OLD_COMPANY, '12305')
      // The ids w0, w1 and so on follow the list, and the linked codes are compared in that same
      // order.
      addRows('warehouses', Object.fromEntries(warehouses.map((row, index) => [`w${index}`, row])))
      migrate(16)
      assert.deepEqual(
        Object.values(linkedAccountCodes('warehouses')),
        expected.map(([code]) => code),
      )
      assert.deepEqual(
        expected.map(([code]) => (namesOf(code)[0] as string[])[0]),
        expected.map(([, label]) => label),
      )
    })
})

it('migration 16 restores groups and their parents', () => {
  // 123 starts below the wrong group, and 235 is closed. 236 also begins with 23 but must remain a
  // posting account without a parent.
  addChart({ 12: 'posting', 23: 'posting', 123: 'posting 23', 232: 'posting', 235: 'closed', 236: 'posting' })
  migrate(16)
  const expected = {
    12: 'group',
    23: 'group',
    123: 'group 12',
    232: 'group 23',
    235: 'group 23',
    236: 'posting',
  }
  assert.deepEqual(chartOf(), expected)
})

describe('migration 16: missing journal entries', () => {
  // Gives the lines in the order they were inserted, as "code: debit credit". A reference without
  // an entry, or whose entry has no lines, gives an empty list.
  const linesOf = (reference: string) =>
    db
      .all<{ code: string; debit: number; credit: number }>(
        `SELECT code, debit, credit FROM journal_entries entry
         JOIN journal_lines line ON line.entry_id = entry.id JOIN accounts ON accounts.id = account_id
         WHERE reference_id = ? ORDER BY line.rowid`,
        reference,
      )
      .map(({ code, debit, credit }) => `${code}: ${debit} ${credit}`)

  // The customer has no account of its own, so its amounts are expected on 122000. The supplier
  // has 2310005, which must be used instead of the group 231000.
  beforeEach(() => {
    addChart({ 121000: 'posting', 122000: 'group', 231000: 'group', 2310005: 'posting 231000' })
    addRows('customers', { c: {} })
    addRows('suppliers', { s: { account_id: '2310005' } })
  })

  it('are created for posted and paid sales invoices, with a separate line for the tax', () => {
    // Revenue is the total less the tax: 114 - 14 = 100. The amounts in dinars have three
    // decimals, and 1.155 must not be rounded to two.
    const invoices: [id: string, status: string, total: number, tax: number, lines: string[]][] = [
      ['posted', 'POSTED', 114, 14, ['122000: 114 0', '411000: 0 100', '233002: 0 14']],
      ['settled', 'PAID', 100, 0, ['122000: 100 0', '411000: 0 100']],
      ['in dinars', 'POSTED', 1.155, 0.105, ['122000: 1.155 0', '411000: 0 1.05', '233002: 0 0.105']],
      ['draft', 'DRAFT', 100, 0, []],
      ['entered', 'POSTED', 100, 0, []],
    ]
    for (const [id, status, total_amount, tax_amount] of invoices) {
      const amounts = { status, total_amount, tax_amount }
      const invoice = { invoice_number: id, customer_id: 'c', created_at: '2026-03-04 05:06:07' }
      addRows('sales_invoices', { [id]: { ...invoice, ...amounts } })
    }
    // Even a cancelled entry counts as existing. It has no lines, so any line found for this
    // invoice would come from a second entry.
    const entered = { reference_type: 'SALES', reference_id: 'entered', status: 'CANCELLED' }
    addRows('journal_entries', { j: entered })
    migrate(16)
    for (const [id, , , , lines] of invoices) assert.deepEqual(linesOf(id), lines, id)
    // The entry takes its date from the day in the invoice's `created_at`, and both totals include
    // the tax.
    const entry = db.get("SELECT * FROM journal_entries WHERE reference_id = 'posted'")
    assert.deepEqual(
      [entry?.entry_number, entry?.date, entry?.status, entry?.total_debit, entry?.total_credit],
      ['JE-SALES-posted', '2026-03-04', 'POSTED', 114, 114],
    )
  })

  it('are created for posted vouchers and linked to them', () => {
    // A receipt debits the cash account and credits the customer, and a payment does the reverse
    // for the supplier. The party "c" of "stranger" is not a supplier, so that payment falls back
    // to 231000.
    const vouchers: [id: string, values: Row, lines: string[]][] = [
      ['receipt', { type: 'CUSTOMER_RECEIPT', party_id: 'c' }, ['121000: 500 0', '122000: 0 500']],
      ['payment', { type: 'SUPPLIER_PAYMENT', party_id: 's' }, ['2310005: 500 0', '121000: 0 500']],
      ['stranger', { type: 'SUPPLIER_PAYMENT', party_id: 'c' }, ['231000: 500 0', '121000: 0 500']],
      ['nothing', { type: 'CUSTOMER_RECEIPT', party_id: 'c', amount: 0 }, []],
      ['void', { type: 'CUSTOMER_RECEIPT', party_id: 'c', status: 'VOID' }, []],
    ]
    for (const [id, values] of vouchers) {
      const voucher = { voucher_number: id, party_name: 'x', account_id: '121000', amount: 500 }
      // The values of the case come last, so that they can replace the amount of 500.
      addRows('erp_payments', { [id]: { ...voucher, ...values } })
    }
    // The second run must find the entries of the first one. If it created them again, each
    // voucher would have its lines twice.
    migrate(16)
    migrate(16)
    for (const [id, , lines] of vouchers) assert.deepEqual(linesOf(id), lines, id)
    // The link must hold in both directions: the voucher names the entry, and the entry refers to
    // the voucher. Vouchers that are void or have no amount do not appear.
    const linked = `SELECT voucher.id FROM erp_payments voucher
      JOIN journal_entries entry ON entry.id = journal_entry_id AND reference_id = voucher.id ORDER BY 1`
    assert.deepEqual(column(linked), ['payment', 'receipt', 'stranger'])
  })
})
