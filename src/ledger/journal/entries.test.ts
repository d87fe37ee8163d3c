import assert from 'node:assert/strict'
import { beforeEach, describe, it } from 'node:test'
import { assertBooksAgree } from '../../../tests/books.ts'
import { ADMIN, COMPANY, ctxOf, OTHER_COMPANY } from '../../../tests/harness.ts'
import { InternalApproval } from '../../access/approval.ts'
import { setProtectionPassword, switchProtection } from '../../access/protection.ts'
import { settings } from '../../company/settings.ts'
import { db } from '../../db/connections.ts'
import { insertRow } from '../../db/rows.ts'
import { getAccount, insertAccount } from '../chart/accounts.ts'
import { setActiveFiscalYear } from '../fiscal/activeYear.ts'
import { createFiscalYear } from '../fiscal/years.ts'
import { createJournalEntry, deleteJournalEntry, type EntryData, updateJournalEntry } from './entries.ts'
import { postJournalEntry, reverseJournalEntry } from './posting.ts'
import { type EntryWithLines, getJournalEntry } from './queries.ts'
import { insertEntry, type JournalEntry, writeReversal } from './writer.ts'

const ctx = ctxOf()
const account = (code: string, type: 'ASSET' | 'LIABILITY' | 'REVENUE', more = {}, companyId = COMPANY) =>
  insertAccount(companyId, { code, name_ar: `حساب ${code}`, type, category: null, ...more }).id
const cash = account('901', 'ASSET')
const sales = account('902', 'REVENUE')
const owed = account('903', 'ASSET')
const owing = account('904', 'LIABILITY')
const group = account('905', 'ASSET', { is_parent: 1, is_posting: 0 })
const closed = account('906', 'ASSET')
const strange = account('901', 'ASSET', {}, OTHER_COMPANY)
db.run('UPDATE accounts SET is_active = 0 WHERE id = ?', closed)
insertRow('customers', { id: 'cust', company_id: COMPANY, name: 'عميل', account_id: owed })
insertRow('suppliers', { id: 'supp', company_id: COMPANY, name: 'مورد', account_id: owing })

const between = (debited: string, credited: string, debit: number, credit = debit): EntryData['lines'] => [
  { account_id: debited, debit },
  { account_id: credited, credit },
]
const lines = between(cash, sales, 100)
const write = (data: Partial<EntryData> = {}) =>
  createJournalEntry(ctx, { date: '2026-01-31', lines, ...data })
const balanceOf = (id: string) => getAccount(COMPANY, id)?.balance
const partyBalances = () =>
  db
    .all<{ balance: number }>('SELECT balance FROM customers UNION ALL SELECT balance FROM suppliers')
    .map(({ balance }) => balance)
const periodOf = (date: string) =>
  db.get<{ id: string; fiscal_year_id: string }>(
    'SELECT * FROM accounting_periods WHERE ? BETWEEN start_date AND end_date',
    date,
  )
const setPeriod = (date: string, status: string) => {
  write({ date })
  db.run('UPDATE accounting_periods SET status = ? WHERE id = ?', status, periodOf(date)?.id)
}

const UNBALANCED = /غير متوازن.*\(100\).*\(99\.99\)/

beforeEach(() => {
  db.exec(`UPDATE accounting_periods SET status = 'OPEN'; UPDATE fiscal_years SET is_closed = 0;
    UPDATE accounts SET balance = 0; UPDATE customers SET balance = 0; UPDATE suppliers SET balance = 0;
    UPDATE journal_entries SET reversal_entry_id = NULL; DELETE FROM journal_entries; DELETE FROM account_days`)
})

