import assert from 'node:assert/strict'
import { describe, it } from 'node:test'
import { addYear } from '../../../tests/fiscal.ts'
import { COMPANY, ctxOf, OTHER_COMPANY } from '../../../tests/harness.ts'
import '../../../tests/documentKinds.ts'
import { db } from '../../db/connections.ts'
import { insertRow } from '../../db/rows.ts'
import { insertAccount } from '../chart/accounts.ts'
import { createJournalEntry } from './entries.ts'
import { type EntryFilters, getJournalEntries, getJournalEntry } from './queries.ts'
import { insertEntry, type JournalEntry, type NewEntry, writeReversal } from './writer.ts'

const cash = insertAccount(COMPANY, {
  code: '901220',
  name_ar: 'صندوق الفرع',
  type: 'ASSET',
  category: null,
}).id
const sales = insertAccount(COMPANY, { code: '902', name_ar: 'المبيعات', type: 'REVENUE', category: null }).id
const lines = [
  { account_id: cash, debit: 100 },
  { account_id: sales, credit: 100 },
]

/** Writes an entry whose number the expected lists below contain. */
function write(entry_number: string, reference_type: string, more: Partial<NewEntry> = {}): string {
  const entry = { company_id: COMPANY, date: '2026-03-01', description: 'قيد', created_by: null }
  return insertEntry({ ...entry, entry_number, reference_type, ...more }, lines)
}

function reverse(id: string): void {
  const entry = db.get<JournalEntry>('SELECT * FROM journal_entries WHERE id = ?', id) as JournalEntry
  writeReversal(entry, { date: '2026-03-02', reason: 'خطأ', authorizedBy: 'سلمى' })
}

const company = { company_id: COMPANY }
insertRow('sales_invoices', { id: 'sinv', ...company })
insertRow('products', { id: 'prod', ...company })
insertRow('warehouse_documents', {
  id: 'wdoc',
  ...company,
  document_number: 'WD-1',
  doc_type: 'RECEIPT',
})

createJournalEntry(ctxOf(), { date: '2026-03-01', lines, entry_number: 'MANUAL', reference_type: 'MANUAL' })
write('GENERAL', 'GENERAL')
write('UNTYPED', '')
write('INVOICE', 'SALES')
write('PURCHASE', 'PURCHASE')
write('OF-INVOICE', 'MANUAL', { reference_id: 'sinv' })
// The program's own entries for products begin with the same words.
write('OP-2026-0001', 'OPENING', { description: 'رصيد مخزني افتتاحي 2026' })
write('OP-2026-0002', 'OPENING', { notes: 'AUTOMATED_PRODUCT_OPENING', reference_id: 'prod' })
write('ADJ-2026-0001', 'ADJUSTMENT')
write('RECEIPT', 'CUSTOMER_RECEIPT')
write('JE-PAY-1', 'UNKNOWN')
const document = write('DOCUMENT', 'UNKNOWN', { reference_id: 'wdoc' })
write('PAYROLL', 'PAYROLL_RUN')
write('EXPENSE', 'EXPENSE')
reverse(write('VOIDED', 'SALES'))
reverse(document)
addYear(2025)
write('LAST-YEAR', 'MANUAL', { date: '2025-12-31' })
insertEntry(
  {
    ...company,
    company_id: OTHER_COMPANY,
    entry_number: 'STRANGE',
    date: '2026-03-01',
    description: '',
    reference_type: 'MANUAL',
    created_by: null,
  },
  [],
)
db.run("UPDATE journal_entries SET reference_type = NULL, notes = NULL WHERE entry_number = 'UNTYPED'")

const numbers = (filters: EntryFilters) =>
  getJournalEntries(COMPANY, filters)
    .map(({ entry_number }) => entry_number)
    .sort()

const DAILY = ['GENERAL', 'MANUAL', 'REV-VOIDED', 'UNTYPED']