describe('creating an entry', () => {
  it('stores a draft with default values and changes no balance', () => {
    const entry = createJournalEntry(ctx, { lines })
    assert.equal(entry.date, ctx.clientLocalDate)
    assert.deepEqual(
      [
        entry.status,
        entry.reference_type,
        entry.description,
        entry.entry_number,
        entry.total_debit,
        entry.posted_at,
      ],
      ['DRAFT', 'MANUAL', 'قيد يومية عام', 'JE-00001', 100, null],
    )
    assert.equal(write({ reference_type: 'opening', description: '  ' }).description, '')
    assert.equal(write({ reference_type: 'ADJUSTMENT' }).description, 'قيد تسوية محاسبية')
    assert.equal(balanceOf(cash), 0)
  })

  it('posts immediately if requested, with a single audit record', () => {
    const { id, posted_by } = write({ status: 'POSTED' })
    assert.equal(posted_by, ctx.user.name)
    assert.deepEqual([balanceOf(cash), balanceOf(sales)], [100, 100])
    const acts = db.all('SELECT action FROM audit_logs WHERE entity_id = ?', id)
    assert.deepEqual(acts, [{ action: 'CREATE_JOURNAL_ENTRY' }])
  })

  for (const [what, wrong, message] of [
    ['one line', lines.slice(0, 1), /طرفين على الأقل/],
    ['an account of another company', between(cash, strange, 100), /غير مسجل بالنظام/],
    ['an inactive account', between(cash, closed, 100), /\(حساب 906 - 906\) معطل/],
    ['a group of accounts', between(group, cash, 100), /الحساب الرئيسي \(حساب 905 - 905\)/],
    ['negative amounts', between(cash, sales, -5), /مبالغ سالبة/],
    ['a difference of one piastre', between(cash, sales, 100, 99.99), UNBALANCED],
    ['an amount that is too large for exact sums', between(cash, sales, 1e300), /أكبر من أن/],
  ] as const) {
    it(`refuses ${what}, in a new entry and in a draft`, () => {
      const { id } = write()
      assert.throws(() => write({ lines: wrong }), message)
      assert.throws(() => updateJournalEntry(ctx, id, { lines: wrong }), message)
      assert.equal(getJournalEntry(COMPANY, id)?.lines.length, 2)
    })
  }

  it('enters a closed period only with approval, as a draft or posted', () => {
    setPeriod('2026-05-01', 'CLOSED')
    const data = { date: '2026-05-05', lines }
    const approved = ctxOf(ADMIN, { managerApproval: { password: 'Guard-1' } })
    for (const status of ['DRAFT', 'POSTED'] as const) {
      const enter = (by = approved, consent = { allowsApproval: true }) =>
        createJournalEntry(by, { ...data, status }, consent)
      switchProtection(COMPANY, false)
      assert.throws(enter, /مغلقة/)
      setProtectionPassword(COMPANY, 'Guard-1')
      switchProtection(COMPANY, true)
      assert.throws(() => enter(ctx), /مغلقة/)
      assert.throws(() => createJournalEntry(approved, data), /مغلقة/)
      assert.equal(enter().date, data.date)
    }
    switchProtection(COMPANY, false)
  })

  it('names the first day of the books if it is dated before them, because openings belong there', () => {
    const opening = { reference_type: 'OPENING', status: 'POSTED' } as const
    assert.throws(
      () => write({ ...opening, date: '2025-12-31' }),
      /تُسجل بتاريخ أول يوم في سنتك \(2026-01-01\)/,
    )
    assert.throws(() => write({ date: '2027-01-01' }), /^(?!.*الأرصدة الافتتاحية).*لم تُضف السنة المالية 2027/)
  })

  it('rounds amounts to the smallest unit', () => {
    const entry = write({ lines: between(cash, sales, 100.004, 100), status: 'POSTED' })
    assert.deepEqual(
      entry.lines.map(({ debit, credit }) => debit + credit),
      [100, 100],
    )
  })
})

describe('changing a draft', () => {
  it('replaces its lines and keeps missing values', () => {
    const { id, entry_number } = write({ description: 'إيجار مارس' })
    const edited = updateJournalEntry(ctx, id, { lines: between(sales, cash, 70) })
    assert.deepEqual(
      [
        edited.entry_number,
        edited.description,
        edited.date,
        edited.total_credit,
        edited.lines[0]?.account_id,
      ],
      [entry_number, 'إيجار مارس', '2026-01-31', 70, sales],
    )
  })

  it('assigns it to the period of its new date, so that it can still be posted', () => {
    const { id } = write()
    const moved = updateJournalEntry(ctx, id, { date: '2026-02-01', lines })
    assert.equal(moved.period_id, periodOf('2026-02-01')?.id)
    assert.equal(postJournalEntry(ctx, id).status, 'POSTED')
  })

  it('refuses an invalid date or one in a locked period', () => {
    setPeriod('2026-04-01', 'LOCKED')
    const { id } = write()
    for (const [date, message] of [
      ['2026-02-30', /تاريخ القيد غير صحيح/],
      ['2026-04-05', /LOCKED/],
    ] as const)
      assert.throws(() => updateJournalEntry(ctx, id, { date, lines }), message)
    assert.equal(getJournalEntry(COMPANY, id)?.date, '2026-01-31')
  })

  it('reuses the number of a deleted draft', () => {
    const { id } = write()
    deleteJournalEntry(ctx, id)
    assert.equal(getJournalEntry(COMPANY, id), undefined)
    assert.equal(write().entry_number, 'JE-00001')
  })
})

describe('posting', () => {
  it('changes the balances of accounts and of their parties', () => {
    postJournalEntry(ctx, write({ lines: between(owed, owing, 80) }).id)
    assert.deepEqual([balanceOf(owed), balanceOf(owing), ...partyBalances()], [80, 80, 80, 80])
    assertBooksAgree()
  })

  it('of a document does not change party balances, and neither does its reversal', () => {
    const entry = { company_id: COMPANY, entry_number: 'JE-SALES-1', date: '2026-01-31', description: '' }
    const id = insertEntry({ ...entry, reference_type: 'SALES', created_by: null }, between(owed, sales, 80))
    assert.deepEqual([balanceOf(owed), ...partyBalances()], [80, 0, 0])
    reverseJournalEntry(ctx, id)
    assert.deepEqual([balanceOf(owed), ...partyBalances()], [0, 0, 0])
  })

  it('refuses an unbalanced entry of any document, but reverses one from an old file', () => {
    const entry = { company_id: COMPANY, entry_number: 'JE-SALES-1', date: '2026-01-31', description: '' }
    const lines = [
      { account_id: cash, debit: 100 },
      { account_id: sales, credit: 99.99 },
    ]
    assert.throws(() => insertEntry({ ...entry, reference_type: 'SALES', created_by: null }, lines), {
      message: UNBALANCED,
    })
    const { id } = write({ status: 'POSTED' })
    db.run('UPDATE journal_lines SET credit = 99.99 WHERE entry_id = ? AND credit > 0', id)
    const { lines: mirrored } = reverseJournalEntry(ctx, id).reversalEntry
    assert.deepEqual(
      mirrored.map(({ debit, credit }) => [debit, credit]),
      [
        [99.99, 0],
        [0, 100],
      ],
    )
  })

  it('works once, in an open year and period', () => {
    const { id } = write()
    const { id: posted } = write({ status: 'POSTED' })
    assert.throws(() => postJournalEntry(ctx, posted), /القيد مرحل بالفعل/)
    assert.throws(() => postJournalEntry(ctxOf('user_delta_admin'), id), /Journal entry not found/)
    setPeriod('2026-01-31', 'LOCKED')
    assert.throws(() => postJournalEntry(ctx, id), /LOCKED/)
    db.run('UPDATE fiscal_years SET is_closed = 1')
    assert.throws(
      () => postJournalEntry(ctx, id),
      /لا يمكن ترحيل قيود يومية أو قيود تسوية في سنة مالية مغلقة/,
    )
    assert.equal(balanceOf(cash), 100)
  })
})