describe('the list of entries', () => {
  for (const [filters, expected] of [
    [{}, DAILY],
    [{ include_invoices: true }, [...DAILY, 'INVOICE', 'OF-INVOICE', 'PURCHASE', 'VOIDED']],
    [{ include_warehouse_documents: true }, ['DOCUMENT', ...DAILY, 'REV-DOCUMENT']],
    [{ include_vouchers: true }, [...DAILY, 'JE-PAY-1', 'RECEIPT']],
    [{ reference_type: 'opening' }, ['OP-2026-0001']],
    [{ reference_type: 'OPENING', include_product_opening: true }, ['OP-2026-0001', 'OP-2026-0002']],
    [{ reference_type: 'ADJUSTMENT' }, ['ADJ-2026-0001']],
    [{ reference_type: 'MANUAL' }, ['GENERAL', 'MANUAL', 'UNTYPED']],
    [{ reference_type: 'SALES_INVOICE' }, ['INVOICE', 'OF-INVOICE', 'VOIDED']],
    [{ reference_type: 'WAREHOUSE' }, ['DOCUMENT']],
    [{ reference_type: 'VOUCHERS' }, ['JE-PAY-1', 'RECEIPT']],
    [{ reference_type: 'REVERSAL' }, ['REV-DOCUMENT', 'REV-VOIDED']],
    [{ status: 'draft' }, ['MANUAL']],
    [{ fiscal_year_id: 'ALL' }, [...DAILY, 'LAST-YEAR']],
    [{ fiscal_year_id: 'unknown' }, []],
    [{ dateTo: '2026-01-01' }, ['LAST-YEAR']],
    [{ search: '901220' }, DAILY],
    [{ search: 'gener' }, ['GENERAL']],
    [{ search: 'gen_r' }, []],
  ] satisfies [EntryFilters, string[]][]) {
    it(`with filter ${JSON.stringify(filters)} has ${expected.length} entries`, () => {
      assert.deepEqual(numbers(filters), [...expected].sort())
    })
  }

  it('starts with the latest entry, and returns single pages', () => {
    const all = getJournalEntries(COMPANY)
    assert.deepEqual(
      all.map(({ entry_number }) => entry_number),
      ['REV-VOIDED', 'UNTYPED', 'GENERAL', 'MANUAL'],
    )
    assert.deepEqual(getJournalEntries(COMPANY, { limit: 2, offset: 1 }), all.slice(1, 3))
    assert.equal(all[3]?.lines_count, 2)
  })

  it('shows the year and period of its day for a reversal, which is stored without them', () => {
    const [reversal] = getJournalEntries(COMPANY)
    assert.deepEqual([reversal?.fiscal_year_id, reversal?.period_id], [null, null])
    for (const entry of [reversal, getJournalEntry(COMPANY, reversal?.id as string)])
      assert.deepEqual(
        [entry?.fiscal_year_name, entry?.period_name],
        ['السنة المالية 2026', 'فترة 3 (مارس 2026)'],
      )
  })
})

it('returns an entry with its largest debits first', () => {
  const amounts = [{ debit: 50 }, { credit: 80 }, { debit: 150 }, { credit: 120 }]
  const entry = {
    ...company,
    entry_number: 'X',
    date: '2025-01-01',
    description: '',
    reference_type: 'MANUAL',
    created_by: null,
  }
  const id = insertEntry(
    entry,
    amounts.map((amount) => ({ account_id: cash, ...amount })),
  )
  const read = getJournalEntry(COMPANY, id)?.lines.map(({ debit, credit, account_name }) => [
    debit,
    credit,
    account_name,
  ])
  const name = 'صندوق الفرع'
  assert.deepEqual(read, [
    [150, 0, name],
    [50, 0, name],
    [0, 120, name],
    [0, 80, name],
  ])
  assert.equal(getJournalEntry(OTHER_COMPANY, id), undefined)
})