describe('reversing', () => {
  const posted = () => write({ lines: between(owed, owing, 80), status: 'POSTED' })

  it('creates the mirrored entry and cancels the original permanently', () => {
    const { id } = posted()
    const { reversalEntry, originalEntry, message } = reverseJournalEntry(ctx, id, 'خطأ في الحساب')
    assert.match(message, /JE-00001 .* REV-JE-00001/)
    assert.equal(reversalEntry.description, 'عكس وإلغاء القيد رقم JE-00001 — خطأ في الحساب')
    assert.deepEqual(
      reversalEntry.lines.map(({ account_id, debit, credit, memo }) => [account_id, debit, credit, memo]),
      [
        [owing, 80, 0, 'عكس بند القيد JE-00001 ()'],
        [owed, 0, 80, 'عكس بند القيد JE-00001 ()'],
      ],
    )
    assert.deepEqual(
      [originalEntry.status, originalEntry.reversal_entry_id, originalEntry.cancellation_reason],
      ['CANCELLED', reversalEntry.id, 'خطأ في الحساب'],
    )
    assert.throws(() => reverseJournalEntry(ctx, id), /\(CANCELLED\)/)
    assert.throws(() => reverseJournalEntry(ctx, write().id), /\(DRAFT\)/)
  })

  it('restores party balances, and changes them again if it is reversed itself', () => {
    const { reversalEntry } = reverseJournalEntry(ctx, posted().id)
    assert.deepEqual(partyBalances(), [0, 0])
    const again = reverseJournalEntry(ctx, reversalEntry.id).reversalEntry
    assert.deepEqual([again.entry_number, ...partyBalances()], ['REV-REV-JE-00001', 80, 80])
    assertBooksAgree()
  })

  it('can create a counter-entry for a document, which leaves the original posted', () => {
    const { id } = posted()
    const counterEntry = { reference_type: 'PAYROLL_REVERSAL', reference_id: 'run', memo: 'عكس المسير' }
    const counter = writeReversal(getJournalEntry(COMPANY, id) as JournalEntry, {
      date: '2026-02-01',
      reason: 'خطأ',
      authorizedBy: 'سلمى',
      description: 'عكس مسير',
      counterEntry,
    })
    const { entry_number, reference_type, reference_id, description, lines } = getJournalEntry(
      COMPANY,
      counter,
    ) as EntryWithLines
    assert.deepEqual(
      [entry_number, reference_type, reference_id, description, lines[0]?.memo, lines[0]?.account_id],
      ['JE-00002', 'PAYROLL_REVERSAL', 'run', 'عكس مسير', 'عكس المسير', owing],
    )
    assert.equal(getJournalEntry(COMPANY, id)?.status, 'POSTED')
    assert.deepEqual([balanceOf(owed), balanceOf(owing)], [0, 0])
  })

  it('is possible in a closed period, but not in a closed or missing year', () => {
    setPeriod('2026-03-31', 'CLOSED')
    insertRow('fiscal_years', {
      id: 'fy_2025',
      company_id: COMPANY,
      name: '2025',
      start_date: '2025-01-01',
      end_date: '2025-12-31',
      is_closed: 1,
    })
    const { id } = posted()
    const on = (date: string) => reverseJournalEntry(ctx, id, '', { date }).reversalEntry.date
    assert.throws(() => on('2025-12-31'), /سنة مالية مغلقة/)
    assert.throws(() => on('2026-02-30'), /تاريخ القيد غير صحيح/)
    assert.throws(() => on('2019-01-01'), { code: 'NO_FISCAL_YEAR' })
    const { id: later } = write({ date: '2026-04-01', status: 'POSTED' })
    assert.throws(() => reverseJournalEntry(ctx, later, '', { date: '2026-03-31' }), /لا يمكن أن يسبق/)
    assert.equal(on('2026-03-31'), '2026-03-31')
  })

  it('stays in the old year while that is still active', () => {
    const { id } = posted()
    const year = { name: '2024', start_date: '2024-01-01', end_date: '2024-12-31', is_active: true }
    createFiscalYear(ctx, year)
    try {
      const old = write({ date: '2024-12-20', status: 'POSTED' })
      assert.equal(reverseJournalEntry(ctx, old.id).reversalEntry.date, '2024-12-31')
      assert.equal(reverseJournalEntry(ctx, id).reversalEntry.date, ctx.clientLocalDate)
    } finally {
      setActiveFiscalYear(ctx, periodOf('2026-01-31')?.fiscal_year_id as string)
    }
  })

  it('requires a manager if entries are protected, unless the document was approved', () => {
    const { id } = posted()
    settings.write(COMPANY, 'tx_protection_enabled', 'true', 'security')
    try {
      for (const act of [reverseJournalEntry, deleteJournalEntry])
        assert.throws(() => act(ctx, id), /كلمة مرور/)
      const { success } = reverseJournalEntry(ctx, id, 'إلغاء الفاتورة', { internal: new InternalApproval() })
      assert.ok(success)
    } finally {
      settings.remove(COMPANY, 'tx_protection_enabled')
    }
  })
})
